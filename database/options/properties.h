// Named options in a tree of lists: the settings of a thread, and records that go to the log. Values are
// texts, which typed options check. A node is found by its path, in any letter case: from the root,
// "/list/option"; from a list, "list/option"; upwards, "../option".
//
//     GPropertyList root("");
//     auto& port = root.add<GPropertyList>("server").add<GPortProperty>("port", "5000", 1, 65535);
//     root.setPropertyValue("server/port", "6000");  // property_changed
//     port.getIntValue();                            // 6000
//
// One thread uses a tree.
#pragma once

#include <ctime>
#include <memory>
#include <string>
#include <vector>

#include "foundation/lists/kvlist.h"

class GPropertyList;
class GPropertyLink;
class GPropertyOutStream;
namespace quorvane {
struct ConfigurationSection;
}

enum PropertyResult : int {
    property_same = 0,
    property_changed = 1,
    property_defaulted = 2,  // changed to its default
    property_refused = -1,
    property_unknown = -2,      // no option of that name
    property_no_file = -3,      // it can't be read
    property_no_list = -4,      // for a section of the file
    property_mandatory = -5,    // has no value
    property_broken_link = -6,  // its target is gone
};

// Whoever wants to know of an option; see GProperty::addLink.
class GPropertyLinkRef {
public:
    virtual void unlink() = 0;   // the option ends
    virtual void onEvent() = 0;  // it was set, or a value refused

protected:
    ~GPropertyLinkRef() = default;
};

class GProperty {
public:
    // They stand for a value, and are told from others by their text.
    static constexpr char NULL_PROPERTY[] = "(null)";
    // The default of an option that has to be set.
    static constexpr char MANDATORY_PROPERTY[] = "(undefined mandatory value)";
    static constexpr char EMPTY_PROPERTY[] = "(empty)";  // in reports only
    static constexpr char BROKED_LINK[] = "(broked link)";

    static constexpr int not_null = 1;  // a flag: set to no value, it takes its default

    virtual ~GProperty();
    GProperty(const GProperty&) = delete;
    GProperty& operator=(const GProperty&) = delete;

    // Every result goes up the tree, too: see GPropertyList::onError.
    virtual PropertyResult setValue(const char* value) = 0;  // null: no value
    virtual PropertyResult setDefaultValue() { return setValue(getDefaultValue().c_str()); }
    virtual PropertyResult setProperty() { return property_refused; }  // named without a value, as a switch
    virtual PropertyResult checkMandatory() = 0;                       // also of all below it

    virtual std::string getName() const = 0;
    virtual std::string getValue() const = 0;
    virtual std::string getDefaultValue() const = 0;
    virtual int getFlags() const { return flags_; }
    virtual void setFlags(int flags) { flags_ = flags; }

    virtual GPropertyList* getList() { return nullptr; }  // itself, when it is one
    virtual GProperty* getProperty(const char* path);     // or null
    std::string getPath() const;

    void addLink(GPropertyLinkRef& link) { links_.push_back(&link); }
    void removeLink(GPropertyLinkRef& link) { std::erase(links_, &link); }

    virtual int write(GPropertyOutStream& to) const = 0;  // the sum of what its calls gave

protected:
    explicit GProperty(int flags) : flags_(flags) {}
    PropertyResult onError(PropertyResult result, const std::string& value);

private:
    friend GPropertyList;
    GPropertyList* parent_ = nullptr;
    int flags_;
    std::vector<GPropertyLinkRef*> links_;
};

// ---- options --------------------------------------------------------------------------------------------

class GStringProperty : public GProperty {
public:
    explicit GStringProperty(std::string name, std::string value = NULL_PROPERTY, int flags = 0)
        : GProperty(flags), name_(std::move(name)), default_(std::move(value)), value_(default_) {}

    PropertyResult setValue(const char* value) override;
    PropertyResult checkMandatory() override;
    std::string getName() const override { return name_; }
    std::string getValue() const override { return value_; }
    std::string getDefaultValue() const override { return default_; }
    int write(GPropertyOutStream& to) const override;

protected:
    const char* or_default(const char* value) const;  // for no value, where the flags say so
    bool is_default(const char* value) const { return value && default_ == value; }  // and always right
    PropertyResult refuse(const char* value) {
        return onError(property_refused, value ? value : NULL_PROPERTY);
    }

private:
    const std::string name_;
    const std::string default_;
    std::string value_;
};

// Keeps the text that it was given, though it may begin with blanks.
class GIntegerProperty : public GStringProperty {
public:
    GIntegerProperty(std::string name, std::string value, int least, int most, int flags = 3)
        : GStringProperty(std::move(name), std::move(value), flags), least_(least), most_(most) {}

    PropertyResult setValue(const char* value) override;
    int setValue(int number);  // what it is then
    int operator=(int number) { return setValue(number); }
    int getIntValue() const;
    int least() const { return least_; }
    int most() const { return most_; }

private:
    const int least_;
    const int most_;
};

class GPortProperty : public GIntegerProperty {
public:
    using GIntegerProperty::GIntegerProperty;
    using GIntegerProperty::operator=;
};

// Reads on, yes, 1, true and y, or their opposites; shows itself in the style of its default.
class GBooleanProperty : public GIntegerProperty {
public:
    GBooleanProperty(std::string name, const char* value, int flags);
    GBooleanProperty(std::string name, int value, int style, int flags);  // 0: on or off, 1: yes or no ...

