// For tests of the whole hub: a process of its own, with its configuration service, and clients that know
// only the bytes on the wire.
#pragma once

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "connection/testing/application.h"
#include "connection/testing/message_client.h"
#include "connection/testing/program.h"
#include "foundation/files/whole_file.h"
#include "foundation/testing.h"

using namespace quorvane;
using std::string;
using testing::HasSubstr;
using testing::Not;

namespace {

// ---- the wire -------------------------------------------------------------------------------------------

inline string number(uint32_t id, uint32_t value) {
    return big_endian(4, id) + 'i' + big_endian(4, value);
}
inline string message(uint32_t type, const std::vector<string>& attributes = {}) {
    string bytes = big_endian(1, attributes.size() + 1) + big_endian(4, type) + number(4, type);
    for (const string& attribute : attributes) bytes += attribute;
    return bytes;
}

class Client : public MessageClient {
public:
    using MessageClient::MessageClient;

    std::vector<string> read_until(const string& last) {
        std::vector<string> messages;
        for (string next = read(); !next.empty() && next != last; next = read()) messages.push_back(next);
        return messages;
    }
    // Registers. The hub has dealt with all that was sent before when this, the answer, is there.
    string confirm() {
        send(message(101));
        string answer = read();
        while (!answer.empty() && answer.substr(1, 4) != big_endian(4, 102)) answer = read();
        return answer;
    }
};

// ---- the hub and its configuration service --------------------------------------------------------------

// Below those that the system gives to outgoing connections, and another one in each of the tests that run at
// the same time.
inline int free_port() {
    static int next = getpid() * 10;
    for (;;) {
        const int port = 20000 + next++ % 12000;
        const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = Peer::address(port);
        const bool is_free = bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        close(socket);
        if (is_free) return port;
    }
}

class HubTest : public testing::Test {
protected:
    HubTest() {
        std::filesystem::create_directory(folder);
        configure();
        start_service();
        start_hub();
        EXPECT_TRUE(hub_is_open());
    }
    ~HubTest() override {
        if (hub) end_hub();
        std::filesystem::remove_all(folder);
    }

    // The next one has this agent.
    void end_hub_for(int port_of_agent, const string& more = "") {
        end_hub();
        agent_port = port_of_agent;
        configure(more);
        service->signal(SIGHUP);
    }
    void start_hub(const string& options = "") {
        std::filesystem::remove(folder + "/hub.log");
        hub.emplace(
            program(HUB " -host 127.0.0.1 -port " + std::to_string(service_port) + " -app Hub " + options,
                    "hub.log"));
    }
    void end_hub(int signal = SIGTERM) {
        hub->signal(signal);
        EXPECT_EQ(hub->exit_code(20'000), 0);
        EXPECT_THAT(log(), HasSubstr("Normal termination"));
        hub.reset();
    }

    string program(const string& command, const string& log) const {
        return command + " >>" + folder + '/' + log + " 2>&1";
    }
    void start_service() {
        const string arguments = folder + "/objects.conf 1 " + std::to_string(service_port);
        service.emplace(program(SERVICE " " + arguments, "service.log"));
        EXPECT_TRUE(wait_until([this] { return Client(service_port).is_connected(); }));
    }
    void configure(const string& more = "") {
        const string text = "[host 1]\nname=127.0.0.1\nSVKPort=" + std::to_string(agent_port) +
                            "\n[application 1]\nname=Kestrin\ntype=21\nisServer=2\nserverInfo#hostDBID=" +
                            std::to_string(service_host) +
                            "\nserverInfo#timeout=1000\nserverInfo#port=" + std::to_string(service_port) +
                            "\nserverInfo#backupServerDBID=" + std::to_string(service_backup) +
                            "\n[application 2]\nname=Hub\ntype=42\nisServer=2\nserverInfo#hostDBID=1\n"
                            "portInfos#default#port=" +
                            std::to_string(port) + '\n' + more;
        replace_file(folder + "/objects.conf", text);
    }
    string log() const { return read_whole_file(folder + "/hub.log").value_or(""); }
    bool hub_says(const string& text) const {
        return wait_until([&] { return log().find(text) != string::npos; }) ||
               (ADD_FAILURE() << log(), false);
    }
    bool hub_is_open() const { return hub_says("Clients can connect on port " + std::to_string(port)); }

    const string folder = testing::TempDir() + "hub" + std::to_string(getpid());
    const int service_port = free_port(), port = free_port();
    int agent_port = 0;                        // the hub's agent; 0: there is none
    int service_host = 1, service_backup = 0;  // DBIDs of the configuration service's host, and of its backup
    std::optional<Program> service, hub;
};

}  // namespace
