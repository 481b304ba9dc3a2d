#include "foundation/containers/linklistex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using testing::ElementsAre, testing::IsEmpty;

struct Named {
    virtual ~Named() = default;
    std::string name;
};
struct Port : Named, LINKITEM {  // the link lies behind other data
    explicit Port(const char* port_name) { name = port_name; }
};

std::vector<std::string> names(const LINKLISTEX<Port>& ports) {
    std::vector<std::string> found;
    for (Port* port = nullptr; (port = ports.EnumItem(port));) found.push_back(port->name);
    EXPECT_EQ(static_cast<size_t>(ports.ItemCount()), found.size());
    return found;
}

TEST(LinkList, QueuesItemsAndTakesAnyOut) {
    LINKLISTEX<Port> ports;
    Port a("a"), b("b"), c("c");
    EXPECT_EQ(ports.GetItem(), nullptr);
    EXPECT_THAT(names(ports), IsEmpty());

    for (Port* port : {&a, &b, &c}) EXPECT_EQ(ports.AppendItem(port), port);
    EXPECT_EQ(ports.RemoveItem(&c), &c);
    EXPECT_EQ(ports.RemoveItem(&c), nullptr);
    EXPECT_EQ(ports.FindItem(&c), nullptr);
    EXPECT_EQ(ports.FindItem(&b), &b);
    ports.AddItem(&c);  // behind what is the last now
    EXPECT_THAT(names(ports), ElementsAre("a", "b", "c"));

    for (Port* port : {&a, &b, &c}) {
        EXPECT_EQ(ports.PeekItem(), port);
        EXPECT_EQ(ports.GetItem(), port);
    }
    EXPECT_EQ(ports.GetItem(), nullptr);
    ports.AppendItem(&b);
    EXPECT_EQ(ports.RemoveItem(&b), &b);
    ports.AppendItem(&a);
    EXPECT_THAT(names(ports), ElementsAre("a"));
}

TEST(LinkList, EngineWorksAtBothEnds) {
    _LINKLIST list;
    LINKITEM a, b, c, d;
    _PutListItem(&list, &b);
    _PutListItem(&list, &a);
    _InsertListItem(&list, &d, &b);
    _InsertListItem(&list, &c, &b);
    EXPECT_EQ(_PrevListItem(&list, &a), nullptr);
    EXPECT_EQ(_PrevListItem(&list, &b), &a);
    EXPECT_EQ(_PrevListItem(&list, nullptr), nullptr);
    for (LINKITEM* item : {&d, &c, &b, &a}) EXPECT_EQ(_GetEndItem(&list), item);
    EXPECT_EQ(_GetEndItem(&list), nullptr);

    _AppendListItem(&list, nullptr);
    AppendListItem(nullptr, &a);
    EXPECT_EQ(GetListItem(nullptr), nullptr);
    EXPECT_EQ(RemoveListItem(&list, nullptr), nullptr);
    EXPECT_EQ(_ItemCount(&list), 0);
}

}  // namespace
