// Many rows with one request: bindings, whole columns, and large objects.
#include <cstdlib>
#include <optional>

#include "database/library.h"
#include "foundation/lists/list_text.h"

using namespace quorvane;

using database_error::DBLIncompatibleVersion;
using database_error::DBLInvalidParam;
using database_error::DBLLowMemory;

// ---- the rows of a binding: texts, each with its closing zero and, from VERSION_NULL_INDICATORS on, a byte
// before it that says whether it is NULL

namespace {

constexpr char row_key[] = "Col";  // of the records in a list

// Chooses how rows are kept: in a list of records when the caller gives one or the server is older
// than VERSION_BINARY_DATA, otherwise packed in buf, with data.data null. The other functions tell
// the two forms apart by that pointer.
void begin_data(DBindingData& data, int version, XKVList* records = nullptr) {
    data = {};
    data.size = database_packet_size;
    data.buf = data.ptr = static_cast<char*>(calloc(1, data.size));
    data.version = version;
    data.data = !records && version < VERSION_BINARY_DATA ? XKVListCreate() : records;
}

// Adds one value at ptr and enlarges the buffer if needed. With indicators, "ab" becomes the four
// bytes 0, 'a', 'b', 0 and NULL becomes the two bytes 1, 0. Without them NULL can't be expressed
// and false is returned. On failure the buffer and its position stay as they were.
bool append(DBindingData& data, const char* value) {  // null: NULL
    const bool has_indicator = data.version >= VERSION_NULL_INDICATORS;
    if (!value && !has_indicator) return false;
    const size_t written = size_t(data.ptr - data.buf);
    const size_t text = value ? strlen(value) + 1 : 1;
    if (written + text + has_indicator > data.size) {
        // Half of the old size is added on top, so that many small values don't each cause a new
        // allocation. With 1000 bytes full, a text of 99 characters and its indicator need 101,
        // and the new size is 1000 + 101 + 500 = 1601.
        const size_t size = data.size + text + has_indicator + data.size / 2;
        // static_storage must not go to realloc, so its contents are copied to a new block
        // instead. DDestroyBindingData likewise leaves it unfreed.
        const bool is_callers = data.buf == data.static_storage;
        char* buffer = static_cast<char*>(is_callers ? malloc(size) : realloc(data.buf, size));
        if (!buffer) return false;
        if (is_callers) memcpy(buffer, data.buf, written);
        data.buf = buffer;
        data.size = size;
        // The block may have moved, so the position is rebuilt from the offset.
        data.ptr = buffer + written;
    }
    if (has_indicator) *data.ptr++ = !value;
    memcpy(data.ptr, value ? value : "", text);
    data.ptr += text;
    return true;
}

// Packs the values of one record in the order of its pairs, as a whole or not at all. The names of
// the pairs aren't written, so their order alone says which column a value belongs to.
bool append_record(DBindingData& data, XKVList* record) {
    // An offset rather than a pointer, because append may move the buffer before the row has to be
    // taken back.
    const size_t before = size_t(data.ptr - data.buf);
    XKVListInitScanLoop(record);
    while (const XKVPair* pair = XKVListNextPair(record)) {
        // A type other than 0 marks NULL; DBindingXKVListAddNull sets it to 1.
        const bool is_null = XKVListUType(pair);
        const char* text = XKVListStringValue(pair);  // null for a number, which mustn't become NULL
        if ((is_null || text) && append(data, is_null ? nullptr : text)) continue;
        data.ptr = data.buf + before;  // no part of a row
        return false;
    }
    data.nRow++;
    return true;
}

// 1 when rows can be built in this buffer value by value.
int check_rows(const DBindingData* data, int least_version = VERSION_BINARY_DATA) {
    if (!data) return fail(DBLInvalidParam, "stream Invalid binding data");
    // No list means the packed form, see begin_data. The version itself isn't compared here;
    // least_version just goes into the message.
    if (!data->data) return 1;
    return fail(DBLIncompatibleVersion, "Incompatible server protocol versions, expected %.8x or above\n",
                unsigned(least_version));
}

}  // namespace

