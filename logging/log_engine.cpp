/*
 * Turns the log calls of a program into records and hands them to the outputs that its options
 * name. A logging thread takes the current Route, a shared snapshot of names, levels and outputs,
 * and holds it until its record is written. Each configuration builds a new Route and swaps it in;
 * the former one's outputs are ended only when no thread holds it any more. Until the first
 * configuration, records are also kept aside, and outputs that it adds receive them later. close()
 * writes unfinished lines, takes the route away and gives the outputs a limited time to end.
 */
#include "logging/log_engine.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

#include "connection/options.h"
#include "foundation/containers/spool_file.h"
#include "foundation/files/files.h"
#include "foundation/text/gprintf.h"
#include "foundation/text/timestr.h"
#include "foundation/threads/process_end.h"
#include "logging/trouble.h"
#include "peers/startup.h"

using namespace quorvane;

const _G_UUID IID_TLogServer = {0x5B1E0C2A, 0x7D43, 0x4F6E, {0x93, 0x1C, 0x2A, 0x88, 0x05, 0xD7, 0x6B, 0xE1}};

namespace {

constexpr size_t longest_debug_line = 4096;
constexpr int longest_data = 64000;
constexpr auto least_time_to_end = std::chrono::milliseconds(200);  // of outputs, however late it is

std::string host_name() {
    // gethostname may cut a long name without ending it. The zeroed last byte, which it never
    // gets, ends the text, and a failed call leaves it empty.
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    return name;
}

// Tries the folder from the startup information first and then the bare name, and loads the first
// file that exists. If neither does, nothing is told and the catalogue stays as it is.
void load_message_file(LogCatalogue& catalogue, const char* file, const char* lowest_version,
                       RefusedEvent refused) {
    if (!file) return;
    const char* slash = strrchr(file, '/');
    const std::string name = slash ? slash + 1 : file;  // it must not lead to another folder
    const std::string folder = g_startup_info().szLmsPath;
    for (const std::string& path : {folder.empty() ? name : folder + '/' + name, name})
        if (fexists(path.c_str()) == 0) return catalogue.load(path, lowest_version, refused);
}

}  // namespace

// ---- configuration ----------------------------------------------------------------------------------------

TLogServer::TLogServer(const CfgApplication& application, const TLogCluster* hubs, const char* message_file,
                       const char* common_version, const char* application_version, const char* events)
    : catalogue_(LogCatalogue::built_in()) {
    // The list comes before the files, so that these can change the texts of its events but not
    // their arguments.
    if (events) catalogue_.add(events, "list of events", nullptr, RefusedEvent::shows_number);
    load_message_file(catalogue_, "common.lms", common_version, RefusedEvent::keeps_text);
    // With a list, callers pass what its texts take, so a refused line can leave those in place.
    // Without one, callers may pass the arguments of the refused line, and a text that expects
    // others must not stay.
    load_message_file(catalogue_, message_file, application_version,
                      events ? RefusedEvent::keeps_text : RefusedEvent::shows_number);
    take_application(&application, hubs);
    // There is no configuration yet: true marks the route so that its records are also kept for
    // outputs to come.
    read_options(true);
}

// On a match the caller gets a reference of its own and must release it. Any other id gives -1 and
// leaves *ppvObject untouched.
GS_RESULT TLogServer::QueryInterface(const _G_UUID& riid, void** ppvObject) {
    if (memcmp(&riid, &IID_TLogServer, sizeof riid) != 0) return -1;
    *ppvObject = static_cast<IGUnknown*>(this);
    AddRef();
    return 0;
}

GS_REFCOUNT TLogServer::Release() {
    // The count is kept in a local because the object may be gone when it is returned.
    const int left = --references_;
    if (left == 0) delete this;
    return left;
}

// Works on copies of its own. A null application keeps the present one, whereas null hubs drop the
// present list.
void TLogServer::take_application(const CfgApplication* application, const TLogCluster* hubs) {
    // Copying only reads, but the functions for all types take what they may change.
    if (application)
        application_.reset(static_cast<CfgApplication*>(
            ConfCopyObject(CFGApplication, const_cast<CfgApplication*>(application), 0)));
    hubs_.reset(hubs ? TKVListDup(hubs) : nullptr);
}

