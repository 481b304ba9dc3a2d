// Brislet as scripts meet it: a command line, an exit code and what it prints.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>

#include "connection/testing/application.h"
#include "connection/testing/program.h"
#include "foundation/files/whole_file.h"
#include "foundation/testing.h"
#include "standins/configuration_service/testing.h"

using namespace quorvane;

namespace {

using std::string;

string replaced(string text, const string& old, const string& with) {
    for (size_t at = 0; (at = text.find(old, at)) != text.npos; at += with.size())
        text.replace(at, old.size(), with);
    return text;
}

string expected(const char* file) {
    return read_whole_file(string(EXPECTED "/") + file).value_or("");
}

#define HEAD(dbid) "host:127.0.0.1#port:PORT#type:9#dbid:" #dbid "\n"

class BrisletTest : public testing::Test {
protected:
    BrisletTest() {
        std::filesystem::create_directory(folder);
        setenv("VTRX_CFG_KEY", "000102030405060708090A0B0C0D0E0F", 1);
        setenv("DIR", folder.c_str(), 1);
        for (const char* name : {"BRISLET_TEA_KEY", "VTRX_TRANSLOCALCP", "LC_ALL", "LC_CTYPE", "LANG"})
            unsetenv(name);
        serve("");
    }
    ~BrisletTest() override { std::filesystem::remove_all(folder); }

    // The objects, with more settings for the service.
    void serve(const string& settings, const string& port_of_hub = "4100") {
        const string objects = replaced(expected("objects.conf"), "port=4100", "port=" + port_of_hub);
        service.emplace(replaced(objects, "[users]", settings + "\n[users]"), 1);
        ASSERT_NE(service->port(), 0) << service->output();
        port = std::to_string(service->port());
        setenv("TO", ("-h 127.0.0.1 -p " + port + " -al brislet -u admin").c_str(), 1);
        setenv("IN", ("-h 127.0.0.1 -p " + port + " -al brislet -u admin -pw secret").c_str(), 1);
    }

    struct Result {
        int code;
        string output;
    };
    Result run(const string& command) {
        Program brislet(command);
        while (!brislet.ended()) {
            brislet.said();
            usleep(1000);
        }
        const string output = replaced(brislet.said(), port, "PORT");
        return {brislet.exit_code(20000), output};
    }
    struct Case {
        const char* arguments;
        int code;
        const char* output = "";
    };
    template <size_t count>
    void check(const Case (&cases)[count]) {
        for (const Case& each : cases) {
            const Result result = run(BRISLET " " + string(each.arguments));
            EXPECT_EQ(result.code, each.code) << each.arguments;
            EXPECT_EQ(result.output, each.output) << each.arguments;
        }
    }