// Writes nothing: the packed form has no mark between rows, so this merely tells whether rows can
// be built here.
int DBindingDataBeginRow(DBindingData* data) {
    return check_rows(data);
}

int DBindingDataAddField(DBindingData* data, const char* text) {
    // Refused here because append would take a null text for NULL; that is what
    // DBindingDataAddNull is for.
    if (data && !text) return fail(DBLInvalidParam, "field Invalid binding record");
    return check_rows(data) == 1 && append(*data, text) ? 1 : -1;
}

int DBindingDataAddNull(DBindingData* data) {
    // A version with packed rows but without indicators passes the check, and then append refuses
    // the NULL, which also gives -1.
    return check_rows(data, VERSION_NULL_INDICATORS) == 1 && append(*data, nullptr) ? 1 : -1;
}

int DBindingDataEndRow(DBindingData* data) {
    if (check_rows(data) == -1) return -1;
    // Just counts. Nothing is written at the end of a row, and the number of its fields isn't
    // compared with the columns.
    data->nRow++;
    return 1;
}

// Takes over the record, also when it fails. In the packed form its values are copied and it is
// freed on return; in the list form it lives on in data->data.
int DBindingDataAdd(DBindingData* data, XKVList* record) {
    XKVListOwner owned(record);
    if (!data) return fail(DBLInvalidParam, "stream Invalid binding data");
    if (!record) return fail(DBLInvalidParam, "record Invalid binding record");
    if (!data->data) return append_record(*data, record) ? 1 : -1;
    if (XKVListAddListPtr(data->data, row_key, record) != 1) return -1;
    // The list owns the record from here on; without the release it would be freed twice.
    owned.release();
    data->nRow++;
    return 1;
}

// Empties the data for the next rows but keeps the buffer at the size it has grown to, so filling
// it again needs fewer allocations.
int DReInitBindingData(DBindingData* data) {
    if (!data) return fail(DBLInvalidParam, "stream Invalid binding data");
    data->ptr = data->buf;
    data->nRow = 0;
    if (data->data) XKVListDeleteAll(data->data);
    return 1;
}

// Frees the buffer and the list but not the structure itself, which is the caller's. It is zeroed
// afterwards, so a second call finds nothing left to free. A list that belongs to somebody else
// must be taken out of data first, as DExecuteBindingBlock does.
int DDestroyBindingData(DBindingData* data) {
    if (!data) return fail(DBLInvalidParam, "stream Invalid binding data");
    if (data->buf != data->static_storage) free(data->buf);
    XKVListFree(data->data);
    *data = {};
    return 1;
}

// Counts packed bytes. Records that DBindingDataAdd has put in a list don't move ptr and so aren't
// included.
int DGetBindingDataSize(const DBindingData* data, size_t* size) {
    if (!data) return fail(DBLInvalidParam, "stream Invalid binding data");
    if (!size) return fail(DBLInvalidParam, "size Invalid size param");
    *size = size_t(data->ptr - data->buf);
    return 1;
}

// Success is 0 here and in DBindingXKVListAddNull, unlike the 1 of the DBindingData functions.
int DBindingXKVListAddField(XKVList* record, const char* name, const char* text) {
    return record && name && text && XKVListAddPair(record, XKVPairString(name, text)) == 1 ? 0 : -1;
}

int DBindingXKVListAddNull(XKVList* record, const char* name) {
    // The 1 is the mark that append_record reads back as NULL; the empty text is not used then.
    return record && name && XKVListAddPair(record, XKVuPairString(name, 1, "")) == 1 ? 0 : -1;
}

// ---- bindings -------------------------------------------------------------------------------------------

