// The numbered events: what each says, at which level, with which arguments. Those of the libraries are built
// in, and a program brings its own; files, whose form log_server.h shows, can change their texts.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

namespace quorvane {

// Of events that stay on their host: a hub that sent those to another would be told of its own trouble with
// telling it, and so on without end.
constexpr int log_category_local = 1;

struct LogEvent {
    int id;        // the one that lines and records show
    int priority;  // TLogPriority
    int category;
    std::string format;

    bool takes_arguments_of(const char* other_format) const;
};

// What becomes of an event whose line is refused. It keeps the text that is there when its callers pass the
// arguments of that; who wrote the line may pass others.
enum class RefusedEvent { keeps_text, shows_number };

class LogCatalogue {
public:
    static const LogCatalogue& built_in();  // the events that the libraries log

    const LogEvent* find(int id) const {
        const auto found = events_.find(id);
        return found != events_.end() ? &found->second : nullptr;
    }
    size_t size() const { return events_.size(); }

    // Adds a file's events. One that is there already gives way only to an event with the same arguments.
    // What is not taken is told on standard error: an event, or the whole file when its checksum is wrong or
    // its version too low.
    void load(const std::string& file, const char* lowest_version,
              RefusedEvent refused = RefusedEvent::keeps_text);
    void add(std::string_view content, const std::string& file, const char* lowest_version,
             RefusedEvent refused = RefusedEvent::keeps_text);

private:
    const char* add_event(std::string_view line);  // what is wrong with it, if anything
    void refuse(std::string_view lines, RefusedEvent refused);

    std::unordered_map<int, LogEvent> events_;
};

}  // namespace quorvane
