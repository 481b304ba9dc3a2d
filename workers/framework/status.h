// What every vendor's connection keeps for the framework.
#pragma once

#include <string>
#include <utility>

#include "workers/framework/interfaces.h"
#include "workers/framework/log.h"

class DBStatus final : public IDBStatus {
public:
    int GetError() const override { return code_; }
    const char* GetDbErrMess1() const override { return text_.c_str(); }
    const char* GetDbErrMess2() const override { return ""; }
    const char* GetOsErrMess() const override { return details_.c_str(); }

    void clear() { *this = {}; }
    void set(int code, std::string text, std::string details = {}) {
        code_ = code;
        text_ = std::move(text);
        details_ = std::move(details);
    }
    // For failures that the database knows nothing of, and so logged; false.
    bool refuse(int code, const std::string& text) {
        set(code, text);
        dblog(text.ends_with('\n') ? "%s" : "%s\n", text.c_str());
        return false;
    }

private:
    int code_ = 0;
    std::string text_, details_;
};
