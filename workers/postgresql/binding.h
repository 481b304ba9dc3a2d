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
    bool prepared_ = false, takes_groups_ = false;
    int columns_ = 0;
    std::string statement_;
    std::vector<const char*> values_;  // row after row; null: NULL
};
