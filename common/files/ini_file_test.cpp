/*
 * Checks reading, writing and refusing of INI files, first on bytes in memory and then through
 * files in the temporary folder. The expected form is spelled as UTF-16 and turned into bytes by
 * WideTextToBytes, so that the exact output is compared.
 */
#include "common/files/ini_file.h"

#include <gtest/gtest.h>

#include <fstream>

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
    // The length is given because the text holds zero bytes: 2 for the mark and 14 for seven
    // characters.
    EXPECT_EQ(IniFile::fromBytes(std::string("\xFE\xFF\0[\0S\0]\0\n\0k\0=\0v", 16)).get("S", "k"), "v");
}

TEST(IniFile, ValuesComeBackAsTheyWere) {
    const std::filesystem::path path = std::filesystem::temp_directory_path() / "values.ini";
    for (const char* value : {" blanks ", "\"quoted\"", "two\r\n[Lines]", "\xFF😀", ";=x"}) {
        std::error_code reason;
        // The first load may find no file and starts empty; the next ones read what the value
        // before left and replace it.
        std::optional<IniFile> file = IniFile::load(path, reason);
        ASSERT_TRUE(file);
        file->set("S", "key", value);
        ASSERT_TRUE(file->save(path, reason));
        EXPECT_EQ(IniFile::load(path, reason)->get("S", "key"), value);
    }
}

TEST(IniFile, OnlyTextWithSectionsIsReadAndSoMayBeSavedOver) {
    const std::filesystem::path path = std::filesystem::temp_directory_path() / "odd.ini";
    const std::string wide = WideTextToBytes(u"[S]\r\nkey=v\r\n");
    const std::pair<std::string, bool> cases[] = {
        {wide, true},
        {wide.substr(WideTextMark.size()), true},
        {"", true},
        {std::string(WideTextMark) + std::string("\r\0\n\0", 4), true},
        {std::string(512, '\0') + wide.substr(WideTextMark.size()), false},
        {wide + std::string(512, '\0'), false},
        {"SQLite format 3", false},
    };
    for (const auto& [bytes, isReadable] : cases) {
        std::ofstream(path, std::ios::binary) << bytes;
        std::error_code reason;
        EXPECT_EQ(IniFile::load(path, reason).has_value(), isReadable) << bytes.size();
        // Both ways: a readable file must not leave this error behind either.
        EXPECT_EQ(reason == std::errc::illegal_byte_sequence, !isReadable);
    }
}
