// For tests: a database that only listens.
#pragma once

#include "workers/framework/status.h"

// Remembers what it was to run, and fails with "bad".
class RecordingConnection : public IDBConnection {
public:
    const IDBStatus& GetStatus() const override { return status; }
    bool Connect(const char*, const char*, const char*, const char*, const char*) override { return true; }
    void Disconnect() override {}
    IDBResult* ExecuteSelect(const char*, int) override { return nullptr; }
    IDBResult* ExecuteSP(const char*) override { return nullptr; }
    bool ExecuteSQL(const char* sql, int) override {
        run.emplace_back(sql);
        return run.back() != "bad";
    }
    bool SetAutoCommit(bool) override { return true; }
    bool BeginTran() override { return true; }
    bool CommitTran() override { return true; }
    bool RollbackTran() override { return true; }
    bool SetBlobValue(const char*, const char*, const char*, const char*, int, int) override { return true; }
    bool InsertArrayValues(const char*, int, int, const int*, const char* const*, bool) override {
        return true;
    }

    DBStatus status;
    std::vector<std::string> run;
};
