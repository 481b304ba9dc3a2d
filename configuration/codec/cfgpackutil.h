// The two text forms in which configuration objects travel, behind one interface: a codec walks an object and
// hands the packer one typed value after another, and the packer knows the characters.
//
//   cfg_old_packer, name and value:  CfgSkill={DBID=101,name='Sales',userProperties=(opts=(lang='en'))}
//   cfg_new_packer, tagged:          each element between a start and an end mark, with a tag for its kind; a
//                                    name only where there is no attribute id, as in key-value lists
//
// The marks are those of a separator set: printable ones as above, or control characters. No reader compares
// names: both go by position, so a reader visits the elements that the writer visited, at the same protocol.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "foundation/text/aes.h"

enum cfglib_var_t : int {
    CPVT_UNKNOWN = 0,  // to a reader: find out; from it: absent, or the end of the container
    CPVT_STRING,
    CPVT_INT,
    CPVT_LONG,
    CPVT_ULONG,
    CPVT_LIST,
    CPVT_KVLIST,
    CPVT_STRUCT,
    CPVT_BINARY,
};

// One value on its way to or from a packer. Of a list, key-value list or structure it tells only whether
// there is one, by a pointer that no packer follows. An empty list counts as none.
struct cfglib_var {
    union {
        const void* ptrVal;
        const char* strVal;
        int iVal;
        long lVal;
        unsigned long ulVal;
    };
    cfglib_var_t type;
    size_t size = 0;  // of a binary value

    cfglib_var() : cfglib_var(CPVT_UNKNOWN, nullptr) {}
    cfglib_var(cfglib_var_t kind, const void* value, size_t bytes = 0)
        : ptrVal(value), type(kind), size(bytes) {}
    explicit cfglib_var(const char* value) : strVal(value), type(CPVT_STRING) {}
    explicit cfglib_var(int value) : iVal(value), type(CPVT_INT) {}
    explicit cfglib_var(long value) : lVal(value), type(CPVT_LONG) {}
    explicit cfglib_var(unsigned long value) : ulVal(value), type(CPVT_ULONG) {}

    bool is_number() const { return type == CPVT_INT || type == CPVT_LONG || type == CPVT_ULONG; }
    bool is_absent() const { return !is_number() && type != CPVT_BINARY && !ptrVal; }
};

// Each element takes three steps, to write as to read: start, then its value (property) or its members, then
// end. Any step can fail, and then the whole item is lost. An absent element is over after a reader's start,
// which turns the kind into CPVT_UNKNOWN.
//
// Members are found by a start with CPVT_UNKNOWN. It answers the kind and, as a text, the name of the next
// one, and leaves it to be read from its own start; CPVT_UNKNOWN once more means that there is no further
// one.
class cfg_pack_interface {
public:
    virtual ~cfg_pack_interface() = default;
    virtual unsigned long get_protocol_id() const = 0;

    virtual bool pack_start(const char* name, unsigned id, const cfglib_var& value) = 0;
    virtual bool pack_start_with_count(const char* name, unsigned id, const cfglib_var& value,
                                       unsigned long count) = 0;
    virtual bool pack_property(const cfglib_var& value, bool encrypt) = 0;
    virtual bool pack_end(const cfglib_var& value) = 0;
    virtual void pack_break() = 0;  // before the fields with which protocol 304 extended a record
    virtual void terminate() = 0;   // the item is complete

    // A text or binary that a reader hands out lives until its next start.
    virtual bool unpack_start(cfglib_var& value) = 0;
    virtual bool unpack_start_with_count(cfglib_var& value, unsigned long& count) = 0;
    virtual bool unpack_property(cfglib_var& value, bool decrypt) = 0;
    virtual bool unpack_end(const cfglib_var& value) = 0;
    virtual void unpack_break() = 0;

    virtual const char* str() const = 0;  // the packer's own, up to its next step
    virtual int str_size() const = 0;     // characters written or consumed
    virtual void reset() = 0;             // back to the start of the text
};

