// A reply as a worker may send it, told as an event and taken by a synchronous call. The first byte chooses
// protocol version and open flags.
#include "database/library.h"
#include "foundation/text/print_hook.h"
#include "peers/silent_program.h"

using namespace quorvane;

namespace {

// Brings one reply, and then the end.
struct ReplyingLink : ServerLink {
    Handle& handle;
    // Not owned: the packet is made ahead of the loop over the modes, so it outlives both links
    // that refer to it.
    const Packet& reply;
    bool has_ended = false;

    ReplyingLink(Handle& handle, const Packet& reply) : handle(handle), reply(reply) {}
    int number() const override { return 1; }
    bool send(const void*, size_t) override { return true; }
    // Each call hands over the same reply, and exchange gives back the old flag: the first returns
    // true, the second delivers once more and returns false.
    bool wait(int) override {
        receive(handle.shared_from_this(), reply);
        return !std::exchange(has_ended, true);
    }
};

// Reads all that an event leads to.
long read_event(DEvent* event) {
    // strlen runs to the terminator of each text, so the reading matters here more than the sum.
    size_t size = event->szSQLCmd ? strlen(event->szSQLCmd) : 0;
    const std::unique_ptr<char, void (*)(void*)> record(TKVListToString(event->pRecord), free);
    if (const DBRecords* batch = event->pRecord2)
        for (int row = 0; row < batch->nRows; ++row)
            for (int column = 0; column < batch->nCols; ++column)
                size += strlen(batch->names[column]) + strlen(batch->values[row * batch->nCols + column]) +
                        size_t(DBIsNull(batch, row, column));
    // There is one value per column here, whatever nRows says, so the index has no row in it.
    if (const CassRecords* rows = event->cRecord)
        for (int column = 0; column < rows->nCols; ++column)
            size += strlen(rows->names[column]) + strlen(rows->values[column]);
    return long(size);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // The first byte is read below, and size - 1 would wrap around at zero.
    if (!size) return 0;
    DSetVerbose(0);
    comlib_set_print_func(nullptr, nullptr);
    DInitTarnwickThread(nullptr, nullptr);
    // Allocated once for the process, and lent to both handles of each input.
    static auto* application = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
    const Packet reply(data + 1, size - 1);
    for (const int mode : {DB_ASYNC, DB_SYNC_THREAD}) {
        DOPENSERVERPARAM how{};
        how.size = sizeof how;
        how.mode = mode;
        how.flags = data[0] & (DB_WHOLE_BATCHES | DB_CASE_AS_DELIVERED);
        how.application = application;
        how.fnDispatch = read_event;
        const int number = DOpenServerX(&how);
        const HandleOwner handle = find_handle(number, any_mode);
        // Bit 0 of the first byte picks the version for server and worker alike. It has to be set
        // before a reply comes, as read_batch decides by it whether to expect indicators.
        handle->server_version = handle->worker_version = data[0] & 1 ? database_protocol_version : 0x10000;
        handle->link = std::make_unique<ReplyingLink>(*handle, reply);
        if (mode == DB_ASYNC) {
            receive(handle, reply);
        } else {
            SyncQueryResult result;
            DSyncExecSQL(number, &result, 0, "select");
            const KVListOwner row(DSyncGetRow(&result, 0));
            DSyncRelease(&result);
        }
        DCloseServer(number);
    }
    DStopTarnwickThread(1);
    return 0;
}
