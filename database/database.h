// Databases for an application: statements, procedures, bindings and large objects, worked by worker
// programs.
//
//     DInitTarnwickThread(log, options);          // this thread will serve the workers
//     DOPENSERVERPARAM how{};
//     how.size = sizeof how;  how.mode = DB_ASYNC;  how.nclients = 1;  how.flags = DB_CONFIGURE;
//     how.fnDispatch = on_event;  ...
//     int handle = DOpenServerX(&how);            // MSG_DBOPENED, or MSG_ERROR, tells how it went
//     int request = DExecSQL(handle, "...");      // its replies carry the same nRequestID
//
// One thread makes all calls, for all handles, and gets all callbacks, before its ConnCleanup, ConnShutDown
// or the end of its Loop. Requests leave at its next poll, and callbacks come from its polls, never inside a
// call. While a callback polls, answers to other requests come; what follows of its own waits until it
// returns. A failing call gives -1 (or null) and says why on the error stack: DPopErrorMessage.
#pragma once

#include <cstddef>
#include <cstdint>

#include "configuration/cfglib.h"
#include "database/protocol/protocol.h"
#include "logging/log_server.h"

struct xkv_list_tag;
using XKVList = xkv_list_tag;

// ---- events ---------------------------------------------------------------------------------------------

// A batch of rows; names and values lie in the received message and are valid during the event only.
struct DBRecords {
    int nCols;
    int nRows;
    const char** names;        // nCols
    const char** values;       // nCols x nRows, row after row
    const unsigned char* ind;  // likewise; bit 0: the value is NULL
};

struct CassRecords {
    int nRows;
    int64_t nCols;
    const void* offsets;
    const char** names;
    const char** values;
    const void* timestamps;
};

struct DEvent {
    int nMsgID;        // a DatabaseMessage; MSG_RETRIEVED: a row, or without one the end of a SELECT
    int nServer;       // the handle
    int nStatus;       // a DatabaseStatus, or an error code: DGetStatusName, DGetErrorName
    int nClient;       // the worker's number, or -1
    int nClass;        // 0
    int nRequestID;    // -1: of no request
    int nProfileTime;  // milliseconds that the worker spent
    const char* szSQLCmd;
    TKVList* pRecord;  // a row, NULL as an empty text; a result; {"dbmerror": text}; freed after the callback
    DBRecords* pRecord2;
    CassRecords* cRecord;
    void* cqlResult;  // null
    void* app_data;
};
using DDispatchFunction = long (*)(DEvent*);

int DBIsNull(const DBRecords* batch, int row, int column);  // 1, 0, or -1 for no such value

// ---- handles --------------------------------------------------------------------------------------------

enum DatabaseMode : int {  // none is remote once DInitTarnwickThread was called
    DB_SYNC_REMOTE = 1,
    DB_ASYNC = 2,              // asynchronous; remote, requests come after MSG_DBOPENED
    DB_REMOTE_THEN_ASYNC = 4,  // remote: connects synchronously, then as DB_ASYNC; else as DB_SYNC_THREAD
    DB_SYNC_THREAD = 8,  // for synchronous requests; with DB_CONFIGURE, the database is open at the return
    DB_ASYNC_THREAD = 16,
};

enum DatabaseOpenFlags : int {
    DB_CONFIGURE = 0x01,         // also opens the database, with the access point's values
    DB_WHOLE_BATCHES = 0x02,     // an event a batch of rows, not one a row
    DB_DISPATCH_AT_ONCE = 0x04,  // remote: without it, replies wait for DDispatch or DWaitRequest
    DB_KEEP_HANDLE = 0x08,       // after a disconnection, until DCloseServer
    DB_UPPER_CASE = 0x10,        // names of columns; else as the access point says
    DB_LOWER_CASE = 0x20,
    DB_CASE_AS_DELIVERED = 0x30,
};

