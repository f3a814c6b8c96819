// Drops, cut, copy and paste, as other programs and the mouse bring them to the window.

#include "app/frame/archive_transfers.h"

#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QClipboard>
#include <QDropEvent>
#include <QMenu>
#include <QMimeData>
#include <QTimer>
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>
#include <utility>

#include "app/core/application.h"
#include "app/core/file_urls.h"
#include "app/core/scripted_user.h"
#include "app/document/running.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_bar.h"
#include "app/operations/drop_files.h"
#include "app/operations/save_as.h"
#include "app/operations/store_files.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/operations/write_back.h"
#include "app/views/entry_names.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/name_field.h"
#include "common/files/copy_origin.h"
#include "common/files/times.h"
#include "common/files/work_folders.h"
#include "common/look/at_work.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/qt_insides.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

// Each test starts with a visible window that shows one.zip with docs/a.txt, other/b.txt and
// readme. The tests send Qt's drag events or trigger commands, let the queued work run with
// settle, and then look at the entries of the current tab and at the disk. Dialogs are answered by
// the ScriptedUser; a test that handles a dialog itself has to reset him first.
class Transfers : public testing::Test {
protected:
    void SetUp() override {
        fs::remove_all(folder);
        write("in/docs/a.txt", "letter a");
        write("in/other/b.txt", "letter b");
        write("in/readme", "read me");
        archive = make("one.zip", ArchiveTypeCode::Zip);
        // With 1 files are added without a question. Tests about the question set it to 0
        // themselves, and TearDown deletes the value in either case.
        WriteProfileInt({"Option", "CompressMsg"}, 1);
        WriteProfileInt({"Option", "Update"}, 0);
        window.resize(900, 600);
        window.show();
        window.openArchives({archive});
        settle();
    }
    void TearDown() override {
        // Window and application still exist here, as members are destroyed only after TearDown.
        // What was cut in one test must not be on the clipboard of the next.
        QGuiApplication::clipboard()->clear();
        DeleteProfileValue({"Option", "CompressMsg"});
        DeleteProfileValue({"Option", "Update"});
    }

    // Makes the folders above the file and replaces a file that is there already. Gives the
    // absolute path, as the archive functions and URLs need it.
    std::string write(const std::string& path, const std::string& text) const {
        fs::create_directories((folder / path).parent_path());
        std::ofstream(folder / path, std::ios::binary) << text;
        return folder / path;
    }
    // Packs the three items as they are in "in" at the time of the call. A test that rewrites
    // in/readme first gets an archive with other contents.
    std::string make(const std::string& name, ArchiveTypeCode type) const {
        ArcOperation operation;
        const ArcFile file{.path = folder / name, .type = type};
        const std::vector<std::string> files = {folder / "in/docs", folder / "in/other", folder / "in/readme"};
        EXPECT_TRUE(StoreFiles(file, files, {}, operation).done());
        return file.path;
    }
    // Drops are carried out by a queued call, which may queue more. Ten rounds let these run one
    // after the other, but processEvents does not wait for what is not yet due.
    static void settle() {
        for (int turn = 0; turn < 10; ++turn) QCoreApplication::processEvents();
    }
    TabData& tab() { return window.document().current(); }
    uint32_t entry(const std::string& path) { return tab().entries->find(path); }
    bool has(const std::string& path) { return entry(path) != ArcEntryMap::None; }
    void trigger(Cmd command) {
        // A failed ASSERT leaves only this helper: the command is not triggered, but the test
        // itself goes on and may report more failures.
        ASSERT_TRUE(window.commands().action(command)->isEnabled());
        window.commands().action(command)->trigger();
        settle();
    }
    void saveAs(const std::string& name) {
        user.reset();  // who would close the dialog
        // The answer has to be prepared before the command, which does not return while its dialog
        // is open.
        ChooseInSaveDialog("", ToQString(folder / name));
        trigger(Cmd::SaveArchiveAs);
        ASSERT_EQ(tab().title, name);
        user.emplace();
    }
    static std::vector<std::string> filesOf(const QMimeData& data) {
        std::vector<std::string> files;
        for (const QUrl& url : data.urls()) files.push_back(LocalPath(url));
        return files;
    }
    static void setFiles(QMimeData& data, const std::vector<std::string>& files) {
        QList<QUrl> urls;
        for (const std::string& file : files) urls << FileUrl(file);
        data.setUrls(urls);
    }

    // The view's own events, with what the mouse carries. Gives what the other program is told.
    Qt::DropAction drop(QWidget& on, const QPoint& place, const QMimeData& data, Qt::KeyboardModifiers keys = {},
                        Qt::MouseButton button = Qt::LeftButton) {
        // Sends enter, move and drop in the order in which Qt delivers them. Copy and move are
        // both allowed, so the choice is up to the window.
        const Qt::DropActions all = Qt::CopyAction | Qt::MoveAction;
        QDragEnterEvent enter(place, all, &data, Qt::LeftButton, keys);
        QCoreApplication::sendEvent(&on, &enter);
        EXPECT_TRUE(enter.isAccepted()) << "nothing else would arrive";
        // Only the move tells of the button; the drop below has none, as it comes when the button
        // is up. A right drag is thus recognised only if the window has remembered it.
        QDragMoveEvent move(place, all, &data, button, keys);
        QCoreApplication::sendEvent(&on, &move);
        // With a real mouse no drop follows a refused move, so the test must not send one either.
        if (!move.isAccepted()) return Qt::IgnoreAction;
        QDropEvent event(place, all, &data, Qt::NoButton, keys);
        QCoreApplication::sendEvent(&on, &event);
        // The action is already fixed in the event. This lets the queued storing finish, so that a
        // test can look for the new entries at once.
        settle();
        return event.isAccepted() ? event.dropAction() : Qt::IgnoreAction;
    }
    QAbstractItemView& listView() { return *qobject_cast<QAbstractItemView*>(window.list().currentWidget()); }
    // The entry has to be in the folder that is shown, since only its rows have a place. The point
    // is relative to the viewport, to which the events are sent.
    QPoint placeInList(const std::string& path) {
        const int row = window.list().rows().rowOf(entry(path));
        return listView().visualRect(window.list().rows().index(row, 0)).center();
    }
    // An empty path stands for the top of the tree, the archive itself.
    QPoint placeInTree(const std::string& path) {
        const auto& folders = static_cast<const FolderTreeModel&>(*window.tree().model());
        return window.tree().visualRect(folders.indexOf(path.empty() ? ArcEntryMap::None : entry(path))).center();
    }
    // The data of a drag of these entries out of the current tab, without files. An empty list
    // stands for the whole archive. The caller has to keep the result until the drop is over.
    std::unique_ptr<TransferData> carried(const std::vector<std::string>& paths) {
        std::vector<uint32_t> entries;
        for (const std::string& path : paths) entries.push_back(entry(path));
        Transfer transfer;
        transfer.archive = tab().path;
        transfer.entries = SelectedNames(*tab().entries, entries);
        return std::make_unique<TransferData>(transfer, std::vector<std::string>(), nullptr);
    }