namespace quorvane {

// The three steps at once. Members are written or read by a function that tells whether it could.
inline bool pack_value(cfg_pack_interface& packer, const char* name, unsigned id, const cfglib_var& value,
                       bool encrypt = false) {
    return packer.pack_start(name, id, value) && packer.pack_property(value, encrypt) &&
           packer.pack_end(value);
}
template <class Members>
bool pack_container(cfg_pack_interface& packer, const char* name, unsigned id, const cfglib_var& value,
                    Members members) {
    return packer.pack_start(name, id, value) && (value.is_absent() || members()) && packer.pack_end(value);
}
inline bool unpack_value(cfg_pack_interface& packer, cfglib_var& value, bool decrypt = false) {
    if (!packer.unpack_start(value)) return false;
    return value.type == CPVT_UNKNOWN || (packer.unpack_property(value, decrypt) && packer.unpack_end(value));
}
template <class ReadMember>
bool unpack_members(cfg_pack_interface& packer, ReadMember read_member) {
    for (;;) {
        cfglib_var next;
        if (!packer.unpack_start(next)) return false;
        if (next.type == CPVT_UNKNOWN) return true;
        if (!read_member(next)) return false;
    }
}

}  // namespace quorvane

// A text and a place in it. A writer's text is its own and grows at its end. A reader's is the caller's: it
// is never written to, and ends at its size or its first zero; what is read beyond is zero.
class cfg_pack_stream {
public:
    explicit cfg_pack_stream(size_t reserve = 0) { written_.reserve(reserve); }
    cfg_pack_stream(const char* text, size_t size) { set_buffer(text, size); }
    void set_buffer(const char* text, size_t size);  // size 0: up to the closing zero; no text: no change

    cfg_pack_stream& operator<<(char c) { return written_ += c, *this; }
    cfg_pack_stream& operator<<(std::string_view text) { return written_ += text, *this; }
    cfg_pack_stream& operator<<(long number);
    void write_hex(std::string_view bytes);
    void take_back(char c);  // the last character, if it is `c`

    char peek() const { return at_end() ? '\0' : read_[at_]; }
    bool at_end() const { return at_ == read_.size(); }
    bool accept(char c);  // passes over `c`; false when something else stands there
    bool accept(std::string_view text);
    std::string_view take_until(std::string_view marks);  // what stands before the first of them, or all
    void skip(std::string_view filler);
    char next();
    long long take_number();  // 0 when there is none; the nearest when it is out of range
    size_t place() const { return at_; }
    void go_to(size_t place) { at_ = place; }

    const char* str() const { return read_.data() ? read_.data() : written_.c_str(); }
    size_t pcount() const { return read_.data() ? at_ : written_.size(); }
    void reset();

private:
    std::string written_;
    std::string_view read_;
    size_t at_ = 0;  // in read_
};

// What both forms share. A set has nine separators, to which each form gives its own roles; a writer refuses
// what would put one of them where a reader takes it for a mark.
class cfg_std_packer : public cfg_pack_interface {
public:
    static constexpr char STD_CFGLIB_SEPARATORS[] = "\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F";
    static constexpr char STD_CFGLIBEX_SEPARATORS[] = "\x17\x18\x19\x1B\x1C\x1D\x1E\x1F\x16";
    static constexpr char STD_CFGTEXT_SEPARATORS[] = "\",()[]{}'";

    void set_buffer(const char* text, size_t size) { stream_.set_buffer(text, size); }
    void set_separators(const char* set);  // not copied; none: no change
    void set_protocol_id(unsigned long id) { protocol_id_ = id; }

    unsigned long get_protocol_id() const override { return protocol_id_; }
    const char* str() const override { return stream_.str(); }
    int str_size() const override { return static_cast<int>(stream_.pcount()); }
    void reset() override { stream_.reset(); }

protected:
    cfg_std_packer(const char* separators, cfg_pack_stream stream)
        : stream_(std::move(stream)), separators_(separators) {}

