// One log record and its packed form, the payload of a hub message of type 1101.
#pragma once

#include <cstddef>
#include <ctime>
#include <string>
#include <string_view>

#include "foundation/lists/kvlist.h"
#include "foundation/messages/GCMessage.h"

enum TLogPriority : int {
    LOG_MSG_NONE = 0,
    LOG_MSG_DEBUG = 1,
    LOG_MSG_INFORMATION = 2,  // "trace"
    LOG_MSG_INTERACTION = 3,
    LOG_MSG_ERROR = 4,  // "standard"
    LOG_MSG_ALARM = 5,
};

enum TLogDataFormat : int { LOG_DATA_FMT_HEX = 1, LOG_DATA_FMT_ATTRIBUTES = 2 };

constexpr int log_bad_argument = 29;  // the result for bytes, records and handles that are none
constexpr int log_text_size = 10001;
constexpr int log_record_message = 1101;  // the id of a packed record, for the writer that is to hold it

// The packed form numbers the fields by their place here, `length` being 0. Not all of them travel.
struct TLogMessage {
    int length;
    long timeGenerated;  // seconds since 1970
    long timeWritten;
    int priority;      // TLogPriority
    int priorityMask;  // 1 << (priority - 1)
    int ID;            // of the event
    int category;
    int origin;
    int appType;
    int appDBID;
    char _hostname[256];
    char appname[256];
    char hostname[256];
    char _appname[256];
    char header[256];
    char text[log_text_size];
    const char* format;
    int datalen;
    char* data;   // attached data, from malloc when unpacked
    int dataFmt;  // TLogDataFormat
    int usec;     // of timeGenerated
    void* parameters;
    int is_external;  // 1: it came from elsewhere
};

// When it was made: until 2106 also where a long has 4 bytes, whose sign counts as one more bit.
inline time_t log_time(const TLogMessage& record) {
    return static_cast<time_t>(static_cast<unsigned long>(record.timeGenerated));
}

// Cuts what is too long, between two characters.
void log_copy_text(char* to, size_t size, std::string_view text);
template <size_t size>
void log_copy_text(char (&to)[size], std::string_view text) {
    log_copy_text(to, size, text);
}

// Control characters become blanks, so that no text can look like further lines.
void log_blank_controls(char* text, size_t length);

// The packed length, below 0 on failure.
int logPackLogMessage2(const TLogMessage* record, GCMessage* writer);
std::string log_pack(const TLogMessage& record);                           // empty on failure
unsigned char* log_pack_on_heap(const TLogMessage& record, long* length);  // from malloc; nothing on failure
int logUnPackLogMessage(TLogMessage* record, const void* buffer, size_t size);  // 0, or log_bad_argument
int logNetFreeMessageData(TLogMessage* record);                                 // what unpacking attached

// The names and values of an attached attribute block (LOG_DATA_FMT_ATTRIBUTES), such as an alarm has. In it
// stand, each number in two bytes and the higher one first: the size of the whole block, how many attributes
// it has, and for each a zero byte, the length of its name, the name, the length of its value, the value.
struct TLogAttributes {
    int count;
    struct {
        const char* name;
        const char* value;
    } attributes[1];  // `count` of them
};
int logParseAttributes(const void* data, int size, TLogAttributes** attributes);
int logDeleteAttributes2(TLogAttributes* attributes);
// The block as a log may show it: past the print filter, and with ******* for each value that is a password
// by its name. Empty for no block.
std::string log_attributes_without_secrets(const void* data, int size);

// The hubs that a network log goes to. Nothing without a primary host or when both DBIDs are equal.
using TLogCluster = TKVList;
TLogCluster* logCreateClusterEx(const char* primaryHost, int primaryPort, unsigned long primaryDBID,
                                const char* primaryName, const char* backupHost, int backupPort,
                                unsigned long backupDBID, const char* backupName);