namespace {

// Bindings live in a worker, so there has to be exactly one.
HandleOwner find_handle_with_bindings(int number) {
    HandleOwner handle = find_handle(number, asynchronous, VERSION_BATCHES);
    if (!handle || handle->workers == 1) return handle;
    fail(*handle, DBLInvalidParam, "conn->nCli == 1 Invalid number of started clients");
    return nullptr;
}

int create_binding(const HandleOwner& handle, const char* statement, const XKVList* definitions, int type) {
    if (!statement) return fail(*handle, DBLInvalidParam, "cmdSql Invalid binding sql statement");
    if (!definitions) return fail(*handle, DBLInvalidParam, "DefColumn Invalid column definition");
    auto* columns = const_cast<XKVList*>(definitions);  // reading may unpack them
    // A named string, so that the pointer put into the request stays valid until ask has returned.
    const std::string text = xkvlist_text(columns);
    return ask(handle->number, {MSG_CREATEBIND,
                                {{IATR_SQLTYPE, type},
                                 {SATR_SQLCMD, statement},
                                 {SATR_PLACEHOLD, text.c_str()},
                                 {IATR_COLS, XKVListGetNumOfPairs(columns)},
                                 {IATR_ROWS, 1}}});
}

}  // namespace

int DOpenBinding(int number, const char* statement, const XKVList* definitions, int type) {
    const HandleOwner handle = find_handle_with_bindings(number);
    return handle ? create_binding(handle, statement, definitions, type) : -1;
}

int DOpenBindingEx(int number, const char* statement, const XKVList* definitions, int type,
                   DBindingData* data) {
    if (data) *data = {};  // whatever happens here, the caller destroys it
    const HandleOwner handle = find_handle_with_bindings(number);
    if (!handle) return -1;
    if (!data) return fail(*handle, DBLInvalidParam, "data Invalid binding data");
    // The form of the rows is fixed by the server's version now, and DExecuteBindingEx compares it
    // with the version at that time.
    begin_data(*data, handle->version());
    return create_binding(handle, statement, definitions, type);
}

// Gives -1 when the record has no such field or it isn't an integer.
int DGetBindID(const DEvent* event) {
    if (!event) return fail(DBLInvalidParam, "de Invalid event handle");
    const TKVPair* id = TKVListGetPairIC(event->pRecord, "BINDID");
    return id && id->type == KVTypeInt ? id->_value._int_value : -1;
}

// Sends rows in one of three forms: a list as text, packed values, or packed values with
// indicators. A list of records for a server that takes packed values is packed here first, into
// the buffer of data.
int DExecuteBindingEx(int number, int binding, DBindingData* data, int transaction) {
    const HandleOwner handle = find_handle_with_bindings(number);
    if (!handle) return -1;
    if (!data) return fail(*handle, DBLInvalidParam, "stream Invalid binding data");
    // Gives 0 for text, 1 for packed values, 2 with indicators. Versions may differ as long as
    // this number is the same, since the server then reads the bytes in the same way.
    const auto form = [](int version) {
        return (version >= VERSION_BINARY_DATA) + (version >= VERSION_NULL_INDICATORS);
    };
    if (form(data->version) != form(handle->version()))
        return fail(*handle, DBLIncompatibleVersion,
                    "The binding data was made for another server's version");
    const bool is_text = form(data->version) == 0;
    const std::string text = is_text ? xkvlist_text(data->data) : "";
    // Text needs a list to be made from. Packed rows count as ready unless the loop below fails.
    bool is_packed = !is_text || data->data;
    if (!is_text && data->data) {  // a list of records
        // Starts again from the beginning, so that executing the same data twice doesn't send its
        // rows twice; append_record counts them anew.
        data->ptr = data->buf;
        data->nRow = 0;
        XKVListInitScanLoop(data->data);
        while (const XKVPair* record = XKVListNextPair(data->data))
            is_packed = is_packed && append_record(*data, XKVListListValue(record));
    }
    if (!is_packed) return fail(*handle, DBLLowMemory, "Can not pack data\n");
    // Packed rows contain zero bytes, so they go with an explicit length; the text form ends at
    // its zero.
    const Attribute rows =
        is_text ? Attribute(SATR_DATA, text.c_str())
                : Attribute(SATR_DATA, Attribute::Bytes, data->buf, int(data->ptr - data->buf));
    return ask(number, {MSG_EXECUTEBIND,
                        {{IATR_BINDID, binding},
                         {IATR_BLOCK, 1},
                         {IATR_ROWS, data->nRow},
                         {IATR_TRANSACTION, transaction},
                         rows}});
}

