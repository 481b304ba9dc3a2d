// The numbers of the messages that clients and Kestrin exchange, and of the attributes in them.
#pragma once

enum CfgMessageAttribute : int {
#define MESSAGE_ATTRIBUTE(id, name, syntax) name = id,
#define MESSAGE(...)
#include "configuration/dictionary/messages.def"
#undef MESSAGE_ATTRIBUTE
#undef MESSAGE
};

enum CfgMessage : int {
#define MESSAGE_ATTRIBUTE(...)
#define MESSAGE(id, name, ...) name = id,
#include "configuration/dictionary/messages.def"
#undef MESSAGE_ATTRIBUTE
#undef MESSAGE
};
