// One message of the hub's protocol in the form in which clients and the server hold it, and its translation
// to and from the binary attribute message that travels.
#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "foundation/lists/kvlist.h"
#include "foundation/messages/message.h"
#include "foundation/text/uuid.h"

enum TQVMessagePriority : int {
    QVMSG_NO_PRIORITY = 0,
    QVMSG_PRIORITY_HIGH = 1,
    QVMSG_PRIORITY_NORMAL = 2,
    QVMSG_PRIORITY_LOW = 3,
};

// The types with a meaning of their own. Subscriptions name a type in mtSubscrType; all above 300 are free.
enum TQVMessageType : int {
    QVMSG_REGISTER = 101,
    QVMSG_REGISTERED = 102,
    QVMSG_SUBSCRIBE_ALL = 201,
    QVMSG_SUBSCRIBE_TYPE = 202,
    QVMSG_SUBSCRIBE_KEY = 203,
    QVMSG_UNSUBSCRIBE = 250,
    QVMSG_UNSUBSCRIBE_TYPE = 251,  // known to the protocol; the server ignores both
    QVMSG_UNSUBSCRIBE_KEY = 252,
    QVMSG_LOG_RECORD = 1101,
};

// Subscriptions heed the two numbers, but no text.
enum TQVKeyFlag : int { QVKEY_INT = 1, QVKEY_ULONG = 2, QVKEY_TEXT = 4 };

// The attribute ids on the wire.
enum TQVAttribute : int {
    QVATTR_GUID = 0,  // to 2: its first parts, 3: its last eight bytes
    QVATTR_GUID_END = 3,
    QVATTR_TYPE = 4,
    QVATTR_PRIORITY = 5,
    QVATTR_ORIGIN = 6,
    QVATTR_KEY_FLAGS = 7,
    QVATTR_KEY_INT = 8,
    QVATTR_KEY_ULONG = 9,
    QVATTR_KEY_TEXT = 10,
    QVATTR_KEY_LIST = 11,
    QVATTR_TIME_GENERATED = 12,
    QVATTR_TIME_RECEIVED = 13,
    QVATTR_SUBSCRIBED_TYPE = 14,
    QVATTR_DATA = 15,
    QVATTR_DATA_LENGTH = 16,
    QVATTR_DATA_LIST = 17,
};

struct _TQVMessageKey {
    int iFlags;  // TQVKeyFlag: the keys that are set
    int iKeyValue;
    unsigned long ulKeyValue;
    char* szKeyValue;
};

struct _TQVMessage {
    _G_UUID msgGUID;
    int msgType;
    int msgPriority;
    int msgOrigin;
    _TQVMessageKey msgKey;
    TKVList* pkvlKey;
    long timeGenerated;  // seconds since 1970
    long timeReceived;   // isn't sent: 0 in what a client hears
    int mtSubscrType;    // the type that a subscription names
    void* subscribeQuery;
    unsigned char* pvData;  // from malloc, like all that a message owns
    long lDataLength;
    TKVList* pkvlData;
    long hqvServer;  // the connection that it belongs to
};

_TQVMessage* qvAllocMessage();  // a new GUID, normal priority, the present time; nothing without memory
void qvFreeMessage(_TQVMessage* form);
struct QVMessageDeleter {
    void operator()(_TQVMessage* form) const { qvFreeMessage(form); }
};
using QVMessageOwner = std::unique_ptr<_TQVMessage, QVMessageDeleter>;

// 0, or -1 without an argument or when attribute 10, 11 or 17 has the wrong type. Absent numbers read as 0.
int msg2QVMessage(const message* msg, _TQVMessage* form);
int QVMessage2msg(const _TQVMessage* form, message* msg);

// The same with the bytes of a packet. Empty or nothing when it fails.
std::string pack_hub_message(const _TQVMessage* form);
QVMessageOwner unpack_hub_message(const void* data, size_t size);

int qvGetProtocolVersion(const _TQVMessage* form);  // that a 102 tells; 0 when it doesn't

const char* gmessagelib_get_version_info();
