// The text of a stored procedure's call: its name, a blank, and the parameters as `name=value`, separated by
// commas. For the vendors' layers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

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
