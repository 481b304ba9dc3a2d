// A queue between threads whose producers never wait, first in, first out. The oldest items stand in memory;
// what comes when there is no more room goes to numbered spool files, a fixed number of items to each, and
// comes back from there by itself. Whoever takes from an empty queue waits, until a signal has been handled.
// What it holds ends with the process: SpoolFiles keeps records for the next one.
#pragma once

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <string>
#include <utility>

#include "foundation/bytes.h"
#include "foundation/containers/GListT.h"
#include "foundation/containers/spool_file.h"
#include "foundation/files/files.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/condition.h"

struct TGSSQueuePackedData {
    long DataLength;
    unsigned char* pData;  // from malloc
};

// T has the two fields above. `fields` are pointers to further ones that travel through the files, byte for
// byte. Items are lost only when a file can't be written or read: then they no longer count, and a line says
// so.
template <class T, auto... fields>
class CGSafeSpooledQueue {
public:
    static constexpr int owns_data = 2;  // a flag of create()

    explicit CGSafeSpooledQueue(int items_per_file) : items_per_file_(std::max(items_per_file, 1)) {}
    ~CGSafeSpooledQueue() { destroy(); }
    CGSafeSpooledQueue(const CGSafeSpooledQueue&) = delete;
    CGSafeSpooledQueue& operator=(const CGSafeSpooledQueue&) = delete;

    // Keeps `size` - 1 items in memory, at least one. The files' names begin with `name`, which may lead to a
    // folder. A queue that owns the data frees it where an item doesn't come out as it went in: when it goes
    // to a file, is lost, or is left at the end.
    int create(int size, const char* name, int flags) {
        std::lock_guard guard(lock_);
        if (size_ > 0) return -1;
        size_ = size > 102400 ? 2048 : std::max(size, 2);
        owns_data_ = flags & owns_data;
        g_generate_spoolfileprefix(file_prefix_, name ? name : "", sizeof file_prefix_);
        return 0;
    }

    // Frees and deletes what is left. No thread may be in another operation.
    int destroy() {
        std::lock_guard guard(lock_);
        for (auto* items : {&in_memory_, &read_back_, &newest_}) drop(*items);
        for (; first_file_ < next_file_; first_file_++) fdelete(file_name(first_file_).c_str());
        size_ = first_file_ = next_file_ = 0;
        return 0;
    }

    int is_created() const { return get_size() > 0; }
    int get_size() const {
        std::lock_guard guard(lock_);
        return size_;
    }
    int get_count() {  // all items, wherever they are; 0 while get() would have to wait for the first
        std::unique_lock lock(lock_);
        refill();
        const size_t count = in_memory_.empty() ? 0 : in_memory_.size() + spooled();
        finish(lock);
        return static_cast<int>(count);
    }

    int put(const T& item) {  // -1 when not created
        std::unique_lock lock(lock_);
        if (size_ == 0) return -1;
        if (has_room() && spooled() == 0) {
            in_memory_.push_back(item);
        } else {
            if (newest_.size() == items_per_file_) write_file();
            newest_.push_back(item);
        }
        not_empty_.wake_one();
        return finish(lock);
    }

    // The data of what they give is the caller's. -1 when not created, for no place to put it, and after a
    // signal.
    int get(T* item) {
        std::unique_lock lock(lock_);
        if (!item || size_ == 0 || !await_item(lock)) return -1;
        *item = in_memory_.front();
        in_memory_.pop_front();
        refill();
        return finish(lock);
    }
    int get_all(CGList<T>* items) {  // all that stand in memory
        std::unique_lock lock(lock_);
        if (!items || size_ == 0) return -1;
        items->clear();
        if (!await_item(lock)) return -1;
        while (!in_memory_.empty() && items->push_back(in_memory_.front())) in_memory_.pop_front();
        refill();
        return finish(lock);
    }
    int peek(T* item) {  // the item that get() would give at once, which stays; -1 when there's none
        std::unique_lock lock(lock_);
        refill();
        if (!item || in_memory_.empty()) return finish(lock), -1;
        *item = in_memory_.front();
        return finish(lock);
    }

private:
    size_t spooled() const {
        return read_back_.size() + (next_file_ - first_file_) * items_per_file_ + newest_.size();
    }
    bool has_room() const { return in_memory_.size() + 1 < static_cast<size_t>(size_); }