    // SetUp empties it, so no test can count on files of another.
    const fs::path folder = fs::temp_directory_path() / "transfers";
    std::string archive;
    // Has to stand before the window, which refers to it: members are built in this order and
    // destroyed in the reverse one.
    CKAVOROApp application;
    CMainFrame window{application};
    std::optional<ScriptedUser> user{std::in_place};  // closes what nobody foresaw
};

}  // namespace

TEST_F(Transfers, DroppedFilesGoIntoTheFolderUnderTheMouse) {
    // The name has a byte that is not valid UTF-8 and a literal "%20". Both have to survive the
    // way through a URL unchanged; decoding twice would turn the "%20" into a space.
    const std::string odd = write("out/\xFF new%20.txt", "new");
    QMimeData files;
    setFiles(files, {odd});
    QWidget& list = *listView().viewport();
    EXPECT_EQ(drop(list, placeInList("docs"), files), Qt::CopyAction);
    EXPECT_TRUE(has("docs/\xFF new%20.txt"));
    EXPECT_EQ(drop(list, placeInList("readme"), files), Qt::CopyAction) << "a file stands for the shown folder";
    EXPECT_TRUE(has("\xFF new%20.txt"));
    EXPECT_EQ(drop(*window.tree().viewport(), placeInTree("other"), files), Qt::CopyAction);
    EXPECT_TRUE(has("other/\xFF new%20.txt"));
    EXPECT_TRUE(fs::exists(odd));

    // Shift makes it a move, but the source is told "copy" and so leaves the file alone. The
    // window itself removes it after storing, which is why it is gone at the end.
    const std::string moved = write("out/moved.txt", "moved");
    setFiles(files, {moved});
    EXPECT_EQ(drop(list, placeInList("docs"), files, Qt::ShiftModifier), Qt::CopyAction)
        << "the other program must not delete what is not stored yet";
    EXPECT_TRUE(has("docs/moved.txt"));
    EXPECT_FALSE(fs::exists(moved));
}

// Under Wayland the event still has the Alt of Alt+Tab, with which the user went to the file manager.
TEST_F(Transfers, FilesStayWhenTheKeyWasHeldBeforeTheirDragUnderWayland) {
    const std::string file = write("out/kept.txt", "kept");
    QMimeData files;
    setFiles(files, {file});
    // Makes Qt report Wayland for the length of the drop. No key is really held and the event has
    // no source, so heldKeys finds no Alt either way and the drop stays a copy. The name is put
    // back at once, since it belongs to the whole process.
    const QString platform = std::exchange(*QGuiApplicationPrivate::platform_name, "wayland");
    drop(*listView().viewport(), placeInList("docs"), files, Qt::AltModifier);
    *QGuiApplicationPrivate::platform_name = platform;
    EXPECT_TRUE(has("docs/kept.txt"));
    EXPECT_TRUE(fs::exists(file));
}

TEST_F(Transfers, TheNameThatIsBeingTypedCountsBeforeADrop) {
    QMimeData files;
    setFiles(files, {write("out/new", "new")});
    // The first target is a neighbour of the renamed folder, the second that folder itself. In the
    // second round the path of the target has to follow from "docs" to "letters", or the file
    // would end up in a folder that has gone.
    for (const char* target : {"other", "docs"}) {
        window.list().editName(entry("docs"), "letters");
        EXPECT_FALSE(window.list().findChild<NameField*>()->acceptDrops()) << "it covers its folder";
        drop(*listView().viewport(), placeInList(target), files);
        EXPECT_TRUE(has("letters/a.txt") && !has("docs")) << target;
        // The comparison needs a std::string; two const char pointers would be compared by
        // address.
        EXPECT_TRUE(has(target == std::string("docs") ? "letters/new" : "other/new")) << target;
        // Gives the folder its old name back, so that the second round starts like the first.
        window.list().editName(entry("letters"), "docs");
        EXPECT_TRUE(NameField::finishTyping());
    }
}

// The first three drops must leave the archive as it is, as the same data are used for the fourth.
// "docs" on itself fails because the target lies within it; on readme, which stands for the shown
// top folder, and on the top of the tree it fails because it is there already.
TEST_F(Transfers, EntriesMoveInsideTheirArchiveButNotIntoThemselves) {
    QWidget &list = *listView().viewport(), &tree = *window.tree().viewport();
    const auto docs = carried({"docs"});
    EXPECT_EQ(drop(list, placeInList("docs"), *docs), Qt::IgnoreAction) << "into itself";
    EXPECT_EQ(drop(list, placeInList("readme"), *docs), Qt::IgnoreAction) << "where it is";
    EXPECT_EQ(drop(tree, placeInTree(""), *docs), Qt::IgnoreAction);
    EXPECT_EQ(drop(list, placeInList("other"), *docs), Qt::MoveAction);
    EXPECT_TRUE(has("other/docs/a.txt"));
    EXPECT_FALSE(has("docs"));
    const auto readme = carried({"readme"});
    // With Ctrl the entry is copied even inside its own archive, so it has to be found in both
    // places.
    EXPECT_EQ(drop(tree, placeInTree("other"), *readme, Qt::ControlModifier), Qt::CopyAction);
    EXPECT_TRUE(has("other/readme"));
    EXPECT_TRUE(has("readme"));
}

TEST_F(Transfers, TheWholeArchiveIsNotDroppedIntoItself) {
    // An empty list of entries stands for the whole archive, and mayArrive refuses it for each
    // folder of that archive.
    EXPECT_EQ(drop(*listView().viewport(), placeInList("docs"), *carried({})), Qt::IgnoreAction);
}

// A search hit, a whole archive or what comes from a site, also in another window: the question must not tell of a
// move.
TEST_F(Transfers, WhatIsMadeForADragIsCopiedAlsoWithShift) {
    std::error_code reason;
    // Made in a work folder of the program, the file should count as one without a place of its
    // own, so that Shift cannot turn the drop into a move.
    const std::string copy = CreateTempWorkFolder("opened", reason) / "hit.txt";
    std::ofstream(copy) << "hit";
    TransferData own({}, {copy}, nullptr);
    QMimeData others;
    setFiles(others, {copy});
    // Once as data of our own and once as plain URLs, as they come from another process. Each goes
    // into its own folder, so the second result cannot be mistaken for the first.
    for (const QMimeData* data : {static_cast<QMimeData*>(&own), &others}) {
        EXPECT_EQ(drop(*listView().viewport(), placeInList(data == &own ? "docs" : "other"), *data, Qt::ShiftModifier),
                  Qt::CopyAction);
        EXPECT_TRUE(has(data == &own ? "docs/hit.txt" : "other/hit.txt"));
        EXPECT_TRUE(fs::exists(copy));
    }
}

