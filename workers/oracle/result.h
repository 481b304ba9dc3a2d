// The rows of a query, fetched many at a time.
#pragma once

#include "workers/oracle/connection.h"

class DBResult final : public IDBResult {
public:
    // At most `limit` rows, or all below 0. Null after a failure.
    static std::unique_ptr<DBResult> query(DBConnection& connection, const char* sql, int limit);

    void Release() override;
    IDBRESULT_CODE GetNextRow() override;
    int GetColsNumber() override { return static_cast<int>(columns_.size()); }
    std::string GetColName(int column) override { return columns_[size_t(column)].name; }
    std::string_view GetColValue(int column, bool& is_null) override;
    bool IsBlob() override { return is_large_; }

private:
    struct Column {
        std::string name;
        uint16_t large_type = 0;  // or none
        uint16_t room = 0;        // for a value, with its NUL
        // One for each row of a fetch.
        std::unique_ptr<char[]> values;
        std::unique_ptr<uint16_t[]> lengths;
        std::unique_ptr<int16_t[]> indicators;
    };

    DBResult(DBConnection& connection, OciStatement statement, int limit)
        : connection_(connection), rows_left_(limit), statement_(std::move(statement)) {}
    bool describe_columns();
    bool describe(void* parameter);
    bool define_columns();
    bool define_large(const Column& column);
    IDBRESULT_CODE fetch();
    int receive_pieces(int answer);
    int16_t indicator(const Column& column) const;  // of its present value
    bool is_whole();
    IDBRESULT_CODE end(IDBRESULT_CODE code);

    DBConnection& connection_;
    std::vector<Column> columns_;
    int rows_left_;  // below 0: no limit
    uint32_t rows_per_fetch_ = 1;
    uint32_t fetched_ = 0;
    uint32_t row_ = 0;  // among the fetched
    bool is_at_end_ = false;

    // A column of large objects stands alone in its query; its value comes in pieces.
    bool is_large_ = false;
    std::string large_value_;
    OCIDefine* define_ = nullptr;
    char piece_[4096];  // the vendor keeps pointers to these three
    uint32_t piece_length_ = 0;
    int16_t large_indicator_ = 0;

    OciStatement statement_;  // null once the rows have ended
};
