/*
 * Checks the way from a menu choice to the main program's command line, without starting a
 * program. Each choice of the table goes out and back through ChoiceArguments and
 * ReadChoiceArguments and then through RequestFor, whose words and places are compared as one
 * text. Further tests cover selections from several folders and the names proposed for new
 * folders.
 */
#include "shell/commands/command_lines.h"

#include <gtest/gtest.h>

namespace {

using enum MenuCommand;

TEST(MenuCommands, EachBecomesItsRequest) {
    // A trailing "?" stands for a request whose items travel in a list file. The points given to
    // Open and ExtractHere leave no trace in the expected text, while QuickExtract's becomes
    // "/point:100:200".
    const std::pair<MenuChoice, std::string> cases[] = {
        {{.command = Open, .point = {{1, 2}}}, ""},
        {{.command = QuickExtract, .point = {{100, 200}}}, "-e /point:100:200 "},
        {{.command = ExtractHere, .point = {{0, 200}}}, "-e /from "},
        {{.command = ExtractIntoNewFolder, .folder = "/to /del"}, "-e /m /to /del/new "},
        {{ExtractEach}, "-we ?"},
        {{ExtractEachHere}, "-weh /n /from ?"},
        {{ExtractEachIntoFolders}, "-weh /from ?"},
        {{CreateArchive, Key::Shift}, "-a /new "},
        {{CreateDefaultHere, Key::Shift}, "-a /h /from "},
        {{.command = CreateDefaultHere, .keys = Key::Control, .deleteSources = true}, "-a /h /ct /del /from "},
        {{.command = CreateFormatHere, .format = CompressFormat::SevenZip, .encrypt = true}, "-a /h /P /A:22 /from "},
        {{.command = CreateFormatHere, .keys = Key::Control, .format = CompressFormat::Lzh, .single = true},
         "-c- /ext /A:0 /from "},
        {{List}, "-clp /d "},
        {{List, Key::Control}, "-clp "},
        {{List, Key::Shift}, "-clp /d /v "},
        {{ConvertZip, Key::Shift}, "-ED "},
        {{Hash, Key::Control}, "-crc16 "},
    };
    for (const auto& [choice, expected] : cases) {
        EXPECT_EQ(ReadChoiceArguments(ChoiceArguments(choice)), choice) << expected;
        const MainRequest request = RequestFor(choice, {"/from/a.zip"}, "new").value();
        std::string text;
        for (const auto& words : {request.words, request.places}) {
            // A blank follows every word, so a request without words or places gives "" and one
            // with the single word "-clp" gives "-clp ".
            for (const std::string& word : words) text += word + ' ';
        }
        EXPECT_EQ(text + (request.listed ? "?" : ""), expected);
    }
    EXPECT_FALSE(ReadChoiceArguments({"extract", "--unknown"}));
}

// "/beside" takes the part of a target folder when the paths lie in different folders and
// something is made of each of them, so no place is given. An explicit folder, as for the dragged
// items, wins over it.
TEST(MenuCommands, WhatIsMadeOfEachItemLiesBesideItAlsoFromSeveralFolders) {
    const std::vector<std::string> found = {"/2023/a.zip", "/2023/b.zip", "/2024/a.zip"};
    const MainRequest beside = RequestFor({ExtractEachIntoFolders}, found).value();
    EXPECT_EQ(beside.words, (std::vector<std::string>{"-weh", "/beside"}));
    EXPECT_TRUE(beside.places.empty());
    const MainRequest packed = RequestFor({.command = CreateDefaultHere, .single = true}, found).value();
    EXPECT_EQ(packed.words, (std::vector<std::string>{"-c-", "/beside"}));
    EXPECT_TRUE(packed.places.empty());
    EXPECT_FALSE(RequestFor({CreateDefaultHere}, found)->places.empty()) << "one archive lies beside the first item";
    const MainRequest dragged = RequestFor({.command = ExtractEachHere, .folder = "/to"}, found).value();
    EXPECT_EQ(dragged.places, std::vector<std::string>{"/to"});
}

TEST(MenuCommands, ANewFolderIsNamedAfterItsArchive) {
    // With Ctrl, "Photos 2023" is cut before "20" and loses the blank that is left. "2023Photos"
    // would lose everything and so stays whole, and a name with nothing before its extensions
    // becomes "newarc".
    const std::tuple<const char*, unsigned, const char*> cases[] = {
        {"/archive.TAR.gz", 0, "archive"},
        {"/Photos2023.zip", 0, "Photos2023"},
        {"/Photos 2023.zip", Key::Control, "Photos"},
        {"/2023Photos.zip", Key::Control, "2023Photos"},
        {"/...zip", 0, "newarc"},
    };
    for (const auto& [archive, keys, name] : cases) EXPECT_EQ(NewFolderName(archive, keys), name);
}

}  // namespace