// Another window hears of the drop once the files are ready, when nobody holds a key any more.
TEST_F(Transfers, ShiftAtTheReleaseMovesEntriesToAnotherWindowAlsoWhenTheDropComesLate) {
    for (const bool heldShift : {false, true}) {
        const auto ours = carried({heldShift ? "docs/a.txt" : "readme"});
        // The wish to move is noted in the data itself. The drop below comes without any key, so
        // nothing else can tell of it.
        ours->setMove(heldShift);
        QMimeData theirs;
        // Copied format by format into a plain QMimeData, the data look like those of another
        // process: the cast to TransferData fails and only the formats count.
        for (const QString& format : ours->formats()) theirs.setData(format, ours->data(format));
        window.openArchives({make(heldShift ? "two.zip" : "three.zip", ArchiveTypeCode::Zip)});
        drop(*listView().viewport(), placeInList("other"), theirs);
        EXPECT_TRUE(has(heldShift ? "other/a.txt" : "other/readme"));
        window.openArchives({archive});
        // Back in the first archive, the entry has to be gone after the drag with Shift and still
        // there after the one without.
        EXPECT_EQ(has(heldShift ? "docs/a.txt" : "readme"), !heldShift);
    }
}

// While the files are made for the first who asks, others may ask, and a question may end the drag. They keep the names
// that they got, which must not lead to files that are half there.
TEST_F(Transfers, FilesThatAreBeingMadeForADragAreFoundByNobody) {
    // The second round destroys the data while they are being made, as a drag does that ends
    // during a question.
    for (const bool endsTheDrag : {false, true}) {
        std::error_code reason;
        const auto made = std::make_shared<TransferFolder>(tab(), reason);
        const std::string file = made->path + "/made";
        auto data = std::make_unique<TransferData>(Transfer(), std::vector<std::string>{file}, made);
        fs::path early;
        // Called when the data are read for the first time. It asks for the URLs again from
        // within, as another program could while the file is half written.
        data->makeWhenRead([&, asked = data.get()] {
            std::ofstream(file) << "half";
            ASSERT_EQ(asked->urls().size(), 1);
            early = LocalPath(asked->urls().front());
            // The name given out early must lead to nothing as long as the file is incomplete.
            EXPECT_FALSE(fs::exists(early));
            // Destroys the object whose data() is still running further up. That call has to
            // finish and give names all the same.
            if (endsTheDrag) data.reset();
        });
        const QMimeData& asked = *data;
        const QByteArray names = asked.data("text/uri-list");
        // If the drag has ended, the reader gets the early name, otherwise the final one.
        EXPECT_EQ(names, FileUrl(endsTheDrag ? early.string() : file).toEncoded() + "\r\n");
        // Whoever kept the early name has to reach the finished file with it.
        EXPECT_TRUE(IsSameFile(early, file));
    }
}

// Every entry that is dragged to another window passes the bars, which cannot take it. Qt tells a widget of the end
// only when it has let the drag in.
TEST_F(Transfers, ADragOfEntriesIsOverWhenItHasLeftTheWindow) {
    const auto docs = carried({"docs"});
    // A part of the window that takes nothing itself, the list, and the bar with the tabs.
    const std::initializer_list<QWidget*> places = {&window, listView().viewport(), window.findChild<CMyTabCtrl*>()};
    for (QWidget* const place : places) {
        QDragEnterEvent enter({1, 1}, Qt::CopyAction, docs.get(), Qt::LeftButton, {});
        QCoreApplication::sendEvent(place, &enter);
        EXPECT_TRUE(AtWork::isAnybody());
        QDragLeaveEvent leave;
        // Leave is sent only to a widget that has accepted the enter, as Qt does it. A place that
        // refused would get no leave, and the state that has just been seen would remain; so each
        // of the three has to let the drag in.
        if (enter.isAccepted()) QCoreApplication::sendEvent(place, &leave);
        EXPECT_FALSE(AtWork::isAnybody()) << place->metaObject()->className();
    }
}

TEST_F(Transfers, CtrlAtADropProposesEncryptionForANewArchive) {
    // The dialog is handled by the test itself below, so the scripted user must not close it
    // first.
    user.reset();
    trigger(Cmd::CloseArchive);
    QMimeData data;
    setFiles(data, {folder / "in/readme"});
    // Ctrl comes first, so that the second round also shows that its choice is not kept for the
    // next archive.
    for (const bool holdsCtrl : {true, false}) {
        // Stays empty if no dialog opens, and then equals neither true nor false, so the
        // expectation below fails.
        std::optional<bool> isProposed;
        WhenDialogOpens([&](QWidget* dialog) {
            constexpr int encryptBox = 1160;
            isProposed = Control<QAbstractButton>(dialog, encryptBox)->isChecked();
            dialog->close();
        });
        drop(*listView().viewport(), {50, 50}, data, holdsCtrl ? Qt::ControlModifier : Qt::NoModifier);
        EXPECT_EQ(isProposed, holdsCtrl);
    }
}

// The same archive goes two ways. On the list it passes through carryOut and use, which open it in
// a second tab; on a tab it is stored in that tab's archive, and the number of tabs stays at two.
TEST_F(Transfers, AnArchiveDroppedAloneIsOpenedUnlessItIsMeantForATab) {
    const std::string second = make("two.zip", ArchiveTypeCode::Zip);
    QMimeData files;
    setFiles(files, {second});
    drop(*listView().viewport(), placeInList("docs"), files);
    ASSERT_EQ(window.document().tabs().size(), 2u);
    EXPECT_EQ(tab().path, second);

    auto& bar = *window.findChild<CMyTabCtrl*>();
    drop(bar, bar.tabRect(0).center(), files);
    EXPECT_EQ(tab().path, archive);
    EXPECT_TRUE(has("two.zip"));
    EXPECT_EQ(window.document().tabs().size(), 2u);
}

TEST_F(Transfers, ADroppedLetterIsAdded) {
    // The contents are those of a zip archive, as in any docx, so only the name says that it is a
    // document. It has to be stored and not opened in a second tab.
    fs::copy_file(make("two.zip", ArchiveTypeCode::Zip), folder / "letter.docx");
    QMimeData files;
    setFiles(files, {folder / "letter.docx"});
    drop(*listView().viewport(), placeInList("docs"), files);
    EXPECT_EQ(window.document().tabs().size(), 1u);
    EXPECT_TRUE(has("docs/letter.docx"));
}

