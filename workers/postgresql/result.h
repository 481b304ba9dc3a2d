// What the server answered, with owners for libpq's objects.
#pragma once

#include <libpq-fe.h>

#include <memory>

#include "workers/framework/interfaces.h"

struct PostgresDeleter {
    void operator()(PGconn* connection) const { PQfinish(connection); }
    void operator()(PGresult* result) const { PQclear(result); }
    void operator()(void* memory) const { PQfreemem(memory); }
};
template <class Object>
using Postgres = std::unique_ptr<Object, PostgresDeleter>;

class DBResult : public IDBResult {
public:
    // False for a large object beside other columns.
    bool take(Postgres<PGresult> result, int limit);

    void Release() override;
    IDBRESULT_CODE GetNextRow() override;
    int GetColsNumber() override { return PQnfields(result_.get()); }
    std::string GetColName(int column) override { return PQfname(result_.get(), column); }
    std::string_view GetColValue(int column, bool& is_null) override;
    bool IsBlob() override { return is_blob_; }

private:
    Postgres<PGresult> result_;
    int row_ = -1;
    int rows_ = 0;  // that are to be read
    bool is_blob_ = false;
    Postgres<unsigned char> object_;
};
