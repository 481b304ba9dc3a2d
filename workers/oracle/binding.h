// A prepared statement that is executed once for all of its rows.
#pragma once

#include "workers/framework/values.h"
#include "workers/oracle/lobs.h"

class DBBinding final : public IDBBinding {
public:
    explicit DBBinding(DBConnection& connection) : connection_(connection) {}

    bool Init(int columns, const char* statement, int type) override;
    bool ReInit() override;
    bool InitColumn(int column, const char* name, int type, int size) override;
    bool SetRows(int rows) override;
    bool SetValue(int row, int column, const char* text, bool is_null) override;
    int GetCols() const override { return static_cast<int>(columns_.size()); }
    bool Execute(int rows) override;
    const char* GetStmt() const override { return text_.c_str(); }

private:
    // The values of a placeholder, side by side as the vendor reads them.
    struct Column : BoundColumn {
        uint16_t type = 0;
        std::vector<char> elements;
        size_t element_size = 0;  // as the vendor heard of it; 0: it didn't
        std::vector<int16_t> indicators;
        std::unique_ptr<TemporaryLobs> lobs;
        OCIBind* bind = nullptr;
    };

    bool make_room(Column& column, size_t rows, size_t element_size);
    bool lay_out(Column& column, size_t rows, LobWrites& writes);

    DBConnection& connection_;
    std::string text_;
    std::vector<Column> columns_;
    int rows_ = 0;
    OciStatement statement_;  // the first to go: it knows where the values are
};
