/*
 * Writes and reads the description of a server as a fixed sequence of fields that the reader takes
 * by position. Writing goes from cfglib_schema::pack through pack_server_schema down to the
 * tables, their records and the lists within them, and stops at the first failure, which leaves an
 * unfinished text. Reading stops after the host, unless the protocol is that of a locale; then it
 * skips to the enumerations and gathers them. The record's protocol decides on tables and locale,
 * the packer's own on styles and properties, so the two have to be set to match.
 */
#include "configuration/codec/cfgpackschema.h"

#include "configuration/items/cfgtypeproc.h"

using namespace quorvane;

namespace {

using Packer = cfg_pack_interface;

bool is_locale(unsigned long protocol) {
    return protocol == 99 || protocol == 100;
}

// The values of enumerations have styles from protocol 363 on, and in the newer kind of locale.
bool has_styles(const Packer& packer) {
    // The text doesn't tell whether styles are there. Writer and reader both ask here, so their
    // packers must stand on the same side of the limit: with 362 on one side and 363 on the other,
    // the fields no longer line up.
    return packer.get_protocol_id() > 362 || packer.get_protocol_id() == 100;
}

// ---- Writing

template <class T>
bool put(Packer& to, const char* name, T value) {  // a number or text
    // The type of the argument chooses the kind of value, which is why constants are passed as 2ul
    // and not as 2.
    return pack_value(to, name, 0, cfglib_var(value));
}
bool put(Packer& to, const char* name, const CGSString& text) {
    // An empty text travels as an absent one, NIL in the name-and-value form.
    return put(to, name, text.IsEmpty() ? nullptr : text.CStr());
}

// The fields of each kind of record, under the names by which they travel.
bool put_fields(Packer& to, const cfglib_syntax& of) {
    // The order of the calls is the order in the text. Readers don't look at the names, so neither
    // order nor number of fields may change.
    return put(to, "dwID", of.id) && put(to, "dwStyle", of.style) && put(to, "dwRefID", of.ref_id);
}
bool put_fields(Packer& to, const cfglib_attribute& of) {
    return put(to, "dwID", of.id) && put(to, "dwSynxID", of.syntax_id) && put(to, "dwRefID", of.ref_id) &&
           put(to, "dwStyle", of.style) && put(to, "name", of.name);
}
bool put_fields(Packer& to, const cfglib_property& of) {
    return put(to, "dwAttrID", of.attr_id) && put(to, "dwStyle", of.style) &&
           put(to, "propDefaultValue", of.default_value) && put(to, "name", of.pack_name);
}
bool put_fields(Packer& to, const cfglib_messageattribute& of) {
    return put(to, "dwID", of.id) && put(to, "dwSynxID", of.syntax_id) && put(to, "name", of.name);
}
bool put_fields(Packer& to, const cfglib_messageparam& of) {
    return put(to, "dwAttrID", of.attr_id) && put(to, "dwStyle", of.style) && put(to, "dwRefID", of.ref_id);
}
bool put_fields(Packer& to, const cfglib_enumpair& of) {
    // CStr() leads past the overload for CGSString, so an empty name isn't turned into null here.
    return put(to, "dwID", of.id) && put(to, "name", of.name.CStr()) &&
           (!has_styles(to) || put(to, "dwStyle", of.style));
}
bool put_fields(Packer& to, const cfglib_error& of) {
    return put(to, "dwID", of.id) && put(to, "name", of.name) && put(to, "description", of.description) &&
           put(to, "errorClass", of.error_class) && put(to, "errorLevel", of.error_level) &&
           put(to, "errorLogID", of.error_log_id);
}
bool put_fields(Packer& to, const cfglib_filter& of) {
    return put(to, "dwID", of.id) && put(to, "dwSynxID", of.syntax_id) && put(to, "name", of.name) &&
           put(to, "linkClassID", of.link_class_id) && put(to, "linkAttrID", of.link_attr_id);
}
// Declared ahead because put_record must see them, while their bodies need put_list, which itself
// calls put_record.
bool put_fields(Packer& to, const cfglib_class& of);
bool put_fields(Packer& to, const cfglib_message& of);
bool put_fields(Packer& to, const cfglib_enumerator& of);

template <class T>
bool put_record(Packer& to, const T& record) {
    // Records stand in lists and tables, where elements have no names.
    return pack_container(to, nullptr, 0, {CPVT_STRUCT, &record}, [&] { return put_fields(to, record); });
}

// The general case. For a property the overload below is the better match, as it isn't a template.
template <class T>
bool travels(const T&, unsigned long) {
    return true;
}
bool travels(const cfglib_property& property, unsigned long protocol) {
    // Both bounds are included, and a max_version of 0 means no upper bound. With min_version 360
    // and max_version 0, a property is left out at 350 and sent at 380. Protocol 0 lets everything
    // through.
    return protocol == 0 || (protocol >= property.min_version &&
                             (property.max_version == 0 || protocol <= property.max_version));
}

template <class List>
bool put_list(Packer& to, const char* name, const List& list) {
    return pack_container(to, name, 0, {CPVT_LIST, &list}, [&] {
        // A list is written without a count, so a record can be skipped without a trace. put_table
        // announces a count and therefore writes each record.
        for (auto* node = list.get_first_node(); node; node = list.get_next_node(node))
            if (travels(node->Value, to.get_protocol_id()) && !put_record(to, node->Value)) return false;
        return true;
    });
}

bool put_fields(Packer& to, const cfglib_class& of) {
    return put(to, "dwID", of.id) && put(to, "name", of.name) && put_list(to, "pAttrs", of.attrs);
}
bool put_fields(Packer& to, const cfglib_message& of) {
    return put(to, "dwID", of.id) && put(to, "dwEventType", of.event_type) && put(to, "name", of.name) &&
           put_list(to, "pParams", of.params);
}
bool put_fields(Packer& to, const cfglib_enumerator& of) {
    return put(to, "dwID", of.id) && put(to, "name", of.name) && put_list(to, "pEnumPairs", of.enum_pairs);
}

template <class T>
bool put_table(Packer& to, const char* name, const cfglib_table<T>& table, bool is_left_out = false) {
    // A null pointer makes the table absent. Start and end get the same value, so that they agree
    // on it.
    const cfglib_var value(CPVT_LIST, is_left_out ? nullptr : &table);
    // Fails in the tagged form, which has no place for a count.
    if (!to.pack_start_with_count(name, 0, value, table.count())) return false;
    typename cfglib_table<T>::Cursor cursor = nullptr;
    // The cursor starts at null, and get() moves it on until it returns null after the last
    // record.
    while (const T* record = is_left_out ? nullptr : table.get(cursor))
        if (!put_record(to, *record)) return false;
    return to.pack_end(value);
}

// With a locale, the other tables are there but absent.
bool put_tables(Packer& to, const cfglib_schema& of, const cfg_locale* locale, bool only_locale) {
    // Eight tables stand before enumTable, and unpack_server_schema skips just as many to reach
    // it. If only a locale is wanted and there is none, enumTable is absent as well.
    return put_table(to, "syntaxTable", of.syntaxes, only_locale) &&
           put_table(to, "attrTable", of.attributes, only_locale) &&
           put_table(to, "classTable", of.classes, only_locale) &&
           put_table(to, "deltaTable", of.deltas, only_locale) &&
           put_table(to, "structTable", of.structures, only_locale) &&
           put_table(to, "msgAttrTable", of.messageattributes, only_locale) &&
           put_table(to, "msgTable", of.messages, only_locale) &&
           put_table(to, "briefTable", of.briefs, only_locale) &&
           (locale ? put_table(to, "enumTable", locale->enums)
                   : put_table(to, "enumTable", of.enumerators, only_locale)) &&
           put_table(to, "errorTable", of.errors, only_locale) &&
           put_table(to, "filterTable", of.filters, only_locale);
}

// ---- Reading

bool get(Packer& from, unsigned long& number) {
    // The variable's type says what is expected. The caller's number is overwritten even when the
    // read fails.
    cfglib_var value(0ul);
    const bool read = unpack_value(from, value);
    number = value.ulVal;
    return read;
}
bool get(Packer& from, CGSString& text) {
    cfglib_var value(CPVT_STRING, nullptr);
    const bool read = unpack_value(from, value);
    text = value.strVal;
    return read;
}

bool read_value(Packer& from, cfglib_enumerator& enumerator) {
    cfglib_var record(CPVT_STRUCT, nullptr);
    // Starts with zeros, so the style is 0 when the text carries none.
    cfglib_enumpair value{};
    if (!from.unpack_start(record) || !get(from, value.id) || !get(from, value.name) ||
        (has_styles(from) && !get(from, value.style)))
        return false;
    // The operator adds the value to the enumerator itself, so its result can be dropped. The
    // value stays added even if the end of the record then fails.
    enumerator + value;
    return from.unpack_end(record);
}

// Peers leave out the opening mark of a list without entries, so that its start can fail and all is well.
bool read_enumerator(Packer& from, cfg_locale& locale) {
    cfglib_var record(CPVT_STRUCT, nullptr), values(CPVT_LIST, nullptr);
    unsigned long id = 0;
    CGSString name;
    if (!from.unpack_start(record) || !get(from, id) || !get(from, name)) return false;
    // Added before its values are read, so after a failure the locale can hold an enumerator with
    // some of them.
    cfglib_enumerator& enumerator = locale.enums.add(id, name);
    from.unpack_start(values);
    const bool read =
        values.type == CPVT_UNKNOWN ||
        (unpack_members(from, [&](const cfglib_var&) { return read_value(from, enumerator); }) &&
         from.unpack_end(values));
    return read && from.unpack_end(record);
}

bool read_locale(Packer& from, cfg_locale& locale) {
    cfglib_var list(CPVT_LIST, nullptr);
    unsigned long count = 0;
    from.unpack_start_with_count(list, count);
    // The count comes from the text. One that is too large ends at the first enumerator that can't
    // be read.
    for (; count > 0; count--)
        if (!read_enumerator(from, locale)) return false;
    return list.type == CPVT_UNKNOWN || from.unpack_end(list);
}

}  // namespace

