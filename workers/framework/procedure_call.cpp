#include "workers/framework/procedure_call.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string_view>
#include <system_error>

#include "foundation/text/names.h"
#include "workers/framework/log.h"
#include "workers/framework/statements.h"

namespace {

constexpr size_t most_parameters = 255;
constexpr char blanks[] = " \t\r\n";

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(blanks);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

// Takes away what stands before `at`, and the character there.
std::string_view cut(std::string_view& text, size_t at) {
    const std::string_view part = text.substr(0, at);
    text.remove_prefix(std::min(text.size(), part.size() + 1));
    return trimmed(part);
}

// Also one that names its owner or a database link, or has its letter case kept by double quotes.
bool is_procedure_name(std::string_view name) {
    const auto fits = [](char c) { return is_word(c) || strchr(".\"$#@", c) || c & 0x80; };
    return !name.empty() && std::ranges::all_of(name, fits) && std::ranges::count(name, '"') % 2 == 0;
}

// Where a value ends that begins with a quote: behind one that a comma or nothing follows.
size_t end_of_literal(std::string_view text) {
    for (size_t quote = text.find('\'', 1); quote != text.npos; quote = text.find('\'', quote + 1)) {
        const size_t next = text.find_first_not_of(blanks, quote + 1);
        if (next == text.npos || text[next] == ',') return quote + 1;
    }
    return text.npos;
}

template <class Number>
bool read_number(std::string_view text, Number& number) {
    if (text.starts_with('+')) text.remove_prefix(1);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size();
}

bool is_output(std::string_view value) {
    return quorvane::same_name(value, "@out");
}

// What is wrong with the value; null when nothing is.
const char* set_typed(DBSPParam& param, std::string_view value) {
    if (value.starts_with('\'')) {
        param.type = SPT_STRING;
        param.value.clear();
        value = value.substr(1, value.size() - 2);
        for (size_t i = 0; i < value.size(); i++) {
            param.value += value[i];
            if (value.substr(i, 2) == "''") i++;
        }
    } else if (is_output(value)) {
        param.type = SPT_OUTPUT;
    } else if (value.find('.') != value.npos) {
        param.type = SPT_NUMBER;
        if (!read_number(value, param.number))
            return "Numberic value of stored procedure #%d parameter is invalid\n";
    } else {
        param.type = SPT_LONG;
        if (!read_number(value, param.lvalue)) return "Value of stored procedure parameter #%d is invalid\n";
    }
    return nullptr;
}

}  // namespace

int DBSPParamParser::Parse(const char* call, size_t max_name, size_t max_value, bool typed) {
    params.clear();
    std::string_view rest = trimmed(call ? call : "");
    spname = cut(rest, rest.find_first_of(blanks));
    if (!is_procedure_name(spname)) {
        dberrlog("Invalid name of stored procedure\n");
        return -1;
    }
    while (!(rest = trimmed(rest)).empty()) {
        if (params.size() == most_parameters) {
            dberrlog("Maximum number of stored procedure parametrs exceed\n");
            return -1;
        }
        const int number = static_cast<int>(params.size()) + 1;
        DBSPParam& param = params.emplace_back();
        const size_t equals = rest.find('=');
        param.name = cut(rest, equals);
        if (equals == rest.npos || param.name.empty() || (max_name && param.name.size() > max_name) ||
            !std::ranges::all_of(param.name, is_word)) {
            dberrlog("Stored procudure parameter #%d is invalid\n", number);
            return -1;
        }

        rest = trimmed(rest);
        size_t end = rest.find(',');
        if (rest.starts_with('\'') && (end = end_of_literal(rest)) == rest.npos) {
            dberrlog("Stored procudure parameter '%s' has invalid value\n", param.name.c_str());
            return -1;
        }
        if (rest.starts_with('\'')) end = rest.find(',', end);
        param.value = cut(rest, end);
        if (param.value.empty() || (max_value && param.value.size() > max_value)) {
            dberrlog("Value of stored procedure parameter is invalid\n");
            return -1;
        }
        if (!typed) {
            if (is_output(param.value)) param.type = SPT_OUTPUT;
        } else if (const char* fault = set_typed(param, std::string(param.value))) {
            dberrlog(fault, number);
            return -1;
        }
    }
    return static_cast<int>(params.size());
}

void DBSPResult::add_output(const std::string& name, const char* value) {
    std::string text = value ? value : "";
    text.erase(text.find_last_not_of(' ') + 1);  // which vendors fill up with
    outputs_.push_back({name, text, !value});
}

std::string_view DBSPResult::GetParValue(int parameter, bool& is_null) {
    const Output& output = outputs_[size_t(parameter)];
    is_null = output.is_null;
    return output.value;
}