TEST_F(Transfers, CopiedEntriesAreFilesForOtherPrograms) {
    window.list().selectPaths({"docs", "readme"});
    trigger(Cmd::CopyEntries);
    const QMimeData& data = *QGuiApplication::clipboard()->mimeData();
    std::vector<std::string> files = filesOf(data);
    // Once sorted, the folder "docs" comes before "readme", on which the next lines rely.
    std::sort(files.begin(), files.end());  // the list may show them in any order
    ASSERT_EQ(files.size(), 2u);
    EXPECT_TRUE(fs::exists(files[0] + "/a.txt"));
    // "read me" has 7 bytes, so the file is complete and not just a name.
    EXPECT_EQ(fs::file_size(files[1]), 7u);
    // File managers read these formats as a word for copy or cut, followed by one URL per line.
    for (const char* format : {"x-special/gnome-copied-files", "x-special/mate-copied-files"})
        EXPECT_TRUE(data.data(format).startsWith("copy\nfile:///")) << format;
}

TEST_F(Transfers, WhatWasCopiedBeforeCannotBePastedWhileNewFilesAreMade) {
    QClipboard& clipboard = *QGuiApplication::clipboard();
    auto* old = new QMimeData;
    setFiles(*old, {write("out/old", "old")});
    clipboard.setMimeData(old);
    // Collects the number of URLs on the clipboard at each change.
    std::vector<qsizetype> offered;
    // Ends the connection when the test returns, as the lambda refers to local variables.
    const QObject watching;
    QObject::connect(&clipboard, &QClipboard::dataChanged, &watching,
                     [&] { offered.push_back(clipboard.mimeData()->urls().size()); });
    window.list().selectPaths({"readme"});
    trigger(Cmd::CopyEntries);
    // The clipboard has to change twice: first to data without files, then to the one that was
    // copied. Without the first step the old file could still be pasted while the new one is made.
    EXPECT_EQ(offered, (std::vector<qsizetype>{0, 1}));
}

TEST_F(Transfers, CutEntriesMoveOnceWhenPasted) {
    window.list().selectPaths({"readme"});
    trigger(Cmd::CutEntries);
    // After the cut the entry is only marked; it leaves its place with the paste.
    EXPECT_TRUE(tab().entries->marks[entry("readme")] & MarkCut);
    EXPECT_TRUE(has("readme"));
    window.openFolder(entry("docs"));
    trigger(Cmd::PasteFiles);
    EXPECT_TRUE(has("docs/readme"));
    EXPECT_FALSE(has("readme"));
    EXPECT_FALSE(tab().entries->marks[entry("docs/readme")] & MarkCut);
    // A cut is used up by its paste. Pasting again would look for an entry that is no longer
    // there.
    EXPECT_FALSE(window.commands().action(Cmd::PasteFiles)->isEnabled());
}

// Services that pack albums on the fly date all their pictures 1980, and cameras count from one.
TEST_F(Transfers, AnotherPictureOfTheSameNameAndTimeIsNoNewerOne) {
    const auto album = [&](const std::string& name, const std::string& text) {
        std::error_code trouble;
        // Both pictures get the earliest time that the DOS format can hold, so their times are
        // equal and say nothing about which is newer.
        EXPECT_TRUE(SetFileTimes(write("in/readme", text), FromDosTime(FirstDosTime), NoTime, trouble));
        return make(name, ArchiveTypeCode::Zip);
    };
    WriteProfileInt({"Zip32", "SetExtraTime"}, 0);  // the plain time alone
    // The sizes tell the two apart: "his" has 3 bytes, "her picture" 11.
    const std::string his = album("his.zip", "his"), hers = album("hers.zip", "her picture");
    DeleteProfileValue({"Zip32", "SetExtraTime"});
    constexpr int onlyNewer = 1;
    WriteProfileInt({"Option", "Update"}, onlyNewer);
    window.openArchives({hers});
    settle();
    window.list().selectPaths({"readme"});
    trigger(Cmd::CutEntries);
    window.openArchives({his});
    settle();
    trigger(Cmd::PasteFiles);
    // Equal times do not count as newer, so the picture in his archive stays. The cut one has then
    // not been stored and must not be removed from hers, which the last lines look at.
    EXPECT_EQ((*tab().entries)[entry("readme")].size, 3) << "his picture is nowhere else";
    window.openArchives({hers});
    settle();
    EXPECT_TRUE(has("readme")) << "it has not arrived";
}

// macOS keeps further data of "name" in "__MACOSX/._name" of an archive. When an entry moves to
// another folder, this companion has to get the matching new path, also for files inside a moved
// folder.
TEST_F(Transfers, WhatMacsKeepBesideAFileMovesWithIt) {
    write("in/__MACOSX/._readme", "fork");
    write("in/__MACOSX/docs/._a.txt", "fork of a");
    const std::vector<std::string> files = {folder / "in/docs", folder / "in/readme", folder / "in/__MACOSX"};
    for (const ArchiveTypeCode type : {ArchiveTypeCode::Zip, ArchiveTypeCode::SevenZip}) {
        ArcOperation operation;
        const std::string name = type == ArchiveTypeCode::Zip ? "zip" : "7z";
        ArcFile source{.path = folder / ("mac." + name), .type = type}, target{.path = make("two." + name, type)};
        ASSERT_TRUE(StoreFiles(source, files, {}, operation).done());
        window.openArchives({source.path});
        settle();
        window.list().selectPaths({"docs", "readme"});
        trigger(Cmd::CutEntries);
        window.openArchives({target.path});
        settle();
        window.openFolder(entry("other"));
        trigger(Cmd::PasteFiles);
        std::shared_ptr<ArcEntryMap> all;
        // The tab does not show these entries, so the archive is listed directly with "--all".
        ASSERT_EQ(GetArc().ReadArchiveList(target, operation, all, {"--all"}), ArcDone);
        // The sizes are those of "fork", 4 bytes, and "fork of a", 9 bytes; they show that the two
        // were not mixed up.
        for (const auto& [path, size] : {std::pair("__MACOSX/other/._readme", 4), {"__MACOSX/other/docs/._a.txt", 9}}) {
            ASSERT_NE(all->find(path), ArcEntryMap::None) << name << ": " << path;
            EXPECT_EQ((*all)[all->find(path)].size, size);
        }
        EXPECT_FALSE(has("__MACOSX")) << "nobody wants to see it";
    }
}

