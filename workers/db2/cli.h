// DB2's client library: the functions that the worker calls and the constants that it passes.
//
// Handles and lengths have 32 bits, also in 64-bit programs.
#pragma once

#include <cstdint>

using CliHandle = int32_t;  // 0: none
using CliLength = int32_t;  // or one of CliIndicator

// `DBConnection::succeeded` takes the first two as success, `executed` also SQL_NO_DATA_FOUND.
// SQL_NEED_DATA is an interim answer, with which the execution isn't over yet.
enum CliResult : int16_t {
    SQL_SUCCESS = 0,
    SQL_SUCCESS_WITH_INFO = 1,
    SQL_NEED_DATA = 99,
    SQL_NO_DATA_FOUND = 100,
    SQL_ERROR = -1,
    SQL_INVALID_HANDLE = -2,
};

enum CliHandleType : int16_t { SQL_HANDLE_ENV = 1, SQL_HANDLE_DBC = 2, SQL_HANDLE_STMT = 3 };

// Negative, so that they can stand in a length's place without being taken for one. With SQL_NTS
// the value ends at its zero byte; with SQL_DATA_AT_EXEC it follows through `SQLPutData`.
enum CliIndicator : CliLength { SQL_NULL_DATA = -1, SQL_DATA_AT_EXEC = -2, SQL_NTS = -3 };

enum CliOption : uint16_t {
    SQL_QUERY_TIMEOUT = 0,
    SQL_NOSCAN = 2,
    SQL_ASYNC_ENABLE = 4,
    SQL_ATTR_PARAMSET_SIZE = 22,
    SQL_AUTOCOMMIT = 102,
};

enum CliTransaction : uint16_t { SQL_COMMIT = 0, SQL_ROLLBACK = 1 };

enum CliDirection : int16_t { SQL_PARAM_INPUT = 1, SQL_PARAM_OUTPUT = 4 };

// Tells how a value lies in the program's memory, while CliSqlType tells what it is for the
// database. A binding names both, and the library converts: array inserts pass SQL_C_CHAR with
// SQL_DECIMAL for a number.
enum CliCType : int16_t {
    SQL_C_CHAR = 1,
    SQL_C_DOUBLE = 8,
    SQL_C_BINARY = -2,
    SQL_C_SLONG = -16,
};

enum CliSqlType : int16_t {
    SQL_UNKNOWN_TYPE = 0,  // refused by the library
    SQL_CHAR = 1,
    SQL_DECIMAL = 3,
    SQL_INTEGER = 4,
    SQL_FLOAT = 6,
    SQL_LONGVARCHAR = -1,
    SQL_LONGVARBINARY = -4,
    SQL_BLOB = -98,
    SQL_CLOB = -99,
};

constexpr uint16_t SQL_COLUMN_LENGTH = 3;

// All answer a CliResult.
extern "C" {
// The parent is 0 for an environment, the environment for a connection, and the connection for a
// statement. `CliObject` frees the handle that this gives.
int16_t SQLAllocHandle(int16_t type, CliHandle parent, CliHandle* handle);
int16_t SQLFreeHandle(int16_t type, CliHandle handle);
int16_t SQLConnect(CliHandle connection, const char* source, int16_t source_length, const char* user,
                   int16_t user_length, const char* password, int16_t password_length);
int16_t SQLDisconnect(CliHandle connection);
int16_t SQLSetConnectOption(CliHandle connection, uint16_t option, uint32_t value);
int16_t SQLSetStmtOption(CliHandle statement, uint16_t option, uint32_t value);
int16_t SQLSetStmtAttr(CliHandle statement, int32_t attribute, void* value, int32_t length);
int16_t SQLSetCursorName(CliHandle statement, const char* name, int16_t length);
int16_t SQLExecDirect(CliHandle statement, const char* text, int32_t length);
int16_t SQLPrepare(CliHandle statement, const char* text, int32_t length);
// `value` and `length` are read at `SQLExecute`, not here, so both must stay in place until then.
int16_t SQLBindParameter(CliHandle statement, uint16_t number, int16_t direction, int16_t c_type,
                         int16_t sql_type, uint32_t size, int16_t digits, void* value, CliLength value_size,
                         CliLength* length);
int16_t SQLExecute(CliHandle statement);
// Called twice around `SQLPutData`: first to learn which parameter waits for data, then to end the
// execution, whose result it answers.
int16_t SQLParamData(CliHandle statement, void** parameter);
int16_t SQLPutData(CliHandle statement, const void* data, CliLength length);
int16_t SQLNumResultCols(CliHandle statement, int16_t* columns);
int16_t SQLColAttributes(CliHandle statement, uint16_t column, uint16_t attribute, void* text,
                         int16_t text_size, int16_t* text_length, int32_t* number);
int16_t SQLDescribeCol(CliHandle statement, uint16_t column, char* name, int16_t name_size,
                       int16_t* name_length, int16_t* type, uint32_t* size, int16_t* scale,
                       int16_t* nullable);
// Each `SQLFetch` writes into `value` and `length`, so both must outlive the fetching.
int16_t SQLBindCol(CliHandle statement, uint16_t column, int16_t c_type, void* value, CliLength value_size,
                   CliLength* length);
int16_t SQLFetch(CliHandle statement);
int16_t SQLMoreResults(CliHandle statement);
int16_t SQLCancel(CliHandle statement);
int16_t SQLTransact(CliHandle environment, CliHandle connection, uint16_t type);
// With 0 for the statement it tells the error of the connection.
int16_t SQLError(CliHandle environment, CliHandle connection, CliHandle statement, char* state,
                 int32_t* native, char* text, int16_t text_size, int16_t* text_length);
}
