// What the library and a loaded security module know of each other. The module does the TLS of a connection
// through a channel; the layer that owns the channel carries the bytes.
//
// All this crosses the boundary of a shared library: the order of fields and slots is fixed, nothing has a
// virtual destructor, and Release() destroys an object. A result from 1000 on is a failure.
#pragma once

#include <cstdint>
#include <ctime>

#include "foundation/threads/threads.h"  // IGLog

class ISChannel;

struct _CONN_CERT_ATTR {
    const char* name;
    const char* value;
};

enum : int {
    SC_POLICY_MUTUAL = 2,       // the peer must show a certificate
    SC_POLICY_TARGET_NAME = 4,  // a client checks that the certificate was issued for the host it asked for
};

enum : int {
    SC_PROTO_DEFAULT = 0,
    SC_PROTO_SSLv3 = 2,
    SC_PROTO_TLSv1,
    SC_PROTO_SSLv23,
    SC_PROTO_TLSv11,
    SC_PROTO_TLSv12
};

struct _CONN_SC_CONFIG {
    const char* certificate;      // where this side's certificate is
    const char* certificate_key;  // and its private key
    const char* trusted_ca;       // whom to believe
    const char* crl;              // revoked certificates
    int policy;
    int proto;
    ISChannel* parent;  // of an accepted connection: the server's channel, whose credentials it shares
    int type;
    int nAttrs;
    int nClientAuth;  // 1: a server asks for a certificate
    _CONN_CERT_ATTR attr[10];
};
using CONN_SC_CONFIG = _CONN_SC_CONFIG;

struct _CONN_CERT_EXTENSION {
    const char* id;
    int size;
    const unsigned char* value;
};

struct _CONN_CERT_INFO {
    const char* subject;
    const char* issuer;
    long notBefore;
    long notAfter;
    int nExtensions;
    const _CONN_CERT_EXTENSION* extensions;
};

struct _CONN_SECURE_CONNECTION_INFO {
    const _CONN_CERT_INFO* rCertInfo;  // of the peer; null: it showed none
    const _CONN_CERT_INFO* lCertInfo;
};

struct SCHANNEL_ERROR_INFO {
    int err;
    int err2;
    int type;
    const char* errstr;
    const char* date;
    const char* subject;  // of the certificate that wasn't believed
    const char* issuer;
};

// Called by a channel. It may go away during any of these calls, but for its memory.
class ISecuredConnection {
public:
    virtual int Write(const void* bytes, int count) = 0;  // to the peer
    // From the peer, now readable; null: no more will come.
    virtual int HandleInput(const void* bytes, int count, void* cookie) = 0;
    virtual int OnConnected(const _CONN_SECURE_CONNECTION_INFO* info) = 0;  // once, before any input
    virtual int OnException(const SCHANNEL_ERROR_INFO* info) = 0;           // once, and nothing after it

protected:
    ~ISecuredConnection() = default;
};

// `port` is a number for the module's log lines.
class ISChannel {
public:
    virtual int AddRef() = 0;
    virtual int Release() = 0;
    virtual int HandleConnect(int port, const char* host) = 0;  // begins the handshake as a client of `host`
    virtual int HandleAccept(int port, const char* host) = 0;   // or as a server
    virtual int Send(const void* bytes, int count) = 0;         // null: no more will come
    virtual int HandleInput(const void* bytes, int count, void* cookie) = 0;  // never from within itself
    virtual int Reserved6() = 0;
    virtual int Reserved7() = 0;
    virtual int Listen(int port, const char* host) = 0;  // tells whether a server's credentials can be used

protected:
    ~ISChannel() = default;
};

class ISecurityModule {
public:
    virtual int QueryInterface(const unsigned char* id, void** out) = 0;
    virtual int AddRef() = 0;
    virtual int Release() = 0;
    virtual int CreateChannel(ISecuredConnection* connection, const _CONN_SC_CONFIG* config,
                              ISChannel** out) = 0;
    virtual int SetLog(IGLog* log) = 0;
    virtual int SetVerboseLevel(int level) = 0;
    virtual int GetVersion() = 0;
    virtual const char* GetVersionText() = 0;

protected:
    ~ISecurityModule() = default;
};

constexpr unsigned char IID_ISecurityModule[16] = {0xe2, 0x95, 0x65, 0xb9, 0x36, 0xa1, 0x08, 0x42,
                                                   0xb9, 0x98, 0xa8, 0x01, 0xa6, 0x53, 0x6c, 0xf3};
constexpr int security_module_version = 0x300;  // the lowest that we work with

// The entry point of a module: its ISecurityModule, and 0.
extern "C" int QueryInterface(const unsigned char id[16], void** out);
using QueryInterfaceProc = decltype(&QueryInterface);
