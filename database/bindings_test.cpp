/*
 * Checks the bytes and attributes that binding, array and blob calls put into their requests, with
 * a scripted worker at the other end. A test opens a handle, lets the worker enter and consumes
 * MSG_DBOPENED first, since the form of the data depends on the version that the worker has. Then
 * it makes its calls and reads with take() what arrived, in the order of sending. Calls that fail
 * give -1 and leave a code on the error stack, which errors() collects.
 */
#include "database/testing.h"
#include "foundation/lists/xkvlist.h"

using testing::ElementsAre;
using namespace std::string_literals;

namespace {

std::vector<int> errors() {
    std::vector<int> codes;
    // Popping takes the oldest code first and ends at null, so the stack is empty afterwards and a
    // later errors() tells only of newer failures.
    for (int code; DPopErrorMessage(&code, nullptr, nullptr);) codes.push_back(code);
    return codes;
}

}  // namespace

TEST_F(DatabaseTest, BindingsSendRowsInTheFormThatTheWorkerReads) {
    const XKVListOwner columns(XKVListCreate());
    XKVListAddPair(columns.get(), XKVuPairInt("a", 2, 10));
    XKVListAddPair(columns.get(), XKVuPairInt("b", 2, 10));
    struct Case {
        int version;
        int null_added;
        std::string rows;
    };
    // With 0x10004 a byte leads each field: 0 a b 0 is a text, 1 0 a NULL. With 0x10002 there are
    // only texts, each with its closing zero, so a NULL has no form and adding one gives -1. The
    // suffix s keeps the zeros inside the literals.
    const Case cases[] = {
        {0x10004, 1, "\0ab\0\1\0"s},
        {0x10002, -1, "ab\0c\0"s},
    };
    int number = 0;
    for (const auto& [version, null_added, rows] : cases) {
        SCOPED_TRACE(version);
        const int handle = open();
        ScriptedWorker worker = open_worker(number++, version);
        EXPECT_EQ(next_event().id, MSG_DBOPENED);
        DBindingData data;
        const int creating = DOpenBindingEx(handle, "insert", columns.get(), 3, &data);
        const Received create = worker.take();
        EXPECT_EQ(create.id(), MSG_CREATEBIND);
        EXPECT_EQ(create.packet().integer(IATR_COLS), 2);
        const KVListOwner record(TKVListFromString("(\"BindId\"=5)"));
        Reply created(MSG_CREATEDBIND, creating);
        created.add_kvlist_attrib(SATR_RECORD, record.get());
        int binding = -1;
        // The event's record is freed after the callback, so the id has to be read during it.
        react = [&](const DEvent& event) { binding = DGetBindID(&event); };
        worker.send(created);
        next_event();
        EXPECT_EQ(binding, 5);
        // The callback refers to `binding`, which ends with this pass of the loop.
        react = nullptr;

        DBindingDataBeginRow(&data);
        DBindingDataAddField(&data, "ab");
        EXPECT_EQ(DBindingDataAddNull(&data), null_added);
        // Where the NULL was refused, a text fills the second column, so that the row is complete.
        if (null_added != 1) DBindingDataAddField(&data, "c");
        DBindingDataEndRow(&data);
        DExecuteBindingEx(handle, binding, &data, 1);
        const Received execute = worker.take();
        EXPECT_EQ(execute.packet().bytes(SATR_DATA), rows);
        EXPECT_EQ(execute.packet().integer(IATR_ROWS), 1);
        EXPECT_EQ(execute.packet().integer(IATR_TRANSACTION), 1);
        DReInitBindingData(&data);
        // Starts at 1, so that the 0 expected below must come from the call.
        size_t size = 1;
        DGetBindingDataSize(&data, &size);
        EXPECT_EQ(size, 0u);
        EXPECT_EQ(DDestroyBindingData(&data), 1);
        DCloseServer(handle);
    }
}

TEST_F(DatabaseTest, OldServersGetTextRowsAndNoNewRequests) {
    const int handle = open();
    ScriptedWorker worker = open_worker(0, 0x10000);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    const XKVListOwner columns(XKVListCreate());
    DBindingData data;
    DOpenBindingEx(handle, "insert", columns.get(), 3, &data);
    worker.take();
    EXPECT_EQ(DBindingDataBeginRow(&data), -1);
    // Rows for this version are collected as records, not bytes. DBindingDataAdd takes the record
    // over, so it isn't freed here.
    XKVList* record = XKVListCreate();
    DBindingXKVListAddField(record, "a", "x");
    EXPECT_EQ(DBindingDataAdd(&data, record), 1);
    DExecuteBindingEx(handle, 0, &data, 0);
    EXPECT_EQ(worker.take().text(SATR_DATA), "(\"Col\"=(\"a\"=\"x\"))");
    DDestroyBindingData(&data);

    EXPECT_EQ(DGetLocale(handle, nullptr), -1);
    EXPECT_EQ(DWriteTextData(handle, "t", "c", "w", "x", 1), -1);
    // One each from DBindingDataBeginRow, DGetLocale and DWriteTextData.
    EXPECT_THAT(errors(), ElementsAre(1015, 1015, 1015));
    const std::string large(65534, 'x');
    // One byte more than passes at this version. It fails in the call and sends nothing, so the
    // packet taken below is that of the second write.
    EXPECT_EQ(DWriteBlobData(handle, "t", "c", "w", large.data(), 65534), -1);
    DWriteBlobData(handle, "t", "c", "w", large.data(), 65533);
    const Received write = worker.take();
    EXPECT_EQ(write.id(), MSG_WRITEBLOB);
    EXPECT_EQ(write.packet().bytes(BATR_BLOBDATA).size(), 65533u);
    EXPECT_EQ(write.text(SATR_BLOBDATA).size(), 65533u);
}

