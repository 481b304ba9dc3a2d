/*
 * Turns configuration elements into text and back, in a name-and-value form and a tagged one, both
 * on top of one stream class. A writer appends to the stream's own text, while a reader moves a
 * single position through the caller's text. Each step leaves that position where the next one
 * looks, so start, property and end must run in this order. A mark's role is its index in the
 * separator set, so writer and reader need the same set. Names, texts and binaries read are handed
 * out through scratch_, which later steps overwrite.
 */
#include "configuration/codec/cfgpackutil.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <system_error>

#include "foundation/text/names.h"

namespace {

// False for half a byte and for anything but digits.
bool read_hex(std::string_view digits, std::string& bytes) {
    bytes.clear();
    if (digits.size() % 2) return false;
    for (size_t i = 0; i < digits.size(); i += 2) {
        const int high = quorvane::hex_digit(digits[i]), low = quorvane::hex_digit(digits[i + 1]);
        if (high < 0 || low < 0) return false;
        bytes += static_cast<char>(high * 16 + low);
    }
    return true;
}

// Blanks at the end of a text or name don't travel.
std::string_view trimmed(std::string_view text) {
    // For an empty text or one of blanks only, find_last_not_of answers npos, and npos + 1 wraps
    // to 0, so the result is empty.
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

}  // namespace

void cfg_pack_stream::set_buffer(const char* text, size_t size) {
    if (!text) return;
    // With a size given, the text needs no closing zero, as strnlen stops at `size`. Only a view
    // is kept, so the caller's text must outlive the reading.
    read_ = {text, size ? strnlen(text, size) : strlen(text)};
    at_ = 0;
}

cfg_pack_stream& cfg_pack_stream::operator<<(long number) {
    char digits[24];
    written_.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
    return *this;
}

void cfg_pack_stream::write_hex(std::string_view bytes) {
    // Unsigned, because a negative char would index before the digits. 0xAF gives 10 and 15, so
    // "af".
    for (const unsigned char byte : bytes) {
        written_ += "0123456789abcdef"[byte >> 4];
        written_ += "0123456789abcdef"[byte & 15];
    }
}

void cfg_pack_stream::take_back(char c) {
    if (written_.ends_with(c)) written_.pop_back();
}

bool cfg_pack_stream::accept(char c) {
    if (at_end() || read_[at_] != c) return false;
    at_++;
    return true;
}

bool cfg_pack_stream::accept(std::string_view text) {
    if (!read_.substr(at_).starts_with(text)) return false;
    at_ += text.size();
    return true;
}

std::string_view cfg_pack_stream::take_until(std::string_view marks) {
    const std::string_view left = read_.substr(at_);
    // Without any of the marks, npos makes this the whole rest. A mark that is found stays unread,
    // for the caller to accept.
    const std::string_view taken = left.substr(0, left.find_first_of(marks));
    at_ += taken.size();
    return taken;
}

char cfg_pack_stream::next() {
    const char c = peek();
    if (!at_end()) at_++;
    return c;
}

void cfg_pack_stream::skip(std::string_view filler) {
    while (!at_end() && filler.find(read_[at_]) != filler.npos) at_++;
}

long long cfg_pack_stream::take_number() {
    long long number = 0;
    const bool negative = peek() == '-';
    const auto [end, error] = std::from_chars(read_.data() + at_, read_.data() + read_.size(), number);
    // from_chars leaves `number` at 0 both when there is no number and when it is out of range;
    // only the second becomes a limit, chosen by the sign.
    if (error == std::errc::result_out_of_range)
        number = negative ? std::numeric_limits<long long>::min() : std::numeric_limits<long long>::max();
    // Takes a fraction along: "12.75" gives 12, and the next step doesn't stumble over ".75".
    skip("0123456789-.");
    return number;
}

void cfg_pack_stream::reset() {
    written_.clear();
    at_ = 0;
}

void cfg_std_packer::set_separators(const char* set) {
    // The roles index this view up to 8 without a check, so a set needs nine characters and must
    // outlive the packer.
    if (set) separators_ = set;
}

void cfg_std_packer::write_plain(const cfglib_var& value) {
    switch (value.type) {
        case CPVT_INT:
            stream_ << long{value.iVal};
            break;
        case CPVT_LONG:
            stream_ << value.lVal;
            break;
        case CPVT_ULONG:
            stream_ << static_cast<long>(value.ulVal);
            break;  // peers read a signed number
        case CPVT_BINARY:
            stream_.write_hex({value.strVal, value.size});
            break;
        default:
            break;
    }
}

bool cfg_std_packer::read_plain(cfglib_var& value, char end_mark) {
    switch (value.type) {
        case CPVT_INT:
            value.iVal = static_cast<int>(stream_.take_number());
            break;
        case CPVT_LONG:
            // A date that a long of 4 bytes can't hold becomes the last one that it can.
            value.lVal = static_cast<long>(std::clamp<long long>(stream_.take_number(), LONG_MIN, LONG_MAX));
            break;
        case CPVT_ULONG:
            // Undoes the signed writing: -1 becomes the largest unsigned long again.
            value.ulVal = static_cast<unsigned long>(stream_.take_number());
            break;
        case CPVT_BINARY:
            if (!read_hex(stream_.take_until({&end_mark, 1}), scratch_)) return false;
            value = {CPVT_BINARY, scratch_.data(), scratch_.size()};
            break;
        default:
            break;
    }
    return true;
}

// ---- The name-and-value form

namespace {

// What the separators of a set stand for in this form, in their order.
enum OldMark {
    binary_quote,
    item_end,
    pairs_open,
    pairs_close,
    list_open,
    list_close,
    record_open,
    record_close,
    text_quote,
    none
};

// What stands around a value, by its kind.
constexpr struct {
    OldMark open, close;
} around[] = {
    {none, none},                 // CPVT_UNKNOWN
    {text_quote, text_quote},     // CPVT_STRING
    {none, none},                 // CPVT_INT
    {none, none},                 // CPVT_LONG
    {none, none},                 // CPVT_ULONG
    {list_open, list_close},      // CPVT_LIST
    {pairs_open, pairs_close},    // CPVT_KVLIST
    {record_open, record_close},  // CPVT_STRUCT
    {binary_quote, binary_quote}  // CPVT_BINARY
};

}  // namespace

// False for a name that would end too early for a reader.
bool cfg_old_packer::write_name(const char* name) {
    if (!name) return true;
    if (holds_separator(name) || std::strchr(name, '=')) return false;
    stream_ << name << '=';
    return true;
}

bool cfg_old_packer::pack_start(const char* name, unsigned, const cfglib_var& value) {
    if (!write_name(name)) return false;
    // NIL takes the place of the opening mark. The text 'NIL' can't be confused with it, as it
    // stands in quotes.
    if (value.is_absent())
        stream_ << "NIL";
    else if (around[value.type].open != none)
        stream_ << separators_[around[value.type].open];
    return true;
}

bool cfg_old_packer::pack_start_with_count(const char* name, unsigned id, const cfglib_var& value,
                                           unsigned long count) {
    // An absent container is a bare NIL without a count. Otherwise a list `ids` of two begins as
    // ids=count=2,[ with the count ahead of the mark.
    if (value.is_absent()) return pack_start(name, id, value);
    if (!write_name(name)) return false;
    stream_ << "count=" << static_cast<long>(count) << separators_[item_end];
    return pack_start(nullptr, 0, value);
}

bool cfg_old_packer::pack_property(const cfglib_var& value, bool) {
    if (value.type != CPVT_STRING) {
        write_plain(value);
    } else if (value.strVal) {
        for (const char c : trimmed(value.strVal)) {
            // O'Neil goes out as O\'Neil, whatever the set. Other separators need no escape within
            // a text, because its reader stops only at the quote and the backslash.
            if (c == '\'' || c == '\\' || c == separators_[text_quote]) stream_ << '\\';
            stream_ << c;
        }
    }
    return true;
}

bool cfg_old_packer::pack_end(const cfglib_var& value) {
    const OldMark close = around[value.type].close;
    if (close != none && !value.is_absent()) {
        // Every member leaves an item end behind it, so {DBID=101, must lose its comma before the
        // } is added. A text is exempt, because the last character may be its own: 'a,' has to
        // keep its comma.
        if (close != text_quote) stream_.take_back(separators_[item_end]);  // behind the last member
        stream_ << separators_[close];
    }
    stream_ << separators_[item_end];
    return true;
}

// The record ends here for a reader that doesn't know the fields to come, and once more behind them.
void cfg_old_packer::pack_break() {
    // {DBID=101, becomes {DBID=101}, here; a further field x=1 and the record's own end then make
    // it {DBID=101},x=1}, with a second closing mark.
    stream_.take_back(separators_[item_end]);
    stream_ << separators_[record_close] << separators_[item_end];
}

void cfg_old_packer::terminate() {
    stream_.take_back(separators_[item_end]);
}

void cfg_old_packer::skip_space() {
    const char filler[] = {' ', '\n', separators_[item_end]};
    stream_.skip({filler, sizeof filler});
}

// Passes over the name of the next element and answers it; not every element has one.
std::string_view cfg_old_packer::take_name() {
    // An early closing mark from pack_break may stand before further fields, so record ends are
    // skipped here. A search for members therefore recognizes only the ends of lists and key-value
    // lists.
    while (skip_space(), stream_.accept(separators_[record_close])) {
    }
    const size_t start = stream_.place();
    // DBID=101 is taken up to the separator, then the place goes back to just behind the '=', at
    // 101. Without an '=' it returns to the start, where the value is. An '=' inside a quoted text
    // isn't seen, because the quote ends the search.
    const std::string_view found = stream_.take_until(separators_);
    const size_t length = found.find('=');
    stream_.go_to(length == found.npos ? start : start + length + 1);
    if (length == found.npos) return {};
    skip_space();
    return trimmed(found.substr(0, length));
}

bool cfg_old_packer::unpack_start(cfglib_var& value) {
    const std::string_view name = take_name();
    const char next = stream_.peek();
    if (value.type == CPVT_UNKNOWN) {
        // The name is consumed by now and only the value is left, so the member's own start finds
        // no name and stays in place.
        scratch_ = name;
        value.strVal = scratch_.c_str();
        if (next == separators_[pairs_close] || next == separators_[list_close]) return true;
        // Only numbers lack an opening mark. The end of the text looks like a number too, but the
        // start for that number then fails, as there is no digit.
        value.type = CPVT_INT;
        for (const cfglib_var_t kind : {CPVT_STRING, CPVT_LIST, CPVT_KVLIST, CPVT_STRUCT, CPVT_BINARY})
            if (next == separators_[around[kind].open]) value.type = kind;
        return true;
    }
    // A number has no mark to consume, and NIL isn't accepted in its place.
    if (value.is_number()) return (next >= '0' && next <= '9') || next == '-';
    if (stream_.accept("NIL")) {
        value = {};
        return true;
    }
    return stream_.accept(separators_[around[value.type].open]);
}

bool cfg_old_packer::unpack_start_with_count(cfglib_var& value, unsigned long& count) {
    take_name();
    cfglib_var number(0ul);
    // The container's name is already passed, so this start passes over `count=` and finds the
    // digits. With NIL or a bare opening mark it fails without consuming the value, `count` keeps
    // what the caller put there, and the container starts as usual.
    if (unpack_start(number)) {
        unpack_property(number, false);
        unpack_end(number);
        count = number.ulVal;
    }
    return unpack_start(value);
}

bool cfg_old_packer::unpack_property(cfglib_var& value, bool) {
    if (value.type != CPVT_STRING) return read_plain(value, separators_[binary_quote]);
    const char stops[] = {'\\', separators_[text_quote]};
    scratch_.clear();
    // Taken in pieces: O\'Neil gives O, then the character behind the backslash, then Neil. The
    // closing quote is left to unpack_end, which fails if the text ran out before it.
    while (scratch_ += stream_.take_until({stops, sizeof stops}), stream_.accept('\\'))
        scratch_ += stream_.next();
    value.strVal = scratch_.c_str();
    return true;
}

bool cfg_old_packer::unpack_end(const cfglib_var& value) {
    const OldMark close = around[value.type].close;
    if (close != none) return stream_.accept(separators_[close]);
    // A number has no closing mark, so the rest up to the next separator is dropped, along with
    // item ends. Behind a last number this leaves the reader right on the container's closing
    // mark.
    stream_.take_until(separators_);
    skip_space();
    return true;
}

void cfg_old_packer::unpack_break() {
    // A record may come without the early mark, so a missing one is no failure.
    stream_.accept(separators_[record_close]);
}

// ---- The tagged form

namespace {

// The separators of a set in this form: the marks around every element, then the tags, by the kind they tell.
enum NewMark { element_start, element_end };
// A tag's index in the set selects the kind: \x1B has index 3 in STD_CFGLIBEX_SEPARATORS, hence
// CPVT_STRING. CPVT_UNKNOWN stands where there is no tag, as for the two element marks.
constexpr cfglib_var_t tagged_kind[] = {CPVT_UNKNOWN, CPVT_UNKNOWN, CPVT_INT,    CPVT_STRING, CPVT_LIST,
                                        CPVT_KVLIST,  CPVT_BINARY,  CPVT_STRUCT, CPVT_UNKNOWN};

}  // namespace

bool cfg_new_packer::pack_start(const char* name, unsigned id, const cfglib_var& value) {
    stream_ << separators_[element_start];
    if (name && id == 0) {
        if (holds_separator(name)) return false;
        stream_ << name;
    }
    // The three number kinds share one tag. An absent value gets none, which tells it from an
    // empty text: that has a tag but no characters.
    const cfglib_var_t kind = value.is_number() ? CPVT_INT : value.type;
    if (!value.is_absent())
        stream_ << separators_[std::find(std::begin(tagged_kind), std::end(tagged_kind), kind) - tagged_kind];
    return true;
}

bool cfg_new_packer::pack_property(const cfglib_var& value, bool encrypt) {
    if (value.type != CPVT_STRING || !value.strVal) {
        write_plain(value);
        return true;
    }
    std::string_view text = trimmed(value.strVal);
    if (encrypt) {
        // Counted without the blanks at the end, 127 bytes pass and 128 fail. Any failure here, a
        // missing key included, loses the item rather than sending the password in plain.
        if (text.size() >= 128 || !aes_crypter.encrypt(text, scratch_)) return false;
        text = scratch_;
    }
    // This form has no escapes, so such a text is refused. Of a password only the encrypted digits
    // are checked, so it may itself contain separators.
    if (holds_separator(text)) return false;
    stream_ << text;
    return true;
}

bool cfg_new_packer::pack_end(const cfglib_var&) {
    stream_ << separators_[element_end];
    return true;
}

bool cfg_new_packer::unpack_start(cfglib_var& value) {
    const bool looking = value.type == CPVT_UNKNOWN;
    const size_t start = stream_.place();
    // An end mark where a member could start belongs to the container and stays unread for its
    // unpack_end.
    if (looking && stream_.peek() == separators_[element_end]) return true;
    if (!stream_.accept(separators_[element_start])) return false;
    const std::string_view name = stream_.take_until(separators_);
    // Ended before any tag: the element is absent. For a number or during a search this is a
    // failure instead, as the end mark is no valid tag below.
    if (!looking && !value.is_number() && stream_.accept(separators_[element_end])) {
        value = {};
        return true;
    }
    const size_t tag = separators_.find(stream_.next());
    if (tag >= std::size(tagged_kind) || tagged_kind[tag] == CPVT_UNKNOWN) return false;
    if (looking) {
        scratch_ = name;
        value = {tagged_kind[tag], scratch_.c_str()};
        // Back to the start mark, because the member's own start reads the whole element again,
        // name included.
        stream_.go_to(start);
    }
    return true;
}

bool cfg_new_packer::unpack_property(cfglib_var& value, bool decrypt) {
    if (value.type != CPVT_STRING) return read_plain(value, separators_[element_end]);
    // With the text used up there is no value, whereas an end mark right here means an empty text.
    if (stream_.at_end()) return false;
    const std::string_view text = stream_.take_until(separators_);
    if (!decrypt)
        scratch_ = text;
    else if (!aes_crypter.decrypt(text, scratch_))
        return false;
    value.strVal = scratch_.c_str();
    return true;
}

// The end of the text closes a value as well.
bool cfg_new_packer::unpack_end(const cfglib_var&) {
    return stream_.at_end() || stream_.accept(separators_[element_end]);
}

void cfg_new_packer::reset_format() {
    format_.clear();
    in_format_.clear();
}

void cfg_new_packer::add_format_value(unsigned id) {
    // The set tells whether an id is new and the vector keeps the order, so the two must change
    // together.
    if (in_format_.insert(id).second) format_.push_back(id);
}

bool cfg_new_packer::unpack_format(const char* text) {
    reset_format();
    cfg_pack_stream ids(text, 0);
    while (!ids.at_end()) {
        if (!ids.accept(separators_[element_start])) return false;
        add_format_value(static_cast<unsigned>(ids.take_number()));
        if (!ids.accept(separators_[element_end])) return false;
    }
    return true;
}

void cfg_new_packer::pack_format(cfg_pack_stream& stream) const {
    // An id beyond the range of int goes out negative, 4294967295 as -1, and the cast in
    // unpack_format restores it.
    for (const unsigned id : format_)
        stream << separators_[element_start] << long{static_cast<int>(id)} << separators_[element_end];
}

// ---- Passwords

cfg_aes_crypter aes_crypter(std::getenv("VTRX_CFG_KEY"));

// Null is ruled out before strlen, and a wrong length before the two key schedules are made, 0 for
// encrypting and 1 for decrypting. The schedules must stay declared ahead of has_key_: members are
// initialized in that order, and their {} would otherwise wipe what GAESMakeKey filled in.
cfg_aes_crypter::cfg_aes_crypter(const char* key)
    : has_key_(key && std::strlen(key) == 32 && GAESMakeKey(&enc_key_, 0, 128, key) == 1 &&
               GAESMakeKey(&dec_key_, 1, 128, key) == 1) {}

bool cfg_aes_crypter::encrypt(std::string_view text, std::string& out) const {
    out.clear();
    if (text.empty()) return true;
    if (!has_key_ || text.size() > 255) return false;
    // 255 bytes fill up to 256 in blocks of 16, which gives 512 digits and leaves one character to
    // spare.
    char digits[513];
    const int length = GAESEncryptHex(&enc_key_, text.data(), static_cast<int>(text.size()), digits);
    if (length < 0) return false;
    out.assign(digits, length);
    return true;
}

bool cfg_aes_crypter::decrypt(std::string_view digits, std::string& out) const {
    out.clear();
    if (digits.empty()) return true;
    if (!has_key_ || digits.size() > 512) return false;
    char text[257];
    const int length = GAESDecryptHex(&dec_key_, digits.data(), static_cast<int>(digits.size()), text);
    if (length < 0) return false;
    out.assign(text, length);
    return true;
}
