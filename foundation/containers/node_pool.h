// What stands under every pooled container: its nodes, and a lock for those that are used by one thread only.
#pragma once

#include <atomic>
#include <new>
#include <utility>

namespace quorvane {

struct NoLock {
    int lock() { return 0; }
    int unlock() { return 0; }
};

// The nodes of one container: its entries in their order, and the free ones. A removed entry's node comes
// last among the free ones, keeps its value until it is used again, and stays in place as long as the pool
// lives.
template <class Node>  // linked through pListNext and pListPrev
class NodePool {
public:
    NodePool() = default;
    ~NodePool() { discard(); }
    NodePool(const NodePool&) = delete;
    NodePool& operator=(const NodePool&) = delete;

    // Makes the first nodes, and lays down how many follow whenever none is free; a step that would lead
    // beyond `most` in all is not taken. False when there is no node.
    bool start(long nodes, long step, long most) {
        step_ = step;
        most_ = most;
        return grow(nodes);
    }
    void discard() {
        clear();
        while (Node* node = free_.first) {
            free_.unlink(node);
            delete node;
        }
        made_ = 0;
    }

    bool reserve() { return free_.first || grow(step_); }  // false: the next insert_after() gives nothing

    // A new entry behind `place`, or in front for no place. Its value is the one it had last.
    Node* insert_after(Node* place) {
        if (!reserve()) return nullptr;
        Node* node = free_.first;
        free_.unlink(node);
        entries_.insert_after(place, node);
        count(+1);
        return node;
    }
    void remove(Node* node) {
        entries_.unlink(node);
        free_.insert_after(free_.last, node);
        count(-1);
    }
    void clear() {
        free_.append(std::exchange(entries_, {}));
        count_ = 0;
    }

    Node* first() const { return entries_.first; }
    Node* last() const { return entries_.last; }
    long count() const { return count_; }  // any thread may ask
    long made() const { return made_; }    // entries and free nodes

private:
    struct Chain {
        Node* first = nullptr;
        Node* last = nullptr;

        void insert_after(Node* place, Node* node) {
            node->pListPrev = place;
            node->pListNext = place ? place->pListNext : first;
            (node->pListPrev ? node->pListPrev->pListNext : first) = node;
            (node->pListNext ? node->pListNext->pListPrev : last) = node;
        }
        void unlink(Node* node) {
            (node->pListPrev ? node->pListPrev->pListNext : first) = node->pListNext;
            (node->pListNext ? node->pListNext->pListPrev : last) = node->pListPrev;
        }
        void append(Chain other) {
            if (!other.first) return;
            (last ? last->pListNext : first) = other.first;
            other.first->pListPrev = last;
            last = other.last;
        }
    };

    bool grow(long nodes) {
        if (nodes <= 0 || nodes > most_ - made_) return false;
        for (; nodes > 0; nodes--) {
            Node* node = new (std::nothrow) Node();
            if (!node) break;
            free_.insert_after(free_.last, node);
            made_++;
        }
        return free_.first != nullptr;
    }
    // Only the container's own thread, or the holder of its lock, writes the count.
    void count(int change) {
        count_.store(count_.load(std::memory_order_relaxed) + change, std::memory_order_relaxed);
    }

    Chain entries_;
    Chain free_;
    std::atomic<long> count_ = 0;
    long made_ = 0;
    long step_ = 0;
    long most_ = 0;
};

}  // namespace quorvane