    bool holds_separator(std::string_view text) const { return text.find_first_of(separators_) != text.npos; }
    void write_plain(const cfglib_var& value);          // a number or binary
    bool read_plain(cfglib_var& value, char end_mark);  // the same

    cfg_pack_stream stream_;
    std::string_view separators_;
    std::string scratch_;  // what a reader hands out

private:
    unsigned long protocol_id_ = 0;
};

// The name-and-value form. It carries every text in plain, passwords too.
class cfg_old_packer final : public cfg_std_packer {
public:
    explicit cfg_old_packer(size_t reserve)
        : cfg_std_packer(STD_CFGLIB_SEPARATORS, cfg_pack_stream(reserve)) {}
    cfg_old_packer(const char* text, size_t size)
        : cfg_std_packer(STD_CFGLIB_SEPARATORS, cfg_pack_stream(text, size)) {}

    bool pack_start(const char* name, unsigned id, const cfglib_var& value) override;
    bool pack_start_with_count(const char* name, unsigned id, const cfglib_var& value,
                               unsigned long count) override;
    bool pack_property(const cfglib_var& value, bool encrypt) override;
    bool pack_end(const cfglib_var& value) override;
    void pack_break() override;
    void terminate() override;

    bool unpack_start(cfglib_var& value) override;
    bool unpack_start_with_count(cfglib_var& value, unsigned long& count) override;
    bool unpack_property(cfglib_var& value, bool decrypt) override;
    bool unpack_end(const cfglib_var& value) override;
    void unpack_break() override;

private:
    bool write_name(const char* name);
    void skip_space();
    std::string_view take_name();
};

// The tagged form. It escapes nothing, and encrypts what it is asked to.
class cfg_new_packer final : public cfg_std_packer {
public:
    explicit cfg_new_packer(size_t reserve)
        : cfg_std_packer(STD_CFGLIBEX_SEPARATORS, cfg_pack_stream(reserve)) {}
    cfg_new_packer(const char* text, size_t size)
        : cfg_std_packer(STD_CFGLIBEX_SEPARATORS, cfg_pack_stream(text, size)) {}

    bool pack_start(const char* name, unsigned id, const cfglib_var& value) override;
    bool pack_start_with_count(const char*, unsigned, const cfglib_var&, unsigned long) override {
        return false;  // this form has no place for a count
    }
    bool pack_property(const cfglib_var& value, bool encrypt) override;
    bool pack_end(const cfglib_var& value) override;
    void pack_break() override {}
    void terminate() override {}  // the zero behind the text isn't part of it: a further item can follow

    bool unpack_start(cfglib_var& value) override;
    bool unpack_start_with_count(cfglib_var&, unsigned long&) override { return false; }
    bool unpack_property(cfglib_var& value, bool decrypt) override;
    bool unpack_end(const cfglib_var& value) override;
    void unpack_break() override {}

    // The attribute ids that an answer of the configuration service announces for the objects behind it, in
    // order and each once. They are kept for the packer's owner; no step looks at them.
    void reset_format();
    void add_format_value(unsigned id);
    bool unpack_format(const char* text);  // replaces them; no text: none
    void pack_format(cfg_pack_stream& stream) const;
    const std::vector<unsigned>& format() const { return format_; }

private:
    std::vector<unsigned> format_;
    std::unordered_set<unsigned> in_format_;
};

// Encrypts passwords with the key that the configuration service shares with its clients: 32 hexadecimal
// digits. With anything else for a key, only the empty text, which stays empty, gets through.
class cfg_aes_crypter {
public:
    explicit cfg_aes_crypter(const char* key);
    bool has_key() const { return has_key_; }

    // `out` is cleared first, and stays empty when the call fails.
    bool encrypt(std::string_view text, std::string& out) const;  // to upper-case digits
    bool decrypt(std::string_view digits, std::string& out) const;

private:
    AESKeyInstance enc_key_{};
    AESKeyInstance dec_key_{};
    bool has_key_;
};

extern cfg_aes_crypter aes_crypter;  // the process's own, with the key in VTRX_CFG_KEY
