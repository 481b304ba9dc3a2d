// Temporary large objects of the database, through which a binding hands over its CLOB or BLOB values.
#pragma once

#include "workers/oracle/connection.h"

class TemporaryLobs {
public:
    TemporaryLobs(DBConnection& connection, uint8_t type)
        : connection_(connection), type_(type) {}  // OCI_TEMP_...
    TemporaryLobs(const TemporaryLobs&) = delete;
    ~TemporaryLobs();

    bool reserve(size_t count);                       // they stay for the next execution
    OCILobLocator* emptied(size_t lob, size_t size);  // ready for so many bytes; null after a failure
    void forget();                                    // the session that they were in is gone

private:
    struct Lob {
        OCILobLocator* locator;
        bool exists;
        bool has_value;
    };
    const char* kind() const { return type_ == OCI_TEMP_CLOB ? "CLOB" : "BLOB"; }

    DBConnection& connection_;
    const uint8_t type_;
    std::vector<Lob> lobs_;
};

// Writes all values in one call, for which they have to be of one kind.
class LobWrites {
public:
    void add(OCILobLocator* locator, const char* value, size_t size);
    bool send(DBConnection& connection);

private:
    std::vector<OCILobLocator*> locators_;
    std::vector<void*> values_;
    std::vector<uint64_t> sizes_;
};
