#include "server/log_database/log_row.h"

#include <algorithm>

#include "foundation/text/safe.h"

namespace {

// What tells an interaction: its value is upper case, and every interaction record has one.
void complete_interaction(std::vector<LogRow::Attribute>& attributes) {
    const auto id = std::find_if(attributes.begin(), attributes.end(),
                                 [](const LogRow::Attribute& attribute) { return attribute.name == "IID"; });
    if (id == attributes.end())
        attributes.push_back({0, "IID", "0"});
    else
        safe_strtoupper(id->value.data());
}

}  // namespace

bool LogRow::read(std::string_view packed_record) {
    attributes.clear();
    if (logUnPackLogMessage(&message, packed_record.data(), packed_record.size()) != 0) return false;
    TLogAttributes* parsed = nullptr;
    if (message.datalen > 0 && message.dataFmt == LOG_DATA_FMT_ATTRIBUTES)
        logParseAttributes(message.data, message.datalen, &parsed);
    for (int i = 0; parsed && i < parsed->count; i++)
        attributes.push_back({0, parsed->attributes[i].name, parsed->attributes[i].value});
    if (parsed) logDeleteAttributes2(parsed);
    const int length = message.datalen;  // a column of its own
    logNetFreeMessageData(&message);
    message.datalen = length;
    if (message.priority == LOG_MSG_INTERACTION) complete_interaction(attributes);
    return true;
}

void LogRow::replace_foreign_bytes() {
    const auto replace = [](char* text) {
        for (; *text; text++)
            if (*text & 0x80) *text = '?';
    };
    replace(message.appname);
    replace(message.hostname);
    replace(message.text);
    for (Attribute& attribute : attributes) {
        replace(attribute.name.data());
        replace(attribute.value.data());
    }
}

static bool is_utf8_text(const char* text) {
    while (const auto first = static_cast<unsigned char>(*text++)) {
        int more = first < 0x80   ? 0
                   : first < 0xC2 ? -1
                   : first < 0xE0 ? 1
                   : first < 0xF0 ? 2
                   : first < 0xF5 ? 3
                                  : -1;
        if (more < 0) return false;
        while (more-- > 0)
            if ((*text++ & 0xC0) != 0x80) return false;
    }
    return true;
}

bool LogRow::is_utf8() const {
    return is_utf8_text(message.appname) && is_utf8_text(message.hostname) && is_utf8_text(message.text) &&
           std::all_of(attributes.begin(), attributes.end(), [](const Attribute& attribute) {
               return is_utf8_text(attribute.name.c_str()) && is_utf8_text(attribute.value.c_str());
           });
}
