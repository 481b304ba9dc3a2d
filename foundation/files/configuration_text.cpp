#include "foundation/files/configuration_text.h"

#include <algorithm>
#include <utility>

namespace quorvane {

namespace {

constexpr std::string_view blanks = " \t", line_ends = "\r\n", comment_signs = ";#";

std::string_view trim(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
}

// Takes the next line off `text`, with its line end.
std::string_view take_line(std::string_view& text) {
    const std::string_view line = text.substr(0, text.find('\n'));
    const std::string_view whole = text.substr(0, line.size() + 1);
    text.remove_prefix(whole.size());
    return whole;
}

//     [section]
//     option=value
void read_lines(std::string_view text, ConfigurationText& into) {
    ConfigurationSection* section = nullptr;
    std::string comment;  // waits for what it stands before
    for (int number = 1; !text.empty(); number++) {
        const std::string_view line = take_line(text);
        if (line_ends.find(line[0]) != line_ends.npos) continue;
        if (comment_signs.find(line[0]) != comment_signs.npos) {
            comment += line;
        } else if (line[0] == '[') {
            const std::string_view name =
                line.substr(1, std::min(line.find(']'), line.find_last_not_of(line_ends) + 1) - 1);
            const auto known = std::find_if(into.sections.begin(), into.sections.end(),
                                            [name](const ConfigurationSection& s) { return s.name == name; });
            if (known != into.sections.end()) {
                section = &*known;
            } else {
                into.sections.push_back({std::string(name), std::exchange(comment, {}), {}, number});
                section = &into.sections.back();
            }
        } else if (section) {
            const std::string_view option = line.substr(0, line.find_first_of(line_ends));
            const size_t equals = option.find('=');
            const std::string_view name = trim(option.substr(0, equals));
            const std::string_view value = equals == option.npos ? name : trim(option.substr(equals + 1));
            section->options.push_back(
                {std::string(name), std::string(value), std::exchange(comment, {}), number});
        }
    }
    into.closing_comment = comment;
}

// Takes words off a text, past blanks and comments, and knows their lines.
class WordReader {
public:
    explicit WordReader(std::string_view text) : text_(text) {}

    // The next word, empty at the end. Where a value stands, a comment sign is part of it.
    std::string_view next(bool is_value = false) {
        for (;;) {
            while (!text_.empty() && separators.find(text_[0]) != separators.npos) skip(1);
            if (text_.empty() || is_value || comment_signs.find(text_[0]) == comment_signs.npos) break;
            skip(text_.substr(0, text_.find('\n')).size());
        }
        const std::string_view word = text_.substr(0, text_.find_first_of(separators));
        skip(word.size());
        return word;
    }
    int line() const { return line_; }

private:
    static constexpr std::string_view separators = " \t\n";

    void skip(size_t count) {
        line_ += static_cast<int>(std::count(text_.begin(), text_.begin() + count, '\n'));
        text_.remove_prefix(count);
    }

    std::string_view text_;
    int line_ = 1;
};

//     section NAME option NAME VALUE option NAME VALUE...
// Each new section and option goes in front.
int read_words(std::string_view text, ConfigurationText& into) {
    constexpr size_t longest_word = 10239;
    const auto is_good = [](std::string_view word) { return !word.empty() && word.size() <= longest_word; };
    WordReader words(text);
    bool in_section = false;
    for (;;) {
        const std::string_view statement = words.next();
        if (statement.empty()) return 0;
        const bool is_option = statement == "option" && in_section;
        if (!is_option && statement != "server" && statement != "section") return words.line();
        const std::string_view name = words.next();
        const std::string_view value = is_option ? words.next(true) : name;
        if (!is_good(name) || !is_good(value)) return words.line();
        if (is_option)
            into.sections.front().options.push_front(
                {std::string(name), std::string(value), {}, words.line()});
        else
            into.sections.push_front({std::string(name), {}, {}, words.line()});
        in_section = true;
    }
}

}  // namespace

int read_configuration(std::string_view text, ConfigurationText& into) {
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view line = trim(take_line(rest));
        if (line.empty() || comment_signs.find(line[0]) != comment_signs.npos) continue;
        if (line.starts_with("server")) return read_words(text, into);
        if (line[0] != '[') break;
        read_lines(text, into);
        return 0;
    }
    return -1;
}

std::string write_configuration(const ConfigurationText& configuration) {
    std::string text;
    for (const ConfigurationSection& section : configuration.sections) {
        text += section.comment + "[" + section.name + "]\n";
        for (const ConfigurationOption& option : section.options) {
            text += option.comment;
            if (!option.value) continue;
            // A blank keeps a name from being read as a comment or a section.
            if (option.name.find_first_of("[;#") == 0) text += ' ';
            text += option.name + "=" + *option.value + "\n";
        }
        text += "\n";
    }
    return text + configuration.closing_comment;
}

}  // namespace quorvane
