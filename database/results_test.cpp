/*
 * Checks how a worker's replies become rows, at two levels. The first two tests drive a whole
 * session: a ScriptedWorker sends a reply with rows, and the test compares the events that come
 * out of it. The others build a Reply in memory, wrap its buffer in a Packet and call read_batch,
 * read_record or read_cassandra_rows directly. Names and values are texts that end with a zero
 * byte, which stream() makes from "|".
 */
#include "database/results.h"

#include "database/testing.h"
#include "foundation/lists/xkvlist.h"

using namespace quorvane;

using testing::ElementsAre;

namespace {

// "|" stands for a zero byte.
std::string stream(std::string text) {
    // The length stays, so "a|b|" gives four bytes; the std::string carries them all, where a C
    // string would end at the first zero.
    std::replace(text.begin(), text.end(), '|', '\0');
    return text;
}

}  // namespace

TEST_F(DatabaseTest, RowsComeOneByOneOrInWholeBatches) {
    const auto send_rows = [&](ScriptedWorker& worker) {
        // One byte leads each value, 1 for a null and 0 otherwise, before the text and its zero
        // byte. So these records are "1" and a null, then "2" and "x".
        worker.send(Reply(MSG_RETRIEVED2, 7)
                        .with(IATR_ROWS, 2)
                        .with(IATR_COLS, 2)
                        .with(SATR_HEADER, stream("Id|Name|"))
                        .with(SATR_RECORDS, stream("|1|\1||2||x|")));
    };
    open(DB_CONFIGURE | DB_LOWER_CASE);
    ScriptedWorker single = open_worker(0);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    send_rows(single);
    // As a list of names and values, the null shows as an empty text.
    EXPECT_EQ(next_event(), (Event{MSG_RETRIEVED, 1, 7, "(\"id\"=\"1\",\"name\"=\"\")"}));
    EXPECT_EQ(next_event(), (Event{MSG_RETRIEVED, 1, 7, "(\"id\"=\"2\",\"name\"=\"x\")"}));

    std::vector<std::string> seen;
    // The loop goes one row past either end, where DBIsNull has to answer -1. Values lie row by
    // row, so row * 2 is the first of two columns: "11" is a null in the second column after "1",
    // and "02" is no null after "2".
    react = [&](const DEvent& event) {
        if (const DBRecords* batch = event.pRecord2)
            for (int row = -1; row <= batch->nRows; ++row)
                seen.push_back(std::to_string(DBIsNull(batch, row, 1)) +
                               (row >= 0 && row < batch->nRows ? batch->values[row * 2] : ""));
    };
    open(DB_CONFIGURE | DB_WHOLE_BATCHES);
    ScriptedWorker whole = open_worker(1);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    send_rows(whole);
    EXPECT_EQ(next_event(), (Event{MSG_RETRIEVED2, 1, 7, ""}));
    EXPECT_THAT(seen, ElementsAre("-1", "11", "02", "-1"));
}

TEST_F(DatabaseTest, NoRowComesAfterTheEnd) {
    open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    // The thread is stopped from within the event of the first row, while the second row of the
    // same reply still waits. That one must be dropped, so the disconnection comes next and
    // nothing after it.
    react = [](const DEvent& event) {
        if (event.nMsgID == MSG_RETRIEVED) DStopTarnwickThread(0);
    };
    worker.send(Reply(MSG_RETRIEVED2, 7)
                    .with(IATR_ROWS, 2)
                    .with(IATR_COLS, 1)
                    .with(SATR_HEADER, stream("a|"))
                    .with(SATR_RECORDS, stream("|1||2|")));
    EXPECT_EQ(next_event().id, MSG_RETRIEVED);
    EXPECT_EQ(next_event().id, MSG_DISCONNECTED);
    EXPECT_THAT(events, ElementsAre());
}

TEST(Results, ABatchHoldsExactlyWhatItAnnounces) {
    struct Case {
        int rows, columns;
        const char* names;
        const char* values;
        bool is_good;
    };
    // Two sizes try the arithmetic: -1 times -1 is 1, which would match the single value, and
    // 0x10000 times 0x10000 wraps to 0 in 32 bits.
    const Case cases[] = {
        {2, 1, "a|", "1|2|", true},  {2, 1, "a|", "1|", false},  // too little
        {1, 1, "a|", "1|2|", false},                             // too much
        {2, 1, "a|", "1|2", false},                              // without its end
        {1, 2, "a|", "1|2|", false},                             // a name is missing
        {0, 1, "a|", "", false},     {1, 0, "", "1|", false},
        {-1, -1, "a|", "1|", false}, {0x10000, 0x10000, "a|", "1|", false},
    };
    Handle handle;
    handle.worker_version = VERSION_BINARY_DATA;
    for (const auto& [rows, columns, names, values, is_good] : cases) {
        Reply reply(MSG_RETRIEVED2);
        reply.with(IATR_ROWS, rows).with(IATR_COLS, columns);
        reply.with(SATR_HEADER, stream(names)).with(SATR_RECORDS, stream(values));
        const Packet packet(reply.get_buffer(), reply.get_size());
        EXPECT_EQ(read_batch(handle, packet).has_value(), is_good)
            << values << " of " << rows << 'x' << columns;
    }
}

TEST(Results, RecordsOfBothForms) {
    const XKVListOwner extended(XKVListCreate());
    XKVListAddBinary(extended.get(), "Photo", "\0\1", 2);
    int size = 0;
    const void* packed = XKVListGetPacked(extended.get(), XKVFormatXKVList, &size);
    const KVListOwner plain(TKVListFromString("(\"Name\"=\"x\")"));
    // The reply holds the record in both forms under different names, so the first key tells which
    // form was read and whether the case of its name was changed.
    const auto first_pair = [&](const Handle& handle, int message) {
        Reply reply(message);
        reply.add_binary_attrib(XATR_RECORD, packed, size);
        reply.add_kvlist_attrib(SATR_RECORD, plain.get());
        const KVListOwner record = read_record(handle, Packet(reply.get_buffer(), reply.get_size()));
        return std::string(record->list->key);
    };
    Handle handle;
    handle.name_case = Handle::Upper;
    EXPECT_EQ(first_pair(handle, MSG_RETRIEVED), "NAME");  // an old server's
    handle.server_version = handle.worker_version = database_protocol_version;
    EXPECT_EQ(first_pair(handle, MSG_RETRIEVED), "PHOTO");
    EXPECT_EQ(first_pair(handle, MSG_VERSION), "Photo");  // no names of columns
}

TEST(Results, CassandraRows) {
    Reply reply(MSG_RETRIEVED_CASS);
    reply.with(IATR_COLS, 2).with(IATR_ROWS, 1).with(SATR_HEADER, stream("a|b|"));
    reply.with(SATR_RECORDS, stream("1|2|")).with(CASSANDRA_OFFSETS, std::string("xy"));
    const auto rows = read_cassandra_rows(Packet(reply.get_buffer(), reply.get_size()));
    ASSERT_TRUE(rows);
    EXPECT_STREQ(rows->records.names[1], "b");
    EXPECT_STREQ(rows->records.values[1], "2");
    // The offsets are bytes without a zero at their end, hence the explicit length.
    EXPECT_EQ(std::string(static_cast<const char*>(rows->records.offsets), 2), "xy");
}
