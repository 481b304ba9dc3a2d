/*
 * Keeps open bindings in fixed slots and finds them by id. An id has the worker's number above its
 * low 16 bits and the slot in them: worker 3, slot 5 gives 196613. A closed slot's id is handed
 * out again.
 */
#include "workers/framework/bindings.h"

int Bindings::free_id() const {
    for (size_t slot = 0; slot < slots_.size(); slot++)
        if (!slots_[slot]) return worker_id_ << 16 | static_cast<int>(slot);
    return -1;
}

void Bindings::open(int free_id, std::unique_ptr<IDBBinding> binding) {
    slots_[free_id & 0xFFFF] = std::move(binding);
}

IDBBinding* Bindings::find(int id) const {
    const size_t slot = id & 0xFFFF;
    // Both halves must match before the slot is read, since the id comes from a client.
    return (id >> 16 & 0xFFFF) == (worker_id_ & 0xFFFF) && slot < slots_.size() ? slots_[slot].get()
                                                                                : nullptr;
}

bool Bindings::close(int id) {
    const bool found = find(id);
    if (found) slots_[id & 0xFFFF].reset();
    return found;
}

void Bindings::clear() {
    for (auto& binding : slots_) binding.reset();
}

void Bindings::reinit() {
    for (const auto& binding : slots_)
        if (binding) binding->ReInit();
}
