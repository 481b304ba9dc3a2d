// The text of a stored procedure's call: its name, a blank, and the parameters as `name=value`, separated by
// commas; and what it answers. For the vendors' layers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "workers/framework/interfaces.h"

enum DBSPTYPE : int {
    SPT_UNKNOWN = -1,  // untyped: the value stands as in the call, with its quotes
    SPT_STRING = 0,    // without its quotes, and two inside are one
    SPT_LONG = 1,
    SPT_NUMBER = 2,
    SPT_OUTPUT = 3,  // "@out"
};

struct DBSPParam {
    DBSPTYPE type = SPT_UNKNOWN;
    int64_t lvalue = 0;  // of SPT_LONG
    double number = 0;   // of SPT_NUMBER, whose text may hold more digits
    std::string name;    // letters, digits and underscores
    std::string value;
};

class DBSPParamParser {
public:
    // The number of parameters, or -1 and a new dberrlog. Limits of 0 are none.
    int Parse(const char* call, size_t max_name, size_t max_value, bool typed);

    std::string spname;  // safe to stand in a statement as it is
    std::vector<DBSPParam> params;
};

// Output parameters, and no rows unless a vendor's layer adds them.
class DBSPResult : public IDBResult {
public:
    virtual ~DBSPResult() = default;
    void add_output(const std::string& name, const char* value);  // null: NULL

    int GetParsNumber() override { return static_cast<int>(outputs_.size()); }
    std::string GetParName(int parameter) override { return outputs_[size_t(parameter)].name; }
    std::string_view GetParValue(int parameter, bool& is_null) override;

private:
    struct Output {
        std::string name, value;
        bool is_null;
    };
    std::vector<Output> outputs_;
};
