// Section "messages" of the hub's options: a row for each, and its value for whoever wants it.
//
//     messages_options()["lmid-range"]    // a name without a row doesn't compile
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/lists/kvlist.h"
#include "foundation/lists/option.h"

struct MessagesOption {
    quorvane::Option option;
    bool renews_database = false;  // the hub connects to its database anew when it changes
    // What counts then. Else its default does, but a value that can't be read changes nothing.
    std::optional<long> when_wrong = {}, when_removed = {};
};

class MessagesOptions {
public:
    static constexpr auto rows = [] {
        using namespace quorvane;
        constexpr bool renews = true;
        return std::to_array<MessagesOption>({
            {.option = {"debug_level", a_number, "1", 0, 3}, .when_wrong = 0, .when_removed = 3},
            {{"request_queue_size", a_number, "300", 1, 10000}},  // without effect
            // Without a default: what it was, and undecided at first.
            {{"db_storage", on_or_off}, renews},
            // Of records that wait, for how many seconds, and of requests without an answer. 0: no limit.
            {{"log-queue-size", a_number, "0", 0}},
            {{"log-queue-exp-time", a_number, "0", 0}},
            {{"log-queue-response", a_number, "0", 0}, renews},
            // The workers are our own; else those of an outside access server.
            {{"dbthread", on_or_off, "on"}, renews},
            // Rows go as prepared inserts, not as SQL texts.
            {{"db_binding", on_or_off, "off"}, renews},
            // How many ids the database is asked for at once, and by how many percent more when they ran out.
            {{"lmid-range", a_number, "2500", 1, 10000}, renews},
            {{"lmid-range-delta", a_number, "10", 0, 200}, renews},
        });
    }();
    static constexpr long undecided = -1;  // db_storage: nothing is stored, and nothing thrown away

    struct Row {
        consteval Row(const char* name) {
            while (std::string_view(rows.at(index).option.name) != name) index++;
        }
        size_t index = 0;
    };

    MessagesOptions();  // the defaults

    long operator[](Row row) const { return values_[row.index].number; }
    bool has_changed(Row row) const { return values_[row.index].is_new; }  // its text, when it was read last
    std::string listed() const;                                            // for people, a line for each
    std::string for_connection() const;                                    // those that renew it

    void read(const TKVList* options);  // all sections; tells what an option can't have

private:
    struct Value {
        long number;
        std::optional<std::string> text = {};  // nothing: it is absent
        bool is_new = false;
    };
    std::array<Value, rows.size()> values_;
};

MessagesOptions messages_options();                  // any thread: as they were read last
void read_messages_options(const TKVList* options);  // main thread, after each change
