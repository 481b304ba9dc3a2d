// Answers to those who ask what there is.
#include <algorithm>
#include <span>

#include "configuration/cfgdesc.h"
#include "configuration/codec/cfgpack.h"
#include "foundation/lists/kvlist.h"
#include "foundation/text/heap_strings.h"
#include "standins/configuration_service/objects.h"
#include "standins/configuration_service/service.h"

using namespace quorvane;

namespace {

constexpr size_t most_objects_a_message = 100;

// What objects can be asked for by, with the attribute that must match.
constexpr struct {
    const char* key;
    int attribute;
} filters[] = {{"dbid", 34},
               {"name", 89},
               {"app_type", 19},
               {"host_dbid", 71},
               {"backup_server_dbid", 22},
               {"port", 104},
               {"state", 157},
               {"tenant_dbid", 115},
               {"user_name", 121},
               {"employee_id", 66},
               {"first_name", 68},
               {"last_name", 81}};

}  // namespace

unsigned long Service::describe(Client& client, const cfg_message& request) {
    const cfg_product_version numbers(served_.version.c_str());
    const auto* const self = application(dbid_);
    const ServedObject* host = served_.find(CFGHost, self->serverInfo->hostDBID);

    cfg_server_schema server;
    server.server_version->majorVersion = numbers.major_version;
    server.server_version->minorVersion = numbers.minor_version;
    server.server_version->buildNumber = numbers.build;
    server.server_version->buildIndex = numbers.index;
    server.server_version->szVersion = StringCreate(served_.version.c_str());
    server.server_host->hostName =
        StringCreate(host ? static_cast<CfgHost*>(host->item.get())->name : nullptr);
    server.server_host->hostAddress = StringCreate("127.0.0.1");
    server.server_host->hostPort = StringCreate(self->serverInfo->port);

    const auto protocol = static_cast<unsigned long>(client.protocol);
    cfg_old_packer packer(1024);
    packer.set_protocol_id(protocol);
    const cfglib_schema& dictionary = *cfg_lib_manager::instance()->get_schema_manager();
    if (!dictionary.pack(packer, protocol, &server, -1)) return CFGObjectPackingError;
    cfg_message answer = answer_to(request, MSGCFG_SCHEMAINFO);
    answer.set_string(SATRCFG_PROTOCOL, cfg_connection_manager::get_protocol_str(client.protocol));
    answer.set_string(SATRCFG_SCHEMAINFO, packer.str());
    send(client, answer);
    return CFGNoError;
}

unsigned long Service::read_objects(Client& client, const cfg_message& request) {
    const int type = request.get_int(IATRCFG_OBJECTTYPE);
    const Record* record = find_record(Family::object, type);
    if (!record) return CFGUnsupportedObject;

    std::vector<std::pair<int, std::string>> wanted;  // attributes and their values
    TKVList* const filter = request.get_list(BATRCFG_FILTER);
    for (const TKVPair* pair = filter ? filter->list : nullptr; pair; pair = pair->kv_next) {
        const auto known = std::find_if(std::begin(filters), std::end(filters),
                                        [&](const auto& each) { return !strcmp(each.key, pair->key); });
        if (known == std::end(filters) || !field_text(*record, nullptr, known->attribute))
            return CFGUnsupportedProperty;
        wanted.emplace_back(known->attribute,
                            pair->type == KVTypeString
                                ? pair->_value._string_value
                                : std::to_string(static_cast<unsigned>(TKVListIntValue(pair))));
    }
    std::vector<const void*> found;
    for (const ServedObject& object : served_.objects)
        if (object.type == type && std::all_of(wanted.begin(), wanted.end(), [&](const auto& each) {
                return field_text(*record, object.item.get(), each.first) == each.second;
            }))
            found.push_back(object.item.get());

    for (const auto& [object, error] : served_.refused_objects) {
        const ServedObject* refused = object.first == type ? served_.find(type, object.second) : nullptr;
        const bool is_found = refused && std::erase(found, refused->item.get());
        if (is_found && error != CFGObjectNotFound) return error;
    }

    cfg_new_packer attributes(0);
    for (const Field& field : record->fields) attributes.add_format_value(field.attribute);
    cfg_pack_stream format;
    attributes.pack_format(format);

    const size_t at_once = served_.tagged ? most_objects_a_message : 1;
    for (size_t first = 0; first < found.size(); first += at_once) {
        const auto part = std::span(found).subspan(first, std::min(at_once, found.size() - first));
        cfg_message answer = answer_to(request, served_.tagged ? MSGCFG_OBJECTINFO2 : MSGCFG_OBJECTINFO);
        answer.set_string(SATRCFG_FORMAT, format.str());
        answer.set_int(IATRCFG_OBJECTTYPE, type);
        answer.set_int(IATRCFG_OBJECTCOUNT, static_cast<int>(part.size()));
        answer.set_int(IATRCFG_TOTALCOUNT, static_cast<int>(found.size()));
        if (!pack_items(answer, SATRCFG_OBJECT, client.protocol, part)) return CFGObjectPackingError;
        send(client, answer);
    }
    cfg_message end = answer_to(request, MSGCFG_ENDOBJECTSLIST);
    end.set_int(IATRCFG_OBJECTTYPE, type);
    send(client, end);
    return CFGNoError;
}

unsigned long Service::list_packages(Client& client, const cfg_message& request) {
    cfg_new_packer packer(1024);
    packer.set_protocol_id(static_cast<unsigned long>(client.protocol));
    for (UpdatePackage& package : served_.packages) {
        const CfgUpdatePackageRecord record{
            package.version.data(), static_cast<CfgUpdatePackageStatus>(package.status), package.date.data()};
        if (!pack_item(packer, nullptr, 1042, type_of<CfgUpdatePackageRecord>, &record))
            return CFGObjectPackingError;
    }
    cfg_message answer = answer_to(request, MSGCFG_UPDATEPACKAGES);
    answer.set_int(IATRCFG_OBJECTCOUNT, static_cast<int>(served_.packages.size()));
    answer.set_string(SATRCFG_PACKAGESINFO, packer.str());
    send(client, answer);
    return CFGNoError;
}
