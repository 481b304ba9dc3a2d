/*
 * Turns the payload of a reply into the lists and arrays that an application reads. A packet
 * becomes a batch of rows, a single record as a list, or Cassandra columns. Batches and Cassandra
 * replies go through read_texts, which accepts a count from the reply just when the bytes hold
 * exactly that many texts. The pointers it yields lead into those bytes, so the packet has to
 * outlive the values read from it.
 */
#include "database/results.h"

#include "database/protocol/row_values.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/names.h"

using namespace quorvane;

namespace {

void convert_case(const Handle& handle, char* name) {
    if (handle.name_case == Handle::AsDelivered) return;
    for (; *name; ++name)
        *name = handle.name_case == Handle::Upper ? capital_letter(*name) : small_letter(*name);
}

// Exactly this many, or false.
bool read_texts(std::string_view bytes, uint64_t count, std::vector<const char*>& texts,
                std::vector<unsigned char>* indicators = nullptr) {
    RowValues in(bytes, indicators != nullptr);
    // The count comes from the reply; a huge one would otherwise make reserve ask for that much
    // memory.
    if (!in.can_hold(count)) return false;  // before room is made for them
    texts.reserve(count);
    if (indicators) indicators->reserve(count);
    while (texts.size() < count) {
        unsigned char indicator = 0;
        texts.push_back(in.next(indicator));
        if (!texts.back()) return false;
        if (indicators) indicators->push_back(indicator);
    }
    return in.at_end();
}

// What an extended list holds of the types that a plain one has, too.
KVListOwner plain_list(std::string_view packed) {
    const XKVListOwner extended(
        XKVListFromBuffer(packed.data(), int(packed.size()), XKVFormatPacked | XKVFormatUnpackNow));
    if (!extended) return nullptr;
    KVListOwner list(TKVListCreate());
    XKVListInitScanLoop(extended.get());
    while (const XKVPair* pair = XKVListNextPair(extended.get())) {
        const char* key = XKVListKey(pair);
        const int type = XKVListType(pair);
        if (type == XKVTypeString) TKVListAddString(list.get(), key, XKVListStringValue(pair));
        if (type == XKVTypeInt) TKVListAddInt(list.get(), key, XKVListIntValue(pair));
        if (type == XKVTypeBinary)
            TKVListAddBinary(list.get(), key, XKVListBinaryValue(pair), XKVListBinaryLength(pair));
    }
    return list;
}

}  // namespace

std::optional<Batch> quorvane::read_batch(const Handle& handle, const Packet& reply) {
    Batch batch;
    batch.columns = reply.integer(IATR_COLS);
    batch.rows = reply.integer(IATR_ROWS);
    // This also keeps negative numbers from the casts below, where -1 would become a huge count.
    if (batch.columns <= 0 || batch.rows <= 0) return {};
    const std::string_view values = reply.bytes(SATR_RECORDS);
    const bool has_indicators = handle.worker_version >= VERSION_NULL_INDICATORS;
    // Widened before multiplying: 70000 rows of 70000 columns are 4900000000 values, too many for
    // a 32-bit int.
    const uint64_t count = uint64_t(batch.columns) * uint64_t(batch.rows);
    const std::string_view header = reply.bytes(SATR_HEADER);
    // The batch needs a copy of its own, since convert_case writes into the names.
    batch.header.assign(header.begin(), header.end());
    if (!read_texts({batch.header.data(), batch.header.size()}, size_t(batch.columns), batch.names) ||
        !read_texts(values, count, batch.values, has_indicators ? &batch.indicators : nullptr))
        return {};
    // Without indicators this fills in zeros, so DBIsNull gives 0; with them the size is right
    // already.
    batch.indicators.resize(count);
    for (const char* name : batch.names) convert_case(handle, const_cast<char*>(name));
    return batch;
}

KVListOwner quorvane::read_record(const Handle& handle, const Packet& reply) {
    const bool is_extended = handle.version() >= VERSION_BINARY_DATA && reply.has(XATR_RECORD);
    KVListOwner record = is_extended ? plain_list(reply.bytes(XATR_RECORD)) : reply.list(SATR_RECORD);
    const bool is_result =
        reply.id() == MSG_VERSION || reply.id() == MSG_CREATEDBIND || reply.id() == MSG_LOCALE;
    for (TKVPair* pair = record && !is_result ? record->list : nullptr; pair; pair = pair->kv_next)
        convert_case(handle, pair->key);
    return record;
}

std::optional<CassandraRows> quorvane::read_cassandra_rows(const Packet& reply) {
    CassandraRows rows;
    const int columns = reply.integer(IATR_COLS);
    if (columns < 0 || !read_texts(reply.bytes(SATR_HEADER), size_t(columns), rows.names) ||
        !read_texts(reply.bytes(SATR_RECORDS), size_t(columns), rows.values))
        return {};
    // These pointers lead into the storage of the vectors, which moves along when rows is
    // returned; a copy of rows would still point into the first one.
    rows.records = {reply.integer(IATR_ROWS),
                    columns,
                    reply.bytes(CASSANDRA_OFFSETS).data(),
                    rows.names.data(),
                    rows.values.data(),
                    reply.bytes(CASSANDRA_TIMESTAMPS).data()};
    return rows;
}

// 1 for null, 0 for a value, -1 if there are no indicators or the place is outside the batch. Only
// the lowest bit counts, so 3 gives 1 and 2 gives 0. With 3 columns, row 2 and column 1 are at
// index 7.
int DBIsNull(const DBRecords* batch, int row, int column) {
    if (!batch || !batch->ind || row < 0 || row >= batch->nRows || column < 0 || column >= batch->nCols)
        return -1;
    return batch->ind[size_t(row) * size_t(batch->nCols) + size_t(column)] & 1;
}