    const string folder = testing::TempDir() + "brislet" + std::to_string(getpid());
    std::optional<RunningService> service;
    string port;
};

TEST_F(BrisletTest, AnswersWithoutAServer) {
    check({
        {"", 0},
        {"-e 10", 0, "Code 'urcObjectNotFound'\n"},
        {"-e 43", 0, "Code 'urcTooManyLocalFilters'\n"},
        {"-e 44", 0, "Code 'undefined'\n"},
        {"-e -1", 31},
        {"-cv 7.5.0.6 7.5.0.10", 255},
        {"-cv 7.5 7.5.0.0", 0},
        {"-cv 8 7.99", 1},
        {"-ep secret", 0, "password=E3819057F6696609\n"},
        {"-ep secret -pk 5E91B2F7-0D3A-6C", 0, "password=E3819057F6696609\n"},
        {"-ep secret -pk short", 31},
        {"-ep", 0},
        {"-e 10 >/dev/full", 29},
    });
    const string usage = run(BRISLET " -help -h").output;
    EXPECT_EQ(usage.find("\n\nBrislet. Version "), 0u);
    EXPECT_NE(usage.find("Using for dumping:\nbrislet -h host-name"), string::npos);
}

TEST_F(BrisletTest, ReadsItsCommandLine) {
    const auto write = [this](const char* name, const string& text) {
        replace_file(folder + '/' + name, text);
    };
    write("login", replaced("-h\n 127.0.0.1 \r\n-p\r\nPORT\r\n\r\n-al\nbrislet\n-u\nadmin\n-pw\nsecret",
                            "PORT", port));
    write("twin", "-a\n0 \n-at\n9\n-d  \n-fn\n  name  \n-flk\nname\n-flv\nTwin\n");
    write("blank", "-a\n0\n-at\n9\n-d\n-flk\nname\n-flv\nTwin \n");
    write("empty", "");
    write("nested", "-c\nempty\n");
    write("half", "-a\n");
    write("letter", "-a\n1x\n");
    write("zero", string("-a\n102\n-at\n9\n-fn\noptions#log#verb\0ose\n-fv\ntrace\n", 48));
    check({
        {"$IN", 31},
        {"$IN -a 101 -at 9 -fn state", 31},
        {"$IN -a 101 -at 9 -fn state -fn name", 31},
        {"$IN -a 101 -at 9 -fn state -s -fv 2", 31},
        {"$IN -a 101 -at 9 -d -fn state -fv 2", 31},
        {"$IN -a 101 -at 9 -d -d", 31},
        {"$IN -a 101 -at 9 -d -s -s", 31},
        {"$IN -at 9 -a 101 -d", 31},
        {"$IN -a 1x -at 9 -d", 31},
        {"$IN -a 4294967397 -at 9 -d", 31},
        {"$IN -a 101 -at 9 -d -fn", 31},
        {"$IN -a 101 -at 9 -d -fn -fn", 31},
        {"$IN -a 101 -at 9 -d -fn ''", 31},
        {"$IN -a 101 -at 9 -d -unknown x", 31},
        {"$IN -a 101 -at 9 -d -flk name", 31},
        {"$IN -a 101 -at 9 -d -flk name -flk port", 31},
        {"$IN -a 101 -at 9 -flk name -flv x", 31},
        {"-d", 31},
        {"-fn name -fv x", 31},
        {"$TO -pk 5E91B2F7-0D3A-6C -pw secret -lv -e", 31},
        {"$TO -epw E3819057F669660 -lv", 31},
        {"$TO -epw E3819057F669660x -lv", 31},
        {"$TO -pw E3819057F6696609 -pk short -lv", 31},

        {"$IN -a '101 ' -at 9 -d -fn name", 0, HEAD(101) "name=Sales\n"},
        {"-ep $IN -cv -a 102 -at 9 -d -fn name", 0, HEAD(102) "name=Twin\n"},
        {"$TO -epw E3819057F6696609 -a 102 -at 9 -fn state -fv 1", 0},
        {"$TO -pw E3819057F6696609 -pk 5E91B2F7-0D3A-6C -a 102 -at 9 -fn state -fv 1", 0},
        {"$TO -pk 5E91B2F7-0D3A-6C -pw E3819057F6696609 -a 102 -at 9 -fn state -fv 1", 3},
        {"$IN -a 102 -at 9 -d -fn name -a 103 -at 9 -d -fn name", 0,
         HEAD(102) "name=Twin\n" HEAD(103) "name=twin\n"},
        {"$IN -t 9 -a 102 -at 9 -d -fn name $TO -t 9 -a 103 -at 9 -d",
         3,  // whoever names all inherits nothing
         HEAD(102) "name=Twin\n"},

        {"-c $DIR/login -c $DIR/twin", 0, HEAD(102) "name=Twin\n"},
        {"-c $DIR/login -c $DIR/blank", 10},
        {"-c $DIR/missing", 28},
        {"-c $DIR/nested", 32},
        {"-c $DIR/half", 32},
        {"-c $DIR/letter", 31},
        {"-c $DIR/login -c $DIR/zero", 32},
        {"-c $DIR/login -lv -unknown x", 32},
        {"-c $DIR/empty $IN -unknown x", 31},
    });
}

TEST_F(BrisletTest, DumpsWholeObjects) {
    check({{"$IN -a 101 -at 9 -d", 0, expected("application.txt").c_str()},
           {"$IN -a 0 -at 10 -d", 0, expected("hosts.txt").c_str()}});
}

TEST_F(BrisletTest, DumpsFieldsAndFindsObjects) {
    check({
        {"$IN -a 101 -at 9 -d -fn WORKdirectory -fn STARTUPtype -fn PassWord -fn serverInfo#PORT", 0,
         HEAD(101) "workDirectory=/opt/sales\nSTARTUPtype=0\npassword=********\nserverInfo#port=4100\n"},
        {"$IN -a 101 -at 9 -d -fn options#outer -fn options#outer#inner#key -fn options#LOG#verbose", 0,
         HEAD(101) "options#outer#inner#key=value\noptions#outer#password=shown\n"
                   "options#outer#inner#key=value\noptions#LOG#verbose=\n"},
        {"$IN -a 101 -at 9 -d -fn options#outer#password#x -fn name", 11, HEAD(101) "name=Sales\n"},
        {"$IN -a 102 -at 9 -d -fn options -fn serverInfo -fn serverInfo#port -fn tenantDBIDs", 0,
         HEAD(102) "options=\nserverInfo=\nserverInfo#port=\n"},
        {"$IN -a 101 -at 9 -d -fn name -fn nothing -fn type", 33, HEAD(101) "name=Sales\n"},
        {"$IN -a 101 -at 9 -d -fn portInfos", 33, HEAD(101)},
        {"$IN -a 101 -at 9 -d -fn Options#log#verbose", 33, HEAD(101)},
        {"$IN -a 101 -at 9 -d -fn options#", 31, HEAD(101)},

        {"$IN -a 999 -at 9 -d", 10},
        {"$IN -a 101 -at 11 -d", 27},
        {"$IN -a 0 -at 9 -d -flk name -flv Twin -fn name", 0, HEAD(102) "name=Twin\n"},
        {"$IN -a 0 -at 9 -d -flk app_type -flv 53 -fn name", 0, HEAD(2) "name=brislet\n"},
        {"$IN -a 0 -at 9 -d -flk app_type -flv x", 38},
        {"$IN -a 0 -at 9 -d -flk 'local:ncase(name)' -flv twin -fn name", 0, HEAD(103) "name=twin\n"},
        {"$IN -a 0 -at 9 -d -flk 'local:ncase(name)' -flv TWIN -fn name", 40},
        {"$IN -a 0 -at 9 -d -flk 'local:ncase(name)' -flv SALES -fn name", 0, HEAD(101) "name=Sales\n"},
        {"$IN -a 0 -at 9 -d -flk 'local:ncase(name)' -flv x", 10},
        {"$IN -a 0 -at 9 -d -flk 'local:ncase(name' -flv x", 41},
        {"$IN -a 0 -at 9 -d -flk 'remote:ncase(name)' -flv x", 41},
        {"$IN -a 0 -at 9 -d -flk 'local:case(name)' -flv x", 42},
        {"$IN -a 0 -at 9 -d -flk 'local:ncase(name)' -flv x -flk 'local:ncase(name)' -flv x", 43},
        {"$IN -lv", 0,
         "serverVersion=8.5.1.0\nschemaVersion=8.5.0\nlocaleVersion=8.5.2\n-\n"
         "packageVersion1=8.5.1\npackageStatus1=1\npackageDateTime1=2024-05-01\n-\n"
         "packageVersion2=8.5.2\npackageStatus2=0\npackageDateTime2=\n-\n-\n"},
    });
}

TEST_F(BrisletTest, WritesAFileForEachField) {
    const auto dump = [this](const string& arguments) {
        return run("env -C " + folder + " " BRISLET " $IN -a 101 -at 9 -d -s " + arguments);
    };
    const auto file = [this](const string& field) {
        return read_whole_file(folder + "/127.0.0.1#" + port + "#9#101#" + field + ".fld")
            .value_or("missing");
    };
    const string old = folder + "/127.0.0.1#" + port + "#9#101#options.fld";
    replace_file(old, "which everybody can read");
    std::ifstream reader(old);
    EXPECT_EQ(dump("").code, 0);
    EXPECT_EQ(string(std::istreambuf_iterator(reader), {}), "which everybody can read");
    for (const auto& each : std::filesystem::directory_iterator(folder))
        if (each.path().extension() == ".fld") {
            EXPECT_EQ(each.status().permissions(), std::filesystem::perms(0600)) << each.path();
        }
    EXPECT_EQ(file("workDirectory"), "/opt/sales");
    EXPECT_EQ(file("options"),
              "log#verbose=standard\nlog#file/name=a b\nmessages#debug_level=3\n"
              "outer#inner#key=value\nouter#password=shown\n");
    EXPECT_EQ(file("userProperties"), "userProperties=\n");
    EXPECT_EQ(file("tenantDBIDs"), "tenantDBIDs=1\ntenantDBIDs=4294967295\n");
    EXPECT_EQ(file("serverInfo"), "hostDBID=10\nport=4100\nbackupServerDBID=102\ntimeout=10\nattempts=1");

    std::filesystem::remove(folder + "/127.0.0.1#" + port + "#9#101#name.fld");
    std::filesystem::create_directory(folder + "/127.0.0.1#" + port + "#9#101#name.fld");
    const Result result = dump("-fn name -fn options#log#file/name");
    EXPECT_EQ(result.code, 29);
    EXPECT_EQ(result.output, "");
    EXPECT_EQ(file("options#log#file_name"), "a b");
}

TEST_F(BrisletTest, ChangesObjects) {
    serve("[application 104]\nname=Doubled\noptions#log#LEVEL=old\noptions#log#level=older");
    check({
        {"$IN -a 101 -at 9 -fn STATE -fv 2 -fn version -fv 9 -fn options#LOG#VERBOSE -fv trace "
         "-fn options#messages#debug-level -fv 0 -fn options#new#deep#key -fv -1 -fn options##top -fv x "
         "-fn Annex#section#key -fv y -fn flexibleProperties#a#b -fv z",
         0},
        {"$IN -a 101 -at 9 -d -fn state -fn version -fn options -fn userProperties -fn flexibleProperties", 0,
         HEAD(101) "state=2\nversion=9\noptions#log#file/name=a b\noptions#log#verbose=trace\n"
                   "options#messages#debug_level=0\noptions#outer#inner#key=value\noptions#outer#password="
                   "shown\n"
                   "options#new#deep#key=-1\noptions#top=x\nuserProperties#section#key=y\nflexibleProperties="
                   "\n"},
        {"$IN -a 104 -at 9 -fn options#log#Level -fv new", 0},
        {"$IN -a 104 -at 9 -d -fn options", 0, HEAD(104) "options#log#LEVEL=new\n"},
        {"$IN -a 10 -at 10 -fn SVKPort -fv 5001 -fn annex#a#b -fv c -fn options#a#b -fv c", 0},
        {"$IN -a 10 -at 10 -d -fn svkport -fn userProperties", 0,
         "host:127.0.0.1#port:PORT#type:10#dbid:10\nSVKPort=5001\nuserProperties#security#tls=1\n"
         "userProperties#a#b=c\n"},
        {"$IN -a 101 -at 9 -fn state -fv on", 16},
        {"$IN -a 101 -at 9 -fn name -fv x", 35},
        {"$IN -a 101 -at 9 -fn options#key -fv x", 35},
        {"$IN -a 101 -at 9 -fn option#log#verbose -fv x", 35},
        {"$IN -a 101 -at 9 -fn options#outer#inner -fv x", 36},
        {"$IN -a 101 -at 9 -fn options#outer#password#key -fv x", 36},
        {"$IN -a 999 -at 9 -fn state -fv 1", 10},
        {"$IN -a 101 -at 11 -fn state -fv 1", 27},
    });
}

TEST_F(BrisletTest, TellsWhatTheServerRefuses) {
    constexpr int reads = 10, changes = 8, registers = 3, packages = 94;
    const string lists = "-lv", dumps = "-a 101 -at 9 -d", updates = "-a 101 -at 9 -fn state -fv 2";
    const struct {
        int message, error;
        string operation;
        int code;
    } cases[] = {
        {registers, 1, lists, 1},        {registers, 2, lists, 2},       {registers, 4, lists, 3},
        {registers, 5, lists, 4},        {reads, 6, dumps, 5},           {registers, 0x220907, lists, 6},
        {registers, 0x590907, lists, 7}, {registers, 0x0A07, lists, 34}, {registers, 9, dumps, 8},
        {registers, 9, updates, 9},      {reads, 9, updates, 8},         {changes, 9, updates, 9},
        {packages, 9, lists, 9},         {reads, 10, dumps, 10},         {changes, 11, updates, 11},
        {changes, 12, updates, 12},      {changes, 13, updates, 13},     {changes, 14, updates, 14},
        {changes, 16, updates, 15},      {changes, 17, updates, 16},     {changes, 18, updates, 17},
        {changes, 19, updates, 18},      {changes, 20, updates, 19},     {changes, 21, updates, 20},
        {changes, 22, updates, 21},      {changes, 25, updates, 22},     {changes, 26, updates, 23},
        {changes, 28, updates, 24},      {changes, 29, updates, 25},     {changes, 31, updates, 26},
        {changes, 32, updates, 27},      {changes, 15, updates, 34},     {registers, 41, lists, 34},
    };
    for (const auto& each : cases) {
        serve("[refuse]\n" + std::to_string(each.message) + '=' + std::to_string(each.error));
        EXPECT_EQ(run(BRISLET " $IN " + each.operation).code, each.code) << each.error;
    }
    EXPECT_EQ(run("env -u VTRX_CFG_KEY " BRISLET " $IN -lv").code, 22);
    service.reset();
    EXPECT_EQ(run(BRISLET " $IN -lv").code, 1);
}

TEST_F(BrisletTest, SpeaksUtf8WithAServerThatWantsIt) {
    serve("encoding=2");
    setenv("VTRX_TRANSLOCALCP", "de_DE.ISO-8859-1", 1);
    const string login = BRISLET " -h 127.0.0.1 -p " + port + " -al brislet -u j\xFCrgen -pw geheim ";
    const Result result = run(login +
                              "-a 101 -at 9 -fn commandLine -fv M\xFCll -fn options#\xFC#k -fv \xE4 "
                              "-a 101 -at 9 -d -fn commandLine -fn options#\xC3\xBC#k");
    EXPECT_EQ(result.code, 0);
    EXPECT_EQ(result.output, HEAD(101) "commandLine=M\xC3\xBCll\noptions#\xC3\xBC#k=\xC3\xA4\n");
}

TEST_F(BrisletTest, EndsWhenTheServerIsSilentOrTheUserWantsIt) {
    const auto listener = Peer::listening();
    const string silent = " -p " + std::to_string(listener->port()) + " -lv";

    EXPECT_EQ(run("env --block-signal=ALRM " BRISLET " $IN -t 0 -lv").code, 30);
    const Result late = run(BRISLET " $IN -a 102 -at 9 -d -fn name -t 1" + silent);
    EXPECT_EQ(late.code, 30);
    EXPECT_EQ(late.output, HEAD(102) "name=Twin\n") << "what was printed before is not lost";
    listener->accepted();

    Program brislet(BRISLET " $IN" + silent);
    const auto connection = listener->accepted();
    const string arguments =
        read_whole_file("/proc/" + std::to_string(brislet.id()) + "/cmdline").value_or("");
    EXPECT_NE(arguments.find("admin"), string::npos);
    EXPECT_EQ(arguments.find("secret"), string::npos) << "all users of the machine can read this";
    brislet.signal(SIGINT);
    EXPECT_EQ(brislet.exit_code(20000), 37);
}

TEST_F(BrisletTest, ChangesAHubThatRuns) {
    const int free_port = Peer::listening_apart()->port();  // before others start, who would keep it open
    serve("encoding=2", std::to_string(free_port));
    Program hub(HUB " -host 127.0.0.1 -app Sales -port " + port);
    const auto hub_says = [&](const string& text) {
        return wait_until([&] { return hub.said(text); }) || (ADD_FAILURE() << hub.said(), false);
    };
    ASSERT_TRUE(hub_says("Application started"));
    EXPECT_EQ(run(BRISLET " $IN -a 101 -at 9 -fn options#log#VERBOSE -fv debug "
                          "-a 101 -at 9 -fn options#messages#Debug-Level -fv 2")
                  .code,
              0);
    EXPECT_TRUE(hub_says("Debug level has been set to the value 2"));
    hub.signal(SIGTERM);
    EXPECT_EQ(hub.exit_code(20000), 0);
}

}  // namespace