bool quorvane::pack_server_schema(Packer& packer, unsigned id, cfg_server_schema* record,
                                  const cfglib_schema& dictionary) {
    return pack_container(packer, "CfgLibSchema", id, {CPVT_STRUCT, record}, [&] {
        const unsigned long protocol = record->server_protocol;
        const bool only_locale = is_locale(protocol);
        if (!only_locale) record->server_protocol = 354;
        const std::string name =
            only_locale ? "LOCALE" : cfg_connection_manager::get_protocol_str(static_cast<int>(protocol));
        // Holds for a locale too, since 99 and 100 are below 360. So a client of 380 gets no
        // tables with a plain description, but does get them with a locale.
        const bool has_tables = protocol < 360;
        return put(packer, "protocol", name.c_str()) && put(packer, "protocolID", record->server_protocol) &&
               put(packer, "errorPackCode", 2ul) && put(packer, "packCodeSet", 1ul) &&
               cfg_type_processor<ZuvIzaverVersion>::pack(packer, "serverVersion", 0,
                                                          record->server_version) &&
               cfg_type_processor<ZuvIzaverHostID>::pack(packer, "serverHostID", 0, record->server_host) &&
               put(packer, "itemsNumber", has_tables ? 10ul : 0ul) &&
               (!has_tables || put_tables(packer, dictionary, record->locale, only_locale));
    });
}

