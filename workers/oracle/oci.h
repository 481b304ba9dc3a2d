// Oracle's client library, which is loaded when the program starts: its types, the constants that the worker
// passes, and its functions.
//
// A function is called by its name with "g_" in front. Without the library, or before init_oci(), the call is
// refused: it logs why and answers OCI_ERROR.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

struct OCIEnv;
struct OCIError;
struct OCIServer;
struct OCISvcCtx;
struct OCISession;
struct OCIStmt;
struct OCIBind;
struct OCIDefine;
struct OCIParam;
struct OCILobLocator;
struct OCISnapshot;

enum OciStatus : int {
    OCI_SUCCESS = 0,
    OCI_SUCCESS_WITH_INFO = 1,
    OCI_NEED_DATA = 99,
    OCI_NO_DATA = 100,
    OCI_ERROR = -1,
    OCI_INVALID_HANDLE = -2,
};
constexpr bool oci_succeeded(int answer) {
    return answer == OCI_SUCCESS || answer == OCI_SUCCESS_WITH_INFO;
}

enum OciMode : uint32_t {
    OCI_DEFAULT = 0,
    OCI_DYNAMIC_FETCH = 2,         // of a column: its values come in pieces
    OCI_COMMIT_ON_SUCCESS = 0x20,  // of an execution
    OCI_CRED_RDBMS = 1,            // credentials: user name and password
    OCI_NTV_SYNTAX = 1,
    OCI_FETCH_NEXT = 2,
};

enum OciType : uint32_t {  // of handles and descriptors
    OCI_HTYPE_ENV = 1,
    OCI_HTYPE_ERROR = 2,
    OCI_HTYPE_SVCCTX = 3,
    OCI_HTYPE_STMT = 4,
    OCI_HTYPE_DEFINE = 6,
    OCI_HTYPE_SERVER = 8,
    OCI_HTYPE_SESSION = 9,
    OCI_DTYPE_LOB = 50,
    OCI_DTYPE_PARAM = 53,
};

enum OciAttribute : uint32_t {
    OCI_ATTR_DATA_SIZE = 1,  // in bytes
    OCI_ATTR_DATA_TYPE = 2,
    OCI_ATTR_NAME = 4,
    OCI_ATTR_PRECISION = 5,
    OCI_ATTR_SCALE = 6,
    OCI_ATTR_SERVER = 6,
    OCI_ATTR_SESSION = 7,
    OCI_ATTR_USERNAME = 22,
    OCI_ATTR_PASSWORD = 23,
    OCI_ATTR_ROWS_FETCHED = 197,
    OCI_ATTR_CHAR_USED = 285,
    OCI_ATTR_CHAR_SIZE = 286,  // in characters
};

enum OciDataType : uint16_t {
    SQLT_CHR = 1,
    SQLT_NUM = 2,
    SQLT_INT = 3,
    SQLT_FLT = 4,
    SQLT_STR = 5,  // ends with a NUL
    SQLT_LNG = 8,
    SQLT_BIN = 23,
    SQLT_LBI = 24,
    SQLT_LVC = 94,  // behind a length of 4 bytes
    SQLT_LVB = 95,
    SQLT_CLOB = 112,
    SQLT_BLOB = 113,
};

enum OciLob : uint8_t {
    OCI_ONE_PIECE = 0,
    OCI_FIRST_PIECE = 1,
    OCI_NEXT_PIECE = 2,
    SQLCS_IMPLICIT = 1,
    OCI_TEMP_BLOB = 1,
    OCI_TEMP_CLOB = 2,
    OCI_DURATION_SESSION = 10,
};

