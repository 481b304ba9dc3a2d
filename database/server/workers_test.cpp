/*
 * Plays the part of worker programs against the library: the application's calls are made here,
 * and scripted peers connect to the port that the started program was given. A usual course is
 * open(), then a ScriptedWorker that registers with enter() and reads requests with take(), while
 * next_event() shows what the application hears. The cases cover who may register, how long a
 * worker may take, what is heard of one that dies, what its process inherits and how it is ended.
 * Several rely on /proc, on root rights or on real time passing, so delays and their order matter.
 */
#include <netinet/tcp.h>
#include <signal.h>
#include <sys/wait.h>

#include <chrono>

#include "database/testing.h"

namespace {

constexpr int not_connected = database_error::notConnected;

}  // namespace

TEST_F(DatabaseTest, GivesThePasswordOnlyToAWorkerThatItWaitsFor) {
    open();
    const int port = std::stoi(command_line(0).at(2));
    // Worker 0 is the one expected. The strangers skip the registration, register with another
    // protocol text, give the number 1, and send bytes that form no message; the last string needs
    // its length, as it contains zeros.
    const std::function<void(ScriptedWorker&)> greetings[] = {
        [](auto& stranger) { stranger.send(Reply(MSG_STARTDB)); },
        [](auto& stranger) { stranger.enter(0, database_protocol_version, "Tarnwick protocol 1.6"); },
        [](auto& stranger) { stranger.enter(1); },
        [](auto& stranger) { stranger.send(std::string("\x7F\0\0\0\1i", 6)); },
    };
    // Each stranger is turned away without using up the place, since the real worker is still
    // admitted afterwards.
    for (const auto& greet : greetings) {
        ScriptedWorker stranger(port);
        greet(stranger);
        EXPECT_TRUE(stranger.was_left());
    }
    ScriptedWorker second(port);  // connected in time, but late with its words
    ScriptedWorker worker(port);
    worker.enter(0);
    EXPECT_EQ(worker.take().id(), MSG_OPENDB);
    // Once the expected worker has registered, connections that are still silent are closed, and
    // below a new one can't even be made.
    EXPECT_TRUE(second.was_left());
    const sockaddr_in address = Peer::address(port);
    const Peer late(socket(AF_INET, SOCK_STREAM, 0));
    EXPECT_NE(connect(late.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
}

TEST_F(DatabaseTest, OtherUsersGetNoWordIn) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can be another user";
    open();
    const int port = std::stoi(command_line(0).at(2));
    const pid_t other = fork();
    if (other == 0) {
        const sockaddr_in address = Peer::address(port);
        const int fd = setuid(65534) == 0 ? socket(AF_INET, SOCK_STREAM, 0) : -1;
        char byte;
        if (connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) _exit(1);
        // _exit() leaves without running the cleanup of the test program in the child. The codes
        // tell the cases apart: 1 for no connection, 2 for anything but a plain close.
        _exit(recv(fd, &byte, 1, 0) == 0 ? 0 : 2);  // left without having said anything
    }
    int status = -1;
    EXPECT_TRUE(becomes_true([&] { return waitpid(other, &status, WNOHANG) == other; }));
    EXPECT_EQ(status, 0);
}

TEST_F(DatabaseTest, AnotherUserWhoHasLeftIsNotTakenForAWorker) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can be another user";
    open();
    const int port = std::stoi(command_line(0).at(2));
    const pid_t other = fork();
    if (other == 0) {
        if (setuid(65534) != 0) _exit(1);
        auto peer = Peer::connected(port);
        // Read before the peer is moved into the impostor, for shutdown() and getsockopt() below.
        const int fd = peer->fd();
        ScriptedWorker impostor(std::move(peer));
        impostor.enter(0);
        shutdown(fd, SHUT_WR);
        // Only then the system forgets whose a socket is when it is closed.
        tcp_info info{};
        // TCP_FIN_WAIT2 means that our end of sending has been acknowledged while the other side
        // is still open. The zeroed info makes the loop ask at least once.
        for (socklen_t size = sizeof info; info.tcpi_state != TCP_FIN_WAIT2;)
            if (getsockopt(fd, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) _exit(2);
        _exit(0);
    }
    int status = -1;
    // Blocks, unlike the wait in the case before, so that the impostor's process has gone before
    // this one goes on to look at the connection.
    EXPECT_EQ(waitpid(other, &status, 0), other);
    EXPECT_EQ(status, 0);
    ScriptedWorker worker(port);
    worker.enter(0);
    EXPECT_EQ(worker.take().id(), MSG_OPENDB);
}

TEST_F(DatabaseTest, HearsWhatAWorkerSaidBeforeItDied) {
    std::ifstream in(program());
    const std::string notes_its_command_line(std::istreambuf_iterator<char>(in), {});
    // Cut before "exec", the script still notes its command line but then ends, where it would
    // otherwise stay.
    std::ofstream(program()) << notes_its_command_line.substr(0, notes_its_command_line.find("exec"));
    open();
    siginfo_t end{};
    // WNOWAIT leaves the ended child to be collected by the library, which has to find out about
    // the end itself.
    EXPECT_EQ(waitid(P_ALL, 0, &end, WEXITED | WNOWAIT), 0);
    ScriptedWorker worker = this->worker();
    worker.enter(0);
    // The process is already dead here; the message stands for what it left on the connection, and
    // must reach the application ahead of the disconnection.
    worker.send(Reply(MSG_ERROR, 1, database_error::cantOpen).with(SATR_ERRORMSG, "last words"));
    worker.leave();
    EXPECT_THAT(next_event().record, testing::HasSubstr("last words"));
    EXPECT_EQ(next_event().id, MSG_DISCONNECTED);
}

// Even with a limit of 0 seconds the worker has the extra second of rest, so the error comes after
// about one second.
TEST_F(DatabaseTest, AWorkerHasToRegisterInTime) {
    set_option("client_stop_timeout", "0");
    open();
    EXPECT_EQ(next_event().id, MSG_ERROR);
    EXPECT_EQ(next_event(), (Event{MSG_DISCONNECTED, not_connected, -1, ""}));
}

// As when another call held up the application.
TEST_F(DatabaseTest, AWorkerIsInTimeHoweverLateTheApplicationLooks) {
    set_option("client_stop_timeout", "0");
    open();
    // 1100 ms is past the 1000 ms of rest. No call is made to the library until then, so the due
    // timer and the waiting registration are found together, and the registration has to win.
    const auto too_late = std::chrono::steady_clock::now() + std::chrono::milliseconds(1100);
    while (!was_started(0)) std::this_thread::yield();
    ScriptedWorker worker = this->worker();
    worker.enter(0);
    std::this_thread::sleep_until(too_late);
    EXPECT_EQ(worker.take().id(), MSG_OPENDB);
}

TEST_F(DatabaseTest, OnlyARequestThatIsWorkedOnCanBeLate) {
    set_option("db-request-timeout", "2");
    const int healthy = open();
    ScriptedWorker quick = open_worker(0);
    const int hanging = open();
    ScriptedWorker slow = open_worker(1);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    // The quick worker's only request is answered, so it then sits idle for longer than the 2
    // seconds without being late. The slow one leaves its request open and is given up, which must
    // not touch the other connection.
    quick.send(Reply(MSG_SQLEXECUTED, DExecSQL(healthy, "1")));
    EXPECT_EQ(next_event().id, MSG_SQLEXECUTED);

    const int late = DExecSQL(hanging, "2");
    EXPECT_EQ(next_event(), (Event{MSG_CONNLOST, not_connected, late, ""}));
    EXPECT_EQ(next_event().id, MSG_DISCONNECTED);
    EXPECT_GT(DExecSQL(healthy, "3"), 0);
}

TEST_F(DatabaseTest, TheFirstOfSeveralWorkersDoesTheWork) {
    DOPENSERVERPARAM how = parameters();
    how.nclients = 2;
    const int handle = DOpenServerX(&how);
    EXPECT_EQ(command_line(1).at(0), "1.2");
    ScriptedWorker second = worker(1);
    second.enter(1);
    // Any copy but the first is told to reconnect, while the first opens the database. The request
    // made when only the second is connected waits for the first.
    EXPECT_EQ(second.take().id(), MSG_RECONNECT);
    second.send(Reply(MSG_RECONNECTED, 1));
    const int request = DExecSQL(handle, "1");
    ScriptedWorker first = worker(0);
    first.enter(0);
    EXPECT_EQ(first.take().id(), MSG_OPENDB);
    EXPECT_EQ(first.take().request(), request);

    // The loss of the second worker ends the whole connection, although it had no request, and the
    // first is told to end.
    second.leave();
    EXPECT_EQ(next_event().id, MSG_CONNLOST);
    EXPECT_EQ(next_event().id, MSG_DISCONNECTED);
    EXPECT_EQ(first.next().id(), MSG_DISCONNECTED);
}

TEST_F(DatabaseTest, WorkersInheritNothingOfOurs) {
    // Signal 13 would show within the last seven digits of the mask, which must be zeros in the
    // worker although it is ignored here.
    signal(SIGPIPE, SIG_IGN);
    setenv("VTRX_CONN_USE_PROXY", "1", 1);
    setenv("DB2CODEPAGE", "819", 1);  // the operator's
    // Unset, so that the values seen by the script are the ones added for the worker; DB2CODEPAGE
    // is set above and must arrive unchanged.
    for (const char* unset : {"NLS_LANG", "DB2_MAX_CLIENT_CONNRETRIES"}) unsetenv(unset);
    const std::string notes = program() + ".notes";
    std::ofstream(program()) << "#!/bin/sh\n(ls /proc/self/fd | wc -l; grep SigIgn /proc/self/status; "
                                "echo proxy=$VTRX_CONN_USE_PROXY $NLS_LANG $DB2CODEPAGE "
                                "$DB2_MAX_CLIENT_CONNRETRIES; "
                                "test $(cut -d' ' -f5 /proc/$$/stat) = $$ && echo a group of its own) > "
                             << notes << "\n";
    open();
    // The script ends without registering, which gives this error, and by then its notes are
    // complete.
    EXPECT_EQ(next_event().id, MSG_ERROR);  // it has ended
    std::ifstream in(notes);
    // The fourth descriptor is that of the folder which ls reads. The C library ignores two high signals.
    EXPECT_THAT(std::string(std::istreambuf_iterator<char>(in), {}),
                testing::MatchesRegex("4\nSigIgn:\t.*0000000\nproxy= .AL32UTF8 819 0\na group of its own\n"));
    // The environment belongs to the whole test process, so later cases would see these too.
    unsetenv("VTRX_CONN_USE_PROXY");
    unsetenv("DB2CODEPAGE");
}

TEST_F(DatabaseTest, WorkersStartWithoutAnEnvironment) {
    char** const all = std::exchange(environ, nullptr);  // as clearenv() leaves it
    open();
    command_line(0);
    // Put back before the case ends, since other code in this process reads the environment as
    // well.
    environ = all;
}

TEST_F(DatabaseTest, RefusesAHostThatIsNotOurs) {
    // The address is from a range reserved for documentation, so no machine should have it.
    set_option("host", "192.0.2.1");
    open();
    EXPECT_THAT(next_event().record, testing::HasSubstr("tarnwick/host"));
    EXPECT_EQ(next_event().id, MSG_DISCONNECTED);
}

TEST_F(DatabaseTest, EndsAWorkerThatIsStopped) {
    const std::string notes = program() + ".notes";
    // The script stops itself. SIGTERM stays pending in a stopped process, so that signal alone
    // wouldn't end it.
    std::ofstream(program()) << "#!/bin/sh\necho $$ > " << notes << "\nkill -STOP $$\nexec sleep 100\n";
    const int handle = open();
    int process = 0;
    EXPECT_TRUE(becomes_true([&] { return bool(std::ifstream(notes) >> process); }));
    // WUNTRACED reports the stop, so the connection is closed only when the process really stands
    // still.
    EXPECT_TRUE(becomes_true([&] { return waitpid(process, nullptr, WUNTRACED | WNOHANG) == process; }));
    DCloseServer(handle);
    // Signal 0 only asks whether the process exists. One that has ended but wasn't collected still
    // does, so this also checks that it is collected.
    EXPECT_TRUE(becomes_true([&] { return kill(process, 0) != 0; }));
}

TEST_F(DatabaseTest, SaysWhetherItsThreadIsToBePolled) {
    // The three values in turn: 0 as the fixture starts it, -1 once it is stopped, and 1 when it
    // is started with polling switched on.
    EXPECT_EQ(DBLibThreadPollMode, 0);
    DStopTarnwickThread(1);
    EXPECT_EQ(DBLibThreadPollMode, -1);
    const KVListOwner options(TKVListFromString("(\"TarnwickThread\"=(\"polldbthread\"=\"on\"))"));
    DInitTarnwickThread(nullptr, options.get());
    EXPECT_EQ(DBLibThreadPollMode, 1);
}