    bool await_item(std::unique_lock<std::mutex>& lock) {  // in memory; false after a signal
        constexpr int retry_time = 50;  // milliseconds, while the next item's file can't be opened
        const auto pause = [&lock] {
            lock.unlock();
            const bool is_over = poll(nullptr, 0, retry_time) == 0;
            lock.lock();
            return is_over;
        };
        for (refill(); in_memory_.empty(); refill())
            if (spooled() ? !pause() : !not_empty_.wait(lock)) return false;
        return true;
    }
    void refill() {
        while (has_room() && spooled() > 0) {
            if (!read_back_.empty()) {
                in_memory_.push_back(read_back_.front());
                read_back_.pop_front();
            } else if (first_file_ == next_file_) {
                read_back_.swap(newest_);
            } else if (!read_file()) {
                return;
            }
        }
    }

    std::string file_name(unsigned long number) const {
        char name[sizeof file_prefix_ + 32];
        g_generate_spoolfilename(name, file_prefix_, number);
        return name;
    }

    void write_file() {
        const std::string name = file_name(next_file_);
        quorvane::SpoolWriter file(name.c_str());
        for (const T& item : newest_) {
            const size_t length = item.pData && item.DataLength > 0 ? item.DataLength : 0;
            file.begin_record((sizeof(item.*fields) + ... + length));
            (file.write(&(item.*fields), sizeof(item.*fields)), ...);
            file.write(item.pData, length);
        }
        if (file.close()) {
            next_file_++;
        } else {
            lose(newest_.size(), name + " can't be written: " + strerror(errno));
            fdelete(name.c_str());
        }
        drop(newest_);
    }

    // Moves the items of the oldest file to read_back_. False when the process has no descriptor or memory
    // left for it: then the file stays, and whoever asks the queue next tries again.
    bool read_file() {
        const std::string name = file_name(first_file_);
        const auto content = quorvane::read_spool_file(name.c_str(), SIZE_MAX);  // an item may have any size
        if (!content && quorvane::is_passing_shortage(errno)) return false;
        std::string_view rest = content ? *content : std::string_view();
        while (const auto record = quorvane::next_spool_record(rest)) {
            T item{};
            if (read_item(*record, item)) read_back_.push_back(item);
        }
        if (read_back_.size() < items_per_file_)
            lose(items_per_file_ - read_back_.size(), name + (content ? " is damaged" : " can't be read"));
        fdelete(name.c_str());
        first_file_++;
        return true;
    }
    static bool read_item(std::string_view record, T& item) {
        quorvane::ByteReader in(record.data(), record.size());
        [[maybe_unused]] auto read = [&in](auto& field) {
            if (const uint8_t* bytes = in.take(sizeof field)) memcpy(&field, bytes, sizeof field);
        };
        (read(item.*fields), ...);
        const std::string_view data = in.text(in.left());
        if (in.failed()) return false;
        item.DataLength = data.size();
        item.pData = static_cast<unsigned char*>(malloc(std::max<size_t>(data.size(), 1)));
        if (item.pData) memcpy(item.pData, data.data(), data.size());
        return item.pData != nullptr;
    }

    void drop(std::deque<T>& items) {
        if (owns_data_)
            for (T& item : items) free(item.pData);
        items.clear();
    }

    void lose(size_t items, std::string reason) {
        lost_ += items;
        loss_reason_ = std::move(reason);
    }
    // The end of every operation that may lose items. Says so without the lock, as the print hook may lead
    // back into this queue; losses while it prints are told by the next operation.
    int finish(std::unique_lock<std::mutex>& lock) {
        if (lost_ == 0 || telling_) return 0;
        const unsigned long lost = std::exchange(lost_, 0);
        const std::string reason = loss_reason_;
        telling_ = true;
        lock.unlock();
        comlib_printf(2005, "%lu queued items are lost: %s\n", lost, reason.c_str());
        lock.lock();
        telling_ = false;
        return 0;
    }

    const size_t items_per_file_;
    mutable std::mutex lock_;  // also held while a file is written or read
    quorvane::Condition not_empty_;
    int size_ = 0;  // 0 while not created
    bool owns_data_ = false;
    char file_prefix_[2048];

    // From the oldest item to the newest. While any is spooled, the memory is full, unless its file can't be
    // opened just now.
    std::deque<T> in_memory_;
    std::deque<T> read_back_;       // from the file before first_file_
    unsigned long first_file_ = 0;  // the next to read
    unsigned long next_file_ = 0;   // the next to write
    std::deque<T> newest_;          // for the next file

    unsigned long lost_ = 0;  // items, not told yet
    std::string loss_reason_;
    bool telling_ = false;
};