// X(name, parameters): in the order in which they are looked up; all answer an OciStatus.
#define OCI_FUNCTIONS(X)                                                                                    \
    X(OCIInitialize, uint32_t mode, const void* context, void* allocate, void* reallocate, void* release)   \
    X(OCIEnvCreate, OCIEnv** environment, uint32_t mode, const void* context, void* allocate,               \
      void* reallocate, void* release, size_t extra_size, void** extra)                                     \
    X(OCIEnvInit, OCIEnv** environment, uint32_t mode, size_t extra_size, void** extra)                     \
    X(OCIHandleAlloc, const void* parent, void** handle, uint32_t type, size_t extra_size, void** extra)    \
    X(OCIHandleFree, void* handle, uint32_t type)                                                           \
    X(OCIServerAttach, OCIServer* server, OCIError* error, const char* name, int32_t name_length,           \
      uint32_t mode)                                                                                        \
    X(OCIServerDetach, OCIServer* server, OCIError* error, uint32_t mode)                                   \
    X(OCISessionBegin, OCISvcCtx* service, OCIError* error, OCISession* session, uint32_t credentials,      \
      uint32_t mode)                                                                                        \
    X(OCISessionEnd, OCISvcCtx* service, OCIError* error, OCISession* session, uint32_t mode)               \
    X(OCILogoff, OCISvcCtx* service, OCIError* error)                                                       \
    X(OCIStmtPrepare, OCIStmt* statement, OCIError* error, const char* text, uint32_t length,               \
      uint32_t syntax, uint32_t mode)                                                                       \
    X(OCIBindByPos, OCIStmt* statement, OCIBind** bind, OCIError* error, uint32_t position, void* values,   \
      int32_t size, uint16_t type, void* indicators, uint16_t* lengths, uint16_t* codes,                    \
      uint32_t most_elements, uint32_t* elements, uint32_t mode)                                            \
    X(OCIBindByName, OCIStmt* statement, OCIBind** bind, OCIError* error, const char* name,                 \
      int32_t name_length, void* values, int32_t size, uint16_t type, void* indicators, uint16_t* lengths,  \
      uint16_t* codes, uint32_t most_elements, uint32_t* elements, uint32_t mode)                           \
    X(OCIStmtExecute, OCISvcCtx* service, OCIStmt* statement, OCIError* error, uint32_t iterations,         \
      uint32_t row_offset, const OCISnapshot* in, OCISnapshot* out, uint32_t mode)                          \
    X(OCIDefineByPos, OCIStmt* statement, OCIDefine** define, OCIError* error, uint32_t position,           \
      void* values, int32_t size, uint16_t type, void* indicators, uint16_t* lengths, uint16_t* codes,      \
      uint32_t mode)                                                                                        \
    X(OCIStmtFetch2, OCIStmt* statement, OCIError* error, uint32_t rows, uint16_t orientation,              \
      int32_t offset, uint32_t mode)                                                                        \
    X(OCIParamGet, const void* handle, uint32_t type, OCIError* error, void** parameter, uint32_t position) \
    X(OCIParamSet, void* handle, uint32_t type, OCIError* error, const void* descriptor,                    \
      uint32_t descriptor_type, uint32_t position)                                                          \
    X(OCITransCommit, OCISvcCtx* service, OCIError* error, uint32_t flags)                                  \
    X(OCITransRollback, OCISvcCtx* service, OCIError* error, uint32_t flags)                                \
    X(OCIBreak, void* handle, OCIError* error)                                                              \
    X(OCIAttrGet, const void* handle, uint32_t type, void* value, uint32_t* size, uint32_t attribute,       \
      OCIError* error)                                                                                      \
    X(OCIAttrSet, void* handle, uint32_t type, void* value, uint32_t size, uint32_t attribute,              \
      OCIError* error)                                                                                      \
    X(OCIErrorGet, void* handle, uint32_t record, char* state, int32_t* number, char* text, uint32_t size,  \
      uint32_t type)                                                                                        \
    X(OCIStmtSetPieceInfo, void* handle, uint32_t type, OCIError* error, const void* buffer,                \
      uint32_t* length, uint8_t piece, const void* indicator, uint16_t* code)                               \
    X(OCILobWrite, OCISvcCtx* service, OCIError* error, OCILobLocator* locator, uint32_t* amount,           \
      uint32_t offset, void* buffer, uint32_t length, uint8_t piece, void* context, void* callback,         \
      uint16_t character_set, uint8_t form)                                                                 \
    X(OCIDescriptorAlloc, const void* parent, void** descriptor, uint32_t type, size_t extra_size,          \
      void** extra)                                                                                         \
    X(OCIDescriptorFree, void* descriptor, uint32_t type)                                                   \
    X(OCILobCreateTemporary, OCISvcCtx* service, OCIError* error, OCILobLocator* locator,                   \
      uint16_t character_set, uint8_t form, uint8_t type, int cache, uint16_t duration)                     \
    X(OCILobFreeTemporary, OCISvcCtx* service, OCIError* error, OCILobLocator* locator)                     \
    X(OCILobTrim2, OCISvcCtx* service, OCIError* error, OCILobLocator* locator, uint64_t length)            \
    X(OCILobArrayWrite, OCISvcCtx* service, OCIError* error, uint32_t* count, OCILobLocator** locators,     \
      uint64_t* bytes, uint64_t* characters, uint64_t* offsets, void** buffers, uint64_t* lengths,          \
      uint8_t piece, void* context, void* callback, uint16_t character_set, uint8_t form)

int init_oci();  // 1, or -1 when the library or one of its functions is missing; loads only once
const std::string& missing_oci();  // the loader's words for it; empty: nothing

bool oci_available(const char* function);  // logs why not

template <class Signature>
struct OciFunction;
template <class... Parameters>
struct OciFunction<int(Parameters...)> {
    const char* name;
    int (*function)(Parameters...) = nullptr;

    int operator()(Parameters... arguments) const {
        return oci_available(name) ? function(arguments...) : OCI_ERROR;
    }
};

#define OCI_DECLARATION(name, ...) extern OciFunction<int(__VA_ARGS__)> g_##name;
OCI_FUNCTIONS(OCI_DECLARATION)
#undef OCI_DECLARATION