void TLogServer::configure(const CfgApplication* application, const TLogCluster* hubs) {
    take_application(application, hubs);
    read_options(false);
}

// Applies the changes to the kept copy, so it needs an application from before; the hubs stay as
// they are.
void TLogServer::reconfigure(const CfgDeltaApplication& delta) {
    ConfUpdateObject(CFGApplication, application_.get(), const_cast<CfgDeltaApplication*>(&delta));
    read_options(false);
}

// The header is not one of the configured options, so it goes straight to the present outputs, and
// read_options() carries it over to later ones.
void TLogServer::set_segment_header(const char* text) {
    options_.segment_header = text;
    if (const auto route = this->route())
        for (const Destination& destination : route->destinations)
            destination.output->configure(options_, hubs_.get());
}

void TLogServer::tell(int id, ...) {
    va_list args;
    va_start(args, id);
    message(id, nullptr, 0, 0, args);
    va_end(args);
}

// Rebuilds options and route from the kept application and the command line. An output whose name
// was there before is kept and configured again; the others are made new.
void TLogServer::read_options(bool before_configuration) {
    const _TGStartupInfo& start = g_startup_info();
    // The options are replaced as a whole below, which would lose the header.
    std::string header = std::move(options_.segment_header);
    options_ = read_log_options(application_->options, start.argc, start.argv);
    options_.segment_header = std::move(header);
    time__stamp_UTC(options_.utc);

    const auto next = std::make_shared<Route>();
    next->application = application_->name ? application_->name : "";
    next->host = host_name();
    next->application_type = application_->type;
    next->application_dbid = static_cast<int>(application_->DBID);
    next->verbose = options_.verbose;
    next->before_configuration = before_configuration;
    // Copied while it has no destinations: only new outputs are put in, so early records do not go
    // a second time to an output that was there when they were logged.
    Route added = *next;
    for (const auto& [name, level] : options_.outputs) {
        // Before the configuration, missing hubs are passed over without a word.
        if (name == "network" && !hubs_) {
            if (!before_configuration)
                tell_log_trouble("nothing goes to the network, %s is connected to no hub",
                                 next->application.c_str());
            continue;
        }
        Destination destination{name, level, present_output(name)};
        if (destination.output) {
            destination.output->configure(options_, hubs_.get());
        } else {
            destination.output =
                TLogOutput::make(name, next->application, hubs_.get(), options_, ending_output(name));
            added.destinations.push_back(destination);
        }
        next->destinations.push_back(destination);
    }

    // Must be found out before take_route() replaces route_. In the constructor there is no route
    // yet, so this is false.
    const bool first_configuration = route_ && route_->before_configuration;
    // Delivered before the swap, so that the new outputs get these records ahead of those that
    // come by the new route.
    if (first_configuration) deliver_early_records(added);
    // Returns only when no thread holds the former route, so nobody can still be adding an early
    // record when the second delivery starts.
    take_route(next);
    if (first_configuration) deliver_early_records(added);  // what other threads logged meanwhile
    // Told after the swap, so that the new outputs get the faults, too. A fault that stays through
    // several readings is told at the first only.
    told_.next_look();
    for (const std::string& fault : options_.faults)
        if (told_.is_new(fault)) tell(4106, fault.c_str());
    if (!before_configuration)
        conn_configure(next->application.c_str(), application_->options, application_->userProperties,
                       nullptr);
}

// Reads route_ without its lock, which holds only while no other thread is in take_route().
std::shared_ptr<TLogOutput> TLogServer::present_output(const std::string& name) const {
    if (route_)
        for (const Destination& destination : route_->destinations)
            if (destination.name == name) return destination.output;
    return nullptr;
}

// Searches from the back, since outputs of one name can end more than once and the latest counts.
const TLogOutput* TLogServer::ending_output(const std::string& name) const {
    const auto last = std::find_if(ending_.rbegin(), ending_.rend(),
                                   [&name](const Destination& ending) { return ending.name == name; });
    return last == ending_.rend() ? nullptr : last->output.get();
}

