// A call of a stored procedure, and what it answers: output parameters, and no rows.
#pragma once

#include "workers/oracle/connection.h"

class DBSPResult final : public IDBResult {
public:
    static std::unique_ptr<DBSPResult> call(DBConnection& connection,
                                            const char* call);  // null after a failure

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
