// The number of an event where it is logged: it compiles only with a line in a message file, and with the
// arguments of the text there, which would else take what nobody has passed.
//
//     template <class... Arguments>
//     void log(EventNumber<common_events, std::type_identity_t<Arguments>...> event, Arguments... arguments);
#pragma once

#include <algorithm>
#include <string_view>
#include <type_traits>

namespace quorvane {

// Those of the libraries.
inline constexpr std::string_view common_events[] = {
#include "common.lms.inc"
};

constexpr std::string_view take_line(std::string_view& file) {
    const std::string_view line = file.substr(0, file.find('\n'));
    file.remove_prefix(std::min(line.size() + 1, file.size()));
    return line;
}

// 0: the line has no event.
constexpr int event_of(std::string_view line) {
    int number = 0;
    for (; !line.empty() && line[0] >= '0' && line[0] <= '9'; line.remove_prefix(1))
        number = 10 * number + (line[0] - '0');
    return line.find('|') == line.npos ? 0 : number;
}

// What its line says, from the text on. An error of the compiler shows the line with `throw`.
constexpr std::string_view event_text(std::string_view file, int event) {
    while (!file.empty()) {
        std::string_view line = take_line(file);
        if (event_of(line) != event) continue;
        for (int field = 0; field < 3; field++) line.remove_prefix(line.find('|') + 1);
        return line;
    }
    return {};
}

// The first event that both files have; 0: none.
consteval int event_in_both(std::string_view file, std::string_view other) {
    int numbers[1000] = {}, *end = numbers;  // more lines won't compile
    while (!other.empty()) *end++ = event_of(take_line(other));
    while (!file.empty()) {
        const int event = event_of(take_line(file));
        if (event && std::find(numbers, end, event) != end) return event;
    }
    return 0;
}

template <const auto& files, class... Arguments>
struct EventNumber {
    consteval EventNumber(int event) : number_(event) {
        std::string_view text;
        for (const std::string_view file : files)
            if (text.empty()) text = event_text(file, event);
        if (text.empty()) throw "no message file has this event";
        if (!(take<Arguments>(text) && ...)) throw "the event's text has no place for this argument";
        if (text.find('%') != text.npos) throw "the event's text takes more arguments";
    }

    constexpr operator int() const { return number_; }

private:
    // Whether the next argument that the text takes is of this kind.
    template <class Argument>
    static constexpr bool take(std::string_view& text) {
        text.remove_prefix(std::min(text.find('%'), text.size()));
        constexpr bool is_number = std::is_integral_v<Argument> || std::is_enum_v<Argument>;
        const bool fits = (text.starts_with("%s") && std::is_convertible_v<Argument, const char*>) ||
                          (text.starts_with("%d") && is_number && sizeof(Argument) <= sizeof(int)) ||
                          (text.starts_with("%lu") && is_number && sizeof(Argument) == sizeof(long));
        if (fits) text.remove_prefix(1);
        return fits;
    }

    int number_;
};

}  // namespace quorvane