    using GIntegerProperty::operator=;
    using GIntegerProperty::setValue;
    PropertyResult setValue(const char* value) override;
    PropertyResult setProperty() override { return setValue("1"); }
    std::string getValue() const override { return in_style(GIntegerProperty::getValue()); }
    std::string getDefaultValue() const override { return in_style(GIntegerProperty::getDefaultValue()); }

private:
    std::string in_style(const std::string& number) const;
    const int style_;
};

// Local time: 20261225, 2026-12-25 or 2026-12-25T11:15:45.
class GTimeProperty : public GStringProperty {
public:
    explicit GTimeProperty(std::string name, std::string value = NULL_PROPERTY)
        : GStringProperty(std::move(name), std::move(value), 3) {}

    PropertyResult setValue(const char* value) override;  // what it can't read is refused without a report
    GTimeProperty& operator=(time_t time);
    time_t getTime() const;  // 0: none
};

class GFileNameProperty : public GStringProperty {
public:
    using GStringProperty::GStringProperty;
    PropertyResult setValue(const char* value) override;
};

// ---- lists ----------------------------------------------------------------------------------------------

enum LOADFLAGS : int {
    LF_TOLIST = 0,
    LF_FROMLIST = 1,
    LF_CREATE = 2,
    LF_DELETE = 4
};  // the last two: nothing

class GPropertyList : public GStringProperty {
public:
    using GStringProperty::GStringProperty;

    // The list owns what is in it.
    template <class Property, class... Arguments>
    Property& add(Arguments&&... arguments) {
        auto added = std::make_unique<Property>(std::forward<Arguments>(arguments)...);
        Property& property = *added;
        property.parent_ = this;
        children_.push_back(std::move(added));
        return property;
    }
    void remove(const GProperty& child);

    GPropertyList* getList() override { return this; }
    GProperty* getProperty(const char* path) override;
    PropertyResult checkMandatory() override;
    int write(GPropertyOutStream& to) const override;

    // By path.
    GPropertyList* getChild(const char* path);
    std::string getPropertyValue(const char* path);            // or "(null)"
    int getPropertyIntValue(const char* path, int otherwise);  // otherwise: when it isn't one
    using GStringProperty::setDefaultValue;
    PropertyResult setDefaultValue(const char* path);
    PropertyResult setPropertyValue(const char* path, const char* value);

    // Each sets what it finds, and reports and passes over what the tree doesn't have.
    // From the sublist with this list's name. A list in it is looked for in the same way: its values lie in
    // one more sublist of its name. With is_default the options that it names get their defaults.
    void load(const TKVList* values, bool is_default = false);
    // From a configuration file, as it is now. LF_FROMLIST: only options of this list, of which those that
    // the section lacks get their defaults.
    void load(const char* file, const char* section, int flags);
    // The same from all sections, each into the list of its name. LF_FROMLIST leaves out what the file lacks.
    void load(const char* file, int flags);
    // From words: -option value, or -option alone for a switch.
    void load(int argc, const char* const* argv);

    // Gets all results, also of the lists below, and passes them on; `owner` is the list that tells. What a
    // command line names is told by the option, and then as it was given.
    virtual void onError(GPropertyList& owner, PropertyResult result, const std::string& name,
                         const std::string& value);

private:
    PropertyResult onError(PropertyResult result, const char* name, const char* value);  // here
    void take(const quorvane::ConfigurationSection& section);
    void set_as_given(GProperty* option, const char* name, const char* value);
    std::vector<std::unique_ptr<GProperty>> children_;
};

// Stands for an option elsewhere in all things, as long as that exists.
class GPropertyLink final : public GProperty, GPropertyLinkRef {
public:
    explicit GPropertyLink(GProperty& target) : GProperty(3), ref_(&target) { target.addLink(*this); }
    ~GPropertyLink() override;

    PropertyResult setValue(const char* value) override;
    PropertyResult setDefaultValue() override;
    PropertyResult setProperty() override;
    PropertyResult checkMandatory() override;
    std::string getName() const override { return ref_ ? ref_->getName() : BROKED_LINK; }
    std::string getValue() const override { return ref_ ? ref_->getValue() : NULL_PROPERTY; }
    std::string getDefaultValue() const override { return ref_ ? ref_->getDefaultValue() : BROKED_LINK; }
    int getFlags() const override { return ref_ ? ref_->getFlags() : 2; }
    GPropertyList* getList() override { return ref_ ? ref_->getList() : nullptr; }
    int write(GPropertyOutStream& to) const override;

private:
    void unlink() override { ref_ = nullptr; }
    void onEvent() override {}
    GProperty* ref_;
    bool is_checking_ = false;  // a list may hold a link to itself
};

// ---- writing --------------------------------------------------------------------------------------------

class GPropertyOutStream {
public:
    virtual ~GPropertyOutStream() = default;
    virtual int writeProperty(const GProperty& property) = 0;
    virtual int writeLink(const GPropertyLink& link) = 0;
    virtual int beginList(const GPropertyList& list, bool empty) = 0;  // 0: nothing more of it
    virtual int endList(const GPropertyList& list, bool empty) = 0;
};

// To where the libraries print, each node on a line of its own, indented.
class GLogPropertyStream : public GPropertyOutStream {
public:
    int writeProperty(const GProperty& property) override;
    int writeLink(const GPropertyLink& link) override;
    int beginList(const GPropertyList& list, bool empty) override;
    int endList(const GPropertyList& list, bool empty) override;

private:
    int level_ = 0;
};
void logproperties(const GProperty* node);  // and all below it
