// A statement that the server keeps prepared, with text parameters.
#pragma once

#include <string>
#include <vector>

#include "workers/framework/interfaces.h"

class DBConnection;

class DBBinding : public IDBBinding {
public:
    explicit DBBinding(DBConnection& connection);
    ~DBBinding() override;

    bool Init(int columns, const char* statement, int type) override;
    bool ReInit() override { return true; }
    bool InitColumn(int, const char*, int, int) override { return true; }
    bool SetRows(int rows) override;
    bool SetValue(int row, int column, const char* text, bool is_null) override;
    int GetCols() const override { return columns_; }
    bool Execute(int rows) override;
    const char* GetStmt() const override { return statement_.c_str(); }

private:
    DBConnection& connection_;
    const std::string name_, group_name_;
    int columns_ = 0;
    std::string statement_;
    std::string numbered_;             // the same, as the server gets it
    std::string group_, table_;        // the insert for many rows, and into what; empty: there is none
    std::vector<const char*> values_;  // row after row; null: NULL
};
