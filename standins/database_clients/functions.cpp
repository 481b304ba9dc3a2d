/*
 * Gives SQLite the functions that statements for Oracle and DB2 call, and further ones that
 * provoke errors and warnings on demand. add_functions registers them with the session as their
 * user data, and through it the callbacks reach the session again. One that fails goes through
 * refuse, which stops the statement in SQLite and leaves the full failure with the session.
 * Sequences need a second step: translate has to rewrite the text before SQLite parses it, so that
 * name.NEXTVAL becomes a call of nextval.
 */
#include <strings.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>

#include "standins/database_clients/session.h"

namespace {

std::string text_of(sqlite3_value* value) {
    const auto* const text = reinterpret_cast<const char*>(sqlite3_value_text(value));
    return text ? text : "";
}

Session& session_of(sqlite3_context* context) {
    return *static_cast<Session*>(sqlite3_user_data(context));
}

// SQLite carries only the text of an error, so the number and the code travel through the session.
// SQLite copies the text, which is why the failure can be moved away afterwards.
void refuse(sqlite3_context* context, Failure failure) {
    sqlite3_result_error(context, failure.text.c_str(), -1);
    session_of(context).raise(std::move(failure));
}

// Answers the time in the fields of `format`; any other character there stands for any one in the text.
void answer_time(sqlite3_context* context, const std::string& text, const std::string& format) {
    // Fields that the format lacks keep these zeros: 2024-05-06 read as YYYY-MM-DD becomes
    // 2024-05-06 00:00:00. The starts in the table below are offsets into this text.
    std::string time = "0000-00-00 00:00:00";
    constexpr struct {
        const char* name;
        size_t start, digits;
    } fields[] = {{"YYYY", 0, 4}, {"MM", 5, 2}, {"DD", 8, 2}, {"HH24", 11, 2}, {"MI", 14, 2}, {"SS", 17, 2}};
    size_t at = 0;
    // The format and the text advance separately, because HH24 takes four letters for two digits.
    for (size_t i = 0; i < format.size();) {
        const auto* const field =
            std::find_if(std::begin(fields), std::end(fields), [&](const auto& candidate) {
                return format.compare(i, strlen(candidate.name), candidate.name) == 0;
            });
        if (field == std::end(fields)) {
            ++i, ++at;
            continue;
        }
        const std::string digits = at < text.size() ? text.substr(at, field->digits) : "";
        if (digits.size() < field->digits || digits.find_first_not_of("0123456789") != digits.npos) break;
        time.replace(field->start, field->digits, digits);
        i += strlen(field->name);
        at += field->digits;
    }
    // Refuses text that is longer or shorter than what was read, and also a time whose month and
    // day are both still zero.
    if (at != text.size() || time.compare(5, 5, "00-00") == 0) {
        return refuse(context, {1861, "22007", "'" + text + "' is no time in the format " + format});
    }
    sqlite3_result_text(context, time.c_str(), -1, SQLITE_TRANSIENT);
}

void to_date(sqlite3_context* context, int, sqlite3_value** arguments) {
    if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return sqlite3_result_null(context);
    answer_time(context, text_of(arguments[0]), text_of(arguments[1]));
}

void timestamp(sqlite3_context* context, int, sqlite3_value** arguments) {
    if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return sqlite3_result_null(context);
    const std::string text = text_of(arguments[0]);
    answer_time(context, text, text.size() == 14 ? "YYYYMMDDHH24MISS" : "YYYY-MM-DD-HH24.MI.SS");
}

void next_value(sqlite3_context* context, int, sqlite3_value** arguments) try {
    // The first call for a name inserts 1, and each later one adds 1 and returns the new value.
    // The conflict clause relies on a unique key in sequences.
    Statement next(
        session_of(context),
        "insert into sequences values (?, 1) on conflict do update set value = value + 1 returning value");
    next.bind(1, {Value::text, text_of(arguments[0])});
    next.step();
    sqlite3_result_int64(context, atoll(next.value(0).bytes.c_str()));
} catch (const Failure& failure) {  // which can't pass SQLite's own frames
    refuse(context, failure);
}

void raise_error(sqlite3_context* context, int, sqlite3_value** arguments) {
    // The code serves as text and as number: 08006 is kept as it is and also gives 8006.
    const std::string code = text_of(arguments[0]);
    refuse(context, {atoi(code.c_str()), code, text_of(arguments[1])});
}

void with_warning(sqlite3_context* context, int, sqlite3_value** arguments) {
    session_of(context).warn();
    sqlite3_result_value(context, arguments[0]);
}

void lose_answer(sqlite3_context* context, int, sqlite3_value** arguments) {
    session_of(context).lose_answer();
    sqlite3_result_value(context, arguments[0]);
}

}  // namespace

void add_functions(Session& session) {
    constexpr struct {
        const char* name;
        int arguments;
        void (*function)(sqlite3_context*, int, sqlite3_value**);
    } functions[] = {{"to_date", 2, to_date},           {"timestamp", 1, timestamp},
                     {"nextval", 1, next_value},        {"raise_error", 2, raise_error},
                     {"with_warning", 1, with_warning}, {"lose_answer", 1, lose_answer}};
    for (const auto& [name, arguments, function] : functions) {
        // SQLite itself refuses a call with another number of arguments, so the callbacks don't
        // count them. They keep a pointer to the session, which must not move or end before its
        // database.
        sqlite3_create_function(session.database(), name, arguments, SQLITE_UTF8, &session, function, nullptr,
                                nullptr);
    }
}

std::string translate(const std::string& sql) {
    constexpr char suffix[] = ".NEXTVAL";
    std::string result;
    bool quoted = false;
    for (size_t i = 0; i < sql.size(); ++i) {
        // A doubled quote inside a literal switches twice and so changes nothing.
        if (sql[i] == '\'') quoted = !quoted;
        if (quoted || strncasecmp(sql.c_str() + i, suffix, strlen(suffix)) != 0) {
            result += sql[i];
            continue;
        }
        // Walks back over the name that is already copied; base() is then its first letter. From
        // ids.nextval comes nextval('ids').
        const auto name = std::find_if_not(result.rbegin(), result.rend(), [](unsigned char letter) {
            return isalnum(letter) || letter == '_';
        });
        result.insert(name.base(), {'n', 'e', 'x', 't', 'v', 'a', 'l', '(', '\''});
        result += "')";
        i += strlen(suffix) - 1;
    }
    return result;
}
