#include "logging/log_engine.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>

#include "connection/options.h"
#include "foundation/files/files.h"
#include "foundation/text/gprintf.h"
#include "foundation/text/timestr.h"
#include "logging/trouble.h"
#include "peers/startup.h"

const _G_UUID IID_TLogServer = {0x5B1E0C2A, 0x7D43, 0x4F6E, {0x93, 0x1C, 0x2A, 0x88, 0x05, 0xD7, 0x6B, 0xE1}};

namespace {

constexpr int most_early_records = 10000;
constexpr size_t longest_debug_line = 4096;
constexpr int longest_data = 64000;  // a spooled queue takes no record of 100 KB

std::string host_name() {
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    return name;
}

void load_message_file(LogCatalogue& catalogue, const char* file, const char* lowest_version) {
    if (!file) return;
    const char* slash = strrchr(file, '/');
    const std::string name = slash ? slash + 1 : file;  // it must not lead to another folder
    const std::string folder = g_startup_info().szLmsPath;
    for (const std::string& path : {folder.empty() ? name : folder + '/' + name, name})
        if (fexists(path.c_str()) == 0) return catalogue.load(path, lowest_version);
}

}  // namespace

// ---- configuration ----------------------------------------------------------------------------------------

TLogServer::TLogServer(const CfgApplication& application, const TLogCluster* hubs, const char* message_file,
                       const char* common_version, const char* application_version)
    : catalogue_(LogCatalogue::built_in()) {
    load_message_file(catalogue_, "common.lms", common_version);
    load_message_file(catalogue_, message_file, application_version);
    take_application(&application, hubs);
    read_options(true);
    early_records_.create(most_early_records + 1, nullptr, early_records_.owns_data);
}

GS_RESULT TLogServer::QueryInterface(const _G_UUID& riid, void** ppvObject) {
    if (memcmp(&riid, &IID_TLogServer, sizeof riid) != 0) return -1;
    *ppvObject = static_cast<IGUnknown*>(this);
    AddRef();
    return 0;
}

GS_REFCOUNT TLogServer::Release() {
    const int left = --references_;
    if (left == 0) delete this;
    return left;
}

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

void TLogServer::reconfigure(const CfgDeltaApplication& delta) {
    ConfUpdateObject(CFGApplication, application_.get(), const_cast<CfgDeltaApplication*>(&delta));
    read_options(false);
}

void TLogServer::set_segment_header(const char* text) {
    options_.segment_header = text;
    for (const Destination& destination : route_->destinations) destination.output->configure(options_);
}

void TLogServer::read_options(bool before_configuration) {
    const _TGStartupInfo& start = g_startup_info();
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
    Route added = *next;
    for (const auto& [name, level] : options_.outputs) {
        if (name == "network" && !hubs_) {
            if (!before_configuration)
                tell_log_trouble("nothing goes to the network, %s is connected to no hub",
                                 next->application.c_str());
            continue;
        }
        Destination destination{output_identity(name), level, nullptr};
        destination.output = present_output(destination.identity);
        if (destination.output) {
            destination.output->configure(options_);
        } else {
            destination.output = TLogOutput::make(name, next->application, hubs_.get(), options_);
            added.destinations.push_back(destination);
        }
        next->destinations.push_back(destination);
    }

    const bool first_configuration = route_ && route_->before_configuration;
    if (first_configuration) deliver_early_records(added);
    take_route(next);
    if (first_configuration) {
        deliver_early_records(added);  // what other threads logged meanwhile
        early_records_.destroy();
        if (lost_early_records_ > 0) tell_lost_early_records(added);
    }
    if (!before_configuration)
        conn_configure(next->application.c_str(), application_->options, application_->userProperties,
                       nullptr);
}

std::string TLogServer::output_identity(const std::string& name) const {
    if (name != "network") return name;
    char* hubs = TKVListToString(hubs_.get());  // other hubs make another network log
    const std::string identity = name + hubs;
    free(hubs);
    return identity;
}

std::shared_ptr<TLogOutput> TLogServer::present_output(const std::string& identity) const {
    if (route_)
        for (const Destination& destination : route_->destinations)
            if (destination.identity == identity) return destination.output;
    return nullptr;
}