// The file behind a cut gets another name in three ways: renamed by the program, saved under a new
// name, and renamed on the disk behind the program's back. Each time the paste has to move the
// entry within the file that is shown by then.
TEST_F(Transfers, WhatWasCutMovesInTheFileThatItsTabShowsByThen) {
    window.list().selectPaths({"readme"});
    trigger(Cmd::CutEntries);
    ASSERT_TRUE(RenameArchiveFile(window.document(), &window, tab(), "renamed.zip"));
    window.openFolder(entry("docs"));
    trigger(Cmd::PasteFiles);
    EXPECT_TRUE(has("docs/readme"));
    EXPECT_FALSE(has("readme"));

    window.list().selectPaths({"docs/readme"});
    trigger(Cmd::CutEntries);
    saveAs("saved.lzh");  // which has sums of its own
    window.openFolder(entry("other"));
    trigger(Cmd::PasteFiles);
    EXPECT_TRUE(has("other/readme"));
    EXPECT_FALSE(has("docs/readme"));
    window.openArchives({folder / "renamed.zip"});
    settle();
    // Saving under a new name leaves the older file on the disk. The move must happen in the new
    // one only, so the entry is still where the first part has put it.
    EXPECT_TRUE(has("docs/readme")) << "the older archive has lost it";

    window.openFolder(entry("docs"));
    window.list().selectPaths({"docs/readme"});
    trigger(Cmd::CutEntries);
    // Nobody tells the program of this. The path noted at the cut leads nowhere, yet the entry has
    // to be found and removed in the file that was opened under the new name.
    fs::rename(folder / "renamed.zip", folder / "again.zip");  // in a file manager
    window.openArchives({folder / "again.zip"});
    settle();
    window.openFolder(ArcEntryMap::None);
    trigger(Cmd::PasteFiles);
    EXPECT_TRUE(has("readme"));
    EXPECT_FALSE(has("docs/readme"));
}

TEST_F(Transfers, WhatWasCopiedIsPastedFromTheFileThatItsTabShowsByThen) {
    window.list().selectPaths({"readme"});
    trigger(Cmd::CopyEntries);
    saveAs("saved.zip");
    // Changes the opened copy to 17 bytes, while the text from SetUp has 7. The size thus shows
    // which state was pasted.
    std::ofstream(OpenedCopies(window.document(), {entry("readme")}).at(0)) << "edited since then";
    // Yes is the answer to the question whether the edit goes back into the archive.
    user.emplace(std::deque{ScriptedUser::Answer{Button::Yes}});
    ASSERT_TRUE(WriteBackOpenedItems(window.document(), tab()));
    trigger(Cmd::PasteFiles);
    // Gives -1 for an entry that does not exist, so a failure shows a number instead of reading
    // past the entries.
    const auto sizeOf = [&](const std::string& path) { return has(path) ? (*tab().entries)[entry(path)].size : -1; };
    EXPECT_EQ(sizeOf("readme"), 17) << "the older state has replaced the edit";
    // Pasted beside itself, the copy gets a name of its own and holds the edited 17 bytes too.
    EXPECT_EQ(sizeOf("readme (1)"), 17);

    window.list().selectPaths({"readme"});
    trigger(Cmd::CopyEntries);
    ASSERT_TRUE(RenameArchiveFile(window.document(), &window, tab(), "renamed.zip"));
    // The untouched first archive, whose readme has 7 bytes, takes the path that was noted at the
    // copy. Whoever goes by the path alone pastes 7 bytes instead of 17.
    fs::rename(archive, folder / "saved.zip");  // another one with such an entry gets the name
    window.openFolder(entry("docs"));
    trigger(Cmd::PasteFiles);
    EXPECT_EQ(sizeOf("docs/readme"), 17);
}

// The copy was opened from one.zip. Its entry then moves to two.7z, which is renamed in turn;
// asked for the archive of the copy, the program has to name the last file of this chain.
TEST_F(Transfers, WhatIsEditedAfterItsEntryHasMovedIsKnownByTheNewNameOfItsArchive) {
    const std::string copy = OpenedCopies(window.document(), {entry("readme")}).at(0);
    window.list().selectPaths({"readme"});
    trigger(Cmd::CutEntries);
    window.openArchives({make("two.7z", ArchiveTypeCode::SevenZip)});
    settle();
    window.openFolder(entry("docs"));
    trigger(Cmd::PasteFiles);
    ASSERT_TRUE(RenameArchiveFile(window.document(), &window, tab(), "renamed.7z"));
    EXPECT_EQ(ArchiveOfMoved(copy), folder / "renamed.7z");
}

TEST_F(Transfers, EntriesOfAnArchiveThatHasGoneCanStillBePasted) {
    window.list().selectPaths({"readme"});
    trigger(Cmd::CutEntries);
    window.openArchives({make("two.zip", ArchiveTypeCode::Zip)});
    // The paste can no longer read the first archive and has to make do with what the cut has
    // left.
    fs::remove(archive);
    window.openFolder(entry("docs"));
    trigger(Cmd::PasteFiles);
    EXPECT_TRUE(has("docs/readme"));
}

TEST_F(Transfers, WhatIsCopiedDuringAPasteStaysOnTheClipboard) {
    window.list().selectPaths({"readme"});
    trigger(Cmd::CutEntries);
    window.openFolder(entry("docs"));
    // The first change of the busy state comes while the paste is at work. The connection holds
    // for one call only: setting the text again at the end would hide that the paste had cleared
    // the clipboard.
    QObject::connect(
        &window.document(), &CKAVORODoc::busyChanged, &window,
        [] { QGuiApplication::clipboard()->setText("copied meanwhile"); }, Qt::SingleShotConnection);
    trigger(Cmd::PasteFiles);
    EXPECT_TRUE(has("docs/readme"));
    // A cut is normally taken off the clipboard after its paste. Here it holds something else by
    // then, which has to stay.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "copied meanwhile");
}

// Esc does one thing at a time: the first takes back the cut, the second is swallowed after an
// operation that has just ended, and only the third closes the window.
TEST_F(Transfers, EscTakesBackACutBeforeItClosesTheWindow) {
    window.list().selectPaths({"readme"});
    trigger(Cmd::CutEntries);
    trigger(Cmd::Escape);
    EXPECT_FALSE(tab().entries->marks[entry("readme")] & MarkCut);
    EXPECT_TRUE(window.isVisible());
    { const RunningOperation ended(window.document(), OperationKind::Extract); }
    trigger(Cmd::Escape);
    EXPECT_TRUE(window.isVisible()) << "it was to stop what has just come to its end";
    trigger(Cmd::Escape);
    EXPECT_FALSE(window.isVisible());
}

