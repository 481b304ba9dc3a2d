// What a query or a procedure answers. The rows of all result sets of a procedure come one after the other,
// and the columns may change on the way; its output parameters are there after the last row.
#pragma once

#include "workers/db2/connection.h"
#include "workers/framework/procedure_call.h"

class DBResult final : public DBSPResult {
public:
    // Null after a failure. At most `limit` rows, or all below 0.
    static std::unique_ptr<DBResult> query(DBConnection& connection, const char* sql, int limit);
    static std::unique_ptr<DBResult> call(DBConnection& connection, const char* call);

    void Release() override;
    IDBRESULT_CODE GetNextRow() override;
    int GetColsNumber() override { return static_cast<int>(columns_.size()); }
    std::string GetColName(int column) override { return columns_[size_t(column)].name; }
    std::string_view GetColValue(int column, bool& is_null) override;
    bool IsBlob() override { return is_large_; }

private:
    struct Column {
        std::string name;
        int16_t type = 0;
        size_t room = 0;
        std::unique_ptr<char[]> value;
        CliLength length = 0;
    };
    struct Parameter {
        std::string name;
        int16_t direction = SQL_PARAM_INPUT;
        int16_t c_type = SQL_C_CHAR;
        int16_t sql_type = SQL_CHAR;
        std::string bytes;  // as the vendor reads or writes them
        CliLength length = 0;
    };

    DBResult(DBConnection& connection, CliStatement statement, int limit)
        : connection_(connection), statement_(std::move(statement)), rows_left_(limit) {}
    bool bind_parameters(const std::vector<DBSPParam>& parameters);
    bool describe_columns();
    bool bind_column(uint16_t number, Column& column);
    IDBRESULT_CODE next_set();
    bool collect_outputs();
    bool is_whole();
    IDBRESULT_CODE end(IDBRESULT_CODE code);
    static Parameter parameter_of(const DBSPParam& given);

    DBConnection& connection_;
    std::vector<Column> columns_;
    std::vector<Parameter> parameters_;  // where they are bound
    CliStatement statement_;             // none once the rows have ended
    int rows_left_;                      // below 0: no limit
    bool is_large_ = false;
};