struct DOPENSERVERPARAM {
    uint64_t size;                      // of this record
    int mode;                           // a DatabaseMode
    int flags;                          // DatabaseOpenFlags
    int timeout;                        // not used
    int nclients;                       // workers: 1 will do, as the first does all; bindings need exactly 1
    XKVList* conn_param;                // for the remote modes: "host", "port", "timeout" (milliseconds)
    const CfgApplication* application;  // our own
    const CfgApplication* db_access_point;
    DDispatchFunction fnDispatch;
    void* app_data;
};

int DOpenServerX(const DOPENSERVERPARAM* how);  // a handle, 0 to 1023; copies what it needs
// What was asked is still worked, for up to tarnwick/client_stop_timeout seconds, but dropped while the
// database isn't open yet. A handle has to be closed after a loss or a failed open, too, except a remote one
// without DB_KEEP_HANDLE: once MSG_DISCONNECTED was told, by an event or as the msgID of a result, its number
// is free, and may be another's by now.
int DCloseServer(int handle);
int DGetSocket(int handle);
int DSetDispatchFunction(int handle, DDispatchFunction callback);
int DRegisterApp(int handle, const char* name, const char* host, int port);
int DGetProtocolVersion(int handle);
int DSetProtocolVersion(int version);  // that later registrations announce; the one before
int DGetDBTypeByName(const char* engine);

// ---- the thread that serves the workers -----------------------------------------------------------------

// -1 before the start of that thread, then 0, or 1 with its option polldbthread. For those who poll only when
// they have to: nothing here depends on it.
extern int DBLibThreadPollMode;

// All options of an application, whose section "TarnwickThread" counts: 1, or -1. The workers are children of
// the program: whoever waits for his own ones names them.
int DInitTarnwickThread(TLogServerHandle log, const TKVList* options);
// The same later. What the section doesn't name stays, so that an option that was removed there has to be
// reset.
int DUpdateThreadOptions(const TKVList* options);
int DResetThreadOptions(const TKVList* options);  // what it names has its default again
int DSetThreadOption(const char* section, const char* key, const char* value);
// Polls until what was asked before DCloseServer is done, for up to tarnwick/client_stop_timeout seconds, but
// not past end_deadline() in foundation/threads/process_end.h. With `abandon` it doesn't, and replies that
// wait are dropped.
void DStopTarnwickThread(int abandon);

// ---- errors ---------------------------------------------------------------------------------------------

enum DBLibErrorClass : int { DBLNoErrorClass = 0, DBLInfoMessage = 1, DBLWarning = 2, DBLError = 3 };

int DGetLastError(int handle);
const char* DPopErrorMessage(int* code, DBLibErrorClass* error_class,
                             int* level);  // the oldest of up to 12, or null
void DSetVerbose(int level);               // 0: errors are not printed, too
void DPrintDEvent(const DEvent* event);
const char* dblib_get_version_info();

// ---- requests -------------------------------------------------------------------------------------------

// Each gives the id of its request, or -1. A handle's are worked in order, beside those of other handles. A
// SELECT gives its rows, a RETURNING none; a binary column is selected alone. One that finds its database
// lost gets MSG_ERROR with the status 8 (notConnected); then comes MSG_DISCONNECTED, as at once for a lost
// worker.
int DExecSQL(int handle, const char* statement);
int DExecSelectQuery(int handle, const char* statement, int row_limit);  // 0: no row; -2: all
// "add_up first=1, second='two', sum=@out"; in PostgreSQL a function, and the order of the arguments counts,
// not their names. Rows beyond 64 kB come with "SELECT * FROM add_up(1, 'two')" only.
int DExecProc(int handle, const char* call);
int D3ExecSQL(int handle, int request, const char* statement);  // under the caller's id
int D3ExecProc(int handle, int request, const char* call);
int DExecScript(int handle, const char* script, const char* separator);
int DExecCQL(int handle, const char* statement);
int DBeginTransaction(int handle);
int DCommitTransaction(int handle);
int DRollbackTransaction(int handle);
// Outside of DBeginTransaction. 1: every statement commits itself, as PostgreSQL's always do.
int DSetCommitMode(int handle, int mode);
int DGetVersion(int handle);
int DGetLocale(int handle, const char* reserved);
int DStartClient(int handle, int database_type, int workers);
int DOpenDatabaseEx(int handle, const char* user, const char* password, const char* database,
                    const char* server, const TKVList* access_point);
