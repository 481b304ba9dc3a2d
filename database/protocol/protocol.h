// The vocabulary that applications, the server of the database workers and the workers speak: ids, names,
// value types and versions. A message is a binary attribute message (foundation/messages); every request
// carries IATR_REQUESTID, and every reply to it the same.
#pragma once

#include <cstdint>

// X(id, name)
#define DATABASE_MESSAGES(X)   \
    X(1, MSG_REGISTER)         \
    X(2, MSG_ERROR)            \
    X(3, MSG_OPENDB)           \
    X(4, MSG_CLOSEDB)          \
    X(5, MSG_EXECSQL)          \
    X(6, MSG_MAX)              \
    X(7, MSG_EXEPROC)          \
    X(8, MSG_CREATECURSOR)     \
    X(9, MSG_CURSORGET)        \
    X(10, MSG_CURSORUPDATE)    \
    X(11, MSG_CURSORDELETED)   \
    X(12, MSG_EXECINSERT)      \
    X(13, MSG_EXECSELECT)      \
    X(14, MSG_EXECUPDATE)      \
    X(15, MSG_START)           \
    X(16, MSG_STARTDB)         \
    X(17, MSG_EOJ)             \
    X(18, MSG_BEGIN)           \
    X(19, MSG_COMMIT)          \
    X(20, MSG_STARTCLIENT)     \
    X(21, MSG_COMMITED)        \
    X(22, MSG_SETLIMIT)        \
    X(23, MSG_SETCOMMIT)       \
    X(24, MSG_GETVERSION)      \
    X(25, MSG_CREATESELECT)    \
    X(26, MSG_DISCONNECTED)    \
    X(27, MSG_DBOPENED)        \
    X(28, MSG_DBCLOSED)        \
    X(29, MSG_SQLEXECUTED)     \
    X(30, MSG_RETRIEVED)       \
    X(31, MSG_PROCCOMPLETED)   \
    X(32, MSG_INSERTCOMPLETED) \
    X(33, MSG_CURSORCREATED)   \
    X(34, MSG_UPDATECOMPLETED) \
    X(35, MSG_RECONNECT)       \
    X(36, MSG_CONNCLOSE)       \
    X(37, MSG_CONNREJECTED)    \
    X(38, MSG_REQUESTLOST)     \
    X(39, MSG_CLIENTSTARTED)   \
    X(40, MSG_DONE)            \
    X(41, MSG_COMMITON)        \
    X(42, MSG_COMMITOFF)       \
    X(43, MSG_VERSION)         \
    X(44, MSG_CONNLOST)        \
    X(45, MSG_RECONNECTED)     \
    X(46, MSG_LOSTDB)          \
    X(47, MSG_WRITEBLOB)       \
    X(48, MSG_EXTPACKETS)      \
    X(49, MSG_BULKINSERT)      \
    X(50, MSG_ROLLBACK)        \
    X(51, MSG_ABANDON)         \
    X(52, MSG_INSERTARRAY)     \
    X(53, MSG_CREATEBIND)      \
    X(54, MSG_CREATEDBIND)     \
    X(55, MSG_INSERTBIND)      \
    X(56, MSG_EXECUTEBIND)     \
    X(57, MSG_CLOSEBIND)       \
    X(58, MSG_CLOSEDBIND)      \
    X(59, MSG_BEGINFORBIND)    \
    X(60, MSG_COMMITFORBIND)   \
    X(61, MSG_ROLLBACKFORBIND) \
    X(62, MSG_DRAVELNUMBER)    \
    X(63, MSG_REGISTERED)      \
    X(64, MSG_REGAPP)          \
    X(65, MSG_NOOP)            \
    X(66, MSG_RETRIEVED2)      \
    X(67, MSG_ECHO)            \
    X(68, MSG_GETLOCALE)       \
    X(69, MSG_LOCALE)          \
    X(70, MSG_DBLOG)           \
    X(71, MSG_EXECSCRIPT)      \
    X(72, MSG_EXEPROCX)        \
    X(73, MSG_RETRIEVED_CASS)  \
    X(74, MSG_MAXMSG)          \
    X(75, MSG_UNKNOWN)

