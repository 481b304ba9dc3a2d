/*
 * Builds a complete statement text for each row and runs the texts through the connection. Init
 * cuts the statement at its placeholders, and InitColumn checks each name and sets its type.
 * SetValue then appends the piece before a placeholder and the value, and EndRow adds the rest of
 * the statement. Since texts only grow by appending, a row's values must come in column order,
 * once each, after SetRows has cleared the previous rows.
 */
#include "workers/framework/generic_binding.h"

#include <algorithm>
#include <charconv>
#include <system_error>

#include "workers/framework/log.h"
#include "workers/framework/statements.h"

namespace {

enum class Kind { text, number, date, unknown };
// Type 0, which a placeholder has until InitColumn, is unknown like any code outside these ranges.
Kind kind_of(int type) {
    if (type == 1 || type == 2 || type == 9) return Kind::text;
    if (type >= 3 && type <= 8) return Kind::number;
    return type == 10 || type == 11 ? Kind::date : Kind::unknown;
}

// One too large for us may suit the database.
bool is_number(std::string_view text) {
    // from_chars takes a minus sign but no plus.
    if (text.starts_with('+')) text.remove_prefix(1);
    double number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // Out of range is accepted, so "1e999" passes. The whole text must be consumed, which refuses
    // "1x", and the character list refuses "inf", which from_chars would take.
    return error != std::errc::invalid_argument && end == text.data() + text.size() &&
           text.find_first_not_of("0123456789-+.eE") == text.npos;
}

// Quotes at both ends, and inside only pairs of them.
bool is_literal(std::string_view text) {
    if (text.size() < 2 || text.front() != '\'' || text.back() != '\'') return false;
    text = text.substr(1, text.size() - 2);
    // Steps over a pair at a time. In "''); --'" the quote left after stripping the ends is
    // followed by ")", so the text is refused.
    for (size_t quote = text.find('\''); quote != text.npos; quote = text.find('\'', quote + 2))
        if (text.substr(quote, 2) != "''") return false;
    return true;
}

// O'Hara becomes O''Hara, so the value can't end the literal around it.
std::string doubled_quotes(std::string_view text) {
    std::string result;
    result.reserve(text.size() + 2);
    for (const char c : text) result.append(c == '\'' ? 2 : 1, c);
    return result;
}

}  // namespace

bool GBinding::Init(int columns, const char* statement, int) {
    columns_ = columns;
    statement_ = statement ? statement : "";
    std::string_view rest = statement_;
    // Carried from one placeholder to the next, because a literal may begin several pieces
    // earlier.
    bool quoted = false;
    for (size_t colon; (colon = rest.find(':')) != rest.npos;) {
        const int number = static_cast<int>(placeholders_.size()) + 1;
        const auto name_end = std::find_if_not(rest.begin() + colon + 1, rest.end(), is_word);
        Placeholder& placeholder = placeholders_.emplace_back();
        placeholder.before = rest.substr(0, colon);
        placeholder.name.assign(rest.begin() + colon + 1, name_end);
        if (placeholder.name.empty()) {
            dberrlog("Binding: stmt='%s' empty placeholder '%d'\n", statement_.c_str(), number);
            return false;
        }
        if (number > columns) {
            dberrlog("Binding: stmt='%s' invalid placeholder, number '%d'\n", statement_.c_str(), number);
            return false;
        }
        rest.remove_prefix(static_cast<size_t>(name_end - rest.begin()));

        // An odd number of quotes opens or closes a literal; a doubled quote counts as two and
        // changes nothing.
        if (std::ranges::count(placeholder.before, '\'') % 2) quoted = !quoted;
        placeholder.place = quoted ? Place::inside_literal : Place::bare;
        // Quotes directly on both sides: "TIMESTAMP(':a')" is cut into "TIMESTAMP(" and ")". The
        // closing quote is consumed here, so the literal counts as ended.
        if (quoted && placeholder.before.ends_with('\'') && !placeholder.before.ends_with("''") &&
            rest.starts_with('\'') && !rest.starts_with("''")) {
            placeholder.place = Place::whole_literal;  // its quotes come with the value: a NULL has none
            placeholder.before.pop_back();
            rest.remove_prefix(1);
            quoted = false;
        }
    }
    epilog_ = rest;
    return true;
}

bool GBinding::InitColumn(int column, const char* name, int type, int) {
    if (kind_of(type) == Kind::unknown) {
        dberrlog("Incorrect collumn type\n");
        return false;
    }
    if (name && *name == ':') name++;
    // The range is checked before the index is used. Names must match by position, since values
    // are later placed by column number alone.
    if (!name || column < 0 || static_cast<size_t>(column) >= placeholders_.size() ||
        placeholders_[column].name != name) {
        dberrlog("Binding: stmt='%s' has no placeholder '%s' in place %d\n", statement_.c_str(),
                 name ? name : "(null)", column + 1);
        return false;
    }
    placeholders_[column].type = type;
    return true;
}

bool GBinding::SetRows(int) {
    rows_.clear();
    return true;
}

bool GBinding::SetValue(int row, int column, const char* text, bool is_null) {
    if (row < 0 || column < 0 || static_cast<size_t>(column) >= placeholders_.size()) return false;
    // Must come before the reference to the row is taken, because growing the vector can move its
    // strings.
    if (rows_.size() <= static_cast<size_t>(row)) rows_.resize(static_cast<size_t>(row) + 1);
    const Placeholder& placeholder = placeholders_[column];
    std::string& statement = rows_[row];
    statement += placeholder.before;

    const Kind kind = kind_of(placeholder.type);
    // Comes before the test for NULL: inside a longer literal the word null would be read as text,
    // so a NULL adds nothing.
    if (placeholder.place == Place::inside_literal) {
        if (!is_null) statement += doubled_quotes(text);
    } else if (is_null) {
        statement += "null";
    } else if (placeholder.place == Place::whole_literal || kind == Kind::text) {
        // A quoted placeholder takes any kind of value as a literal: the date 2026' becomes
        // '2026'''.
        statement += '\'' + doubled_quotes(text) + '\'';
    } else if (is_number(text) || (kind == Kind::date && is_literal(text))) {
        if (*text == '-' && statement.ends_with('-')) statement += ' ';  // or a comment would begin
        statement += text;
    } else {
        dberrlog("Binding: '%s' is no value for the column '%s'\n", cut_text(text, 255).c_str(),
                 placeholder.name.c_str());
        return false;
    }
    return true;
}

bool GBinding::EndRow(int row) {
    if (row < 0 || static_cast<size_t>(row) >= rows_.size()) return false;
    rows_[row] += epilog_;
    return true;
}

bool GBinding::Execute(int rows) {
    // Stops at the first statement that fails; those before it have already run. A count beyond
    // the rows, or below 0, is clamped, and no rows count as success.
    return std::all_of(
        rows_.begin(), rows_.begin() + std::clamp(rows, 0, static_cast<int>(rows_.size())),
        [this](const std::string& statement) { return connection_.ExecuteSQL(statement.c_str(), 0); });
}
