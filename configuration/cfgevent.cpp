/*
 * Turns a message into the events that an application receives, and finds the DBID of the object
 * an event is about. The message's row in the dictionary steers make_notices: the style bits of
 * each parameter say which member of the event its attribute fills. Items are first collected for
 * each member and then dealt out, one notice per object. Each notice owns what its event points
 * to.
 */
#include "configuration/cfgevent.h"

#include <algorithm>
#include <climits>

using namespace quorvane;

namespace {

constexpr Type number{Kind::word}, text{Kind::text};

Item copy_of(Type type, const void* value) {
    return own(type, alloc_item(type, value, {true, false}));
}

// The members of an event that hold items, with the bit that sends an attribute there.
constexpr struct {
    // The first entry must stay cfgObject, as make_notices counts its notices by the items of
    // places[0].
    unsigned long style;
    void* _CfgEvent::*member;
} places[] = {
    {0x100, &_CfgEvent::cfgObject}, {0x400, &_CfgEvent::cfgExtraInfo}, {0x800, &_CfgEvent::cfgExtraInfo2}};

}  // namespace

// A message without a row adds nothing and still counts as success. All unpacking comes before the
// first notice is added, so on false `notices` is unchanged.
bool quorvane::make_notices(const cfg_message& message, int protocol, std::vector<CfgNotice>& notices) {
    const cfglib_message* row = message.row();
    if (!row) return true;
    _CfgEvent common{};
    common.cfgEventType = static_cast<CfgEventType>(row->event_type);
    common.cfgRequestID = message.get_int(IATRCFG_REQUESTID);
    common.cfgErrorCode = message.get_word(IATRCFG_ERRORCODE);
    // Capped, because a larger value would not fit the signed field.
    common.cfgTimeStamp =
        static_cast<long>(std::min<unsigned long>(message.get_word(IATRCFG_TIMESTAMP), LONG_MAX));
    common.cfgEventNumber = message.get_int(IATRCFG_UNSOLEVENTNUM);

    std::vector<Item> items[std::size(places)];
    for (auto* node = row->params.get_first_node(); node; node = row->params.get_next_node(node)) {
        const unsigned long style = node->Value.style;
        const int attribute = static_cast<int>(node->Value.attr_id);
        if (!message.has(attribute)) continue;
        if (style & 0x80) common.cfgObjectType = static_cast<CfgObjectType>(message.get_int(attribute));
        if (style & 0x200) common.cfgObjectCount = message.get_int(attribute);
        for (size_t i = 0; i < std::size(places); i++) {
            if (!(style & places[i].style)) continue;
            const unsigned long value = message.get_word(attribute);
            // An attribute without a text is a plain number and is kept as a copied word; a text
            // can unpack into several items.
            if (!message.get_string(attribute))
                items[i].push_back(copy_of(number, &value));
            else if (!unpack_items(message, attribute, protocol, items[i]))
                return false;
        }
    }
    // At least one round, so a message without objects still gives a notice. Extra items are
    // matched by position: with three objects and one extra info, only the first notice gets the
    // info.
    for (size_t object = 0; object < std::max<size_t>(items[0].size(), 1); object++) {
        CfgNotice& notice = notices.emplace_back();
        notice.event = common;
        for (size_t i = 0; i < std::size(places); i++) {
            if (object >= items[i].size()) continue;
            // The event takes the bare pointer before the move hands the item to the notice, which
            // must therefore outlive any use of the event.
            notice.event.*places[i].member = items[i][object].get();
            notice.items.push_back(std::move(items[i][object]));
        }
        if (const char* description = message.get_string(SATRCFG_DESCRIPTION)) {
            // Every notice gets a copy of its own, so each can be freed independently.
            notice.items.push_back(copy_of(text, description));
            notice.event.cfgDescription = static_cast<const char*>(notice.items.back().get());
        }
    }
    return true;
}

unsigned long ConfGetEventDBID(const _CfgEvent* event) {
    if (!event->cfgObject) return 0;
    switch (event->cfgEventType) {
        case CFGObjectDeleted:
            // Here cfgObject points to the bare number, not to an object.
            return *static_cast<const unsigned long*>(event->cfgObject);
        case CFGObjectInfoChanged:
            return dbid_of(*find_record(Family::delta, event->cfgObjectType), event->cfgObject);
        case CFGObjectAdded:
        case CFGObjectInfo:
            return dbid_of(*find_record(Family::object, event->cfgObjectType), event->cfgObject);
        default:
            return 0;
    }
}

// The DBID comes first in an object, the object first in its delta.
unsigned long quorvane::dbid_of(const Record& record, const void* item) {
    if (!item) return 0;
    const Field& first = record.fields.front();
    const void* const held = item_of(item, first);
    if (first.type.kind == Kind::word) return load<unsigned long>(held);
    // A delta's first field is a record, so the search goes one level down to the object's own
    // first field. A missing object, or a first field of another kind, gives 0.
    return first.type.kind == Kind::record ? dbid_of(*first.type.record, held) : 0;
}
