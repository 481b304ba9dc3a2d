#include "utility/command_line.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "foundation/files/whole_file.h"
#include "utility/tea.h"

using quorvane::read_whole_file;

namespace {

using Words = std::vector<std::string>;

// Gathers the operations, option by option.
class Parser {
public:
    explicit Parser(std::vector<Operation>& operations) : operations_(operations) {}

    // What follows an option.
    enum class Takes {
        nothing,
        text,
        any_text,  // also one that begins with "-"
        number,
        encrypted_text,
        key,  // of the password that came before
    };
    struct Option {
        std::string_view word;
        Takes takes;
        std::string Operation::*place = nullptr;  // where it goes, opening an operation when one is due
        EUtilResultCode (Parser::*act)(const std::string& value) = nullptr;  // all others
    };
    static const Option options[];

    EUtilResultCode take(const Option& option, const std::string& value);
    EUtilResultCode close_operation();

private:
    EUtilResultCode store(const Option& option, const std::string& value);
    EUtilResultCode add_field(const std::string& name);
    EUtilResultCode set_field(const std::string& value);
    EUtilResultCode dump(const std::string&);
    EUtilResultCode separate(const std::string&);
    EUtilResultCode list_versions(const std::string&);
    EUtilResultCode add_filter(const std::string& key);
    EUtilResultCode set_filter(const std::string& value);

    std::vector<Operation>& operations_;
    std::optional<Operation> current_;
    bool is_new_due_ = true;
    std::string_view previous_;  // option
};

const Parser::Option Parser::options[] = {
    {"-h", Takes::text, &Operation::host},
    {"-p", Takes::number, &Operation::port},
    {"-t", Takes::number, &Operation::timeout},
    {"-al", Takes::text, &Operation::application},
    {"-u", Takes::text, &Operation::user},
    {"-pw", Takes::text, &Operation::password},
    {"-epw", Takes::encrypted_text, &Operation::password},
    {"-pk", Takes::key, &Operation::password},
    {"-tp", Takes::number, &Operation::transport_port},
    {"-ta", Takes::text, &Operation::transport_address},
    {"-a", Takes::number, &Operation::dbid},
    {"-at", Takes::number, &Operation::type},
    {"-fn", Takes::text, nullptr, &Parser::add_field},
    {"-fv", Takes::any_text, nullptr, &Parser::set_field},
    {"-d", Takes::nothing, nullptr, &Parser::dump},
    {"-s", Takes::nothing, nullptr, &Parser::separate},
    {"-lv", Takes::nothing, nullptr, &Parser::list_versions},
    {"-flk", Takes::text, nullptr, &Parser::add_filter},
    {"-flv", Takes::any_text, nullptr, &Parser::set_filter},
};

const Parser::Option* find_option(std::string_view word) {
    const auto* found = std::find_if(std::begin(Parser::options), std::end(Parser::options),
                                     [&](const auto& option) { return option.word == word; });
    return found == std::end(Parser::options) ? nullptr : found;
}

EUtilResultCode Parser::take(const Option& option, const std::string& value) {
    if (option.place && is_new_due_) {
        if (const EUtilResultCode failure = close_operation()) return failure;
        current_.emplace();
        is_new_due_ = false;
    }
    if (!current_) return urcIncorrectCommandLineSyntax;
    const EUtilResultCode result = option.place ? store(option, value) : (this->*option.act)(value);
    previous_ = option.word;
    return result;
}

EUtilResultCode Parser::store(const Option& option, const std::string& value) {
    std::string& place = *current_.*option.place;
    std::optional<std::string> text = value;
    if (option.takes == Takes::number && !is_number(value)) text.reset();
    if (option.takes == Takes::encrypted_text) text = tea_crypter::decrypt(value, tea_crypter::default_key());
    if (option.takes == Takes::key) text = tea_crypter::decrypt(place, value);
    if (!text) return urcIncorrectCommandLineSyntax;
    place = *text;
    return urcSuccess;
}

EUtilResultCode Parser::add_field(const std::string& name) {
    if (!current_->is_dump && previous_ == "-fn") return urcIncorrectCommandLineSyntax;
    current_->fields.emplace_back(name, "");
    is_new_due_ = true;
    return urcSuccess;
}

EUtilResultCode Parser::set_field(const std::string& value) {
    if (current_->is_dump || current_->is_separate || previous_ != "-fn")
        return urcIncorrectCommandLineSyntax;
    current_->fields.back().second = value;
    return urcSuccess;
}

EUtilResultCode Parser::dump(const std::string&) {
    if (current_->is_dump || previous_ != "-at") return urcIncorrectCommandLineSyntax;
    current_->is_dump = is_new_due_ = true;
    return urcSuccess;
}

EUtilResultCode Parser::separate(const std::string&) {
    return std::exchange(current_->is_separate, true) ? urcIncorrectCommandLineSyntax : urcSuccess;
}

EUtilResultCode Parser::list_versions(const std::string&) {
    current_->lists_versions = true;
    return urcSuccess;
}

EUtilResultCode Parser::add_filter(const std::string& key) {
    if (!current_->is_dump || previous_ == "-flk") return urcIncorrectCommandLineSyntax;
    current_->filter.emplace_back(key, "");
    return urcSuccess;
}

// A key such as local:ncase(name) is for us, all without these marks are for the server.
EUtilResultCode Parser::set_filter(const std::string& value) {
    if (!current_->is_dump || previous_ != "-flk") return urcIncorrectCommandLineSyntax;
    const std::string key = current_->filter.back().first;
    if (key.find_first_of(":()") == key.npos) {
        current_->filter.back().second = value;
        return urcSuccess;
    }
    const size_t colon = key.find(':'), open = key.find('(', std::min(colon, key.size())),
                 end = key.find(')', std::min(open, key.size()));
    if (end != key.size() - 1 || key.substr(0, colon) != "local" || open == colon + 1 || end == open + 1)
        return urcIncorrectLocalFilterSyntax;
    if (key.substr(colon) != ":ncase(name)") return urcLocalFilterUnknown;
    if (current_->any_case_name) return urcTooManyLocalFilters;
    current_->filter.pop_back();
    current_->any_case_name = value;
    return urcSuccess;
}

bool can_log_in(const Credentials& login) {
    return !login.host.empty() && !login.port.empty() && !login.application.empty() && !login.user.empty() &&
           !login.timeout.empty();
}

bool is_complete(const Operation& operation) {
    const auto is_half = [](const auto& pair) { return pair.first.empty() || pair.second.empty(); };
    const auto has_half = [&](const auto& pairs) { return std::any_of(pairs.begin(), pairs.end(), is_half); };
    if (!can_log_in(operation)) return false;
    if (operation.lists_versions) return true;
    if (operation.dbid.empty() || operation.type.empty()) return false;
    return operation.is_dump ? !has_half(operation.filter)
                             : !operation.fields.empty() && !has_half(operation.fields);
}

EUtilResultCode Parser::close_operation() {
    if (!current_) return urcSuccess;
    Operation& closed = *current_;
    if (!can_log_in(closed) && !operations_.empty())
        for (const auto text : {&Credentials::host, &Credentials::port, &Credentials::application,
                                &Credentials::user, &Credentials::password, &Credentials::timeout,
                                &Credentials::transport_port, &Credentials::transport_address})
            if ((closed.*text).empty()) closed.*text = operations_.back().*text;
    if (closed.timeout.empty()) closed.timeout = default_timeout;
    if (!is_complete(closed)) return urcIncorrectCommandLineSyntax;
    operations_.push_back(std::move(closed));
    current_.reset();
    return urcSuccess;
}

// How many words belong to the first of these; 0 when it isn't followed by what it needs.
size_t count_words(const Words& words, size_t first) {
    const Parser::Option* option = find_option(words[first]);
    if (option && option->takes == Parser::Takes::nothing) return 1;
    if (!words[first].starts_with('-') || first + 1 == words.size() || words[first + 1].empty()) return 0;
    return !words[first + 1].starts_with('-') || (option && option->takes == Parser::Takes::any_text) ? 2 : 0;
}

bool are_paired(const Words& words) {
    size_t at = 0;
    while (at < words.size()) {
        const size_t count = count_words(words, at);
        if (!count) return false;
        at += count;
    }
    return true;
}

// An input file has a word a line. Blanks at the end of a line belong to the new values and the values of
// filters alone, and to a first or last line that stands for itself.
Words words_of(std::string_view text) {
    Words words;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of("\r\n"), text.size());
        std::string word(text.substr(0, end));
        const bool is_ended = end < text.size();
        text.remove_prefix(end + is_ended);
        word.erase(0, word.find_first_not_of(" \t"));
        if (word.empty()) continue;
        const bool keeps_blanks = words.empty() || words.back() == "-fv" || words.back() == "-flv";
        if (is_ended && (word.starts_with('-') || !keeps_blanks)) word.erase(word.find_last_not_of(' ') + 1);
        words.push_back(word);
    }
    return words;
}

}  // namespace