// What follows the last field that anyone asks for stays unread, the end of the element too.
bool quorvane::unpack_server_schema(Packer& packer, cfg_server_schema*& record) {
    if (!record) record = new cfg_server_schema;
    // A new record already has a version and a host. free() drops them, along with what a caller's
    // record held, so that nothing stale is taken for read.
    record->free();
    cfglib_var description(CPVT_STRUCT, nullptr);
    CGSString text;
    unsigned long number = 0;
    // The two reads into `number` just pass over errorPackCode and packCodeSet.
    if (!packer.unpack_start(description) || !get(packer, text) || !get(packer, record->server_protocol) ||
        !get(packer, number) || !get(packer, number) ||
        !cfg_type_processor<ZuvIzaverVersion>::unpack(packer, record->server_version) ||
        !cfg_type_processor<ZuvIzaverHostID>::unpack(packer, record->server_host))
        return false;
    if (!is_locale(record->server_protocol)) return true;

    if (!get(packer, number)) return false;
    for (int table = 0; table < 8; table++)
        if (!get(packer, text)) return false;  // absent, all of them
    // Handed to the record before it is filled, so the caller can free it even when read_locale
    // fails.
    record->locale = new cfg_locale;
    record->locale->locale_version = record->server_protocol;
    return read_locale(packer, *record->locale);
}

bool cfglib_schema::pack(Packer& packer, unsigned long client_protocol_id, const cfg_server_schema* server,
                         long locale_id) const {
    // Works on a copy, because pack_server_schema changes the protocol of the record it gets.
    cfg_server_schema description;
    if (server)
        description.copy(*server);
    else
        description.free();
    // Must come after copy() and free(), which settle the other fields; the client's protocol
    // replaces the server's.
    description.server_protocol = client_protocol_id;
    if (locale_id != -1) {
        // The newer kind goes to clients that know styles: 363 gives 100, 362 gives 99. The locale
        // remains the manager's, as the description doesn't free it.
        description.server_protocol = client_protocol_id > 362 ? 100 : 99;
        description.locale = cfg_lib_manager::instance()->get_locale_manager()->get_locale(locale_id);
    }
    if (!pack_server_schema(packer, 0, &description, *this)) return false;
    packer.terminate();
    return true;
}
