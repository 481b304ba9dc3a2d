// The bindings that a client has opened, by their ids.
#pragma once

#include <array>
#include <memory>

#include "workers/framework/interfaces.h"

class Bindings {
public:
    explicit Bindings(int worker_id) : worker_id_(worker_id) {}

    int free_id() const;  // -1: all are taken
    void open(int free_id, std::unique_ptr<IDBBinding> binding);
    IDBBinding* find(int id) const;  // null: no such binding, or another worker's
    bool close(int id);
    void clear();
    void reinit();  // the connection has failed over

private:
    int worker_id_;
    std::array<std::unique_ptr<IDBBinding>, 256> slots_;
};
