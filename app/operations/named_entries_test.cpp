// Of entries with one name, and after changes by others, commands mean those that the user has seen.

#include <gtest/gtest.h>

#include <QMessageBox>
#include <QMimeData>
#include <filesystem>

#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/delete_entries.h"
#include "app/operations/move_entries.h"
#include "app/operations/named_entries.h"
#include "app/operations/take_transfer.h"
#include "app/operations/transfer_data.h"
#include "app/views/entry_names.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

// Each test starts with a fresh a.zip that holds "first", three times "doc" and "sub/late", shown
// in `document`. `other` stands for a second window that changes the same archive or receives from
// it. Entries of one name are told apart by their sizes, which is why the files differ in length.
class NamedEntries : public testing::Test {
protected:
    void SetUp() override {
        fs::remove_all(folder);
        fs::create_directories(folder);
        WriteProfileInt({"Option", "CompressMsg"}, 1);
        WriteProfileInt({"Option", "Update"}, 0);
        // "doc" three times, with 1, 2 and 3 bytes.
        shell(
            "mkdir sub && echo text > first && echo more > sub/late && printf 1 > do1 && printf 22 > do2 && "
            "printf 333 > do3 && zip -q a.zip first do1 do2 do3 sub/late && LC_ALL=C sed -i 's/do[123]/doc/g' a.zip");
        // The names in the zip were overwritten with others of the same length, so its offsets
        // still hold and it opens like any other.
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    }
    // The settings would otherwise stay in the profile for the tests that run next.
    void TearDown() override {
        DeleteProfileValue({"Option", "CompressMsg"});
        DeleteProfileValue({"Option", "Update"});
    }

    // A failed command ends only this helper: the assertion is noted as a failure, but the calling
    // test goes on.
    void shell(const std::string& line) const {
        ASSERT_EQ(std::system(("cd '" + folder.string() + "' && (" + line + ") >/dev/null").c_str()), 0) << line;
    }
    // An entry with this path and size has to be in the listing, because the search has no other
    // end.
    static std::vector<ArcName> named(const TabData& tab, const std::string& path, int64_t size) {
        uint32_t entry = tab.entries->find(path);
        while ((*tab.entries)[entry].size != size) entry = tab.entries->findNext(entry);
        return SelectedNames(*tab.entries, {entry});
    }
    // The sizes come in the order in which the listing gives entries of that name; no such entry
    // gives an empty list.
    static std::vector<int64_t> sizes(const TabData& tab, const std::string& path) {
        std::vector<int64_t> sizes;
        for (uint32_t entry = tab.entries->find(path); entry != ArcEntryMap::None; entry = tab.entries->findNext(entry))
            sizes.push_back((*tab.entries)[entry].size);
        return sizes;
    }
    // The source is a.zip by its path, whichever tab shows it. The target is left for the test to
    // set.
    Transfer transfer(const std::vector<ArcName>& entries, bool move) const {
        Transfer transfer;
        transfer.archive = folder / "a.zip";
        transfer.entries = entries;
        transfer.move = move;
        return transfer;
    }
    // As it reaches another program.
    static Transfer sent(const Transfer& transfer) {
        // Writing all formats out and reading them back leaves only what survives as data, with no
        // pointer to the tab of origin.
        const TransferData own(transfer, {}, nullptr);
        QMimeData data;
        for (const QString& format : own.formats()) data.setData(format, own.data(format));
        return ReadTransfer(data);
    }

    const fs::path folder = fs::temp_directory_path() / "named";  // what lies in a work folder counts as not saved
    CKAVORODoc document{[](const CKAVORODoc&, TabData&, ArcOperation&) { return true; }};
    CKAVORODoc other{[](const CKAVORODoc&, TabData&, ArcOperation&) { return true; }};  // another window
};

}  // namespace

