// Events on their way to the application, made of the messages that bring them.
#pragma once

#include "configuration/cfgoper.h"
#include "configuration/cfgreq.h"

namespace quorvane {

struct CfgNotice {
    _CfgEvent event{};
    std::vector<Item> items;  // all that the event points to
};

// One for each object of the message, one for a message without objects. False when they can't be read.
bool make_notices(const cfg_message& message, int protocol, std::vector<CfgNotice>& notices);

// Of an object, or of the one that a delta changes.
unsigned long dbid_of(const Record& record, const void* item);

}  // namespace quorvane
