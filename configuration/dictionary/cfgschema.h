// The dictionary: what the configuration protocol and the configuration objects consist of, as records that
// programs and peers can read. It is complete once constructed and never changes, so any thread may read it.
#pragma once

#include <memory>
#include <vector>

#include "foundation/containers/GHashT.h"
#include "foundation/containers/cfgstd.h"
#include "foundation/text/GSString.h"

class cfg_pack_interface;
struct cfg_server_schema;

struct cfglib_syntax {  // a kind of value
    unsigned long id;
    unsigned long style;   // the bits are told in dictionary/syntaxes.def
    unsigned long ref_id;  // the structure, object type, delta, enumeration or key attribute it refers to
};

struct cfglib_attribute {  // a field of whatever object or structure
    unsigned long id;
    unsigned long syntax_id;
    unsigned long ref_id;  // the attribute that it changes or counts
    unsigned long style;   // and how: a Role
    CGSString name;
};

struct cfglib_property {  // a field of one class
    unsigned long attr_id;
    unsigned long offset;
    unsigned long min_version;  // the first protocol that carries it
    unsigned long max_version;  // the last; 0: no end
    unsigned long style;        // 1 key, 2 with a default
    CGSString default_value;
    CGSString pack_name;  // unless it travels under the attribute's name
};

struct cfglib_class {  // an object type, delta, brief or structure
    unsigned long id;
    CGSString name;
    unsigned long size;
    _CGCfgList<cfglib_property, 10, 10> attrs{};

    const cfglib_property* get_property(unsigned long attr_id) const;
};

struct cfglib_messageattribute {
    unsigned long id;
    unsigned long syntax_id;
    CGSString name;
};

struct cfglib_messageparam {
    unsigned long attr_id;
    unsigned long style;   // the bits are told in dictionary/messages.def
    unsigned long ref_id;  // the message attribute that tells the object type
};

struct cfglib_message {
    unsigned long id;
    unsigned long event_type;
    CGSString name;
    _CGCfgList<cfglib_messageparam, 10, 10> params{};
};

struct cfglib_enumpair {
    unsigned long id;
    CGSString name;
    unsigned long style;
};

struct cfglib_enumerator {
    unsigned long id;
    CGSString name;
    CGHash<unsigned long, cfglib_enumpair, 100, 100> enum_pairs{};

    cfglib_enumerator& operator+(const cfglib_enumpair& value);  // adds it, unless its id is there
};

struct cfglib_error {
    unsigned long id;
    CGSString name;
    CGSString description;
    int error_class;
    int error_level;
    unsigned long error_log_id;
};

struct cfglib_filter {  // what objects can be asked for by
    unsigned long id;
    unsigned long syntax_id;
    CGSString name;
    unsigned long link_class_id;
    unsigned long link_attr_id;
};

struct cfglib_pid_property {
    unsigned long attr_id;
    unsigned long pid;
};

struct cfglib_pid_class {  // the numbers of the properties of an object type or listed structure
    unsigned long id;
    _CGCfgList<cfglib_pid_property, 10, 10> attrs{};
};

// The records of one kind, in the order in which they came.
template <class T>
class cfglib_table {
    using Nodes = CGHash<unsigned long, T*, 100, 100>;

public:
    using Cursor = typename Nodes::TNode*;

    // A record whose id is taken can't be found: the first one stays.
    template <class... Fields>
    T& add(unsigned long id, Fields&&... fields) {
        T& record = *records_.emplace_back(new T{id, std::forward<Fields>(fields)...});
        nodes_.push_back(id, &record);
        return record;
    }

    T* get(unsigned long id) const {
        const Cursor node = nodes_.find_node(id);
        return node ? node->Value : nullptr;
    }
    T* get(Cursor& cursor) const {  // the next one, which the cursor moves to; from null to null
        cursor = cursor ? nodes_.get_next_node(cursor) : nodes_.get_first_node();
        return cursor ? cursor->Value : nullptr;
    }
    long count() const { return nodes_.count(); }

private:
    std::vector<std::unique_ptr<T>> records_;
    mutable Nodes nodes_;
};

class cfglib_schema {
public:
    cfglib_schema();  // with all that is built in

    cfglib_table<cfglib_syntax> syntaxes;
    cfglib_table<cfglib_attribute> attributes;
    cfglib_table<cfglib_class> classes;
    cfglib_table<cfglib_class> deltas;
    cfglib_table<cfglib_class> structures;
    cfglib_table<cfglib_messageattribute> messageattributes;
    cfglib_table<cfglib_message> messages;
    cfglib_table<cfglib_class> briefs;
    cfglib_table<cfglib_enumerator> enumerators;
    cfglib_table<cfglib_error> errors;
    cfglib_table<cfglib_filter> filters;
    cfglib_table<cfglib_pid_class> pids;

    // The record of an id, or the next one for a cursor; null when there is none.
    auto* get_syntax(auto&& which) const { return syntaxes.get(which); }
    auto* get_attribute(auto&& which) const { return attributes.get(which); }
    auto* get_class(auto&& which) const { return classes.get(which); }
    auto* get_delta(auto&& which) const { return deltas.get(which); }
    auto* get_structure(auto&& which) const { return structures.get(which); }
    auto* get_messageattribute(auto&& which) const { return messageattributes.get(which); }
    auto* get_message(auto&& which) const { return messages.get(which); }
    auto* get_brief(auto&& which) const { return briefs.get(which); }
    auto* get_enumerator(auto&& which) const { return enumerators.get(which); }
    auto* get_error(auto&& which) const { return errors.get(which); }
    auto* get_filter(auto&& which) const { return filters.get(which); }
    auto* get_pid(auto&& which) const { return pids.get(which); }

    // Of an attribute's syntax; null or 0 when there is none.
    const cfglib_syntax* get_attribute_syntax(unsigned long attr_id) const;
    unsigned long get_attribute_ref(unsigned long attr_id) const;
    unsigned long get_attribute_style(unsigned long attr_id) const;

    // A property id names a numbered property of an object type, or of a structure that its objects list:
    // 20000 and the type or structure in its upper half, the number in its lower half. False when there is
    // none.
    bool get_property_id(int object_type, unsigned long attr_id, unsigned long& property_id) const;
    bool get_attribute_id(int object_type, unsigned long pid, unsigned long& attr_id) const;

    // The text by which a server describes itself, the dictionary included for clients below protocol 360;
    // or, unless `locale_id` is -1, the names of that locale. `server`: its version and host, or null.
    bool pack(cfg_pack_interface& packer, unsigned long client_protocol_id, const cfg_server_schema* server,
              long locale_id) const;
};