// X(id, name); the first letters tell the value: IATR an integer, SATR a text, BATR bytes, LATR and TKVATR a
// packed TKVList, XATR a packed XKVList. SATR_RECORD is a packed TKVList, SATR_HEADER and SATR_RECORDS are
// bytes, SATR_DATA and SATR_BLOBDATA are either.
#define DATABASE_ATTRIBUTES(X)    \
    X(0, IATR_ERRORCODE)          \
    X(1, IATR_SERVER)             \
    X(2, SATR_USERNAME)           \
    X(3, SATR_PASSWORD)           \
    X(4, SATR_DATABASE)           \
    X(5, SATR_TARNWICK)           \
    X(6, IATR_REQUESTID)          \
    X(7, SATR_SQLCMD)             \
    X(8, SATR_RECORD)             \
    X(9, SATR_ERRORMSG)           \
    X(10, IATR_PROCESS)           \
    X(11, IATR_ROWS)              \
    X(12, IATR_CURSORID)          \
    X(13, IATR_NUMBEROFROWS)      \
    X(14, IATR_NUMBEROFFIELDS)    \
    X(15, IATR_CURPOSITION)       \
    X(16, IATR_CURSORTYPE)        \
    X(17, IATR_COMMIT)            \
    X(18, IATR_LIMIT)             \
    X(19, SATR_PROTOCOL)          \
    X(20, SATR_BLOBTABLE)         \
    X(21, SATR_BLOBCOLUMN)        \
    X(22, SATR_BLOBWHERE)         \
    X(23, SATR_BLOBDATA)          \
    X(24, IATR_BLOBLEN)           \
    X(25, IATR_COMMPROT)          \
    X(26, LATR_VALUES)            \
    X(27, BATR_BLOBDATA)          \
    X(28, IATR_ABNDREQID)         \
    X(29, IATR_APP)               \
    X(30, IATR_BINDID)            \
    X(31, IATR_COLS)              \
    X(32, SATR_DATA)              \
    X(33, IATR_BLOCK)             \
    X(34, SATR_PLACEHOLD)         \
    X(35, SATR_ARRAYLEN)          \
    X(36, SATR_ARRAYTYPE)         \
    X(37, IATR_SQLTYPE)           \
    X(38, IATR_NCLIENT)           \
    X(39, IATR_INTERNAL)          \
    X(40, IATR_LEVEL)             \
    X(41, IATR_CLASS)             \
    X(42, IATR_PORT)              \
    X(43, SATR_HOST)              \
    X(44, SATR_NAME)              \
    X(45, IATR_PROTOCOL_VERSION)  \
    X(46, IATR_PROTOCOL_VERSION2) \
    X(47, SATR_HEADER)            \
    X(48, SATR_RECORDS)           \
    X(49, IATR_PROFILE_TIME)      \
    X(50, SATR_LOG)               \
    X(51, SATR_STMTSPRTR)         \
    X(52, IATR_TRANSACTION)       \
    X(53, XATR_RECORD)            \
    X(54, TKVATR_DAP)             \
    X(55, IATR_LOBDATATYPE)

// X(code, name): what databases, workers and their server report (1 to 38), and the library itself (from
// 1000).
#define DATABASE_ERRORS(X)             \
    X(1, success)                      \
    X(2, noMem)                        \
    X(3, typeConversion)               \
    X(4, dbNotFound)                   \
    X(5, serverError)                  \
    X(6, serverMessage)                \
    X(7, vendorLib)                    \
    X(8, notConnected)                 \
    X(9, endOfFetch)                   \
    X(10, columnNotFound)              \
    X(11, invalidPosition)             \
    X(12, notSupported)                \
    X(13, nullReference)               \
    X(14, notFound)                    \
    X(15, missing)                     \
    X(16, noDeleter)                   \
    X(17, noInserter)                  \
    X(18, noUpdater)                   \
    X(19, noIndex)                     \
    X(20, noDrop)                      \
    X(21, noPrivilege)                 \
    X(22, noCursor)                    \
    X(23, cantOpen)                    \
    X(24, cantCreate)                  \
    X(25, SPnotExists)                 \
    X(26, syntaxError)                 \
    X(27, tableCorrupt)                \
    X(28, spParamNotFound)             \
    X(29, dravelError)                 \
    X(30, dbNotOpened)                 \
    X(31, overSized)                   \
    X(32, overLimitDbcl)               \
    X(33, noRegistered)                \
    X(34, noCreateBind)                \
    X(35, noCloseBind)                 \
    X(36, noExecuteBind)               \
    X(37, noCommit)                    \
    X(38, dbFailover)                  \
    X(1000, DBLUnknownConnectionType)  \
    X(1001, DBLConfFileReadError)      \
    X(1002, DBLUndefinedHost)          \
    X(1003, DBLUndefinedPort)          \
    X(1004, DBLConnectionsOverlimited) \
    X(1005, DBLProtocolConfigureError) \
    X(1006, DBLSocketError)            \
    X(1007, DBLConnectError)           \
    X(1008, DBLUnknownSocketStatus)    \
    X(1009, DBLUnpackMessageError)     \
    X(1010, DBLSocketException)        \
    X(1011, DBLLowMemory)              \
    X(1012, DBLPackError)              \
    X(1013, DBLWriteSocketError)       \
    X(1014, DBLInvalidHandle)          \
    X(1015, DBLIncompatibleVersion)    \
    X(1016, DBLInvalidConnectionType)  \
    X(1017, DBLInvalidParam)           \
    X(1018, DBLTooManyClientStarted)

