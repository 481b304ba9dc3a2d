// The files in which a queue's records wait on disk. They outlive the process: whoever claims their name next
// finds them, oldest first. One thread uses them.
//
//     SpoolFiles files("spool/lognet-hub");
//     files.add(records);                     // made with append_spool_record()
//     ...
//     while (!files.list().empty()) {         // perhaps in the next run
//         const SpoolFile& oldest = files.list().front();
//         if (const auto found = read_spool_file(oldest.path.c_str())) {
//             send(*found);
//             files.remove(oldest);
//         } else if (is_passing_shortage(errno)) {
//             break;                          // and try again in a second
//         } else {
//             tell(oldest.path, errno);       // once, as this run doesn't meet it again
//             files.leave(oldest);
//         }
//     }
#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quorvane {

// What its owner notes in a file's name.
struct SpoolLabel {
    SpoolLabel(uint64_t with_number = 0, uint64_t with_time = 0) : number(with_number), time(with_time) {}
    bool operator==(const SpoolLabel&) const = default;

    uint64_t number;  // 0: there is no label
    uint64_t time;    // 0: none
};

// Stays at its address until it is removed.
struct SpoolFile {
    std::string path;  // NAME-<UUID of the run>-<number>.qsp; with a label -<number>-<label>[-<its time>].qsp
    uint64_t size;     // bytes
    SpoolLabel label = {};
    std::string place;  // <UUID>-<number>; the parts of -7 are -7.1, -7.2 ...
};

class SpoolFiles {
public:
    explicit SpoolFiles(std::string name);  // may lead to a folder, which must be there
    ~SpoolFiles();                          // gives the name free; the files stay
    SpoolFiles(const SpoolFiles&) = delete;
    SpoolFiles& operator=(const SpoolFiles&) = delete;

    // Whether the name is ours, and with it the files of earlier runs. If not, errno is EWOULDBLOCK while
    // another process (or queue) has it: ask again later. Until then the list is empty and nothing is added.
    // Where another user's lock is in the way, the files are called NAME~1-..., or ~2 and so on.
    bool claim();

    // Goes on under another name, in another folder perhaps, and takes the files along. On failure all stays
    // as it was, and errno tells why.
    bool move(const std::string& name);
    const std::string& name() const { return asked_name_; }

    const std::list<SpoolFile>& list() const { return files_; }  // oldest first
    uint64_t size() const { return size_; }                      // bytes of all

    // These claim the name, if need be. On failure they leave all as it was, and errno tells why.
    const SpoolFile* add(std::string_view records, SpoolLabel label = {});  // the newest; null on failure
    bool append(const SpoolFile& file, std::string_view records);
    bool set_label(const SpoolFile& file, SpoolLabel label);
    struct Part {
        Part(std::string_view of, SpoolLabel with_label = {}) : records(of), label(with_label) {}
        std::string_view records;
        SpoolLabel label;
    };
    bool split(const SpoolFile& file, const std::vector<Part>& parts);  // they take its place
    // Gives it another place, which also the next run keeps; null: behind all others.
    void reorder(const SpoolFile& file, const SpoolFile* before);

    void remove(const SpoolFile& file);
    void leave(const SpoolFile& file);  // takes it off the list only: it stays on disk, for the next run
    // Removes the oldest until no more bytes than these are left, and tells how many records that cost. It
    // ends early, with errno set, at one that can't be read.
    size_t limit(uint64_t size);

private:
    using Place = std::list<SpoolFile>::iterator;
    Place find(const SpoolFile& file);
    std::string path_of(const std::string& place, SpoolLabel label) const;
    // What `rest` tells behind NAME: all but the size. Nothing when path_of() wouldn't make it.
    std::optional<SpoolFile> read_name(const std::string& rest) const;
    void find_earlier_files();
    void fetch_files_of_other_names();
    bool write(SpoolFile& file, std::string_view records) const;

    std::string asked_name_;
    std::string name_;  // the same, or with ~1 ...
    std::string run_;   // its UUID
    unsigned long next_number_ = 0;
    int lock_ = -1;  // the descriptor of its .lock file, while the name is ours
    std::list<SpoolFile> files_;
    uint64_t size_ = 0;
};

}  // namespace quorvane
