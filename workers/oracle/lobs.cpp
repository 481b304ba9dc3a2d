#include "workers/oracle/lobs.h"

#include "database/protocol/protocol.h"
#include "workers/framework/log.h"

TemporaryLobs::~TemporaryLobs() {
    for (const Lob& lob : lobs_) {
        if (lob.exists && !connection_.succeeded(g_OCILobFreeTemporary(connection_.service(),
                                                                       connection_.error(), lob.locator))) {
            dblog("Error of freeing temporary %s\n", kind());
        }
        g_OCIDescriptorFree(lob.locator, OCI_DTYPE_LOB);
    }
}

bool TemporaryLobs::reserve(size_t count) {
    // The vendor's library would end the program.
    if (!connection_.is_logged_in())
        return connection_.status().refuse(database_error::notConnected, "Not logged in");
    while (lobs_.size() < count) {
        void* locator = nullptr;
        if (!connection_.succeeded(
                g_OCIDescriptorAlloc(connection_.environment(), &locator, OCI_DTYPE_LOB, 0, nullptr))) {
            dblog("Error allocating %zu pointer for %s locator.\n", lobs_.size(), kind());
            return false;
        }
        lobs_.push_back({static_cast<OCILobLocator*>(locator), false, false});
    }
    for (Lob& lob : lobs_) {
        if (lob.exists) continue;
        lob.has_value = false;
        lob.exists = connection_.succeeded(g_OCILobCreateTemporary(connection_.service(), connection_.error(),
                                                                   lob.locator, 0, SQLCS_IMPLICIT, type_,
                                                                   true, OCI_DURATION_SESSION));
        if (!lob.exists) {
            dblog("Error create %td temporary %s locator.\n", &lob - lobs_.data(), kind());
            return false;
        }
    }
    return true;
}

// A new value only covers the start of an old one, and what is longer in characters may be shorter in bytes.
OCILobLocator* TemporaryLobs::emptied(size_t number, size_t size) {
    Lob& lob = lobs_[number];
    if (lob.has_value &&
        !connection_.succeeded(g_OCILobTrim2(connection_.service(), connection_.error(), lob.locator, 0))) {
        return nullptr;
    }
    lob.has_value = size > 0;
    return lob.locator;
}

void TemporaryLobs::forget() {
    for (Lob& lob : lobs_) lob.exists = false;
}

void LobWrites::add(OCILobLocator* locator, const char* value, size_t size) {
    if (size == 0) return;  // nothing to write into an empty one
    locators_.push_back(locator);
    values_.push_back(const_cast<char*>(value));
    sizes_.push_back(size);
}

bool LobWrites::send(DBConnection& connection) {
    if (locators_.empty()) return true;
    auto count = static_cast<uint32_t>(locators_.size());
    std::vector<uint64_t> amounts = sizes_,
                          starts(count, 1);  // the vendor counts from 1, and writes into both
    return connection.succeeded(g_OCILobArrayWrite(
        connection.service(), connection.error(), &count, locators_.data(), amounts.data(), nullptr,
        starts.data(), values_.data(), sizes_.data(), OCI_ONE_PIECE, nullptr, nullptr, 0, SQLCS_IMPLICIT));
}