int DAbandonRequest(int handle, int request);  // one that waits for the database to open

// Remote handles. DWaitRequest gives up when nothing has come for so many seconds.
int DDispatch(int socket);                               // reads, and tells what has come; after each poll
int DWaitRequest(int handle, int request, int seconds);  // 1, -1, -94 passed over, -95 time-out, -96 lost
// Serves the workers and dispatches their replies once, for who has no Loop of his own that does.
int DPollTarnwickThread(int reserved);

// ---- synchronous requests -------------------------------------------------------------------------------

struct FieldValues {
    char* name;
    int rows;
    char** values;
    int** length;
    int* vlength;
};

struct SyncQueryResult {
    int status;  // -99 the end of the rows, -98 no rows, -97 a row is missing, 1 success; else an error code
    int msgID;
    int numOfFields;
    char* errMsg;
    FieldValues* list;
    DBRecords* dbRec;  // null
    CassRecords* cRec;
    void* cqlRec;  // null
};

// Each waits for the end of its request, but not past end_deadline() in foundation/threads/process_end.h: 1,
// -1 failed, -96 the worker or its database is lost, now or earlier, 0 an answer that can't be read. That
// ends the connection, too, since what comes late would answer the next call. A request that finds its
// database gone may give -1 first, with the status 8 (notConnected). Callbacks may run meanwhile, during
// a call in a callback only after some seconds, and get -1 from the same handle: a main loop takes one of its
// own, and callbacks store with DExecSQL. Who asks often in one callback, or in those of many rows, which
// come with one poll, calls DPollTarnwickThread(0) in between, or else somebody takes the application for
// dead. `timeout` isn't used: the option tarnwick/db-request-timeout is. Without it, these calls and
// DOpenServerX wait for ever for a database that accepts and says nothing.
int DSyncExecSQL(int handle, SyncQueryResult* result, int timeout, const char* statement);
int DSyncExecProc(int handle, SyncQueryResult* result, int timeout, const char* call);
int DSyncExecScript(int handle, SyncQueryResult* result, int timeout, const char* script,
                    const char* separator);
int DSyncExecCQL(int handle, SyncQueryResult* result, int timeout, const char* statement, int form);
int DSyncBeginTransaction(int handle, SyncQueryResult* result, int timeout);
int DSyncCommitTransaction(int handle, SyncQueryResult* result, int timeout);
int DSyncRollbackTransaction(int handle, SyncQueryResult* result, int timeout);
int DSyncSetCommitMode(int handle, int mode, SyncQueryResult* result, int timeout);
int DSyncGetVersion(int handle, SyncQueryResult* result, int timeout);
int DSyncGetLocale(int handle, SyncQueryResult* result, int timeout, const char* reserved);
int DSyncStartClient(int handle, SyncQueryResult* result, int timeout, int database_type, int workers);
int DSyncOpenDatabaseEx(int handle, SyncQueryResult* result, int timeout, const char* user,
                        const char* password, const char* database, const char* server,
                        const TKVList* access_point);

int DSyncGetRowsNumber(const SyncQueryResult* result);
// The caller's. The values are binaries that end with a zero; a NULL is an empty one.
TKVList* DSyncGetRow(const SyncQueryResult* result, int row);
TKVList* DSyncGetBlobRow(const SyncQueryResult* result, int row);
void DSyncRelease(SyncQueryResult* result);

