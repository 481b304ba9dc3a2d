/*
 * Keeps named options in a tree as texts, checks new values by type and writes the tree out. A set
 * by path starts at a list, which finds the node; the node's setValue checks the text,
 * GStringProperty::setValue stores it, and GProperty::onError carries the result up to the root
 * and tells the node's links. A link and its target point at each other, so whichever ends first
 * has to sign off from the other.
 */
#include "database/options/properties.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <optional>
#include <utility>

#include "foundation/text/print_hook.h"
#include "foundation/text/safe.h"

namespace {

// strtol sets errno only on failure, so it is cleared first. Where long is wider than int,
// "2147483648" converts without an error, and in_range turns it away.
std::optional<int> number_in(const std::string& text) {
    char* end;
    errno = 0;
    const long number = std::strtol(text.c_str(), &end, 10);
    if (end == text.c_str() || errno || !std::in_range<int>(number)) return {};
    return int(number);
}

}  // namespace

// ---- nodes ----------------------------------------------------------------------------------------------

GProperty::~GProperty() {
    // Empties links_ before the first call. A GPropertyLink then forgets this node, so that its
    // own destructor doesn't call removeLink on a dead target.
    for (GPropertyLinkRef* link : std::exchange(links_, {})) link->unlink();
}

PropertyResult GProperty::onError(PropertyResult result, const std::string& value) {
    if (parent_) parent_->onError(*parent_, result, getName(), value);
    for (GPropertyLinkRef* link : links_) link->onEvent();
    return result;
}

// Resolves all but a last plain name: "a/b" looks up "a" in this node's list and hands "b" to what
// it finds, where GPropertyList::getProperty compares it with the children. An empty path means
// the node itself, so "a/" ends at a.
GProperty* GProperty::getProperty(const char* path) {
    if (!path) return nullptr;
    if (*path == '/') return parent_ ? parent_->getProperty(path) : getProperty(path + 1);
    const auto rest = [](const char* behind) { return behind + std::strspn(behind, "/"); };
    if (!std::strncmp(path, "..", 2)) return parent_ ? parent_->getProperty(rest(path + 2)) : nullptr;
    if (!*path) return this;
    const char* end = std::strchr(path, '/');
    GPropertyList* list = end ? getList() : nullptr;
    GProperty* next = list ? list->getProperty(std::string(path, end).c_str()) : nullptr;
    return next ? next->getProperty(rest(end)) : nullptr;
}

std::string GProperty::getPath() const {
    if (!parent_) return "/";
    const std::string above = parent_->getPath();
    return above + (above == "/" ? "" : "/") + getName();
}

// ---- texts ----------------------------------------------------------------------------------------------

const char* GStringProperty::or_default(const char* value) const {
    const bool has_default = getFlags() & not_null && default_ != NULL_PROPERTY;
    return value || !has_default ? value : default_.c_str();
}

// Compares with the old value first: with the default "30", setting "30" gives property_same if it
// is kept already, and property_defaulted if "12" was. The value is stored before onError, so that
// listeners read the new one.
PropertyResult GStringProperty::setValue(const char* value) {
    value = or_default(value);
    if (!value && getFlags() & not_null) return refuse(value);
    const std::string now = value ? value : NULL_PROPERTY;
    const PropertyResult result = now == value_     ? property_same
                                  : now == default_ ? property_defaulted
                                                    : property_changed;
    value_ = now;
    return onError(result, value_);
}

PropertyResult GStringProperty::checkMandatory() {
    return value_ == MANDATORY_PROPERTY ? onError(property_mandatory, value_) : property_same;
}

PropertyResult GFileNameProperty::setValue(const char* value) {
    return value && !*value ? refuse(EMPTY_PROPERTY) : GStringProperty::setValue(value);
}

// ---- numbers --------------------------------------------------------------------------------------------

PropertyResult GIntegerProperty::setValue(const char* value) {
    // The default passes even outside the range or when it is no number, as with
    // MANDATORY_PROPERTY; otherwise the option couldn't go back to it.
    value = or_default(value);
    const auto number = value ? number_in(value) : std::nullopt;
    const bool fits = number && *number >= least_ && *number <= most_;
    return fits || is_default(value) ? GStringProperty::setValue(value) : refuse(value);
}

int GIntegerProperty::setValue(int number) {
    if (number < least_ || number > most_)
        refuse(getValue().c_str());
    else
        setValue(std::to_string(number).c_str());
    return getIntValue();
}

// Reads the kept text and not the virtual getValue, because a GBooleanProperty may show "yes"
// where it keeps "1". What is no number, such as "(null)", gives 0.
int GIntegerProperty::getIntValue() const {
    return number_in(GStringProperty::getValue()).value_or(0);
}

// ---- yes and no -----------------------------------------------------------------------------------------

