// Rows and records out of a reply, for events and for the results of synchronous calls.
#pragma once

#include <optional>
#include <vector>

#include "database/library.h"

namespace quorvane {

// Names are the batch's own, values lie in the reply.
struct Batch {
    int columns = 0;
    int rows = 0;
    std::vector<char> header;
    std::vector<const char*> names;
    std::vector<const char*> values;
    std::vector<unsigned char> indicators;

    const char* value(int row, int column) const {
        return values[size_t(row) * size_t(columns) + size_t(column)];
    }
};
// Nothing unless the reply holds exactly as many texts as it announces.
std::optional<Batch> read_batch(const Handle& handle, const Packet& reply);

// One row, or the result of a request; null when there is none.
KVListOwner read_record(const Handle& handle, const Packet& reply);

struct CassandraRows {
    CassRecords records{};  // points into the reply and into these
    std::vector<const char*> names;
    std::vector<const char*> values;
};
std::optional<CassandraRows> read_cassandra_rows(const Packet& reply);

}  // namespace quorvane
