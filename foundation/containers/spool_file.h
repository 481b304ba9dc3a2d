// A file to which a queue moves the records that it has no room for. A record is 0xFF, its length in four
// bytes, and that many bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace quorvane {

class SpoolWriter {
public:
    explicit SpoolWriter(const char* name);
    void begin_record(size_t length);
    void write(const void* data, size_t size);
    bool close();  // false, with errno set: not every byte of the file has been written

private:
    struct Close {
        void operator()(FILE* file) const { fclose(file); }
    };
    std::unique_ptr<FILE, Close> file_;
    int error_ = 0;  // the first one
};

// The same in memory: adds a record that consists of these pieces.
void append_spool_record(std::string& records, std::initializer_list<std::string_view> pieces);

// Others may write to the folder, too: this opens regular files only, and waits for nobody. The descriptor,
// or -1 with errno set. `flags` as for open().
int open_spool_file(const char* name, int flags);

// Bytes. No file of the hub or of a log comes near so many, and one that somebody else has put in its place
// could take all memory. Tests lower it.
inline uint64_t largest_spool_file = 1 << 30;

// The whole file, damaged or not; nothing, with errno set, when it can't be read. Its records still count
// then: keep the file, and try again a second later if only descriptors or memory were short.
std::optional<std::string> read_spool_file(const char* name, uint64_t most = largest_spool_file);
bool is_passing_shortage(int error);

// Takes the first record off `rest`. Where there is none, it goes on to the next place that looks like one;
// nothing when there is no such place.
std::optional<std::string_view> next_spool_record(std::string_view& rest);

size_t count_spool_records(std::string_view records);

// Takes out what is no record, and gives it: a power failure may leave a file empty, cut off or full of
// zeros.
std::string take_out_damage(std::string& records);

}  // namespace quorvane