TEST_F(Transfers, FilesCutInAFileManagerGoWhenTheyAreStored) {
    struct {
        const char *type, *text;
        bool isCut;
    } const cases[] = {{"x-special/gnome-copied-files", "cut\n", true},
                       {"x-special/gnome-copied-files", "copy\n", false},
                       {"x-special/mate-copied-files", "cut\n", true},
                       {"application/x-kde-cutselection", "1", true},
                       {"application/x-kde-cutselection", "0", false}};
    int number = 0;
    for (const auto& [type, text, isCut] : cases) {
        // Each round has a file name of its own, so an entry from an earlier round cannot satisfy
        // the check.
        const std::string name = "file" + std::to_string(++number), file = write("out/" + name, "text");
        auto* data = new QMimeData;
        setFiles(*data, {file});
        // Word or flag and the URL stand in one piece of data, for KDE's format too, where the URL
        // follows the digit directly.
        data->setData(type, text + FileUrl(file).toEncoded());
        QGuiApplication::clipboard()->setMimeData(data);
        trigger(Cmd::PasteFiles);
        EXPECT_TRUE(has(name)) << type << text;
        EXPECT_EQ(fs::exists(file), !isCut) << type << text;
        const QMimeData& left = *QGuiApplication::clipboard()->mimeData();
        // After a cut the files are no longer offered, as they have gone from their place; after a
        // copy they can be pasted again.
        EXPECT_EQ(left.hasUrls(), !isCut) << type << text;
        EXPECT_FALSE(left.formats().isEmpty()) << "KDE's clipboard history would bring the files back";
    }
}

// Put into the trash once more, it would be brought back into the trash's own folder, where nobody sees it.
TEST_F(Transfers, WhatWasCutInTheTrashStaysThere) {
    // The layout of a trash folder: the file lies in "files", and a record with its former path in
    // "info".
    const std::string file = write("Trash/files/thrown", "text");
    write("Trash/info/thrown.trashinfo", "[Trash Info]\nPath=/home/thrown\n");
    auto* data = new QMimeData;
    setFiles(*data, {file});
    data->setData("application/x-kde-cutselection", "1");
    QGuiApplication::clipboard()->setMimeData(data);
    trigger(Cmd::PasteFiles);
    // The paste stores the file as for any cut; only the removal of the source is left out.
    EXPECT_TRUE(has("thrown"));
    EXPECT_TRUE(fs::exists(file));
}

TEST_F(Transfers, FilesThatCannotBeReachedAreNamed) {
    const char* const far = "sftp://host/far.txt";
    QMimeData files;
    // An address on a server, which has no local path. It is the only one at first, so a single
    // message has to appear and nothing is stored.
    files.setUrls({QUrl(far)});
    user.emplace();
    drop(*listView().viewport(), placeInList("readme"), files);
    ASSERT_EQ(user->said.size(), 1u);
    EXPECT_TRUE(user->said[0].contains(far));

    files.setUrls({QUrl(far), FileUrl(write("out/near.txt", "text"))});
    // The new user also starts a new list of what was said, so said[0] is the first message of
    // this drop.
    user.emplace(std::deque<ScriptedUser::Answer>{{Button::Ok}, {Button::Ok}});
    drop(*listView().viewport(), placeInList("readme"), files);
    EXPECT_TRUE(user->said[0].contains(far));
    // One file out of reach must not hold up the others.
    EXPECT_TRUE(has("near.txt"));

    // So Thunderbird gives two attachments of one name: the first twice.
    const QUrl first = FileUrl(write("mail-1/scan.pdf", "first"));
    files.setUrls({first, first, FileUrl(write("mail-2/letter.pdf", "text"))});
    user.emplace(std::deque<ScriptedUser::Answer>{{Button::Ok}, {Button::Ok}});
    drop(*listView().viewport(), placeInList("readme"), files);
    // The name that came twice is pointed out, as an attachment may be missing. The file itself is
    // stored once and the other one beside it.
    EXPECT_TRUE(user->said[0].contains("scan.pdf: "));
    EXPECT_TRUE(has("scan.pdf"));
    EXPECT_TRUE(has("letter.pdf"));
}

TEST_F(Transfers, CtrlJoinsLzhArchivesAndCtrlShiftAnyFiles) {
    const std::string lzh = make("a.lzh", ArchiveTypeCode::Lzh);
    write("in/late", "late");
    ArcOperation operation;
    const ArcFile second{.path = folder / "b.lzh", .type = ArchiveTypeCode::Lzh};
    ASSERT_TRUE(StoreFiles(second, {folder / "in/late"}, {}, operation).done());
    window.openArchives({lzh});
    settle();
    QMimeData files;
    setFiles(files, {second.path});
    user.emplace(std::deque<ScriptedUser::Answer>{{Button::Yes}, {Button::Yes}});
    // Ctrl gives Append, and with LZH archives the entries of the second join those of the first.
    // The open archive has to hold both its own entries and the new one, without a new tab taking
    // its place.
    drop(*listView().viewport(), placeInList("readme"), files, Qt::ControlModifier);
    EXPECT_EQ(tab().path, lzh);
    EXPECT_TRUE(has("late"));
    EXPECT_TRUE(has("docs/a.txt"));

    const std::string stub = write("out/stub.exe", "stub");
    // Executable but not writable. The joined file has to be writable for its owner all the same,
    // which the mode at the end shows.
    chmod(stub.c_str(), 0555);
    // Root may give the folder to any group, so one is taken that differs from his own; others can
    // only give it to a group they belong to.
    const gid_t group = geteuid() == 0 ? 100 : getegid();  // that shares the archive's folder
    // The leading 2 of the mode makes new files in the folder inherit its group. The joined file
    // has to have that group too, which fails if it is made elsewhere and only moved here.
    ASSERT_TRUE(chown(folder.c_str(), -1, group) == 0 && chmod(folder.c_str(), 02775) == 0);
    setFiles(files, {stub});
    drop(*listView().viewport(), placeInList("readme"), files, Qt::ControlModifier | Qt::ShiftModifier);
    struct stat joined {};
    ASSERT_EQ(stat((folder / "a_lzh.exe").c_str(), &joined), 0);
    // The 4 bytes of "stub" stand in front of the whole archive. The result is named after the
    // archive, with the ending of the stub.
    EXPECT_EQ(static_cast<uint64_t>(joined.st_size), 4 + fs::file_size(lzh));
    EXPECT_EQ(joined.st_gid, group);
    EXPECT_EQ(joined.st_mode & 0755, 0755u);
}