EUtilResultCode read_operations(const std::vector<std::string>& words, std::vector<Operation>& operations) {
    if (!are_paired(words)) return urcIncorrectCommandLineSyntax;
    Words all;
    bool has_input_file = false;
    for (size_t at = 0, count = 0; at < words.size(); at += count) {
        count = count_words(words, at);
        if (words[at] != "-c") {
            all.insert(all.end(), words.begin() + at, words.begin() + at + count);
            continue;
        }
        const std::optional<std::string> text = read_whole_file(words[at + 1]);
        if (!text) return urcCantOpenInputFile;
        const Words added = words_of(*text);
        // Behind a zero byte a name or a value would be lost.
        if (!are_paired(added) || text->find('\0') != text->npos) return urcIncorrectInputFileSyntax;
        all.insert(all.end(), added.begin(), added.end());
        has_input_file |= !text->empty();
    }

    Parser parser(operations);
    for (size_t at = 0, count = 0; at < all.size(); at += count) {
        const Parser::Option* option = find_option(all[at]);
        if (!option) return has_input_file ? urcIncorrectInputFileSyntax : urcIncorrectCommandLineSyntax;
        count = count_words(all, at);
        if (const EUtilResultCode failure = parser.take(*option, all[at + count - 1])) return failure;
    }
    return parser.close_operation();
}

// One that doesn't fit would name another object.
bool is_number(const std::string& text) {
    const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    return !text.empty() && text.find_first_not_of(' ', digits) == text.npos &&
           std::strtoull(text.c_str(), nullptr, 10) <= UINT32_MAX;
}

int to_number(const std::string& text) {
    return static_cast<int>(std::strtoll(text.c_str(), nullptr, 10));
}
