// No value and no call changes what a statement does.
#include <cstdint>
#include <cstdlib>
#include <string>

#include "workers/framework/generic_binding.h"
#include "workers/framework/log.h"
#include "workers/framework/procedure_call.h"
#include "workers/framework/statements.h"
#include "workers/framework/testing.h"

namespace {

// With "?" in place of every literal.
std::string without_literals(const std::string& sql) {
    std::string result;
    for (size_t i = 0; i < sql.size(); i++) {
        if (sql[i] != '\'') {
            result += sql[i];
            continue;
        }
        do i = sql.find('\'', i + 1) + 1;  // behind the closing quote, unless a second one follows
        while (i != 0 && i < sql.size() && sql[i] == '\'');
        if (i-- == 0) abort();
        result += '?';
    }
    return result;
}

std::string without_numbers(std::string text) {
    std::erase_if(
        text, [](char c) { return std::string_view("0123456789+-.eE ").find(c) != std::string_view::npos; });
    return text;
}

// What a row of these values runs as; nothing when they are refused.
std::string bound(int type, const char* value) {
    RecordingConnection connection;
    GBinding binding(connection);
    if (!binding.Init(3, "values(:a, ':b', 'x :c')", 0)) abort();
    for (const char* name : {"a", "b", "c"}) binding.InitColumn(*name - 'a', name, type, 4);
    binding.SetRows(1);
    for (int column = 0; column < 3; column++)
        if (!binding.SetValue(0, column, value, false)) return "";
    if (!binding.EndRow(0) || !binding.Execute(1)) abort();
    return without_literals(connection.run.at(0));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    open_log("", "", [](const std::string&) {});
    const std::string text(reinterpret_cast<const char*>(data), size);
    const std::string expected = "values(?, ?, ?)";
    constexpr int a_text = 2, a_number = 3, a_date = 10;
    if (bound(a_text, text.c_str()) != expected) abort();
    const std::string number = bound(a_number, text.c_str()), date = bound(a_date, text.c_str());
    if (!number.empty() && without_numbers(number) != without_numbers("values(, ?, ?)")) abort();
    if (!date.empty() && date != expected && date != number) abort();

    DBSPParamParser parser;
    for (const bool typed : {false, true})
        if (parser.Parse(text.c_str(), 64, 0, typed) > 0)
            for (const DBSPParam& param : parser.params)
                for (const char c : param.name)
                    if (!is_word(c)) abort();
    return 0;
}
