/*
 * Prints lists for logs in two forms: a detailed one with the type of each pair, made by a
 * recursive function over a list in memory, and a compact one, made by a KVListProcessor that
 * takes packed lists as well. Both ask PrintRules about a pair's key before showing its value, and
 * the setting decides whether the pair is left out, hidden, cut to nothing, partly starred or
 * framed by a prefix and postfix. In the compact form a nested list starts another walk with the
 * same printer, so the indentation and the state of the line carry over between levels.
 */
#include "foundation/lists/kvlist_print.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/list_text.h"
#include "foundation/lists/print_filter.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

namespace {

using Setting = _filterTypeAndParameters;

// A negative number means no limit. It is atomic because it is shared by whichever threads print
// or set it.
std::atomic<int> kv_list_max_bin_printable = -1;

std::string kvlist_get_pair_type(int type) {
    // The order must match the values of TKVType, which serve as the index. Other numbers,
    // KVTypeIncorrect among them, are printed as numbers.
    constexpr const char* names[] = {"String", "Integer", "Memory", "List", "Unicode"};
    return type >= 0 && type < 5 ? names[type] : formatted("[type %d]", type);
}

std::string memory_text(const unsigned char* bytes, int length, const Setting& setting) {
    // Read once, so that a change from another thread can't make the loop and the closing remark
    // disagree.
    const int limit = kv_list_max_bin_printable;
    const int shown = limit >= 0 && limit < length ? limit : length;
    // The hidden range is worked out over the bytes shown, not over the full length. It includes
    // its start and excludes its end.
    const auto [from, to] = setting.hidden(static_cast<size_t>(shown));
    std::string text;
    for (int i = 0; i < shown; i++) {
        // Twelve bytes go on a row: 30 bytes make rows of 12, 12 and 6.
        if (i % 12 == 0) text += "\n\t\t";
        const bool hidden = static_cast<size_t>(i) >= from && static_cast<size_t>(i) < to;
        text += hidden ? "**** " : formatted("0x%02x ", bytes[i]);
    }
    // With a limit of 16, a value of 40 bytes shows 16 and ends in "... (40 bytes total)".
    return text + (shown == length ? "\n" : formatted("... (%d bytes total)\n", length));
}

std::string wide_text(const wchar_t* characters, int length, const Setting& setting) {
    const auto [from, to] = setting.hidden(static_cast<size_t>(length));
    std::string text = "L\"";
    for (size_t i = 0; i < static_cast<size_t>(length); i++) {
        if (i >= from && i < to)
            text += '*';
        else if (characters[i] > 0 && characters[i] <= 255)
            text += static_cast<char>(characters[i]);
        else
            text += formatted("\\x%X", static_cast<unsigned>(characters[i]));
    }
    return text + '"';
}

// One pair a line, through `print`.
template <class Print>
void print_list(const TKVList* list, int depth, const PrintRules& rules, Print print) {
    for (const TKVPair* pair = list ? list->list : nullptr; pair; pair = pair->kv_next) {
        // Keys are looked up at every level, so a rule also applies to a pair deep inside a list
        // that is itself shown.
        const Setting setting = rules.setting(pair->key);
        const std::string& prefix = setting.filt_char_param_1;
        const std::string& postfix = setting.filt_char_param_2;
        const std::string indent(static_cast<size_t>(2 * depth + 2), ' ');
        const std::string head =
            indent + "key " + pair->key + " [" + kvlist_get_pair_type(pair->type) + "] value:";
        const auto& value = pair->_value;

        if (setting.filt_type == KVFilterSkip) continue;
        // This comes before the types are told apart, so a hidden list takes one line and nothing
        // inside it is printed.
        if (setting.filt_type == KVFilterHide || setting.filt_type == KVFilterTruncate) {
            print(head + (setting.filt_type == KVFilterHide ? " '****'\n" : " ''\n"));
            continue;
        }
        switch (pair->type) {
            case KVTypeString:
                print(head + " " + prefix + '"' + setting.starred(value._string_value) + '"' + postfix +
                      "\n");
                break;
            case KVTypeInt:
                print(head + " " + prefix + setting.starred(std::to_string(value._int_value)) + postfix +
                      "\n");
                break;
            case KVTypeBinary:
                // memory_text begins with a line break and ends with one, so no break is added,
                // except behind a postfix, which stands on a line of its own.
                print(head + (setting.partial() ? "" : " ") + prefix +
                      memory_text(value._binary_value, pair->length, setting) +
                      (setting.filt_type == KVFilterTag ? postfix + "\n" : ""));
                break;
            case KVTypeList:
                // The size is the one last stored in the pair; printing doesn't compute it anew.
                print(head + " " + prefix + formatted("(size=%d)\n", pair->length));
                print_list(value._list_value, depth + 1, rules, print);
                // The prefix opened before the nested pairs, so the postfix closes behind them, at
                // the indentation of the list's own key.
                if (setting.filt_type == KVFilterTag) print(indent + postfix + "\n");
                break;
            case KVTypeUnicode:  // stands alone, as it always has in the logs
                print(prefix + wide_text(value._unicode_value, pair->length / 2, setting) + postfix + "\n");
                break;
            default:
                print(head + "\n");
        }
    }
}

// 'name'<tab>'text'
// 'list'(list) 'first'<tab>1
//              'second'<tab>2
class ConnKVListPrinter : public KVListProcessor {
public:
    ConnKVListPrinter(void* context, kvlist_print_proc_t proc) : m_fp(context), m_proc(proc) {}

