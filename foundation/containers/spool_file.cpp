/*
 * Frames records with a marker and a length, in a new file or in a string, reads whole files back,
 * and finds the records again among damaged bytes. Both ways of writing share write_record_head(),
 * so next_spool_record() can read either; counting and cleaning are loops around it. Reading takes
 * two steps: the bytes come in unchecked, and only the search for records tells what is damaged.
 */
#include "foundation/containers/spool_file.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstring>

#include "foundation/bytes.h"

namespace quorvane {

namespace {
constexpr uint8_t marker = 0xFF;
constexpr size_t head_size = sizeof marker + sizeof(uint32_t);

// In two parts, which costs a log record less time than to put them together first.
template <class Write>
void write_record_head(size_t length, Write write) {
    // Big-endian on every machine: a length of 3 becomes 00 00 00 03.
    const uint32_t packed = htonl(static_cast<uint32_t>(length));
    write(&marker, sizeof marker);
    write(&packed, sizeof packed);
}

// What waits in a queue may be for few eyes, and goes into nothing that others have put there.
FILE* create_private_file(const char* name) {
    const int descriptor = open(name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    FILE* file = descriptor >= 0 ? fdopen(descriptor, "wb") : nullptr;
    if (!file && descriptor >= 0) close(descriptor);
    return file;
}
}  // namespace

// file_ is declared before error_, so errno is read after the attempt to open. A failure noted
// here also keeps write() from using the null file.
SpoolWriter::SpoolWriter(const char* name) : file_(create_private_file(name)), error_(file_ ? 0 : errno) {}

void SpoolWriter::begin_record(size_t length) {
    write_record_head(length, [this](const void* data, size_t size) { write(data, size); });
}

void SpoolWriter::write(const void* data, size_t size) {
    if (error_ == 0 && fwrite(data, 1, size, file_.get()) != size) error_ = errno;
}

bool SpoolWriter::close() {
    // fclose() writes out what is still buffered, so a full disk may show only now. release()
    // comes first, or the destructor would close the file again.
    if (file_ && fclose(file_.release()) != 0 && error_ == 0) error_ = errno;
    errno = error_;
    return error_ == 0;
}

void append_spool_record(std::string& records, std::initializer_list<std::string_view> pieces) {
    // The length stands before the text, so it is summed up first: "ab" and "c" give FF 00 00 00
    // 03 and then abc.
    size_t length = 0;
    for (const std::string_view piece : pieces) length += piece.size();
    write_record_head(length, [&records](const void* data, size_t size) {
        records.append(static_cast<const char*>(data), size);
    });
    for (const std::string_view piece : pieces) records += piece;
}

int open_spool_file(const char* name, int flags) {
    // Without O_NONBLOCK, opening a named pipe could wait for its other end before fstat() gets to
    // refuse it.
    const int descriptor = open(name, flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
    struct stat status;
    if (descriptor < 0 || (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode))) return descriptor;
    close(descriptor);
    errno = ENOTSUP;
    return -1;
}

std::optional<std::string> read_spool_file(const char* name, uint64_t most) {
    const int descriptor = open_spool_file(name, O_RDONLY);
    if (descriptor < 0) return std::nullopt;
    struct stat status = {};
    int error = fstat(descriptor, &status) == 0 ? 0 : errno;
    // Comes before the resize, so that an oversized file costs no memory.
    if (static_cast<uint64_t>(status.st_size) > most) error = EFBIG;
    std::string content;
    try {
        if (!error) content.resize(static_cast<size_t>(status.st_size));
    } catch (...) {  // bad_alloc, or length_error in a 32-bit program
        error = ENOMEM;
    }
    size_t taken = 0;
    // read() may give less than was asked for. If the file has shrunk since fstat(), it gives 0,
    // and the resize below cuts off the part that was not filled.
    while (taken < content.size()) {
        const ssize_t size = read(descriptor, content.data() + taken, content.size() - taken);
        if (size < 0) error = errno;
        if (size <= 0) break;
        taken += static_cast<size_t>(size);
    }
    close(descriptor);
    errno = error;
    if (error) return std::nullopt;
    content.resize(taken);
    return content;
}

bool is_passing_shortage(int error) {
    return error == EMFILE || error == ENFILE || error == ENOMEM;
}

std::optional<std::string_view> next_spool_record(std::string_view& rest) {
    for (size_t skipped = 0; !rest.empty(); rest.remove_prefix(1), skipped++) {
        ByteReader in(rest.data(), rest.size());
        if (in.u8() != marker) continue;
        // A view into the caller's bytes, not a copy: take_out_damage() finds the record's head by
        // stepping back from it.
        const std::string_view record = in.text(in.u32());
        if (in.failed()) continue;
        const std::string_view behind = rest.substr(in.offset());
        // Any byte may look like a marker: after damage, only a record that leads to another one counts.
        if (skipped > 0 && !behind.empty() && static_cast<uint8_t>(behind[0]) != marker) continue;
        rest = behind;
        return record;
    }
    return std::nullopt;
}

size_t count_spool_records(std::string_view records) {
    size_t count = 0;
    while (next_spool_record(records)) count++;
    return count;
}

std::string take_out_damage(std::string& records) {
    std::string damage;
    size_t kept = 0;
    for (std::string_view rest = records; !rest.empty();) {
        const char* const start = rest.data();
        const auto record = next_spool_record(rest);
        const char* const found = record ? record->data() - head_size : records.data() + records.size();
        // With xx before a record of one byte, found is 2: xx becomes damage, and the record's 6
        // bytes move to the front. Without a further record, found is the end, and all that is
        // left is damage.
        damage.append(start, found);
        if (!record) break;
        const size_t size = head_size + record->size();
        // Records move only towards the front, over bytes already dealt with, so rest stays
        // readable. Source and target may overlap, which rules out memcpy(). The string must not
        // change its size before the loop ends.
        if (char* const place = records.data() + kept; place != found) memmove(place, found, size);
        kept += size;
    }
    records.resize(kept);
    return damage;
}

}  // namespace quorvane