void TLogServer::take_route(std::shared_ptr<const Route> next) {
    lowest_level_ = next->before_configuration ? LOG_MSG_DEBUG : next->lowest_level();
    {
        std::lock_guard guard(route_lock_);
        route_.swap(next);
    }
    // Outputs that are gone take their time to end: here, and not in a thread that logs.
    while (next.use_count() > 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

std::shared_ptr<const TLogServer::Route> TLogServer::route() const {
    std::lock_guard guard(route_lock_);
    return route_;
}

void TLogServer::deliver_early_records(const Route& route) {
    TGSSQueuePackedData packed;
    int most = early_records_.get_count();  // other threads may go on adding
    while (most-- > 0 && early_records_.get_count() > 0 && early_records_.get(&packed) == 0) {
        TLogMessage record;
        if (logUnPackLogMessage(&record, packed.pData, static_cast<size_t>(packed.DataLength)) == 0) {
            record.appDBID = route.application_dbid;  // nobody knew it yet
            route.write(record);
        }
        logNetFreeMessageData(&record);
        free(packed.pData);
    }
}

void TLogServer::tell_lost_early_records(const Route& route) const {
    TLogMessage record;
    begin(record, route, 0, LOG_MSG_ERROR);
    format_text(record.text, log_text_size, "%lu records from before the configuration are lost",
                lost_early_records_.load());
    route.write(record);
}

void TLogServer::close() {
    std::map<std::thread::id, std::string> unfinished;
    {
        std::lock_guard guard(unfinished_lock_);
        unfinished.swap(unfinished_);
    }
    for (const auto& [thread, text] : unfinished) log_debug_line(text);
    open_ = false;
    take_route(std::make_shared<Route>());
}

// ---- logging ----------------------------------------------------------------------------------------------

int TLogServer::Route::lowest_level() const {
    int lowest = log_nothing;
    for (const Destination& destination : destinations) lowest = std::min(lowest, destination.lowest_level);
    return std::max(lowest, verbose);
}

void TLogServer::Route::write(const TLogMessage& record) const {
    if (record.priority < verbose) return;
    for (const Destination& destination : destinations)
        if (record.priority >= destination.lowest_level) destination.output->write(record);
}

void TLogServer::log(const TLogMessage& record, const Route& route) {
    route.write(record);
    if (!route.before_configuration) return;
    if (early_records_.get_count() >= most_early_records) {
        lost_early_records_++;
        return;
    }
    TGSSQueuePackedData packed{};
    packed.pData = log_pack_on_heap(record, &packed.DataLength);
    if (packed.pData && early_records_.put(packed) != 0) free(packed.pData);
}

// Fills all but the text, which is long and mostly stays as it is.
void TLogServer::begin(TLogMessage& record, const Route& route, int id, int priority) {
    memset(&record, 0, offsetof(TLogMessage, _hostname));
    record._hostname[0] = record._appname[0] = record.header[0] = record.text[log_text_size - 1] = '\0';
    constexpr size_t behind_text = offsetof(TLogMessage, format);
    memset(reinterpret_cast<char*>(&record) + behind_text, 0, sizeof record - behind_text);

    const timeval now = usectime();
    record.timeGenerated = now.tv_sec;
    record.usec = static_cast<int>(now.tv_usec);
    record.priority = priority;
    record.priorityMask = 1 << (priority - 1);
    record.ID = id;
    record.appType = route.application_type;
    record.appDBID = route.application_dbid;
    log_copy_text(record.appname, route.application);
    log_copy_text(record.hostname, route.host);
}

void TLogServer::message(int id, const void* data, int length, int data_format, va_list args) {
    const LogEvent* event = catalogue_.find(id);
    const int priority = event ? event->priority : LOG_MSG_ERROR;
    if (!is_wanted(priority)) return;

    const auto route = this->route();
    TLogMessage record;
    begin(record, *route, event ? event->id : id, priority);
    if (event) {
        record.category = event->category;
        vgsnprintf(record.text, log_text_size - 1, event->format.c_str(), args);
        log_blank_controls(record.text, strlen(record.text));
    } else {
        format_text(record.text, log_text_size, "Event %d, which no message file knows", id);
    }
    std::string attributes;
    if (data && length > 0) {
        record.dataFmt = data_format;
        record.datalen = std::min(length, longest_data);
        record.data = static_cast<char*>(const_cast<void*>(data));
        if (data_format == LOG_DATA_FMT_ATTRIBUTES) {
            attributes = log_attributes_without_secrets(data, length);
            record.datalen = attributes.size() <= longest_data ? static_cast<int>(attributes.size()) : 0;
            record.data = attributes.data();
        }
    }
    log(record, *route);
}

void TLogServer::print(const char* format, va_list args) {
    if (!is_wanted(LOG_MSG_DEBUG)) return;
    std::string text;
    {
        std::lock_guard guard(unfinished_lock_);
        if (const auto begun = unfinished_.extract(std::this_thread::get_id())) text = begun.mapped();
    }
    char storage[1024];
    GSTRBUF added;
    gstrinit(&added, storage, sizeof storage, 1);
    if (vgssnprintf(&added, format, args) > 0) text += added.str;
    gstrfree(&added);

    std::string_view rest = text;
    for (size_t end; (end = std::min(rest.find('\n'), longest_debug_line)) <= rest.size();) {
        log_debug_line(rest.substr(0, end));
        rest.remove_prefix(end < rest.size() && rest[end] == '\n' ? end + 1 : end);
    }
    if (rest.empty()) return;
    std::lock_guard guard(unfinished_lock_);
    unfinished_[std::this_thread::get_id()] = rest;
}

void TLogServer::log_debug_line(std::string_view text) {
    if (text.empty()) return;
    const auto route = this->route();
    TLogMessage record;
    begin(record, *route, 0, LOG_MSG_DEBUG);
    log_copy_text(record.text, text);
    log_blank_controls(record.text, text.size());
    log(record, *route);
}