    int OnListBegin(int) override { return 0; }
    int OnListEnd() override { return 0; }
    // Wide texts and unknown types are passed over without a trace, so a list made of nothing else
    // looks empty.
    int OnUnicode(const char*, int, const void*, int) override { return 0; }
    int OnUnknown(const char*, int, const void*, int, int) override { return 0; }

    int OnString(const char* key, int klen, const char* str, int slen) override {
        const Setting setting = rules.setting({key, size_t(klen)});
        // The text has no closing zero, so the search for one is bounded by its length; at a zero
        // inside, the text ends there.
        const std::string text(str, strnlen(str, size_t(slen)));
        // An empty text under a hiding rule is shown as '' and not as '****'.
        return print(key, klen, setting, "'" + setting.starred(text) + "'", text.empty() ? "" : "****");
    }

    int OnInteger(const char* key, int klen, const void*, int value) override {
        const Setting setting = rules.setting({key, size_t(klen)});
        const std::string text = setting.starred(std::to_string(value));
        // A partly starred number is quoted, as it no longer reads as a number.
        return print(key, klen, setting, setting.partial() ? "'" + text + "'" : text);
    }

    int OnBinary(const char* key, int klen, const void* data, int dlen) override {
        const Setting setting = rules.setting({key, size_t(klen)});
        const size_t length = static_cast<size_t>(dlen);
        // The range covers the whole value although at most four bytes are shown: ten bytes appear
        // as four in hex, followed by ".. (len=10)".
        const auto [from, to] = setting.hidden(length);
        std::string text = length ? "" : "empty";
        for (size_t i = 0; i < std::min<size_t>(length, 4); i++) {
            if (i) text += ' ';
            text +=
                i >= from && i < to ? "**" : formatted("%02X", static_cast<const unsigned char*>(data)[i]);
        }
        if (length > 4) text += formatted(".. (len=%d)", dlen);
        return print(key, klen, setting, text, "****", "bin: ");
    }

    int OnList(const char* key, int klen, const void* list, int llen) override {
        const Setting setting = rules.setting({key, size_t(klen)});
        if (setting.hides_all()) return print(key, klen, setting, "");
        m_proc(m_fp, "%s", (start(key, klen) + "(list) ").c_str());
        // The 9 is two quotes and the seven characters of "(list) ". For the key "list" that makes
        // 13 columns, where the second nested pair lines up under the first.
        level += klen + 9;  // as wide as what was just printed
        new_line = false;
        // The outermost list has depth 0, so 63 nested levels are opened, which together make
        // max_list_depth. Below that a list shows just its key.
        if (++depth < max_list_depth) {
            if (llen < 0)
                KVListProcessKVList(static_cast<const TKVList*>(list), this);
            else
                KVListProcessData(list, llen, this);
        }
        depth--;
        if (!new_line) m_proc(m_fp, "%s", "\n");  // the list showed nothing
        level -= klen + 9;
        new_line = true;
        return 0;
    }

private:
    std::string start(const char* key, int klen) {
        constexpr int widest = 1000;  // long keys in one another must not fill the log with blanks
        const std::string indent = new_line ? "\t\t" + std::string(size_t(std::min(level, widest)), ' ') : "";
        // Callers finish the line they start, so the next one is new; OnList, which doesn't,
        // resets the flag itself.
        new_line = true;
        return indent + "'" + std::string(key, strnlen(key, size_t(klen))) + "'";
    }

    int print(const char* key, int klen, const Setting& setting, const std::string& value,
              const char* hidden = "****", const char* kind = "") {
        // Leaving before start() keeps new_line as it is, so when the first pair of a nested list
        // is skipped, the next one still continues behind "(list) ".
        if (setting.filt_type == KVFilterSkip) return 0;
        std::string line = start(key, klen) + '\t';
        if (setting.filt_type == KVFilterHide)
            line = line + "'" + hidden + "'";
        else if (setting.filt_type == KVFilterTruncate)
            line += "''";
        else
            line += kind + setting.filt_char_param_1 + value + setting.filt_char_param_2;
        // The line is passed as an argument, not as the format, so that a percent sign in a key or
        // value is printed as it stands.
        m_proc(m_fp, "%s", (line + '\n').c_str());
        return 0;
    }

    void* m_fp;
    kvlist_print_proc_t m_proc;
    int level = 0;  // indentation, in characters
    int depth = 0;
    bool new_line = true;  // false right behind "(list) ", where the next pair goes on
    PrintRules rules;
};

}  // namespace

void TKVListPrint(FILE* f, const TKVList* list, const char* header) {
    const auto print = [f](const std::string& text) { comlib_fprintf(f, "%s", text.c_str()); };
    if (header) print(header + std::string("\n"));
    print_list(list, 0, PrintRules(), print);
}

void TKVListPrint2(void* context, kvlist_print_proc_t proc, const TKVList* list) {
    ConnKVListPrinter printer(context, proc);
    // The walk needs a list, so the check is made here; without one nothing is printed.
    if (list) KVListProcessKVList(list, &printer);
}

void TKVListPrint2Packed(void* context, kvlist_print_proc_t proc, const void* packed, int size) {
    ConnKVListPrinter printer(context, proc);
    // The walk's result is dropped: damaged data prints the pairs in front of the damage and then
    // ends without a message.
    KVListProcessData(packed, size, &printer);
}

int kv_list_set_max_bin_printable(int limit) {
    // The former limit is returned, so a caller can put it back afterwards.
    return kv_list_max_bin_printable.exchange(limit);
}
