#include "workers/postgresql/result.h"

#include <algorithm>

bool DBResult::take(Postgres<PGresult> result, int limit) {
    Release();
    result_ = std::move(result);
    row_ = -1;
    rows_ = PQntuples(result_.get());
    if (limit >= 0) rows_ = std::min(rows_, limit);
    constexpr Oid bytea = 17;
    for (int column = 0; column < GetColsNumber(); column++)
        is_blob_ |= PQftype(result_.get(), column) == bytea;
    if (is_blob_ && GetColsNumber() > 1) return Release(), false;
    return true;
}

void DBResult::Release() {
    result_.reset();
    object_.reset();
    is_blob_ = false;
}

IDBRESULT_CODE DBResult::GetNextRow() {
    if (result_ && ++row_ < rows_) return IDB_OK;
    Release();
    return IDB_NOMORE;
}

std::string_view DBResult::GetColValue(int column, bool& is_null) {
    is_null = PQgetisnull(result_.get(), row_, column);
    const char* value = PQgetvalue(result_.get(), row_, column);
    if (is_null || !IsBlob()) return {value, static_cast<size_t>(PQgetlength(result_.get(), row_, column))};
    size_t size = 0;
    object_.reset(PQunescapeBytea(reinterpret_cast<const unsigned char*>(value), &size));
    return {reinterpret_cast<const char*>(object_.get()), size};
}