TEST_F(Transfers, TheRightButtonAsksWhatToDo) {
    const std::string second = make("two.zip", ArchiveTypeCode::Zip), text = write("out/text", "text");
    struct {
        std::vector<std::string> files;
        std::vector<Cmd> offered;
        Cmd chosen;
    } const cases[] = {
        {{second}, {Cmd::CompressDropped, Cmd::BrowseDropped, Cmd::CancelDrop}, Cmd::CancelDrop},
        {{second, archive}, {Cmd::CompressDropped, Cmd::AddDroppedToTabs, Cmd::CancelDrop}, Cmd::CancelDrop},
        {{text}, {Cmd::CompressDropped, Cmd::CancelDrop}, Cmd::CompressDropped},
    };
    // One archive can be browsed, two can be added as tabs, and a text can only be stored. Storing
    // and cancelling are offered each time.
    for (const auto& [files, offered, chosen] : cases) {
        std::vector<Cmd> seen;
        QTimer clicks;
        // The menu runs inside the drop and blocks the test, so a timer looks for it every 10 ms.
        // It notes the enabled commands, chooses one and confirms with Enter, which closes the
        // menu and lets the drop return.
        clicks.callOnTimeout([&, wanted = chosen] {
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            if (!menu) return;
            for (Cmd command : {Cmd::CompressDropped, Cmd::BrowseDropped, Cmd::AddDroppedToTabs, Cmd::CancelDrop}) {
                if (window.commands().action(command)->isEnabled()) seen.push_back(command);
            }
            menu->setActiveAction(window.commands().action(wanted));
            PressKey(menu, Qt::Key_Return);
        });
        clicks.start(10);
        QMimeData data;
        setFiles(data, files);
        drop(*listView().viewport(), placeInList("docs"), data, {}, Qt::RightButton);
        EXPECT_EQ(seen, offered);
    }
    // Only the last round has stored something; the two that were cancelled have neither opened a
    // tab nor left anything behind.
    EXPECT_TRUE(has("docs/text"));
    EXPECT_EQ(window.document().tabs().size(), 1u);
    // Without an open menu there is no dropped transfer, so its commands have to be disabled
    // again.
    EXPECT_FALSE(window.commands().action(Cmd::CompressDropped)->isEnabled());
}

TEST_F(Transfers, AnArchiveThatIsMovedAwayDuringTheQuestionIsNotMadeAnew) {
    WriteProfileInt({"Option", "CompressMsg"}, 0);
    auto* data = new QMimeData;
    setFiles(*data, {write("out/late", "late")});
    QGuiApplication::clipboard()->setMimeData(data);
    // The question has to stay open until the archive has been moved, so nobody may answer it yet.
    user.reset();
    QTimer colleague;
    QObject::connect(&colleague, &QTimer::timeout, [&] {
        const QWidget* question = QApplication::activeModalWidget();
        // The window with the progress is modal as well, but it is not the question.
        if (!question || question->inherits("ProgressDialog")) return;
        colleague.stop();
        // The archive goes while the question is open; only then does a user appear who answers
        // with Ok. The program thus has to look for the file again after the answer.
        fs::rename(archive, folder / "moved.zip");
        user.emplace(std::deque<ScriptedUser::Answer>{{Button::Ok}});
    });
    colleague.start(1);
    trigger(Cmd::PasteFiles);
    EXPECT_FALSE(fs::exists(archive)) << "with only the new file";
    ASSERT_TRUE(user);
    EXPECT_GT(user->said.size(), 1u) << "the question, and why nothing was added";
}

TEST_F(Transfers, TheQuestionTellsOfAnExclusionFilter) {
    WriteProfileInt({"Option", "CompressMsg"}, 0);
    WriteProfileString({"Option", "ExceptFile"}, "-jx*.png ");
    // The filter itself stays set and only its switch changes, so the words in the question have
    // to depend on the switch.
    for (const int set : {0, 1}) {
        WriteProfileInt({"Option", "UseExcept"}, set);
        auto* data = new QMimeData;
        setFiles(*data, {write("out/text", "text")});
        QGuiApplication::clipboard()->setMimeData(data);
        // Cancel ends the question without storing anything, so both rounds start from the same
        // archive.
        user.emplace(std::deque<ScriptedUser::Answer>{{Button::Cancel}});
        trigger(Cmd::PasteFiles);
        ASSERT_EQ(user->said.size(), 1u);
        EXPECT_EQ(user->said[0].contains("除外フィルタ"), set == 1) << user->said[0].toStdString();
    }
    DeleteProfileValue({"Option", "UseExcept"});
    DeleteProfileValue({"Option", "ExceptFile"});
}

TEST_F(Transfers, WhoMovesFilesIntoAnEncryptedArchiveLearnsThatTheTrashKeepsThem) {
    WriteProfileInt({"Option", "CompressMsg"}, 0);
    // The -mhe switch encrypts the names too, so even the opening of this archive asks for the
    // password.
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && 7z a -psecret -mhe secret.7z in >/dev/null").c_str()), 0);
    const std::string file = write("out/text", "text");
    for (const bool isEncrypted : {false, true}) {
        // Gives the password when the archive is opened. In the first round one.zip is still
        // shown, and the answer is not needed.
        user.emplace(std::deque<ScriptedUser::Answer>{{Button::Ok, "secret"}});
        if (isEncrypted) window.openArchives({folder / "secret.7z"});
        settle();
        auto* data = new QMimeData;
        setFiles(*data, {file});
        data->setData("x-special/gnome-copied-files", "cut\n" + FileUrl(file).toEncoded());
        QGuiApplication::clipboard()->setMimeData(data);
        // A new user has an empty list of messages, so the one counted below is the question of
        // the paste and not that for the password.
        user.emplace(std::deque<ScriptedUser::Answer>{{Button::Cancel}});
        trigger(Cmd::PasteFiles);
        ASSERT_EQ(user->said.size(), 1u);
        // The word is Japanese for the trash. It may appear only where the files are moved into an
        // encrypted archive, since their readable versions go to the trash.
        EXPECT_EQ(user->said[0].contains("ごみ箱"), isEncrypted) << user->said[0].toStdString();
    }
}