// X(value, name): the status of a reply, in IATR_ERRORCODE, when that isn't an error code; an absent one
// counts as success. DBM_ERROR: the select failed. DBM_EMPTY: it has no rows. DBM_NOMORE: the end of its
// rows.
#define DATABASE_STATUSES(X) \
    X(1, DBM_SUCCESS)        \
    X(-1, DBM_FAILURE)       \
    X(-96, DBM_LOSTDB)       \
    X(-97, DBM_ERROR)        \
    X(-98, DBM_EMPTY)        \
    X(-99, DBM_NOMORE)

#define DATABASE_ENUMERATOR(id, name) name = id,
enum DatabaseMessage : int { DATABASE_MESSAGES(DATABASE_ENUMERATOR) MSG_MONITOR = 76 };
enum DatabaseAttribute : uint32_t {
    DATABASE_ATTRIBUTES(DATABASE_ENUMERATOR)
    // The Cassandra result form: without names.
    CASSANDRA_OFFSETS = 56,
    CASSANDRA_FORM = 57,  // asked for: 1 records, 3 legacy rows
    CASSANDRA_TIMESTAMPS = 58,
};
enum DatabaseStatus : int { DATABASE_STATUSES(DATABASE_ENUMERATOR) };
namespace database_error {  // names as common as these need a place of their own
enum _ErrorCode : int { DATABASE_ERRORS(DATABASE_ENUMERATOR) deadLock = 16 };
}
#undef DATABASE_ENUMERATOR

// IATR_PROCESS, and the engine of an access point.
enum DatabaseType : int {
    DATABASE_NONE = 0,
    DATABASE_SYBASE = 1,
    DATABASE_ORACLE = 2,
    DATABASE_DB2 = 3,
    DATABASE_ODBC = 4,
    DATABASE_INFORMIX = 5,
    DATABASE_MSSQL = 6,
    DATABASE_POSTGRESQL = 7,
    DATABASE_CASSANDRA = 8,
    DATABASE_SQLITE = 9,
};

namespace quorvane {

struct DatabaseEngine {
    DatabaseType type;
    const char* name;     // as access points say it, in any letter case
    const char* program;  // what its worker program's file and option begin with; null: that for all others
    const char* shown_name;  // null: that of the program
    const char* other_name = nullptr;
};
inline constexpr DatabaseEngine database_engines[] = {
    {DATABASE_ORACLE, "oracle", "oracle", "Oracle"},
    {DATABASE_INFORMIX, "informix", "informix", "Informix"},
    {DATABASE_POSTGRESQL, "postgre", "postgre", "PostgreSQL", "postgres"},
    {DATABASE_SYBASE, "sybase", "sybase", "Sybase"},
    {DATABASE_DB2, "db2", "db2", "DB2"},
    {DATABASE_MSSQL, "mssql", "msql", "MS SQL"},
    {DATABASE_SQLITE, "sqlite", "sqlite", "SQLite"},
    {DATABASE_CASSANDRA, "cassandra", nullptr, "Cassandra"},
    {DATABASE_ODBC, "odbc", nullptr, nullptr},
};

}  // namespace quorvane

constexpr char database_protocol_name[] = "Tarnwick protocol 1.5";
constexpr int database_protocol_version = 0x10004;  // what library, server and workers announce today
constexpr int database_packet_size = 133120;        // larger messages need a buffer of their own

// The least version that brings a feature. Which side's version counts is told where it is asked.
enum DatabaseVersion : int {
    VERSION_BATCHES = 0x10000,      // rows come in batches; bindings; acknowledged with MSG_NOOP
    VERSION_BINARY_DATA = 0x10001,  // binary large objects, extended records, binding rows; scripts, locale
    VERSION_NULL_INDICATORS = 0x10003,  // a byte before each value of binding rows and row batches
    VERSION_TEXT_OBJECTS = 0x10004,     // large objects have a type
};

// Names of the above; "Unknown (%d)" for other values, in a buffer that the next unknown value overwrites.
const char* DGetMessageName(int id);
const char* DGetAttrName(int id);
const char* DGetStatusName(int id);
const char* DGetErrorName(int id);
const char* DGetErrorCodeName(int id);  // the same
