#include "common/files/ini_file.h"

#include <gtest/gtest.h>

#include "common/files/wide_text.h"

TEST(IniFile, ReadsOldFilesAndWritesTheNormalForm) {
    IniFile file = IniFile::fromBytes("lost=1\n[One]\n; note\n Name = \x93\xFA\x96\x7B \n\n\nname=second\n[Two]\nA=\n");
    EXPECT_EQ(file.get("ONE", "name"), "日本");
    EXPECT_EQ(file.get("Two", "A", "unset"), "");
    EXPECT_EQ(file.get("Two", "B", "unset"), "unset");
    EXPECT_TRUE(file.remove("One", "NAME"));
    file.set("One", "Name", "本");
    file.renameSection("two", "Three");
    EXPECT_EQ(file.toBytes(), WideTextToBytes(u"[One]\r\n; note\r\nName=本\r\n\r\n[Three]\r\nA=\r\n"));
    EXPECT_EQ(IniFile::fromBytes(std::string("\xFE\xFF\0[\0S\0]\0\n\0k\0=\0v", 16)).get("S", "k"), "v");
}

TEST(IniFile, ValuesComeBackAsTheyWere) {
    const std::filesystem::path path = std::filesystem::temp_directory_path() / "values.ini";
    for (const char* value : {" blanks ", "\"quoted\"", "two\r\n[Lines]", "\xFF😀", ";=x"}) {
        std::error_code reason;
        std::optional<IniFile> file = IniFile::load(path, reason);
        ASSERT_TRUE(file);
        file->set("S", "key", value);
        ASSERT_TRUE(file->save(path, reason));
        EXPECT_EQ(IniFile::load(path, reason)->get("S", "key"), value);
    }
}
