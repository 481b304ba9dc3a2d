#include "server/storage.h"

#include "server/events.h"

namespace {

class NoStorage : public LogStorage {
public:
    const char* version() const override { return "none"; }
    bool open(const CfgApplication*) override {
        CGQVLogSystem::instance()->message(11002);
        return true;
    }
    bool connect(const CGClusterDescriptor&, const TGDBDescriptor&) override { return true; }
    void disconnect() override {}
    void close() override {}
    void options_changed(const CfgApplication*) override {}
    void poll() override {}
    void store(std::string_view) override {}
};

}  // namespace

LogStorage& log_storage() {
    static NoStorage storage;
    return storage;
}
