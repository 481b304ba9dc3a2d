#include "peers/cluster.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string tried;      // the DBIDs that were connected, in order
std::string reachable;  // the DBIDs whose servers answer

// Reports its outcome from inside connect(), as synchronous connections do.
struct Server : CGClusterServer {
    using CGClusterServer::CGClusterServer;
    int connect(TGConnectionMode) override {
        const std::string name = std::to_string(get_dbid());
        tried += name;
        set_socket(static_cast<long>(get_dbid()) + 100);
        set_conn_state(GSTL_CONNSTATE_PENDING);
        return reachable.find(name) != std::string::npos
                   ? CGClusterManager::instance()->handle_connection_confirmation(get_socket())
                   : CGClusterManager::instance()->handle_exception(get_socket());
    }
    int disconnect() override {
        set_conn_state(GSTL_CONNSTATE_DISCONNECTED);
        return 0;
    }
    int handle_connection_confirmation() override {
        set_conn_state(GSTL_CONNSTATE_CONNECTED);
        return 0;
    }
    int handle_exception() override { return disconnect(); }
};

struct Factory : CGClusterFactory {
    std::unique_ptr<CGClusterServer> make_server(const TGClusterServerDef& def) override {
        return std::make_unique<Server>(def);
    }
};

TGClusterServerDef definition(unsigned long dbid, unsigned long backup, int attempts = 1) {
    TGClusterServerDef def;
    def.DBID = dbid;
    def.BackupDBID = backup;
    def.Attempts = attempts;
    def.Role = dbid == 2 ? GSTL_ROLE_PRIMARY : GSTL_ROLE_WARM;
    return def;
}

class ClusterTest : public testing::Test {
protected:
    ClusterTest() { tried.clear(); }
    ~ClusterTest() override { manager->remove_cluster(1); }

    CGCluster* make(std::initializer_list<TGClusterServerDef> defs) {
        CGClusterDescriptor descriptor;
        for (auto& def : defs) descriptor.add_server(def);
        return manager->create_cluster(&policy, GSTL_TYPE_PRIMARY_BACKUP, 0, 1, &descriptor, &factory);
    }

    CGClusterManager* manager = CGClusterManager::instance();
    CGClusterPolicy policy;
    Factory factory;
};

TEST_F(ClusterTest, TriesThePrimaryThenItsBackupsThenGivesUp) {
    struct {
        const char* reachable;
        const char* tried;
        int result;
        TGClusterState state;
    } cases[] = {
        {"2", "2", 0, GSTL_CSTATE_CONNECTED},
        {"3", "23", 0, GSTL_CSTATE_CONNECTED},
        {"", "23", -1, GSTL_CSTATE_DISCONNECTED},
    };
    CGCluster* cluster = make({definition(2, 3, 0), definition(3, 2)});  // no attempts count as one
    for (auto& c : cases) {
        tried.clear();
        reachable = c.reachable;
        EXPECT_EQ(cluster->connect(GC_CONN_SYNC), c.result) << c.reachable;
        EXPECT_EQ(tried, c.tried);
        EXPECT_EQ(cluster->get_state(), c.state) << c.reachable;
        cluster->disconnect();
    }
}

TEST_F(ClusterTest, ALostServerIsReplacedByItsBackupAndBack) {
    CGCluster* cluster = make({definition(2, 3), definition(3, 0)});
    reachable = "23";
    cluster->connect(GC_CONN_SYNC);
    EXPECT_EQ(manager->handle_exception(102), 0);
    EXPECT_EQ(cluster->get_current_server()->get_dbid(), 3u);
    EXPECT_EQ(manager->handle_exception(103), 0);
    EXPECT_EQ(cluster->get_current_server()->get_dbid(), 2u);
    EXPECT_EQ(tried, "232");

    reachable = "";
    EXPECT_EQ(manager->handle_exception(102), -1);
    EXPECT_EQ(cluster->get_state(), GSTL_CSTATE_DISCONNECTED);
    EXPECT_EQ(manager->handle_exception(102), 0) << "a disconnected member owns no socket";
}

TEST_F(ClusterTest, AnUpdateKeepsTheConnectionAndReplacesTheBackups) {
    CGCluster* cluster = make({definition(2, 3), definition(3, 4), definition(4, 0)});
    reachable = "23";
    cluster->connect(GC_CONN_SYNC);

    CGClusterDescriptor descriptor;
    TGClusterServerDef first = definition(2, 5);
    first.set_host("elsewhere");
    descriptor.add_server(first);
    descriptor.add_server(definition(5, 2));  // a chain that comes round ends there
    EXPECT_EQ(manager->update_cluster(descriptor, &factory), 0);
    EXPECT_EQ(cluster->get_count(), 2);
    EXPECT_STREQ(cluster->get_first_server()->get_host(), "elsewhere");
    EXPECT_EQ(cluster->get_state(), GSTL_CSTATE_CONNECTED);
    EXPECT_EQ(tried, "2");
}

}  // namespace
