// Fills lists from what others keep: key-value lists, configuration files and command lines.
#include <algorithm>

#include "database/options/properties.h"
#include "foundation/files/configuration_text.h"
#include "foundation/files/whole_file.h"
#include "foundation/text/safe.h"

using namespace quorvane;

void GPropertyList::load(const TKVList* values, bool is_default) {
    const TKVList* own = TKVListGetListValueU(values, getName().c_str());
    for (const TKVPair* pair = own ? own->list : nullptr; pair; pair = pair->kv_next) {
        if (pair->type == KVTypeList) {
            if (GPropertyList* child = getChild(pair->key))
                child->load(pair->_value._list_value, is_default);
            else
                onError(property_unknown, pair->key, "");
        } else if (is_default) {
            setDefaultValue(pair->key);
        } else if (pair->type == KVTypeString) {
            setPropertyValue(pair->key, pair->_value._string_value);
        }
    }
}

namespace {

// Its sections, as far as it can be read. They are our own: another file may be the current one, and what is
// known of this one may have changed.
bool read_file(const char* name, ConfigurationText& into) {
    const auto text = name ? read_whole_file(name) : std::nullopt;
    return text && read_configuration(*text, into) == 0;
}

const ConfigurationSection& section_of(const ConfigurationText& text, const char* name) {
    static const ConfigurationSection none;
    const auto found = std::ranges::find_if(text.sections, [name](const ConfigurationSection& section) {
        return !safe_stricmp(section.name.c_str(), name);
    });
    return found == text.sections.end() ? none : *found;
}

const char* value_of(const ConfigurationOption& option) {
    return option.value->c_str();  // all that are read have one
}

}  // namespace

void GPropertyList::take(const ConfigurationSection& section) {
    for (const ConfigurationOption& option : section.options)
        setPropertyValue(option.name.c_str(), value_of(option));
}

void GPropertyList::load(const char* file, const char* section_name, int flags) {
    ConfigurationText text;
    if (!read_file(file, text)) {
        onError(property_no_file, file, "");
        return;
    }
    const ConfigurationSection& section = section_of(text, section_name);
    if (!(flags & LF_FROMLIST)) return take(section);
    for (const auto& child : children_) {
        const auto option = std::ranges::find_if(section.options, [&child](const ConfigurationOption& each) {
            return !safe_stricmp(each.name.c_str(), child->getName().c_str());
        });
        option != section.options.end() ? child->setValue(value_of(*option)) : child->setDefaultValue();
    }
}

void GPropertyList::load(const char* file, int flags) {
    ConfigurationText text;
    if (!read_file(file, text)) onError(property_no_file, file, "");
    if (flags & LF_FROMLIST) {
        for (const auto& child : children_)
            if (GPropertyList* list = child->getList())
                for (const ConfigurationOption& option : section_of(text, child->getName().c_str()).options)
                    set_as_given(list->getProperty(option.name.c_str()), option.name.c_str(),
                                 value_of(option));
        return;
    }
    for (const ConfigurationSection& section : text.sections) {
        if (GPropertyList* list = getChild(section.name.c_str()))
            list->take(section);
        else
            onError(property_no_list, "", "");
    }
}

void GPropertyList::load(int argc, const char* const* argv) {
    for (int i = 0; i < argc; ++i) {
        if (*argv[i] != '-') continue;
        const char* name = argv[i] + 1;
        GProperty* option = getProperty(name);
        if (i + 1 < argc && *argv[i + 1] != '-')
            set_as_given(option, name, argv[++i]);
        else
            onError(option ? option->setProperty() : property_unknown, name, "");
    }
}

void GPropertyList::set_as_given(GProperty* option, const char* name, const char* value) {
    onError(option ? option->setValue(value) : property_unknown, name, value);
}