// The names are taken while "first" is still there. Once the other window has deleted it,
// everything behind moves up by one: the "doc" of 2 bytes was the third entry and is now the
// second, and the third is the one with 3 bytes. A lookup by position alone would take that one.
TEST_F(NamedEntries, TheRightOneGoesMovesAndArrivesAfterOthersHaveGone) {
    TabData& tab = document.current();
    const std::vector<ArcName> second = named(tab, "doc", 2), first = named(tab, "first", 5);
    // One answer for each of the two deletions, in `other` and at the end in `document`.
    ScriptedUser user({{Button::Yes}, {Button::Yes}});
    ASSERT_TRUE(other.openArchive(tab.path));
    ASSERT_TRUE(DeleteEntries(other, nullptr, other.current(), first));

    // This window has not looked at the archive since.
    TabData& target = document.addTab();
    shell("echo x > x && zip -q b.zip x");
    ASSERT_TRUE(document.openArchive(folder / "b.zip", target));
    Transfer copy = transfer(second, false);
    copy.target = {Transfer::Target::InArchive, &target, "in"};
    EXPECT_TRUE(TakeTransfer(document, nullptr, copy));
    EXPECT_EQ(sizes(target, "in/doc"), std::vector<int64_t>{2});

    EXPECT_TRUE(MoveEntries(document, nullptr, tab, second, "sub", false));
    EXPECT_EQ(sizes(tab, "sub/doc"), std::vector<int64_t>{2});
    EXPECT_EQ(sizes(tab, "doc"), (std::vector<int64_t>{1, 3}));
    EXPECT_TRUE(DeleteEntries(document, nullptr, tab, named(tab, "doc", 3)));
    EXPECT_EQ(sizes(tab, "doc"), std::vector<int64_t>{1});
    // Only the deletions asked something, so the copy and the move went through without a message.
    EXPECT_EQ(user.said.size(), 2u);
}

TEST_F(NamedEntries, AllOfOneNameArriveBeforeTheyLeave) {
    TabData& tab = document.current();
    std::vector<ArcName> all;
    for (const int64_t size : {1, 2, 3}) all.push_back(named(tab, "doc", size).front());
    shell("echo x > x && zip -q b.zip x");
    ASSERT_TRUE(other.openArchive(folder / "b.zip"));
    Transfer cut = sent(transfer(all, true));
    // Entries with the same name have not been merged on the way.
    ASSERT_EQ(cut.entries.size(), 3u);
    cut.target = {Transfer::Target::InArchive, &other.current(), ""};
    const ScriptedUser user;
    EXPECT_TRUE(TakeTransfer(other, nullptr, cut)) << "in another window";
    // The first keeps its name and the others get numbers in the order in which they were cut, so
    // that none replaces another.
    for (const auto& [name, size] : {std::pair("doc", 1), std::pair("doc (1)", 2), std::pair("doc (2)", 3)})
        EXPECT_EQ(sizes(other.current(), name), std::vector<int64_t>{size});
    // The other window has changed a.zip on disk, and this tab still has the listing from before.
    document.refreshIfChanged(tab);
    EXPECT_TRUE(sizes(tab, "doc").empty());
    EXPECT_TRUE(user.said.empty()) << user.said.front().toStdString();
}

// On the way only one of them has the name's place, and the original of the other would have no copy.
TEST_F(NamedEntries, AFolderWithTwoEntriesOfOneNameDoesNotLeave) {
    shell("echo newest > sub/lat2 && zip -q a.zip sub/lat2 && LC_ALL=C sed -i 's/lat2/late/g' a.zip");
    shell("echo x > x && zip -q b.zip x");
    TabData& tab = document.current();
    ASSERT_TRUE(document.refreshIfChanged(tab) && other.openArchive(folder / "b.zip"));
    // The folder is selected, not the two entries in it, so the doubled name turns up only among
    // its contents.
    Transfer cut = transfer(SelectedNames(*tab.entries, {tab.entries->find("sub")}), true);
    cut.target = {Transfer::Target::InArchive, &other.current(), ""};
    ScriptedUser user;
    EXPECT_FALSE(TakeTransfer(other, nullptr, cut));
    EXPECT_EQ(user.said.size(), 2u) << "which name it is, and that nothing was added";
    document.refreshIfChanged(tab);
    // Both originals are still there: "more" and "newest" with their line ends make 5 and 7 bytes.
    EXPECT_EQ(sizes(tab, "sub/late"), (std::vector<int64_t>{5, 7}));
    EXPECT_EQ(other.current().entries->size(), 1u);
}

