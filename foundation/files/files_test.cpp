#include "foundation/files/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <string>

#include "foundation/testing.h"

using namespace quorvane;

namespace {

class Files : public testing::Test {
protected:
    std::string make(const char* name, const std::string& content) {
        const std::string path = folder + "/" + name;
        std::ofstream(path, std::ios::binary) << content;
        return path;
    }
    static std::string content(const std::string& path) {
        std::ostringstream text;
        text << std::ifstream(path, std::ios::binary).rdbuf();
        return text.str();
    }

    const TempFolder own_folder;
    const std::string& folder = own_folder.path();
};

TEST_F(Files, CopyAndAppend) {
    const std::string a = make("a", "old\r\n"), b = make("b", "new"), missing = folder + "/missing";
    EXPECT_EQ(fappend(a.c_str(), b.c_str()), 0);
    EXPECT_EQ(content(a), "old\r\nnew");
    EXPECT_EQ(fcopy(a.c_str(), b.c_str()), 0);
    EXPECT_EQ(content(a), "new");
    EXPECT_EQ(fcopy(missing.c_str(), b.c_str()), 0);
    EXPECT_EQ(fexists(missing.c_str()), 0);
    EXPECT_EQ(fdelete(missing.c_str()), 0);
    EXPECT_EQ(fexists(missing.c_str()), -1);

    // Whatever can't be copied leaves the target as it was.
    EXPECT_EQ(fcopy(a.c_str(), missing.c_str()), -1);
    EXPECT_EQ(fcopy((folder + "/no/folder").c_str(), b.c_str()), -2);
    std::filesystem::create_symlink(a, folder + "/link");
    EXPECT_EQ(fcopy((folder + "/link").c_str(), a.c_str()), -2);
    EXPECT_EQ(fappend(a.c_str(), a.c_str()), -2);
    EXPECT_EQ(content(a), "new");
    EXPECT_EQ(fcopy("/dev/full", a.c_str()), -4);
    EXPECT_EQ(fcopy("", a.c_str()), -1);
}

TEST_F(Files, FolderIsReadAgainAfterARewind) {
    make("a", "");
    make("b", "");
    GDIR* dir = g_opendir(folder.c_str());
    ASSERT_TRUE(dir);
    for (int round = 0; round < 2; round++) {
        std::multiset<std::string> names;
        while (const GDIRENT* entry = g_readdir(dir)) names.insert(entry->d_name);
        EXPECT_EQ(names, (std::multiset<std::string>{".", "..", "a", "b"}));
        g_rewinddir(dir);
    }
    EXPECT_EQ(g_closedir(dir), 0);
    EXPECT_EQ(g_closedir(nullptr), -1);
    EXPECT_EQ(g_opendir((folder + "/missing").c_str()), nullptr);
}

TEST_F(Files, MissingFoldersAreMade) {
    const std::string inner = folder + "/new/inner/";
    EXPECT_EQ(make_folder(inner), 0);
    EXPECT_TRUE(std::filesystem::is_directory(inner));
    const timespec in_2041[] = {{2240000000, 0}, {2240000000, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, inner.c_str(), in_2041, 0), 0);
    EXPECT_EQ(make_folder(inner), 0);
    EXPECT_EQ(make_folder(make("file", "") + "/inner"), -1);
    EXPECT_EQ(errno, ENOTDIR);
    EXPECT_EQ(make_folder(""), -1);
}

TEST_F(Files, ChecksumLeavesLineEndsOut) {
    const struct {
        std::string content;
        size_t skip;
        unsigned crc;
    } known[] = {
        {"123456789", 0, 0xCBF43926},
        {"1234\r\n56789\n", 0, 0xCBF43926},
        {"CRC=1234\n123456789", 9, 0xCBF43926},
        {std::string("The hub\r\nkeeps every\nalarm\r\n\0\xff end", 34), 0,
         0x378dc6cb},  // from a gzip trailer
        {"123", 4, 0xFFFFFFFF},
        {"\r\n", 0, 0xFFFFFFFF},
    };
    for (const auto& [text, skip, crc] : known)
        EXPECT_EQ(fget_crc(make("sum", text).c_str(), skip), crc) << testing::PrintToString(text);
    EXPECT_EQ(fget_crc((folder + "/missing").c_str(), 0), 0xFFFFFFFF);
}

TEST(FileNames, PartsOfAPath) {
    const struct {
        const char *path, *folder, *name, *extension;
    } known[] = {
        {"/var/log/app.log", "/var/log/", "app", "log"},
        {"/tmp/x.tar.gz", "/tmp/", "x.tar", "gz"},
        {"/a.b/c", "/a.b/", "c", ""},
        {"name.", "", "name", ""},
        {nullptr, "", "", ""},
    };
    for (const auto& [path, folder, name, extension] : known) {
        char parts[3][21];
        safe_parse_file_name(path, parts[0], parts[1], parts[2], 20);
        EXPECT_STREQ(parts[0], folder);
        EXPECT_STREQ(parts[1], name);
        EXPECT_STREQ(parts[2], extension);
    }
    char cut[5];
    EXPECT_EQ(safe_get_file_name("/tmp/x.tar.gz", cut, 4), 8u);
    EXPECT_STREQ(cut, "x.ta");
    EXPECT_EQ(safe_get_file_ext("/tmp/x.tar.gz", cut, 4), 2u);
    EXPECT_STREQ(cut, "gz");
}

TEST(FileNames, SpoolFiles) {
    char prefix[100], other[100], cut[5];
    g_generate_spoolfileprefix(prefix, "queue", sizeof prefix);
    g_generate_spoolfileprefix(other, "queue", sizeof other);
    EXPECT_EQ(std::string(prefix).size(), 5u + 1 + 36);
    EXPECT_STRNE(prefix, other);
    g_generate_spoolfileprefix(cut, "queue", sizeof cut);
    EXPECT_STREQ(cut, "queu");
    g_generate_spoolfilename(other, "q", 12);
    EXPECT_STREQ(other, "q-12.qsp");
}

}  // namespace
