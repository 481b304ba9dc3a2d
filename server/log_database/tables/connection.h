// A connection to the log database, as the writer uses it: requests leave at once, and their answers are
// waited for together.
#pragma once

#include <span>
#include <string>

#include "database/database.h"
#include "server/log_database/tables/statements.h"

class DatabaseConnection {
public:
    virtual ~DatabaseConnection() = default;

    virtual void begin() = 0;
    virtual void commit() = 0;
    virtual void rollback() = 0;
    virtual void execute(const std::string& statement) = 0;  // also a query
    virtual void call(const std::string& procedure) = 0;
    // Prepares a statement; its number is the value "BINDID". False when the connection can't.
    virtual bool prepare(const std::string& statement, std::span<const LogColumn> columns,
                         DBindingData& rows) = 0;
    virtual void insert(int binding, DBindingData& rows) = 0;  // and empties them

    struct Answer {
        enum Outcome {
            done,
            refused,  // at least one request
            lost,     // the connection, or there is no time to wait
        } outcome = done;
        int code = 0;
        std::string reason = {};  // of the first that was refused
    };
    virtual Answer wait() = 0;                        // for all that was sent
    virtual std::string value(const char* name) = 0;  // of the last row that came; names in any letter case

    virtual bool must_end() = 0;  // soon: between two transactions
    // Both end early when it must end, the second one also when records come.
    virtual void pause(int milliseconds) = 0;
    virtual void wait_for_records(int milliseconds) = 0;
};