// Sends the first `rows` records of a list that stays the caller's. With 5 present and 2 asked
// for, two copies go into a new list; with all 5 asked for, the caller's list is used as it is.
int DExecuteBindingBlock(int number, int binding, const XKVList* records, int rows) {
    const HandleOwner handle = find_handle_with_bindings(number);
    if (!handle) return -1;
    if (!records) return fail(*handle, DBLInvalidParam, "Data Invalid binding block");
    auto* block = const_cast<XKVList*>(records);
    const int present = XKVListGetNumOfPairs(block);
    if (rows < 0 || rows > present)
        return fail(*handle, DBLInvalidParam, "A binding block of %d records has no %d", present, rows);
    const XKVListOwner first(rows < present ? XKVListCreate() : nullptr);  // as many of them as are asked for
    if (first) {
        XKVListInitScanLoop(block);
        // The new list takes over what is added, so it gets duplicates and the caller keeps the
        // originals.
        for (int i = 0; i < rows; ++i)
            XKVListAddListPtr(first.get(), row_key, XKVListDup(XKVListListValue(XKVListNextPair(block))));
        block = first.get();
    }
    DBindingData data;
    begin_data(data, handle->version(), block);
    // Needed for the text form, where nothing counts the rows. When they are packed,
    // DExecuteBindingEx counts them itself.
    data.nRow = rows;
    const int request = DExecuteBindingEx(number, binding, &data, 0);
    // Otherwise the next line would free the list, which belongs to the caller or to `first`.
    data.data = nullptr;  // not its own
    DDestroyBindingData(&data);
    return request;
}

int DExecuteBindingRecord(int number, int binding, const XKVList* record) {
    XKVList* block = nullptr;
    // The array takes over what it is given, hence the duplicate. A failure needs no check here:
    // the block is then null or empty, and DExecuteBindingBlock refuses to take one row from it.
    DArrayDataAdd(&block, XKVListDup(record));
    const int request = DExecuteBindingBlock(number, binding, block, 1);
    DArrayDataClear(&block);
    return request;
}

int DCloseBinding(int number, int binding) {
    const HandleOwner handle = find_handle_with_bindings(number);
    return handle ? ask(number, {MSG_CLOSEBIND, {{IATR_BINDID, binding}}}) : -1;
}

// ---- arrays ---------------------------------------------------------------------------------------------

int DArrayDataAdd(XKVList** block, XKVList* record) {
    // The record is taken over even when the call fails, so the caller must not free it
    // afterwards.
    XKVListOwner owned(record);
    if (!block || !record) return -1;
    // The first record creates the list, so a caller starts with a null pointer and ends with
    // DArrayDataClear.
    if (!*block) *block = XKVListCreate();
    if (XKVListAddListPtr(*block, row_key, record) != 1) return -1;
    owned.release();
    return 1;
}

int DArrayDataClear(XKVList** block) {
    if (!block) return -1;
    XKVListFree(*block);
    *block = nullptr;
    return 1;
}

// Each column is one continuous array of `rows` values, all of them lengths[i] bytes wide. The
// list gets the width under "len" and two digits, and the bytes under the digits alone.
int DInsertArrayValues(int number, const char* statement, int rows, int variables, const int* lengths,
                       const void* const* columns) {
    // The keys have room for two digits, which is why 99 is the limit. Without variables both
    // arrays may be null.
    if (rows < 0 || variables < 0 || variables > 99 || (variables && (!lengths || !columns)))
        return fail(DBLInvalidParam, "Invalid array of values, there may be 99 columns");
    const KVListOwner values(TKVListCreate());
    for (int i = 0; i < variables; ++i) {
        char key[] = "len00";
        // Columns count from 1: for i = 11 the key becomes "len12", and key + 3 is "12".
        key[3] = char('0' + (i + 1) / 10);
        key[4] = char('0' + (i + 1) % 10);
        // Multiplied in 64 bits, so that the comparison sees the true product. A width of 20 with
        // 100 rows gives 2000 bytes.
        const int64_t size = int64_t(lengths[i]) * rows;
        if (lengths[i] < 0 || size > INT32_MAX || !columns[i])
            return fail(DBLInvalidParam, "Invalid array of values in column %d", i + 1);
        TKVListAddInt(values.get(), key, lengths[i]);
        TKVListAddBinary(values.get(), key + 3, columns[i], int(size));
    }
    return ask(number, {MSG_BULKINSERT,
                        {{SATR_SQLCMD, statement},
                         {IATR_NUMBEROFROWS, rows},
                         {IATR_NUMBEROFFIELDS, variables},
                         {LATR_VALUES, values.get()}}});
}

