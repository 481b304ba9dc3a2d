// How a server describes itself to its clients: its protocol, version and host, to old clients also its whole
// dictionary; or, when the protocol is 99 or 100, what the values of its enumerations are called in one
// language. Only the name-and-value form has a place for the tables. cfglib_schema::pack describes this very
// library.
#pragma once

#include "configuration/cfgdesc.h"
#include "configuration/codec/cfgpackutil.h"

namespace quorvane {

// Turns the record's protocol into the one that the text tells. A null record is an empty description.
bool pack_server_schema(cfg_pack_interface& packer, unsigned id, cfg_server_schema* record,
                        const cfglib_schema& dictionary);

// Makes the record when there is none, and a locale when the text holds one. Both are the caller's, also
// after a failure.
bool unpack_server_schema(cfg_pack_interface& packer, cfg_server_schema*& record);

}  // namespace quorvane