// The selection is broken up into single entries before the archive changes. Afterwards "first" is
// another entry and drops out, "sub/new" was never among them, and only "sub/late" is left to
// delete.
TEST_F(NamedEntries, WhatCameIntoTheirPlaceDoesNotGo) {
    TabData& tab = document.current();
    const std::vector<ArcName> taken =
        EachEntryOf(*tab.entries, SelectedNames(*tab.entries, {tab.entries->find("sub"), tab.entries->find("first")}));
    shell("echo newer > first && echo new > sub/new && zip -q a.zip first sub/new");
    ASSERT_TRUE(document.refreshIfChanged(tab));
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(DeleteEntries(document, nullptr, tab, StillThere(*tab.entries, taken)));
    // This is "newer" with its line end; the 5 bytes of "text" would mean the old entry.
    EXPECT_EQ(sizes(tab, "first"), std::vector<int64_t>{6});
    EXPECT_EQ(sizes(tab, "sub/new"), std::vector<int64_t>{4});
    EXPECT_TRUE(sizes(tab, "sub/late").empty());
}

// A cut picture gets another name before it is pasted, and the next one gets the name that is free now.
TEST_F(NamedEntries, AnOlderOneThatWasGivenTheNameStaysButANewVersionGoes) {
    // Both files are dated 2020, long before the archive is listed. The time is what tells a
    // renamed older file from one that was edited after the listing.
    shell(
        "echo cut > 1 && echo other > 2 && touch -d 2020-01-01 1 2 && rm a.zip && zip -q a.zip 1 2 && zip -q b.zip 2");
    TabData& tab = document.current();
    ASSERT_TRUE(document.refreshIfChanged(tab) && other.openArchive(folder / "b.zip"));
    Transfer cut = transfer(named(tab, "1", 4), true);
    cut.target = {Transfer::Target::InArchive, &other.current(), ""};
    ScriptedUser user;
    // "1" is now the former "2", still dated 2020. It was written before the listing, so it can't
    // be a newer version of what was cut.
    shell("mv 1 3 && mv 2 1 && rm a.zip && zip -q a.zip 1 3");
    EXPECT_FALSE(TakeTransfer(other, nullptr, cut));
    EXPECT_EQ(user.said.size(), 1u) << "which one has changed";
    document.refreshIfChanged(tab);
    EXPECT_EQ(sizes(tab, "1"), std::vector<int64_t>{6});

    // This "1" is written now, after the listing, and is the only one of its name, so it counts as
    // the new version of the cut entry.
    shell("echo edited > 1 && zip -q a.zip 1");
    EXPECT_TRUE(TakeTransfer(other, nullptr, cut));
    EXPECT_EQ(sizes(other.current(), "1"), std::vector<int64_t>{7});
    document.refreshIfChanged(tab);
    EXPECT_TRUE(sizes(tab, "1").empty());
}

// The link gives a.zip a second path, so comparing the paths as text would not show that source
// and target are one archive.
TEST_F(NamedEntries, AMoveOntoItselfLosesNothing) {
    shell("ln -s a.zip link.zip");
    ASSERT_TRUE(other.openArchive(folder / "link.zip"));
    Transfer cut = sent(transfer(named(document.current(), "first", 5), true));
    cut.target = {Transfer::Target::InArchive, &other.current(), ""};
    {
        const ScriptedUser user;
        EXPECT_FALSE(TakeTransfer(other, nullptr, cut));
        EXPECT_EQ(user.said, std::vector{Tr(Str::SourceAndTargetFolderSame, "first")});
    }
    // The new archive takes the place of the one that the entry is from.
    ASSERT_TRUE(other.startNewArchive(other.current(), ArchiveTypeCode::Zip));
    // The dialog is given a bare file name below, which has to end up in the test's folder.
    WriteProfileString({"Folders", "SaveDir"}, folder.native());
    // Both handlers have to be set before the dialogs open, as these run inside `TakeTransfer`.
    // The one for the question is set before the click on Save that brings it up.
    WhenDialogOpens([](QWidget* window) {
        auto* dialog = qobject_cast<QFileDialog*>(window);
        WhenDialogOpens([](QWidget* question) {
            qobject_cast<QMessageBox*>(question)->button(QMessageBox::Yes)->click();  // replace it
        });
        dialog->selectFile("a.zip");
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
    });
    EXPECT_TRUE(TakeTransfer(other, nullptr, cut));
    EXPECT_EQ(other.current().path, folder / "a.zip");
    EXPECT_EQ(sizes(other.current(), "first"), std::vector<int64_t>{5});
    // The new archive holds the moved entry alone. Deleting the original afterwards would have hit
    // this very entry, as both have the same path now.
    EXPECT_EQ(other.current().entries->size(), 1u);
    DeleteProfileValue({"Folders", "SaveDir"});
}
