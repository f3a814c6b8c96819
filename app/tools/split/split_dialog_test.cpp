/*
 * Drives the real dialog through its numbered controls, and RunSplit directly where the disk
 * matters. show() makes the source file, opens the dialog and runs the steps of a test while it is
 * open; ScriptedUser answers the message boxes and keeps what they said. Large sources are made by
 * resize_file, which sets a length without writing the data.
 */
#include "app/tools/split/split_dialog.h"

#include <QComboBox>
#include <QDropEvent>
#include <QLabel>
#include <QMenu>
#include <QMimeData>
#include <QSpinBox>

#include "app/core/file_urls.h"
#include "app/core/scripted_user.h"
#include "app/tools/split/control_numbers.h"
#include "app/tools/split/run_split.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

namespace {

constexpr uint64_t KB = 1024, MB = KB * KB;

class SplitDialog : public FolderTest {
protected:
    // The dialog for a file of that size. It is closed when the steps have left it open.
    bool show(uint64_t size, const std::function<void()>& steps) {
        // resize_file needs a file that exists, so an empty one is written first.
        write(file, "");
        fs::resize_file(file, size);
        // Set up before the dialog is opened, since ShowSplitDialog returns only after it has
        // closed.
        WhenDialogOpens([&](QWidget* opened) {
            dialog = opened;
            steps();
            if (dialog->isVisible()) Press(dialog, Button::Cancel);
        });
        return ShowSplitDialog(nullptr, {file, folder / "out", true});
    }
    // The scripted user lives for this one press, so the result holds only the messages that it
    // caused.
    std::vector<QString> pressOk(std::deque<ScriptedUser::Answer> answers = {}) const {
        const ScriptedUser user(std::move(answers));
        Press(dialog, SplitControl::Split);
        return user.said;
    }
    QSpinBox* count() const { return Control<QSpinBox>(dialog, SplitControl::Size); }
    QString size() const {
        return count()->text() + Control<QPushButton>(dialog, SplitControl::Unit)->text().remove('&');
    }
    QString pieces() const { return Control<QLabel>(dialog, SplitControl::PieceCount)->text(); }

    const fs::path file = folder / "a.zip";
    QWidget* dialog = nullptr;
};

}  // namespace

// The source has 3 MB and 512 bytes. In pieces of 1 MB that is three full ones and a fourth of
// 0.50KB; in pieces of 713 KB it is four, which take 2,852 KB, and a fifth with the remaining
// 220.5 KB.
TEST_F(SplitDialog, TellsWhatASizeWillGive) {
    show(3 * MB + 512, [&] {
        EXPECT_EQ(size(), "1MB");
        EXPECT_EQ(pieces(), Tr(Str::SplitPieceCount, 4, "0.50KB"));
        Press(dialog, SplitControl::Unit);
        EXPECT_EQ(size(), "1,024KB");
        Control<QPushButton>(dialog, SplitControl::MediaSizes)->menu()->actions().front()->trigger();
        EXPECT_EQ(size(), "713KB");
        EXPECT_EQ(pieces(), Tr(Str::SplitPieceCount, 5, "220KB"));
        // One below the least size of 128 KB. OK then only puts 128 into the box and says so; a
        // second press would be needed to split.
        count()->setValue(127);
        EXPECT_EQ(pieces(), Tr(Str::SplitSizeTooSmall));
        EXPECT_EQ(pressOk(), std::vector{Tr(Str::SplitSizeTooSmall)}) << "nothing is split in a size that nobody chose";
        EXPECT_EQ(size(), "128KB");
        count()->stepDown();
        EXPECT_EQ(size(), "128KB");
        // 4,000 KB is more than the whole file, which leaves a single piece.
        count()->setValue(4000);
        EXPECT_EQ(pieces(), Tr(Str::SplitNotNeeded));
        EXPECT_EQ(pressOk(), std::vector{Tr(Str::SourceSmallerThanSplitSize)});
    });
    show(2048 * MB, [&] { EXPECT_EQ(pieces(), Tr(Str::SplitPieceCount, 2, "1,048,576KB")); });
}

