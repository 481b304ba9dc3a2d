#include "database/protocol/protocol.h"

#include <cstdio>

namespace {
const char* unknown(char (&text)[32], int id) {
    snprintf(text, sizeof text, "Unknown (%d)", id);
    return text;
}
}  // namespace

#define NAME(id, name) \
    case id:           \
        return #name;

const char* DGetMessageName(int id) {
    static char text[32];
    switch (id) { DATABASE_MESSAGES(NAME) }
    return unknown(text, id);
}

const char* DGetAttrName(int id) {
    static char text[32];
    switch (id) { DATABASE_ATTRIBUTES(NAME) }
    return unknown(text, id);
}

const char* DGetStatusName(int id) {
    static char text[32];
    switch (id) { DATABASE_STATUSES(NAME) }
    return unknown(text, id);
}

const char* DGetErrorName(int id) {
    static char text[32];
    switch (id) { DATABASE_ERRORS(NAME) }
    return unknown(text, id);
}

const char* DGetErrorCodeName(int id) {
    return DGetErrorName(id);
}