namespace {

// Words at the same place belong together, as in_style picks from either list by one index;
// answer_in counts on five in each.
constexpr const char* yes[] = {"on", "yes", "1", "true", "y"};
constexpr const char* no[] = {"off", "no", "0", "false", "n"};

struct Answer {
    const char* number;  // as it is kept
    int style;           // its place in the lists
};
std::optional<Answer> answer_in(const char* text) {
    for (const auto& [words, number] : {std::pair{yes, "1"}, std::pair{no, "0"}})
        for (int style = 0; style < 5; ++style)
            if (!safe_stricmp(words[style], text)) return Answer{number, style};
    return {};
}

}  // namespace

// "yes" is kept as "1" with style 1. A text that is no answer, such as MANDATORY_PROPERTY, stays
// the default as it is, with style 0.
GBooleanProperty::GBooleanProperty(std::string name, const char* value, int flags)
    : GIntegerProperty(std::move(name), answer_in(value) ? answer_in(value)->number : value, 0, 1, flags),
      style_(answer_in(value) ? answer_in(value)->style : 0) {}

GBooleanProperty::GBooleanProperty(std::string name, int value, int style, int flags)
    : GIntegerProperty(std::move(name), value ? "1" : "0", 0, 1, flags), style_(style) {}

PropertyResult GBooleanProperty::setValue(const char* value) {
    value = or_default(value);
    if (const auto answer = answer_in(value)) return GStringProperty::setValue(answer->number);
    return is_default(value) ? GStringProperty::setValue(value) : refuse(value);
}

std::string GBooleanProperty::in_style(const std::string& number) const {
    return number == "1" ? yes[style_] : number == "0" ? no[style_] : number;
}

// ---- times ----------------------------------------------------------------------------------------------

namespace {

// What a time consists of: the sign before each number, its digits and its range.
struct TimePart {
    char sign;
    int digits, least, most;
};
// time_in relies on this order: three parts of the date, then three of the day. The sign 0 means
// that nothing precedes the year.
constexpr TimePart time_parts[] = {{0, 4, 0, 9999}, {'-', 2, 1, 12}, {'-', 2, 1, 31},
                                   {'T', 2, 0, 23}, {':', 2, 0, 59}, {':', 2, 0, 60}};

// "20261225" splits into 2026, 12 and 25 by the digit limits alone, since the signs of a date may
// be left out, and without an hour it means midnight. "2026-12-25T11:15" gives nothing, since an
// hour needs minutes and seconds, too.
std::optional<time_t> time_in(const char* text) {
    if (!text) return {};
    int numbers[std::size(time_parts)] = {};
    for (size_t i = 0; i < std::size(time_parts); ++i) {
        const auto [sign, most_digits, least, most] = time_parts[i];
        const bool is_of_day = i >= 3;  // these need their signs, but may be short
        if (i == 3 && !*text) break;
        // Without the test for the end, the year's sign 0 would match the end of an empty text and
        // step past it.
        if (*text && *text == sign)
            ++text;
        else if (is_of_day)
            return {};
        int digits = 0;
        for (; digits < most_digits && *text >= '0' && *text <= '9'; ++digits)
            numbers[i] = numbers[i] * 10 + *text++ - '0';
        if (digits < (is_of_day ? 1 : most_digits) || numbers[i] < least || numbers[i] > most) return {};
    }
    if (*text) return {};
    tm time{};
    time.tm_year = numbers[0] - 1900;
    time.tm_mon = numbers[1] - 1;
    time.tm_mday = numbers[2];
    time.tm_hour = numbers[3];
    time.tm_min = numbers[4];
    time.tm_sec = numbers[5];
    time.tm_isdst = -1;
    return mktime(&time);
}

}  // namespace

PropertyResult GTimeProperty::setValue(const char* value) {
    value = or_default(value);
    return time_in(value) || is_default(value) ? GStringProperty::setValue(value) : property_refused;
}

// Goes past its own setValue, whose check can't read the "0" that stands for no time. getTime
// can't read it either and so gives 0.
GTimeProperty& GTimeProperty::operator=(time_t time) {
    char text[32] = "0";
    tm local;
    if (time) strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", localtime_r(&time, &local));
    GStringProperty::setValue(text);
    return *this;
}

time_t GTimeProperty::getTime() const {
    return time_in(getValue().c_str()).value_or(0);
}

// ---- lists ----------------------------------------------------------------------------------------------

void GPropertyList::remove(const GProperty& child) {
    std::erase_if(children_, [&child](const auto& each) { return each.get() == &child; });
}

