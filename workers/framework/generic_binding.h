// The binding for databases without their own: each row becomes one statement text.
#pragma once

#include "workers/framework/interfaces.h"

class GBinding : public IDBBinding {
public:
    explicit GBinding(IDBConnection& connection) : connection_(connection) {}

    // A placeholder is a colon and a name, also inside a quoted literal of the statement.
    bool Init(int columns, const char* statement, int type) override;
    bool ReInit() override { return true; }
    bool InitColumn(int column, const char* name, int type, int size) override;
    bool SetRows(int rows) override;
    // Nothing but a value gets into the statement: what is no number, text or date of the column is refused.
    bool SetValue(int row, int column, const char* text, bool is_null) override;
    bool EndRow(int row) override;
    int GetCols() const override { return columns_; }
    bool Execute(int rows) override;
    const char* GetStmt() const override { return statement_.c_str(); }

private:
    enum class Place { bare, whole_literal, inside_literal };
    struct Placeholder {
        std::string before;  // the statement from the last placeholder to this one
        std::string name;
        Place place;
        int type = 0;
    };

    IDBConnection& connection_;
    int columns_ = 0;
    std::string statement_;
    std::vector<Placeholder> placeholders_;
    std::string epilog_;
    std::vector<std::string> rows_;  // the last one may still be growing
};