TEST_F(DatabaseTest, ARequestThatNoWorkerCouldReadIsRefused) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    constexpr int size = 256 << 20;
    const std::unique_ptr<void, decltype(&free)> large(calloc(size, 1), free);  // no memory until it is read
    EXPECT_EQ(DWriteBlobData(handle, "t", "c", "w", large.get(), size), -1);
    EXPECT_THAT(errors(), ElementsAre(1012));
    // The refused request must leave nothing in the connection: what the worker reads next is this
    // statement.
    const int next = DExecSQL(handle, "1");
    EXPECT_EQ(worker.take().request(), next);
}

TEST_F(DatabaseTest, ManyRowsAtOnce) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);

    XKVList* block = nullptr;
    for (const char* value : {"1", "2"}) {
        XKVList* record = XKVListCreate();
        DBindingXKVListAddField(record, "a", value);
        DBindingXKVListAddNull(record, "b");
        DArrayDataAdd(&block, record);
    }
    DExecuteBindingBlock(handle, 0, block, 2);
    const Received rows = worker.take();
    // An octal escape ends after three digits, so \0001 is a zero byte and the character 1. A row
    // has five bytes: 0 1 0 for the text, 1 0 for the NULL.
    EXPECT_EQ(rows.packet().bytes(SATR_DATA), "\0001\0\1\0\0002\0\1\0"s);
    EXPECT_EQ(rows.packet().integer(IATR_ROWS), 2);
    // The count may be below what the block holds, and the first rows go; 3 out of 2 is refused.
    DExecuteBindingBlock(handle, 0, block, 1);
    const Received one = worker.take();
    EXPECT_EQ(one.packet().bytes(SATR_DATA), "\0001\0\1\0"s);
    EXPECT_EQ(one.packet().integer(IATR_ROWS), 1);
    EXPECT_EQ(DExecuteBindingBlock(handle, 0, block, 3), -1);
    EXPECT_THAT(errors(), ElementsAre(1017));
    DArrayDataClear(&block);

    const int lengths[] = {4, 8};
    const char data[24] = {};
    const void* const columns[] = {data, data};
    // Three rows with lengths 4 and 8: the second column takes 3 x 8 = 24 bytes, all of `data`.
    DInsertArrayValues(handle, "insert", 3, 2, lengths, columns);
    const KVListOwner values = worker.take().packet().list(LATR_VALUES);
    const char* sizes[] = {"len01", "01", "len02", "02"};
    const TKVPair* pair = values->list;
    for (const char* key : sizes) {
        EXPECT_STREQ(pair->key, key);
        pair = pair->kv_next;
    }
    EXPECT_EQ(TKVListGetPair(values.get(), "02")->length, 24);

    // A buffer grows, also from one that belongs to the caller.
    char own[8];
    DBindingData small{own, own, sizeof own, own, nullptr, 0, database_protocol_version};
    // A zero, six characters and a zero fill the 8 bytes exactly, so the caller's buffer still
    // serves.
    EXPECT_EQ(DBindingDataAddField(&small, "123456"), 1);
    EXPECT_EQ(small.buf, own);
    // Needs three bytes more, 11 in all, so the contents have to move to a larger buffer.
    EXPECT_EQ(DBindingDataAddField(&small, "7"), 1);
    EXPECT_EQ(std::string(small.buf, small.ptr), "\000123456\0\0007\0"s);
    DDestroyBindingData(&small);

    DOPENSERVERPARAM how = parameters();
    // Bindings need exactly one worker, so with two both calls below fail with 1017.
    how.nclients = 2;
    const int crowd = DOpenServerX(&how);
    ScriptedWorker first = open_worker(1);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    EXPECT_EQ(DCloseBinding(crowd, 0), -1);
    const XKVListOwner definitions(XKVListCreate());
    // Fills the pointers with rubbish: destroying works below only if the failed open has reset
    // the record.
    memset(&small, 1, sizeof small);
    EXPECT_EQ(DOpenBindingEx(crowd, "insert", definitions.get(), 0, &small), -1);
    EXPECT_EQ(DDestroyBindingData(&small), 1);
    EXPECT_THAT(errors(), ElementsAre(1017, 1017));
}
