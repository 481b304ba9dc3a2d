// Extended lists for people, with the print filter applied.
#include "foundation/lists/list_text.h"
#include "foundation/lists/print_filter.h"
#include "foundation/lists/xkvlist_record.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

namespace {

using Setting = _filterTypeAndParameters;

XKVListOwner filtered(XKVList* list, const PrintRules& rules);

XKVValue filtered(const XKVValue& value, const Setting& setting, const PrintRules& rules) {
    if (setting.filt_type == KVFilterHide) return std::string("****");
    if (setting.filt_type == KVFilterTruncate) return std::string();
    if (const auto* sub = std::get_if<SubList>(&value))
        return SubList(filtered(sub->list.get(), rules).release());
    if (setting.filt_type == KVFilterCopy) return value;
    const auto text = [&setting](const std::string& text) -> XKVValue {
        return setting.filt_char_param_1 + setting.starred(text) + setting.filt_char_param_2;
    };
    const auto stars = [&setting](auto characters) -> XKVValue {
        const auto [from, to] = setting.hidden(characters.size());
        std::fill(characters.begin() + from, characters.begin() + to, '*');
        return characters;
    };
    return std::visit(ByType{[&](const std::string& value) { return text(value); },
                             [&](const std::vector<char>& bytes) { return stars(bytes); },
                             [&](const std::wstring& wide) { return stars(wide); },
                             [&](double number) { return text(write_float(number)); },
                             [&](int number) { return text(std::to_string(number)); },
                             [&](ulong64_t number) { return text(std::to_string(number)); },
                             [&](const auto&) { return value; }},
                      value);
}

// A copy that holds what logs may show. An unreadable list stays one.
XKVListOwner filtered(XKVList* list, const PrintRules& rules) {
    if (!list || !rules.any() || !xkvl_unpack(list)) return XKVListOwner(XKVListDup(list));
    XKVListOwner copy(XKVListCreate());
    for (const XKVPair& pair : *list) {
        const int* id = std::get_if<int>(&pair.key);
        const Setting setting = rules.setting(id ? std::to_string(*id) : std::get<std::string>(pair.key));
        if (setting.filt_type != KVFilterSkip)
            XKVListAddPair(copy.get(),
                           new XKVPair{pair.key, filtered(pair.value, setting, rules), pair.user_type});
    }
    return copy;
}

std::string hexadecimal(const std::vector<char>& bytes) {
    std::string text = "[" + std::to_string(bytes.size()) + "]";
    for (const char byte : bytes) text += formatted("%02X", static_cast<unsigned char>(byte));
    return text;
}

std::string halves(ulong64_t number) {
    return formatted("%08X%08X", static_cast<unsigned>(number >> 32), static_cast<unsigned>(number));
}

// The characters in `coded` and those above 255 by their number.
std::string wide_text(const std::wstring& wide, std::string_view coded, const char* format) {
    std::string text;
    for (const auto c : wide) {
        if (c > 0 && c < 256 && coded.find(static_cast<char>(c)) == coded.npos)
            text += static_cast<char>(c);
        else
            text += formatted(format, static_cast<unsigned>(c));
    }
    return text;
}

std::string blanks(int count) {
    return std::string(static_cast<size_t>(count), ' ');
}

std::string dump(XKVList* list, int indent) {
    if (!list) return "NULL\n";
    if (!xkvl_unpack(list)) return formatted("**Corrupted[%x]**", static_cast<unsigned>(list->form));
    std::string text = "(\n";
    for (const XKVPair& pair : *list) {
        const int* id = std::get_if<int>(&pair.key);
        text += blanks(indent + 2) + (id ? std::to_string(*id) : '"' + std::get<std::string>(pair.key) + '"');
        text += pair.user_type ? formatted(" @%d = ", pair.user_type) : " = ";
        text += std::visit(
            ByType{[](const std::string& value) { return '"' + value + "\"\n"; },
                   [](int value) { return std::to_string(value) + "\n"; },
                   [](const std::vector<char>& value) { return hexadecimal(value) + "\n"; },
                   [&](const SubList& value) { return dump(value.list.get(), indent + 2); },
                   [](std::monostate) { return std::string("..empty..\n"); },
                   [](const std::wstring& value) { return "L\"" + wide_text(value, "\\", "\\x%X") + "\"\n"; },
                   [](ulong64_t value) { return halves(value) + "\n"; },
                   [](double value) { return write_float(value) + "\n"; }},
            pair.value);
    }
    return text + blanks(indent) + ")\n";
}

std::string elements(XKVList* list, int indent) {
    if (!list) return "";
    if (!xkvl_unpack(list)) return formatted("**Corrupted[%x]**", static_cast<unsigned>(list->form));
    std::string text;
    for (const XKVPair& pair : *list) {
        const int* id = std::get_if<int>(&pair.key);
        const std::string name = id ? "#" + std::to_string(*id) : std::get<std::string>(pair.key);
        text += blanks(indent) + "<" + name;
        if (std::holds_alternative<std::monostate>(pair.value)) {
            text += "/>\n";
            continue;
        }
        text += pair.user_type ? formatted(" _type=%d>", pair.user_type) : ">";
        text += std::visit(ByType{[](const std::string& value) { return value; },
                                  [](int value) { return std::to_string(value); },
                                  [](const std::vector<char>& value) { return hexadecimal(value); },
                                  [&](const SubList& value) {
                                      return "\n" + elements(value.list.get(), indent + 2) + blanks(indent);
                                  },
                                  [](std::monostate) { return std::string(); },
                                  [](const std::wstring& value) { return wide_text(value, "&<", "&x%X;"); },
                                  [](ulong64_t value) { return "0x" + halves(value); },
                                  [](double value) { return write_float(value); }},
                           pair.value);
        text += "</" + name + ">\n";
    }
    return text;
}

// Line by line, since a log takes lines.
int print(FILE* stream, const std::string& text) {
    int result = 0;
    for (size_t from = 0, end; from < text.size(); from = end) {
        end = std::min(text.find('\n', from), text.size() - 1) + 1;
        result = comlib_fprintf(stream, "%s", text.substr(from, end - from).c_str());
    }
    return result;
}

}  // namespace

std::string printable_text(XKVList* list) {
    return xkvlist_text(filtered(list, PrintRules()).get());
}

int XKVListPrint(FILE* stream, XKVList* list, const char* header) {
    return print(stream,
                 std::string(header ? header : "") + " = " + dump(filtered(list, PrintRules()).get(), 0));
}

int XKVListPrintXML(FILE* stream, XKVList* list, const char* tag) {
    const std::string name = tag ? tag : "";
    if (XKVListIsEmpty(list)) return print(stream, "<" + name + "/>\n");
    if (!xkvl_unpack(list)) return print(stream, elements(list, 0));
    const XKVListOwner shown = filtered(list, PrintRules());
    return print(stream, "<" + name + ">\n" + elements(shown.get(), 2) + "</" + name + ">\n");
}