// The base call handles paths; what is left is a name among the children, where the first match
// wins and a link answers to its target's name. "/number" is tried from the root first and then,
// without the slash, in this list.
GProperty* GPropertyList::getProperty(const char* path) {
    if (GProperty* found = GProperty::getProperty(path)) return found;
    const char* name = path && *path == '/' ? path + 1 : path;
    for (const auto& child : children_)
        if (name && !safe_stricmp(child->getName().c_str(), name)) return child.get();
    return nullptr;
}

// Failures are negative, so the least is the worst: -6, a broken link, beats -5. The loop goes on
// after a failure, so that later ones are reported, too.
PropertyResult GPropertyList::checkMandatory() {
    PropertyResult worst = GStringProperty::checkMandatory();
    for (const auto& child : children_) worst = std::min(worst, child->checkMandatory());
    return worst;
}

GPropertyList* GPropertyList::getChild(const char* path) {
    GProperty* found = getProperty(path);
    return found ? found->getList() : nullptr;
}

std::string GPropertyList::getPropertyValue(const char* path) {
    const GProperty* found = getProperty(path);
    return found ? found->getValue() : NULL_PROPERTY;
}

int GPropertyList::getPropertyIntValue(const char* path, int otherwise) {
    return number_in(getPropertyValue(path)).value_or(otherwise);
}

PropertyResult GPropertyList::setPropertyValue(const char* path, const char* value) {
    GProperty* found = getProperty(path);
    return found ? found->setValue(value) : onError(property_unknown, path, value);
}

PropertyResult GPropertyList::setDefaultValue(const char* path) {
    GProperty* found = getProperty(path);
    return found ? found->setDefaultValue() : onError(property_unknown, path, "");
}

PropertyResult GPropertyList::onError(PropertyResult result, const char* name, const char* value) {
    onError(*this, result, name ? name : NULL_PROPERTY, value ? value : NULL_PROPERTY);
    return result;
}

// `owner` stays the same on the way up. Where an override doesn't call this, the lists above it
// hear nothing.
void GPropertyList::onError(GPropertyList& owner, PropertyResult result, const std::string& name,
                            const std::string& value) {
    if (parent_) parent_->onError(owner, result, name, value);
}

// ---- links ----------------------------------------------------------------------------------------------

GPropertyLink::~GPropertyLink() {
    // A target that still lives must drop its pointer, or its next result would call a dead link.
    if (ref_) ref_->removeLink(*this);
}

PropertyResult GPropertyLink::setValue(const char* value) {
    return ref_ ? ref_->setValue(value) : property_broken_link;
}
PropertyResult GPropertyLink::setDefaultValue() {
    return ref_ ? ref_->setDefaultValue() : property_broken_link;
}
PropertyResult GPropertyLink::setProperty() {
    return ref_ ? ref_->setProperty() : property_broken_link;
}

// With a link to a list above itself, the check comes back here; is_checking_ then answers
// property_same, which ends the recursion.
PropertyResult GPropertyLink::checkMandatory() {
    if (!ref_) return GProperty::onError(property_broken_link, getValue());
    if (is_checking_) return property_same;
    is_checking_ = true;
    const PropertyResult result = ref_->checkMandatory();
    is_checking_ = false;
    return result;
}

// ---- writing --------------------------------------------------------------------------------------------

int GStringProperty::write(GPropertyOutStream& to) const {
    return to.writeProperty(*this);
}
int GPropertyLink::write(GPropertyOutStream& to) const {
    return to.writeLink(*this);
}
// A 0 from beginList leaves out the children and endList, so a stream that opens something there
// must return another number to have it closed.
int GPropertyList::write(GPropertyOutStream& to) const {
    int sum = to.beginList(*this, children_.empty());
    if (!sum) return 0;
    for (const auto& child : children_) sum += child->write(to);
    return sum + to.endList(*this, children_.empty());
}

int GLogPropertyStream::writeProperty(const GProperty& property) {
    comlib_printf(0, "%-*s%-25s = %s\n", 2 * level_ + 2, "", property.getName().c_str(),
                  property.getValue().c_str());
    return 1;
}
int GLogPropertyStream::writeLink(const GPropertyLink& link) {
    comlib_printf(0, "%-*s@%-24s %s\n", 2 * level_ + 2, "", link.getName().c_str(), link.getValue().c_str());
    return 1;
}
// Raises the level first: the outermost list gets 3 blanks and a slash, its options 4 blanks, so
// that their names start in the same column.
int GLogPropertyStream::beginList(const GPropertyList& list, bool) {
    comlib_printf(0, "%-*s/%-24s %s\n", 2 * ++level_ + 1, "", list.getName().c_str(),
                  list.getValue().c_str());
    return 1;
}
int GLogPropertyStream::endList(const GPropertyList&, bool) {
    --level_;
    return 1;
}

void logproperties(const GProperty* node) {
    GLogPropertyStream log;
    if (node) node->write(log);
}
