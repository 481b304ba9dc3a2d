/*
 * Tests how read_description turns the text of a description into objects or complaints. Good text
 * is read, and text_of packs the object that comes out, so that its fields can be looked for in a
 * string. Bad text must fill `wrong` with the complaints in the order of the lines. The last test
 * reads the file that EXAMPLE names and must find nothing wrong in it.
 */
#include "standins/configuration_service/description.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "configuration/cfgdesc.h"
#include "configuration/codec/cfgpack.h"
#include "foundation/files/whole_file.h"

using namespace quorvane;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The object as a printable text.
std::string text_of(const ServedObject& object) {
    // The code type is a setting that outlasts the call, so CFGPackCode2 is set below for whatever
    // packs next.
    ConfSetPackCodeType(CFGPackCode1);
    char* packed = PackCfgObjectToStringEx(object.item.get(), object.type, 0);
    const std::string text = packed;
    free(packed);
    ConfSetPackCodeType(CFGPackCode2);
    return text;
}

}  // namespace

// Each case is one section with its lines, and pieces that the packed object must hold. The first
// "=" parts name and value, so "options#a#b=c=d" stores "c=d" under b. "resources#5,9" comes twice
// and leads to one element, with objectDBID 5 and objectType 9, while "5,10" makes a second.
// "serverInfo=" makes the record with its defaults, such as timeout=10.
TEST(Description, LeadsEachLineToItsField) {
    const struct {
        const char* section;
        const char* lines;
        std::vector<const char*> fields;
    } cases[] = {
        {"host 7",
         "OSinfo#OStype=4\nSVKPort=5000",
         {"DBID=7,name=NIL,", "OSinfo={OStype=4,OSversion=NIL}", "address=NIL", "state=1", "SVKPort='5000'"}},
        {"Application 7",
         "options=\nserverInfo=\ntenantDBIDs=1\ntenantDBIDs=2147483647\nstartupTimeout=-5",
         {"options=()", "serverInfo={hostDBID=0,port=NIL,backupServerDBID=0,timeout=10,attempts=1}",
          "tenantDBIDs=[1,2147483647]", "startupTimeout=-5,shutdownTimeout=90"}},
        {"application 7",
         "options#a#b=c=d\noptions#a#c=\noptions#e=f\noptions#g#h#i=j",
         {"options=(a=(b='c=d',c=''),e='f',g=(h=(i='j')))"}},
        {"application 7",
         "portInfos#default#port=1\nportInfos#other=\nportInfos#default#connProtocol=addp",
         {"portInfos=[{id='default',port='1',transportParams=NIL,connProtocol='addp'",
          "{id='other',port=NIL"}},
        {"application 7",
         "resources#5,9#description=a\nresources#5,10#description=b\nresources#5,9#charField1=c",
         {"objectDBID=5,objectType=9,description='a',charField1='c'",
          "objectDBID=5,objectType=10,description='b',charField1=NIL"}},
        {"agentgroup 7",
         "groupInfo#name=a\nagentDBIDs=1",
         {"groupInfo={DBID=7,tenantDBID=0,name='a'", "agentDBIDs=[1]"}},
        {"folder 7", "ownerID#DBID=8", {"DBID=7,", "ownerID={CSID=0,DBID=8,type=0}"}},
    };
    for (const auto& [section, lines, fields] : cases) {
        std::vector<std::string> wrong;
        const Description read = read_description("[" + std::string(section) + "]\n" + lines, wrong);
        // Ends the test when a line was refused, as at(0) below counts on an object.
        ASSERT_THAT(wrong, ElementsAre()) << lines;
        for (const char* field : fields) EXPECT_THAT(text_of(read.objects.at(0)), HasSubstr(field)) << lines;
    }
}

TEST(Description, NamesEachWrongLine) {
    std::vector<std::string> wrong;
    read_description(R"([settings]
protocol=12
key=abc
colour=red
[refuse]
8=x
[packages]
8.5=new
[application 7]
name=a
name=b
nam=a
name#a=b
type=a
state=99999999999
serverInfo=1
options=1
options#a=1
options#a#b=1
options#c##=1
appServerDBIDs#b#id=1
appServerDBIDs#5=1
tenantDBIDs=x
DBID=8
[hosts 7]
[host 0]
[host]
[APPLICATION 7]
)",
                     wrong);
    const std::vector<const char*> reasons = {
        "line 2, [settings] protocol: its value is a number from 300 to ",
        "line 3, [settings] key: a key has 32 hexadecimal digits",
        "line 4, [settings] colour: no such setting, but version, schema",
        "line 6, [refuse] 8: a message and an error word are numbers",
        "line 8, [packages] 8.5: its value is a status and a date",
        "line 11, [application 7] name: this has a value already",
        "line 12, [application 7] nam: no field \"nam\" here, but DBID, name, ",
        "line 13, [application 7] name#a: the path must end at \"name\"",
        "line 14, [application 7] type: \"a\" is no number, or out of range",
        "line 15, [application 7] state: \"99999999999\" is no number, or out of range",
        "line 16, [application 7] serverInfo: the path must go on, with hostDBID, ",
        "line 17, [application 7] options: the path must go on, with a section and a key",
        "line 19, [application 7] options#a#b: \"a\" has a value, so it is no section",
        "line 20, [application 7] options#c##: an empty step in the path",
        "line 21, [application 7] appServerDBIDs#b#id: the path must go on with the key of an element: "
        "appServerDBID",
        "line 22, [application 7] appServerDBIDs#5: the path must go on, with appServerDBID, connProtocol, ",
        "line 23, [application 7] tenantDBIDs: \"x\" is no number, or out of range",
        "line 24, [application 7] DBID: this has a value already",
        "line 25, [hosts 7]: no such section; an object is written as [host 201]",
        "line 26, [host 0]: no such section",
        "line 27, [host]: no such section",
        "line 28, [APPLICATION 7]: this object is there already",
    };
    // The sizes must agree before the loop, which reads both lists with one index. StartsWith
    // leaves open how the long lists of names go on.
    ASSERT_EQ(wrong.size(), reasons.size()) << testing::PrintToString(wrong);
    for (size_t i = 0; i < wrong.size(); i++) EXPECT_THAT(wrong[i], testing::StartsWith(reasons[i]));
}

// The suffix s keeps the zero byte and what follows it; a plain literal would end at
// "userProperties#" when made a string.
TEST(Description, NamesTheLineWithAZeroByte) {
    std::vector<std::string> wrong;
    read_description("[host 7]\nname=a\nuserProperties#\0#b=c\n"s, wrong);
    EXPECT_THAT(wrong, ElementsAre("line 3: a zero byte"));
}

TEST(Description, UnderstandsItsExample) {
    std::vector<std::string> wrong;
    // A file that can't be read becomes an empty text; the search for application 101 then fails
    // the test.
    const Description read = read_description(read_whole_file(EXAMPLE).value_or(""), wrong);
    EXPECT_THAT(wrong, ElementsAre());
    EXPECT_NE(read.find(CFGApplication, 101), nullptr);
}
