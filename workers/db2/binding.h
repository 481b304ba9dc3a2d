// A prepared statement that is executed for each of its rows.
#pragma once

#include "workers/db2/connection.h"
#include "workers/framework/values.h"

class ODBCBinding final : public IDBBinding {
public:
    explicit ODBCBinding(DBConnection& connection) : connection_(connection) {}

    // A placeholder is a colon and a name, also inside a quoted literal.
    bool Init(int columns, const char* statement, int type) override;
    bool ReInit() override { return true; }
    bool InitColumn(int column, const char* name, int type, int size) override;
    bool SetRows(int rows) override;
    bool SetValue(int row, int column, const char* text, bool is_null) override;
    int GetCols() const override { return static_cast<int>(columns_.size()); }
    bool Execute(int rows) override;
    const char* GetStmt() const override { return text_.c_str(); }

private:
    struct Column : BoundColumn {
        int16_t type = 0;
        CliLength length = 0;  // of the value at hand
    };
    bool parse(int columns);
    bool bind(uint16_t number, Column& column, int16_t c_type, int16_t type, const char* value);

    DBConnection& connection_;
    std::string text_;
    std::string prepared_text_;  // with "?" for each placeholder
    std::vector<Column> columns_;
    int rows_ = 0;
    CliStatement statement_;
};
