/*
 * Turns a packed log record into a row for the tables, and judges or changes its texts afterwards.
 * read() fills the message and the attributes; the other methods work on these two and reach the
 * texts through one visitor, so that testing and replacing agree on what counts as a text.
 */
#include "server/log_database/log_row.h"

#include <algorithm>
#include <cstring>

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

// When this returns false, the attributes of the row before are gone already.
bool LogRow::read(std::string_view packed_record) {
    attributes.clear();
    if (logUnPackLogMessage(&message, packed_record.data(), packed_record.size()) != 0) return false;
    TLogAttributes* parsed = nullptr;
    if (message.datalen > 0 && message.dataFmt == LOG_DATA_FMT_ATTRIBUTES)
        logParseAttributes(message.data, message.datalen, &parsed);
    for (int i = 0; parsed && i < parsed->count; i++)
        attributes.push_back({0, parsed->attributes[i].name, parsed->attributes[i].value});
    if (parsed) logDeleteAttributes2(parsed);
    // Taken before the data is freed and set again afterwards, so that the row still tells how
    // long it was.
    const int length = message.datalen;  // a column of its own
    logNetFreeMessageData(&message);
    message.datalen = length;
    if (message.priority == LOG_MSG_INTERACTION) complete_interaction(attributes);
    return true;
}

// Each text of a row, constant or not.
template <class Row, class Visit>
static void visit_texts(Row& row, Visit visit) {
    visit(row.message.appname);
    visit(row.message.hostname);
    visit(row.message.text);
    for (auto& attribute : row.attributes) {
        visit(attribute.name.data());
        visit(attribute.value.data());
    }
}

void LogRow::replace_foreign_bytes() {
    visit_texts(*this, [](char* text) {
        for (; *text; text++)
            if (*text & 0x80) *text = '?';
    });
}

bool LogRow::has_foreign_bytes() const {
    bool has_any = false;
    visit_texts(*this, [&](const char* text) {
        for (; *text; text++) has_any |= (*text & 0x80) != 0;
    });
    return has_any;
}

void LogRow::mask() {
    replace_foreign_bytes();
    // Application, host and the names of attributes stay readable; text and values keep just their
    // length.
    std::fill_n(message.text, std::strlen(message.text), 'x');
    for (Attribute& attribute : attributes) std::fill(attribute.value.begin(), attribute.value.end(), 'x');
}

static bool is_utf8_text(const char* text) {
    while (const auto first = static_cast<unsigned char>(*text++)) {
        // The first byte tells how many follow: 0xC3 one, 0xE2 two. None from 0x80 to 0xC1 begins
        // a letter.
        int more = first < 0x80   ? 0
                   : first < 0xC2 ? -1
                   : first < 0xE0 ? 1
                   : first < 0xF0 ? 2
                   : first < 0xF5 ? 3
                                  : -1;
        if (more < 0) return false;
        // The closing zero fails this test, too: a text cut off within a letter isn't read past
        // its end.
        while (more-- > 0)
            if ((*text++ & 0xC0) != 0x80) return false;
    }
    return true;
}

bool LogRow::is_utf8() const {
    bool is_all = true;
    visit_texts(*this, [&](const char* text) { is_all = is_all && is_utf8_text(text); });
    return is_all;
}
