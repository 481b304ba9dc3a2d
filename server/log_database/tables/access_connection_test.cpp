/*
 * Runs a real AccessConnection against servers that the tests play on local ports, and checks
 * which reason it gives for failing. Server and client share one thread: timers accept visitors
 * and send replies while the connection polls through the fixture, which is its Waiting. No test
 * may therefore block outside that poll. The cases cover a server that opens but then misbehaves,
 * one that drops a TLS greeting, and addresses where no access server is found.
 */
#include "server/log_database/tables/access_connection.h"

#include "connection/properties.h"
#include "database/testing.h"
#include "foundation/lists/xkvlist.h"

namespace {

using testing::HasSubstr;

// An outside access server that the test plays itself.
class AccessServer {
public:
    using Answer = std::function<void(ScriptedWorker& server, const std::string& statement, int request)>;

    explicit AccessServer(Answer answer)
        : door_(Loop::every(1, [this, answer = std::move(answer)] {
              pollfd visitor{port_->fd(), POLLIN, 0};
              // A timeout of 0 only looks whether someone is there, as blocking would stop the
              // client too. Once server_ is set nobody else is let in.
              if (server_ || ::poll(&visitor, 1, 0) <= 0) return;
              server_ = std::make_unique<AnsweringWorker>(
                  ScriptedWorker(port_->accepted()),
                  [answer](ScriptedWorker& server, const Received& request) {
                      // Opening is confirmed for every case, so that a failure can only come from
                      // how statements are answered. Other requests get no reply.
                      if (request.id() == MSG_OPENDB) server.send(Reply(MSG_DBOPENED, request.request()));
                      if (request.id() == MSG_EXECSQL)
                          answer(server, request.text(SATR_SQLCMD), request.request());
                  });
          })) {}

    int port() const { return port_->port(); }

private:
    // Declared before the timer, whose function uses both port_ and server_: members are destroyed
    // in reverse order, so the timer goes first.
    const std::unique_ptr<Peer> port_ = Peer::listening();
    std::unique_ptr<AnsweringWorker> server_;
    const Timer door_;
};

class OutsideAccessServer : public DatabaseTest, protected Waiting {
protected:
    OutsideAccessServer() { DStopTarnwickThread(1); }

    bool open(AccessConnection& connection, const char* host, int port, const char* tls = "0") const {
        const XKVListOwner address(XKVListCreate());
        conn_cfg_add_inet_addr(address.get(), host, port);
        const char* options[] = {"", "-transport-tls", tls};
        conn_cfg_configure_properties(3, const_cast<char**>(options), address.get());
        const DOPENSERVERPARAM how = const_cast<OutsideAccessServer*>(this)->parameters();
        return connection.open(how.application, how.db_access_point, address.get());
    }

private:
    // The time asked for is ignored. Short polls let the loops of the connection look at their
    // limits often.
    void poll(int) override { loop.poll(5); }
    bool must_end() override { return false; }
    bool is_too_late() override { return false; }
};

TEST_F(OutsideAccessServer, IsLeftWhenItCannotBeReliedOn) {
    // An answer to "second" alone finds "first" still at the front of the queue. The reply
    // MSG_CONNLOST carries no text, so the last resort in lose() is what shows up.
    const struct {
        AccessServer::Answer answer;
        const char* failure;
    } cases[] = {
        {[](auto&, auto&, int) {}, "longer to answer than"},
        {[](auto& server, auto& statement, int request) {
             if (statement == "second") server.send(Reply(MSG_SQLEXECUTED, request));
         },
         "without an answer"},
        {[](auto& server, auto&, int) { server.send("?"); }, "can't be read"},
        {[](auto& server, auto&, int request) { server.send(Reply(MSG_CONNLOST, request)); },
         "worker has ended"},
        {[](auto& server, auto& statement, int) {
             if (statement == "second") server.leave();
         },
         "closed by the other side"},
    };
    for (const auto& one : cases) {
        const AccessServer server(one.answer);
        // One second is the limit for answers, which keeps the silent server's case short; opening
        // still has the 10 seconds that open() grants at least.
        AccessConnection connection(*this, 0, std::chrono::seconds(1));
        ASSERT_TRUE(open(connection, "127.0.0.1", server.port())) << connection.failure();
        // AccessConnection overrides these methods as private ones, so they are called through the
        // base class.
        DatabaseConnection& database = connection;
        database.execute("first");
        database.execute("second");
        const DatabaseConnection::Answer answer = database.wait();
        EXPECT_EQ(answer.outcome, DatabaseConnection::Answer::lost);
        EXPECT_EQ(answer.reason, "") << "is for what the database refuses, and raises an alarm";
        EXPECT_THAT(connection.failure(), HasSubstr(one.failure));
    }
}

TEST_F(OutsideAccessServer, IsNotThereSinceItExpectsNoTls) {
    const auto server = Peer::listening();
    std::unique_ptr<Peer> visitor;
    const Timer door = Loop::every(1, [&] {
        // First the listening port is watched, and once someone has come, that connection.
        pollfd someone{visitor ? visitor->fd() : server->fd(), POLLIN, 0};
        if (::poll(&someone, 1, 0) <= 0) return;
        if (!visitor) {
            visitor = server->accepted();
        } else if (visitor->read(65536) > 0) {  // which is no message
            visitor->leave();
        }
    });
    // No limit for answers: the failure has to come from the server's leaving, not from a time
    // that ran out.
    AccessConnection connection(*this, 0, {});
    EXPECT_FALSE(open(connection, "127.0.0.1", server->port(), "1"));
    EXPECT_THAT(connection.failure(), HasSubstr("perhaps it expects no TLS"));
}

TEST_F(OutsideAccessServer, IsNotThereForAReason) {
    const auto other_program = Peer::listening();
    std::unique_ptr<Peer> visitor;
    const Timer door = Loop::every(1, [&] {
        pollfd someone{other_program->fd(), POLLIN, 0};
        if (visitor || ::poll(&someone, 1, 0) <= 0) return;
        visitor = other_program->accepted();
        // Sent at once, without reading what the client wants, as nothing here knows its protocol.
        visitor->write("HTTP/1.1 400 Bad Request\r\n\r\n");
    });
    const struct {
        const char* host;
        int port;
        const char* failure;
    } cases[] = {
        {"127.0.0.1", Peer::nobody, "Connection refused"},
        {"127.0.0.1", other_program->port(), "another program answers there"},
        {"no host", Peer::nobody, "unknown host"},
    };
    for (const auto& one : cases) {
        // A new connection for each case, since failure_ would keep the reason of the one before.
        AccessConnection connection(*this, 0, {});
        EXPECT_FALSE(open(connection, one.host, one.port));
        EXPECT_THAT(connection.failure(), HasSubstr(one.failure));
    }
}

}  // namespace