void TLogServer::take_route(std::shared_ptr<const Route> next) {
    // Before the configuration even debug records are built, though no present output may want
    // them, because an output that is added later might.
    if (next) lowest_level_ = next->before_configuration ? LOG_MSG_DEBUG : next->lowest_level();
    std::shared_ptr<const Route> former;
    {
        // The lock covers only the swap: a logging thread gets either the former route or the next
        // one, and never waits for outputs to end.
        std::lock_guard guard(route_lock_);
        former = std::exchange(route_, next);
    }
    if (!former) return;
    while (former.use_count() > 1) std::this_thread::yield();  // until nobody writes there any more
    // route_ is the next route by now, so an output that both have is found there and goes on. The
    // others are told to end and stay in ending_ until they have.
    for (const Destination& destination : former->destinations) {
        if (present_output(destination.name)) continue;
        destination.output->end();
        ending_.push_back(destination);
    }
    // Lets go of the former route's hold on its outputs, so that those forgotten next can really
    // be destroyed.
    former.reset();
    forget_ended_outputs(std::chrono::steady_clock::now());
}

// All outputs share one point in time, so their waits do not add up. Those that have not ended by
// then stay in the list.
void TLogServer::forget_ended_outputs(std::chrono::steady_clock::time_point until) {
    std::erase_if(ending_, [until](const Destination& ending) { return ending.output->has_ended(until); });
}

// The copy raises the use count on which take_route() waits, so a caller must let go of it soon
// after writing.
std::shared_ptr<const TLogServer::Route> TLogServer::route() const {
    std::lock_guard guard(route_lock_);
    return route_;
}

void TLogServer::deliver_early_records(const Route& route) {
    const std::string records = early_records_.take();
    std::string_view rest = records;
    // A record that does not unpack is skipped and the rest still go out.
    while (const auto packed = next_spool_record(rest)) {
        TLogMessage record;
        if (logUnPackLogMessage(&record, packed->data(), packed->size()) != 0) continue;
        record.appDBID = route.application_dbid;  // nobody knew it yet
        // Packed again, because the id has changed since the record was kept.
        route.write(record, log_pack(record));
        logNetFreeMessageData(&record);
    }
}

void TLogServer::close() {
    std::map<std::thread::id, std::string> unfinished;
    {
        std::lock_guard guard(unfinished_lock_);
        // Emptied under the lock but written without it, and while there is still a route to write
        // to.
        unfinished.swap(unfinished_);
    }
    for (const auto& [thread, text] : unfinished) log_debug_line(text, *route_);
    open_ = false;
    take_route(nullptr);
    // Even when the common deadline has passed, the outputs get 200 ms from now.
    forget_ended_outputs(std::max(end_deadline(), std::chrono::steady_clock::now() + least_time_to_end));
    // A thread still stands in the others, perhaps for good.
    static auto* const abandoned = new std::vector<std::shared_ptr<TLogOutput>>;
    static std::mutex abandoned_lock;
    const std::lock_guard guard(abandoned_lock);
    // Outputs left over from servers closed earlier are released here once they have ended.
    std::erase_if(*abandoned, [](const auto& output) { return output->has_ended(); });
    for (const Destination& ending : ending_) {
        tell_log_trouble("%s took the last records too slowly: some may be lost", ending.name.c_str());
        abandoned->push_back(ending.output);
    }
    ending_.clear();
}

// ---- logging ----------------------------------------------------------------------------------------------

int TLogServer::Route::lowest_level() const {
    // Without destinations this stays log_nothing. With levels 2 and 4 and verbose 3 the result is
    // 3, since write() drops all below verbose anyway.
    int lowest = log_nothing;
    for (const Destination& destination : destinations) lowest = std::min(lowest, destination.lowest_level);
    return std::max(lowest, verbose);
}

void TLogServer::Route::write(const TLogMessage& record, std::string_view packed) const {
    if (record.priority < verbose) return;
    for (const Destination& destination : destinations)
        if (record.priority >= destination.lowest_level) destination.output->write(record, packed);
}

// Packs once for all outputs; the same bytes are kept for later while there is no configuration.
void TLogServer::log(const TLogMessage& record, const Route& route) {
    const std::string packed = log_pack(record);
    route.write(record, packed);
    if (route.before_configuration) early_records_.add(packed);
}

