// What the server asks of the storage of log records in the central database.
//
// This build has none: records are forwarded, not stored, and the log says so when the option db_storage is
// on.
#pragma once

#include <string>
#include <string_view>

#include "configuration/cfglib.h"
#include "peers/cluster.h"

// The log database, as the database access server's user properties tell it.
struct TGDBDescriptor {
    std::string engine;
    std::string server;
    std::string database;
    std::string login;
    std::string password;
    bool utf8_ucs2 = false;
};

// Everything on the main thread, but for store().
class LogStorage {
public:
    virtual ~LogStorage() = default;

    virtual const char* version() const = 0;
    // Opens the writer for the servers that it may use, or without any until connect() names some. False when
    // the server must not start without it.
    virtual bool open(const CfgApplication* application) = 0;
    virtual bool connect(const CGClusterDescriptor& servers, const TGDBDescriptor& database) = 0;
    virtual void disconnect() = 0;  // the access server is gone; records wait
    virtual void close() = 0;
    virtual void options_changed(const CfgApplication* application) = 0;  // among them the filter's
    virtual void poll() = 0;                                              // after each pass of the main loop
    virtual void store(std::string_view packed_record) = 0;  // listener thread; copies the record
};

LogStorage& log_storage();
