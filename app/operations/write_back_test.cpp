// Edited copies on their way back into an archive that others may have changed meanwhile.

#include "app/operations/write_back.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/move_entries.h"
#include "app/operations/release_tab.h"
#include "app/operations/work_copies.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

namespace {

class WriteBack : public FolderTest {
protected:
    std::string makeZip(const std::vector<std::pair<std::string, std::string>>& entries) {
        std::string names;
        for (const auto& [name, text] : entries) {
            std::ofstream(folder / name) << text;
            names += " " + name;
        }
        EXPECT_EQ(run("rm -f a.zip && zip -q a.zip" + names), 0);
        return folder / "a.zip";
    }
    // Of all entries, in their order.
    std::string texts() {
        EXPECT_EQ(run("unzip -p a.zip > texts"), 0);
        std::string line;
        std::getline(std::ifstream(folder / "texts") >> std::ws, line);
        return line;
    }
    int run(const std::string& command) { return std::system(("cd '" + folder.string() + "' && " + command).c_str()); }

    CKAVORODoc document{AskBeforeRelease};
};

}  // namespace

TEST_F(WriteBack, OfSeveralEntriesWithOneNameOnlyTheOpenedOneChanges) {
    const std::string archive = makeZip({{"doc", "one|"}, {"do2", "two|"}, {"x", "x|"}, {"do3", "three"}});
    ASSERT_EQ(run("LC_ALL=C sed -i 's/do[23]/doc/g' a.zip"), 0);
    ASSERT_TRUE(document.openArchive(archive));
    TabData& tab = document.current();
    const uint32_t second = tab.entries->findNext(tab.entries->find("doc"));
    const std::vector<std::string> copies = OpenedCopies(document, {second, tab.entries->findNext(second)});
    ASSERT_EQ(copies.size(), 2u);
    for (const char* text : {"edited", "and edited again"}) {
        std::ofstream(copies[0]) << text << "|";
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(texts(), "one|" + std::string(text) + "|x|three");
    }
    EXPECT_EQ(std::ifstream(copies[1]).get(), 't') << "each has a copy of its own";
}

TEST_F(WriteBack, ARenamedEntryTakesItsEditedCopyBack) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text|"}, {"x", "x"}})));
    TabData& tab = document.current();
    const std::string copy = OpenedCopies(document, {tab.entries->find("doc")}).at(0);
    ASSERT_TRUE(RenameEntry(document, tab, {.path = "doc"}, "letter"));
    for (const char* text : {"edited", "and edited again"}) {
        std::ofstream(copy) << text << "|";  // the editor knows the old name only
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(texts(), std::string(text) + "|x");
        EXPECT_EQ(run("unzip -l a.zip letter > texts"), 0);
    }
}

TEST_F(WriteBack, NothingGoesIntoAnArchiveThatOthersChanged) {
    const struct {
        std::string change, left;
    } cases[] = {
        {"mv a.zip old.zip", ""},
        {"printf newer > doc && zip -q a.zip doc", "newer"},
        {"printf x > x && zip -q a.zip x && zip -qd a.zip doc", "x"},
        {"printf x > x && zip -q a.zip x", "editedx"},  // which does not concern the edited one
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.change);
        const std::string archive = makeZip({{"doc", "text"}});
        ASSERT_TRUE(document.openArchive(archive));
        const std::string copy = OpenedCopies(document, {document.current().entries->find("doc")}).at(0);
        std::ofstream(copy) << "edited";
        ASSERT_EQ(run(one.change), 0);
        ScriptedUser user({{Button::Yes}, {Button::No}});  // into the archive, but not elsewhere
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        EXPECT_EQ(IsThere(archive) ? texts() : "", one.left);
        EXPECT_TRUE(IsThere(copy));
        EXPECT_TRUE(document.closeTab(document.current()));
        EXPECT_EQ(user.said.size(), one.left == "editedx" ? 1u : 2u);
    }
}

TEST_F(WriteBack, AnEditThatWasRefusedIsNotShownAgain) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    TabData& tab = document.current();
    const auto open = [&] { return OpenedCopies(document, {tab.entries->find("doc")}).at(0); };
    const std::string first = open();
    std::ofstream(first) << "edited";
    ScriptedUser user({{Button::No}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(std::ifstream(open()).get(), 't') << "what the archive holds";
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(user.said.size(), 1u);
    std::ofstream(first) << "saved once more";  // the editor still has it
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(texts(), "saved once more");
}

TEST_F(WriteBack, AnEditThatGaveWayToAnotherFileIsNotSaved) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));  // the folder has a file of that name
    const std::string copy = OpenedCopies(document, {document.current().entries->find("doc")}).at(0);
    std::ofstream(copy) << "edited";
    OpenedItem& item = document.current().openedItems.at(0);
    WhenDialogOpens([&](QWidget* offer) {
        WhenDialogOpens([&](QWidget* chooser) {
            WhenDialogOpens([](QWidget* overwrite) { Press(overwrite, Button::No); });
            auto* dialog = qobject_cast<QFileDialog*>(chooser);
            ASSERT_TRUE(dialog);
            dialog->setDirectory(ToQString(folder));
            dialog->selectFile(ToQString(folder));
            dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
        });
        Press(offer, Button::Yes);
    });
    EXPECT_FALSE(OfferToSaveElsewhere("?", {&item}));
    EXPECT_TRUE(item.isEdited());
    ScriptedUser user({ScriptedUser::Answer{Button::No}});
    EXPECT_TRUE(document.closeTab(document.current()));
}
