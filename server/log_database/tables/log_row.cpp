/*
 * Unpacks a log record into a message and its attributes, and changes their texts so that a
 * database can take them. read() has to come first; then letters() tells what the texts contain,
 * and the other methods rewrite them in place, from converting foreign ones to masking everything
 * readable.
 */
#include "server/log_database/tables/log_row.h"

#include <algorithm>
#include <cstring>
#include <iterator>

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
    // Done before anything can fail, so a row that is used again never shows attributes of the
    // record before.
    attributes.clear();
    if (logUnPackLogMessage(&message, packed_record.data(), packed_record.size()) != 0) return false;
    TLogAttributes* parsed = nullptr;
    if (message.datalen > 0 && message.dataFmt == LOG_DATA_FMT_ATTRIBUTES)
        logParseAttributes(message.data, message.datalen, &parsed);
    for (int i = 0; parsed && i < parsed->count; i++)
        attributes.push_back({0, parsed->attributes[i].name, parsed->attributes[i].value});
    if (parsed) logDeleteAttributes2(parsed);
    // The data is freed but its length is put back for the column, so message.data mustn't be read
    // by this length afterwards.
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
        visit(attribute.name);
        visit(attribute.value);
    }
}

Letters LogRow::letters() const {
    Letters most = Letters::ascii;
    // Works because Letters is declared in rising order: one foreign text makes the whole row
    // foreign.
    visit_texts(*this, [&](std::string_view text) { most = std::max(most, letters_of(text)); });
    return most;
}

static void replace_text(std::string& old, const std::string& text) {
    old = text;
}
// For the fixed arrays of the message, whose size doesn't grow although UTF-8 can take more bytes
// than the text it replaces.
template <size_t size>
static void replace_text(char (&old)[size], const std::string& text) {
    log_copy_text(old, text);
}

void LogRow::convert_foreign_texts() {
    visit_texts(*this, [](auto& text) {
        if (letters_of(text) == Letters::foreign) replace_text(text, to_utf8(text));
    });
}

void LogRow::replace_letters() {
    visit_texts(*this, [](auto& text) {
        // Goes byte by byte, so "ü" in UTF-8 becomes two question marks and no length changes.
        for (char* at = std::data(text); *at; at++)
            if (*at & 0x80) *at = '?';
    });
}

void LogRow::mask() {
    // This also covers the names, which aren't overwritten below. Text and values keep only their
    // length.
    replace_letters();
    std::fill_n(message.text, std::strlen(message.text), 'x');
    for (Attribute& attribute : attributes) std::fill(attribute.value.begin(), attribute.value.end(), 'x');
}