// ---- large objects --------------------------------------------------------------------------------------

namespace {

enum LargeObjectType : int { text_object = 12, binary_object = 13 };

// Holds borrowed pointers: the texts and the data must stay valid until the request has been
// handed over. Null names are sent as empty texts.
struct LargeObject {
    const char* table;
    const char* column;
    const char* where;
    const void* data;
    int length;
    int type;
};

// Nothing when this server can't take the object.
std::optional<Request> write_object(int number, int modes, const LargeObject& object, int least_version = 0) {
    constexpr int longest_as_text = 65533;
    const HandleOwner handle = find_handle(number, modes, least_version);
    // Null data is accepted with length 0, as an empty object.
    if (!handle || object.length < 0 || (!object.data && object.length)) return {};
    const auto present = [](const char* text) { return text ? text : ""; };
    Request write{MSG_WRITEBLOB,
                  {{SATR_BLOBTABLE, present(object.table)},
                   {SATR_BLOBCOLUMN, present(object.column)},
                   {SATR_BLOBWHERE, present(object.where)},
                   {IATR_LOBDATATYPE, object.type},
                   {BATR_BLOBDATA, Attribute::Bytes, object.data, object.length},
                   {IATR_BLOBLEN, object.length}}};
    if (handle->version() >= VERSION_BINARY_DATA) return write;
    // Older servers also get the data as text, which has this limit: 65533 bytes still go, 65534
    // give no request.
    if (object.length > longest_as_text) return {};
    write.attributes.emplace_back(SATR_BLOBDATA, Attribute::Text, object.data, object.length);
    return write;
}

}  // namespace

// The type goes to the server as given, and no least version is asked for.
int DWriteLargeData(int handle, const char* table, const char* column, const char* where, const void* data,
                    int length, int type) {
    return ask(handle, write_object(handle, asynchronous, {table, column, where, data, length, type}));
}
int DWriteBlobData(int handle, const char* table, const char* column, const char* where, const void* data,
                   int length) {
    return DWriteLargeData(handle, table, column, where, data, length, binary_object);
}
int DWriteTextData(int handle, const char* table, const char* column, const char* where, const void* data,
                   int length) {
    // Doesn't go through DWriteLargeData, because text objects need a server from
    // VERSION_TEXT_OBJECTS on.
    return ask(handle, write_object(handle, asynchronous, {table, column, where, data, length, text_object},
                                    VERSION_TEXT_OBJECTS));
}
int DSyncWriteLargeData(int handle, SyncQueryResult* result, int, const char* table, const char* column,
                        const char* where, const void* data, int length, int type) {
    // Builds the same request as DWriteLargeData, but asks for a synchronous handle and waits for
    // the result.
    return ask_and_wait(handle, result,
                        write_object(handle, synchronous, {table, column, where, data, length, type}));
}
int DSyncWriteBlobData(int handle, SyncQueryResult* result, int timeout, const char* table,
                       const char* column, const char* where, const void* data, int length) {
    return DSyncWriteLargeData(handle, result, timeout, table, column, where, data, length, binary_object);
}
int DSyncWriteTextData(int handle, SyncQueryResult* result, int, const char* table, const char* column,
                       const char* where, const void* data, int length) {
    // Asks for VERSION_TEXT_OBJECTS like DWriteTextData, so it can't share DSyncWriteLargeData as
    // the binary variant does.
    return ask_and_wait(handle, result,
                        write_object(handle, synchronous, {table, column, where, data, length, text_object},
                                     VERSION_TEXT_OBJECTS));
}