TEST_F(Transfers, CopiedSecretsStayEncryptedWhenTheirArchiveHasGone) {
    write("out/diary", "secret");
    WriteProfileInt({"7-Zip", "HeaderEncrypt"}, 1);  // which is for new archives
    archive = make("one.7z", ArchiveTypeCode::SevenZip);
    ASSERT_EQ(std::system(("cd '" + folder.string() + "/out' && 7z a -psecret ../secret.7z diary >/dev/null").c_str()),
              0);
    window.openArchives({archive});
    settle();
    window.openArchives({folder / "secret.7z"});
    user.emplace(std::deque<ScriptedUser::Answer>{{Button::Ok, "secret"}});
    window.list().selectPaths({"diary"});
    trigger(Cmd::CopyEntries);
    // The path known to the clipboard leads nowhere from here on, so the paste cannot look up in
    // the archive that the entry was encrypted.
    fs::rename(folder / "secret.7z", folder / "renamed.7z");
    // The tabs stand in the order of their opening: one.zip, one.7z, secret.7z. Index 1 is the
    // archive without a password, into which the secret is pasted.
    window.document().selectTab(*window.document().tabs()[1]);
    settle();
    ASSERT_EQ(tab().path, archive);
    trigger(Cmd::PasteFiles);
    DeleteProfileValue({"7-Zip", "HeaderEncrypt"});
    // The entry has to open with its password and to fail with another one. An entry stored
    // without encryption would pass with any password, so the second half would notice it.
    const std::string test =
        "7z t -psecret '" + archive + "' diary >/dev/null && ! 7z t -pother '" + archive + "' diary >/dev/null 2>&1";
    EXPECT_EQ(std::system(test.c_str()), 0);
    // A listing with a wrong password still names readme. The setting for encrypted names must not
    // reach an archive that existed before.
    EXPECT_EQ(std::system(("7z l -pother '" + archive + "' | grep -q readme").c_str()), 0) << "in sight as before";
}

TEST_F(Transfers, FilesPastedWithoutAnArchiveBecomeANewOne) {
    // The drop has no target archive then, so the paste has to make one, which the tab marks as
    // new.
    trigger(Cmd::CloseArchive);
    auto* data = new QMimeData;
    setFiles(*data, {write("out/text", "text")});
    QGuiApplication::clipboard()->setMimeData(data);
    user.emplace(std::deque<ScriptedUser::Answer>{{Button::Ok}, {Button::No}});
    trigger(Cmd::PasteFiles);
    EXPECT_TRUE(has("text"));
    EXPECT_TRUE(tab().isNew);
}

// It may hang, and every question would wait for it.
TEST_F(Transfers, TheOwnerOfTheClipboardIsAskedOnceForAllCommands) {
    // Counts how often the formats are asked for. The counter is mutable because formats() is
    // const.
    struct Asked : QMimeData {
        mutable int times = 0;
        QStringList formats() const override {
            ++times;
            return {"text/plain"};
        }
    };
    // The clipboard owns it from the next line on. The pointer stays valid to the end, as nothing
    // replaces the contents before.
    auto* data = new Asked;
    QGuiApplication::clipboard()->setMimeData(data);
    for (int turn = 0; turn < 3; ++turn) window.commands().update();
    EXPECT_TRUE(window.commands().action(Cmd::DecodeClipboard)->isEnabled());
    // Three rounds of updates and the question about the command must all be served by the one
    // answer that clipboardFormats remembers.
    EXPECT_EQ(data->times, 1);
}

TEST_F(Transfers, AnArchiveStaysOpenWhileItIsJoined) {
    QMimeData data;
    setFiles(data, {write("out/stub.bin", "in front")});
    // The user is put in only when the question is already open, so the messages he notes begin
    // with the refusal to close the tab.
    user.reset();
    WhenDialogOpens([&](QWidget*) {
        // Ok is for the message that the refused closing brings, Yes for the question about the
        // joining that is still open beneath it.
        user.emplace(std::deque<ScriptedUser::Answer>{{Button::Ok}, {Button::Yes}});
        EXPECT_FALSE(window.document().closeTab(tab()));
    });
    drop(*listView().viewport(), placeInList("readme"), data, Qt::ControlModifier | Qt::ShiftModifier);
    ASSERT_GE(user->said.size(), 2u);
    EXPECT_EQ(user->said[0], Tr(Str::ArchiverBusy));
    EXPECT_TRUE(user->said[1].contains("stub.bin") && user->said[1].contains(ToQString(archive)));
    // The joined file is named after the archive, with the dot before its ending replaced, and
    // takes the ending of the file in front.
    EXPECT_TRUE(fs::exists(folder / "one_zip.bin"));
}

// What users' fingers know.
TEST_F(Transfers, KeysMeanWhatTheyAlwaysMeant) {
    // Some commands have two keys, such as Ctrl+C and Ctrl+Insert for copying. The check asks only
    // that the key is among a command's shortcuts, so further ones may be added without a change
    // here.
    const std::pair<const char*, Cmd> keys[] = {
        {"Ctrl+X", Cmd::CutEntries},
        {"Ctrl+C", Cmd::CopyEntries},
        {"Ctrl+Insert", Cmd::CopyEntries},
        {"Ctrl+V", Cmd::PasteFiles},
        {"Shift+Insert", Cmd::PasteFiles},
        {"Ctrl+Shift+V", Cmd::PasteAsDrop},
        {"Ctrl+A", Cmd::SelectAll},
        {"Ctrl+D", Cmd::SplitFile},
        {"Ctrl+E", Cmd::Extract},
        {"Ctrl+F", Cmd::FindInArchives},
        {"F3", Cmd::FindInArchives},
        {"Ctrl+G", Cmd::ListSha256},
        {"Ctrl+H", Cmd::NewFile},
        {"Ctrl+I", Cmd::RepairArchive},
        {"Ctrl+K", Cmd::NewFolder},
        {"Ctrl+L", Cmd::FtpUpload},
        {"Ctrl+M", Cmd::SendArchiveByMail},
        {"Ctrl+O", Cmd::OpenArchive},
        {"Ctrl+P", Cmd::AddFiles},
        {"Ctrl+Q", Cmd::OpenInViewer},
        {"Ctrl+R", Cmd::TrialRun},
        {"Ctrl+S", Cmd::SaveArchiveAs},
        {"Ctrl+T", Cmd::OpenInTextEditor},
        {"Ctrl+Shift+T", Cmd::TestArchive},
        {"Ctrl+U", Cmd::ConvertToUtf8Names},
        {"Ctrl+Z", Cmd::EncryptZip},
        {"Ctrl+Shift+Z", Cmd::DecryptZip},
        {"Ctrl+Shift+E", Cmd::AddressQuickExtract},
        {"Delete", Cmd::DeleteEntries},
        {"F2", Cmd::RenameEntry},
        {"Ctrl+F4", Cmd::CloseArchive},
        {"F4", Cmd::RunSetup},
        {"F5", Cmd::Refresh},
        {"Shift+F5", Cmd::SetArchiveTime},
        {"F6", Cmd::CreateSelfExtractor},
        {"F7", Cmd::PresetCompression},
        {"Shift+F7", Cmd::ShowCommandLine},
        {"F8", Cmd::ShowOptions},
        {"F9", Cmd::CheckForUpdate},
        {"F11", Cmd::ToggleMaximized},
    };
    for (const auto& [key, command] : keys)
        EXPECT_TRUE(window.commands().action(command)->shortcuts().contains(QKeySequence(key))) << key;
}