// Each press of OK gets one step further: the folder is refused, then made, then the number of
// pieces is too high, then a file is in the way, and at last the split is done.
TEST_F(SplitDialog, StaysOpenUntilTheFileIsSplit) {
    const fs::path out = folder / "out";
    const bool isSplit = show(1000 * MB, [&] {
        EXPECT_EQ(pressOk({{Button::No}}), std::vector{Tr(Str::FolderMissingCreateQuestion, out.native())});
        EXPECT_EQ(pressOk({{Button::Yes}}).back(), Tr(Str::TooManyPieces));
        EXPECT_TRUE(fs::is_empty(out));

        // Shrunk behind the dialog's back. The split works only because checkSource reads the size
        // again: 2 MB in pieces of 1 MB.
        fs::resize_file(file, 2 * MB);
        write(out / "a.002", "mine");
        EXPECT_EQ(pressOk({{Button::No}}), std::vector{Tr(Str::ExistsOverwriteQuestion, "a.002")});
        EXPECT_EQ(read(out / "a.002"), "mine");
        EXPECT_TRUE(dialog->isVisible());
        EXPECT_TRUE(pressOk({{Button::Yes}}).back().contains("'a.sh'"));
        EXPECT_FALSE(dialog->isVisible());
    });
    EXPECT_TRUE(isSplit);
    EXPECT_EQ(fs::file_size(out / "a.002"), MB);
    EXPECT_EQ(ReadHistory({"SplitDirHistory", "File%d"}), std::vector{(out / "").native()});
}

// With a.001 in the way all pieces must find room before it is deleted. The five bytes that it
// would free do not help a source twice as large as the free space, so the refusal comes even
// before the question about replacing.
TEST_F(SplitDialog, AnOlderSplitStaysWhereTheNewOneFindsNoRoom) {
    const uint64_t room = fs::space(folder).available;
    write(file, "");
    fs::resize_file(file, 2 * room);
    write(folder / "a.001", "older");
    const ScriptedUser user({ScriptedUser::Answer{Button::No}});
    EXPECT_FALSE(RunSplit(nullptr, {.source = file, .folder = folder, .sourceSize = 2 * room, .pieceSize = room / 2}));
    EXPECT_EQ(user.said, std::vector{Tr(Str::NotEnoughDiskSpace)});
    EXPECT_EQ(read(folder / "a.001"), "older");
}

// /proc reports a capacity of 0, which counts as unknown and not as full. The split therefore
// starts and fails only when the first piece cannot be created.
TEST_F(SplitDialog, ADiskThatDoesNotTellItsSizeIsNotTakenForAFullOne) {
    const fs::path sizeless = "/proc";
    ASSERT_EQ(fs::space(sizeless).capacity, 0);
    write(file, std::string(2 * MB, 'x'));
    const ScriptedUser user;
    EXPECT_FALSE(RunSplit(nullptr, {.source = file, .folder = sizeless, .sourceSize = 2 * MB, .pieceSize = MB}));
    ASSERT_EQ(user.said.size(), 1);
    EXPECT_TRUE(user.said.front().startsWith(Tr(Str::CannotOpenForWriting))) << user.said.front().toStdString();
}

TEST_F(SplitDialog, TakesOneDroppedFileOrFolderAndNeverMovesIt) {
    const auto drop = [&](const QList<QUrl>& urls) {
        QMimeData data;
        data.setUrls(urls);
        const Qt::DropActions actions = Qt::CopyAction | Qt::MoveAction;
        // Shift asks for a move and the source would allow it, yet the dialog must answer with a
        // copy.
        QDragEnterEvent enter({5, 5}, actions, &data, Qt::LeftButton, Qt::ShiftModifier);
        QApplication::sendEvent(dialog, &enter);
        if (!enter.isAccepted()) return Qt::IgnoreAction;
        QDropEvent release({5, 5}, actions, &data, Qt::LeftButton, Qt::ShiftModifier);
        QApplication::sendEvent(dialog, &release);
        return release.dropAction();
    };
    const fs::path other = folder / "sub/other.bin";
    write(other, std::string(300 * KB, 'x'));
    show(3 * MB, [&] {
        EXPECT_EQ(drop({FileUrl(other), FileUrl(file)}), Qt::IgnoreAction);
        EXPECT_EQ(drop({FileUrl(other)}), Qt::CopyAction);
        // The new file of 300 KB brings a new proposal of 128 KB: two full pieces and one of 44
        // KB.
        EXPECT_EQ(pieces(), Tr(Str::SplitPieceCount, 3, "44KB"));
        EXPECT_EQ(drop({FileUrl(other.parent_path())}), Qt::CopyAction);
        EXPECT_EQ(Control<QComboBox>(dialog, SplitControl::Folder)->currentText(), ToQString(folder / "sub/"));
    });
}

TEST_F(SplitDialog, DoesNotOpenForAFileBelowTheLeastSize) {
    write(file, "small");
    const ScriptedUser user;
    EXPECT_FALSE(ShowSplitDialog(nullptr, {file, folder, true}));
    EXPECT_EQ(user.said, std::vector{Tr(Str::FileTooSmallToSplit)});
}