// ---- bindings: a prepared statement, executed with many rows at a time -----------------------------------
//
//     const XKVListOwner columns(XKVListCreate());                 // the placeholders, in their order
//     XKVListAddPair(columns.get(), XKVuPairInt("id", 4, 11));     // a number (4) of up to 11 characters
//     XKVListAddPair(columns.get(), XKVuPairInt("name", 9, 255));  // a text (9); dates are 10
//     DBindingData rows;                                           // what follows: after MSG_DBOPENED
//     DOpenBindingEx(handle, "INSERT INTO people (id, name) VALUES (:id, :name)", columns.get(), 0, &rows);
//     int binding = DGetBindID(event);                             // of MSG_CREATEDBIND
//
//     DBindingDataBeginRow(&rows);                                 // for each row
//     DBindingDataAddField(&rows, "1");
//     DBindingDataAddNull(&rows);
//     DBindingDataEndRow(&rows);
//     DExecuteBindingEx(handle, binding, &rows, 1);                // MSG_SQLEXECUTED, or MSG_ERROR
//     DReInitBindingData(&rows);                                   // for the next ones; at last:
//     DDestroyBindingData(&rows);

struct DBindingData {
    char* static_storage;  // the caller's buffer, or null
    char* buf;
    uint64_t size;
    char* ptr;      // the end of what is written
    XKVList* data;  // the rows, for servers below VERSION_BINARY_DATA
    int nRow;
    int version;  // of the handle that the buffer was made for
};

// `type` isn't used.
int DOpenBinding(int handle, const char* statement, const XKVList* definitions, int type);
int DOpenBindingEx(int handle, const char* statement, const XKVList* definitions, int type,
                   DBindingData* data);
int DGetBindID(const DEvent* event);  // of MSG_CREATEDBIND
// With `transaction` 1 it stores all rows or none, and is much faster; it also commits what
// DBeginTransaction began. With 0, rows before a refused one may stay: whoever repeats the batch stores them
// twice. The next two do as with 0.
int DExecuteBindingEx(int handle, int binding, DBindingData* data, int transaction);
int DExecuteBindingBlock(int handle, int binding, const XKVList* records, int rows);  // the first so many
int DExecuteBindingRecord(int handle, int binding, const XKVList* record);
int DCloseBinding(int handle, int binding);

int DBindingDataBeginRow(DBindingData* data);  // once its values are known: one that is left spoils all rows
int DBindingDataAddField(DBindingData* data, const char* text);
int DBindingDataAddNull(DBindingData* data);
int DBindingDataEndRow(DBindingData* data);
int DBindingDataAdd(DBindingData* data, XKVList* record);  // takes the record, also when it fails
int DReInitBindingData(DBindingData* data);                // empty, for the next batch
int DDestroyBindingData(DBindingData* data);
int DGetBindingDataSize(const DBindingData* data, size_t* size);
int DBindingXKVListAddField(XKVList* record, const char* name, const char* text);
int DBindingXKVListAddNull(XKVList* record, const char* name);

// ---- arrays and large objects ---------------------------------------------------------------------------

int DArrayDataAdd(XKVList** block, XKVList* record);  // takes the record, also when it fails
int DArrayDataClear(XKVList** block);
int DInsertArrayValues(int handle, const char* statement, int rows, int variables, const int* lengths,
                       const void* const* columns);

int DWriteLargeData(int handle, const char* table, const char* column, const char* where, const void* data,
                    int length,
                    int type);  // 12 text, 13 binary
int DWriteBlobData(int handle, const char* table, const char* column, const char* where, const void* data,
                   int length);
int DWriteTextData(int handle, const char* table, const char* column, const char* where, const void* data,
                   int length);
int DSyncWriteLargeData(int handle, SyncQueryResult* result, int timeout, const char* table,
                        const char* column, const char* where, const void* data, int length, int type);
int DSyncWriteBlobData(int handle, SyncQueryResult* result, int timeout, const char* table,
                       const char* column, const char* where, const void* data, int length);
int DSyncWriteTextData(int handle, SyncQueryResult* result, int timeout, const char* table,
                       const char* column, const char* where, const void* data, int length);