// Fills all but the text, which is long and mostly stays as it is.
void TLogServer::begin(TLogMessage& record, const Route& route, int id, int priority) {
    memset(&record, 0, offsetof(TLogMessage, _hostname));
    // A first byte of zero empties each text without clearing it all, and the last byte of `text`
    // ends it however long the message gets.
    record._hostname[0] = record._appname[0] = record.header[0] = record.text[log_text_size - 1] = '\0';
    constexpr size_t behind_text = offsetof(TLogMessage, format);
    memset(reinterpret_cast<char*>(&record) + behind_text, 0, sizeof record - behind_text);

    const timeval now = usectime();
    record.timeGenerated = now.tv_sec;
    record.usec = static_cast<int>(now.tv_usec);
    record.priority = priority;
    // One bit for each level, from the lowest bit up: level 4 gives 1 << 3, which is 8. The level
    // must be at least 1.
    record.priorityMask = 1 << (priority - 1);
    record.ID = id;
    record.appType = route.application_type;
    record.appDBID = route.application_dbid;
    log_copy_text(record.appname, route.application);
    log_copy_text(record.hostname, route.host);
}

// Returns false only when there is no route. A record that nobody wants counts as done, and an
// unknown id is logged as an error with its number.
bool TLogServer::message(int id, const void* data, int length, int data_format, va_list args) {
    const LogEvent* event = catalogue_.find(id);
    const int priority = event ? event->priority : LOG_MSG_ERROR;
    if (!is_wanted(priority)) return true;

    // Held until the function returns, so the outputs cannot be ended while the record is being
    // written.
    const auto route = this->route();
    if (!route) return false;
    TLogMessage record;
    begin(record, *route, event ? event->id : id, priority);
    if (event) {
        record.category = event->category;
        vgsnprintf(record.text, log_text_size - 1, event->format.c_str(), args);
        log_blank_controls(record.text, strlen(record.text));
    } else {
        format_text(record.text, log_text_size, "Event %d, which no message file knows", id);
    }
    // Declared out here because record.data may point into it until log() is done.
    std::string attributes;
    if (data && length > 0) {
        record.dataFmt = data_format;
        record.datalen = std::min(length, longest_data);
        // The caller's data is borrowed, not copied, for the length of this call.
        record.data = static_cast<char*>(const_cast<void*>(data));
        if (data_format == LOG_DATA_FMT_ATTRIBUTES) {
            attributes = log_attributes_without_secrets(data, length);
            // Other data is cut at the limit, but a cut attribute block would not parse, so one
            // that is too long is left out whole.
            record.datalen = attributes.size() <= longest_data ? static_cast<int>(attributes.size()) : 0;
            record.data = attributes.data();
        }
    }
    log(record, *route);
    return true;
}

// Joins the pieces that one thread prints until a line is complete: "ab" and then "cd\n" give one
// record, "abcd".
bool TLogServer::print(const char* format, va_list args) {
    if (!is_wanted(LOG_MSG_DEBUG)) return true;
    const auto route = this->route();
    if (!route) return false;
    std::string text;
    {
        std::lock_guard guard(unfinished_lock_);
        // Each thread has its own unfinished text, so the pieces of several threads do not mix.
        if (const auto begun = unfinished_.extract(std::this_thread::get_id())) text = begun.mapped();
    }
    text += format_text(format, args);

    std::string_view rest = text;
    // Cuts at a line break or after 4096 characters, whichever is first. From 10000 characters
    // without a break, two records of 4096 go out and 1808 stay; `end` is then 4096, beyond the
    // rest, which stops the loop.
    for (size_t end; (end = std::min(rest.find('\n'), longest_debug_line)) <= rest.size();) {
        log_debug_line(rest.substr(0, end), *route);
        // A break right behind a full piece goes with it and does not begin an empty line.
        rest.remove_prefix(end < rest.size() && rest[end] == '\n' ? end + 1 : end);
    }
    if (rest.empty()) return true;
    std::lock_guard guard(unfinished_lock_);
    // Copies the rest, which points into the local text, to be continued by this thread's next
    // call or written by close().
    unfinished_[std::this_thread::get_id()] = rest;
    return true;
}

void TLogServer::log_debug_line(std::string_view text, const Route& route) {
    // Empty lines give no record: "a\n\nb\n" makes two.
    if (text.empty()) return;
    TLogMessage record;
    begin(record, route, 0, LOG_MSG_DEBUG);
    log_copy_text(record.text, text);
    log_blank_controls(record.text, text.size());
    log(record, route);
}
