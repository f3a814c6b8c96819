/*
 * Tests how an operation holds its document against a second operation, closed tabs, archives
 * handed over, a closing window, exceptions and the document's own end. Where the user acts in the
 * midst of the work, a zero timer is queued first and workUntilStopped is called after it: the
 * wait lets the timer run, and what the timer does must lead to `cancel`, which ends the wait. The
 * timer has to be queued before, since the call returns only when the work is over.
 */
#include "app/document/running.h"

#include <gtest/gtest.h>

#include <QTimer>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/release_tab.h"
#include "common/look/text.h"
#include "common/look/worker.h"
#include "common/testing/eventually.h"

namespace {
// Long work that ends when the user wants to stop, or after a minute with a wrong answer.
bool workUntilStopped(ArcOperation& operation) {
    return RunOnWorker([&] { return eventually([&] { return operation.cancel.load(); }); });
}

// An archive without entries needs no engine.
std::string emptyArchive(const char* name) {
    const std::filesystem::path path = std::filesystem::temp_directory_path() / name;
    // The signature of 4 bytes and 18 zero bytes make the 22-byte end record of a ZIP, which alone
    // is a valid archive with no entries. The zeros come from a counted string because a literal
    // would be cut at the first of them.
    std::ofstream(path, std::ios::binary) << std::string("PK\5\6") + std::string(18, '\0');
    return path;
}
}  // namespace

TEST(RunningOperation, IsTheOnlyOneAndStopsWithEsc) {
    CKAVORODoc document{AskBeforeRelease};
    ScriptedUser user;
    // Starts as true so that the test also fails when the timer never runs.
    bool second = true;
    RunningOperation running(document, OperationKind::Extract);
    ASSERT_TRUE(running);
    QTimer::singleShot(0, [&] {
        // The refused operation is destroyed at the end of this statement, so the next line also
        // proves that its destructor leaves the running one in place.
        second = static_cast<bool>(RunningOperation(document, OperationKind::Test));
        EXPECT_EQ(document.operation(), &running);  // the refused one changed nothing
        document.cancelOperation();
    });
    EXPECT_TRUE(workUntilStopped(running));
    EXPECT_FALSE(second);
    EXPECT_EQ(user.said, std::vector{Tr(Str::ArchiverBusy)});
}

TEST(RunningOperation, KeepsItsTabWhileOthersComeAndGo) {
    CKAVORODoc document{AskBeforeRelease};
    ScriptedUser user;
    TabData& worked = document.current();
    TabData& other = document.addTab();
    const std::string archive = emptyArchive("other.zip");
    {
        RunningOperation running(document, OperationKind::Extract);
        QTimer::singleShot(0, [&] {
            // This and the next call are refused because the operation works on that tab. Each
            // gives one message, which makes the two expected below.
            EXPECT_FALSE(document.closeTab(worked));
            EXPECT_FALSE(document.openArchive(archive, worked));  // a drop on the window
            document.selectTab(other);
            // Another tab may be closed during the work, even the one that is shown; the operation
            // still points to its own.
            EXPECT_TRUE(document.closeTab(other));
            document.cancelOperation();
        });
        EXPECT_TRUE(workUntilStopped(running));
        EXPECT_EQ(running.tab, &worked);
    }
    EXPECT_EQ(user.said, (std::vector{Tr(Str::ArchiverBusy), Tr(Str::ArchiverBusy)}));
    EXPECT_EQ(&document.current(), &worked);
    EXPECT_TRUE(worked.path.empty());
    EXPECT_TRUE(document.closeTab(worked));
    // It was the last tab, and closing it still leaves one in the document.
    EXPECT_EQ(document.tabs().size(), 1u);
}

TEST(RunningOperation, ArchivesHandedOverWaitForItsEnd) {
    CKAVORODoc document{AskBeforeRelease};
    const std::string first = emptyArchive("first.zip"), second = emptyArchive("second.zip");
    std::vector<std::string> opened;
    QObject::connect(&document, &CKAVORODoc::openWanted, [&](const std::string& path) {
        opened.push_back(path);
        EXPECT_TRUE(document.openArchive(path));
    });
    {
        // The block ends the operation before the wait below, since the archives are opened only
        // when the document is idle.
        RunningOperation running(document, OperationKind::Extract);
        QTimer::singleShot(0, [&] {
            document.openWhenIdle(first);
            document.openWhenIdle(second);
            EXPECT_TRUE(document.current().path.empty());
            document.cancelOperation();
        });
        EXPECT_TRUE(workUntilStopped(running));
    }
    EXPECT_TRUE(WaitFor([&] { return document.current().path == second; }));
    EXPECT_EQ(opened, (std::vector{first, second}));
}

TEST(RunningOperation, ClosingTheWindowOnlyStopsIt) {
    CKAVORODoc document{AskBeforeRelease};
    int opened = 0;
    QObject::connect(&document, &CKAVORODoc::openWanted, [&] { ++opened; });
    EXPECT_TRUE(document.mayClose());
    {
        RunningOperation running(document, OperationKind::Extract);
        document.openWhenIdle("archive");
        // Nothing here calls cancelOperation: the refused mayClose itself has to stop the work, or
        // the wait would last its full minute.
        QTimer::singleShot(0, [&] { EXPECT_FALSE(document.mayClose()); });
        EXPECT_TRUE(workUntilStopped(running));
    }
    EXPECT_TRUE(WaitFor([&] { return opened == 1; })) << "the window stays";
    EXPECT_TRUE(document.mayClose());
}

TEST(RunningOperation, LeavesNothingBehindAfterAnException) {
    CKAVORODoc document{AskBeforeRelease};
    const auto handler = [&] {
        RunningOperation running(document, OperationKind::Extract);
        // The exception reaches the calling thread and unwinds the handler, so the destructor of
        // `running` must free the document without finish().
        RunOnWorker([] { throw std::runtime_error("made up"); });
    };
    EXPECT_THROW(handler(), std::runtime_error);
    EXPECT_EQ(document.operation(), nullptr);
}

TEST(RunningOperation, OutlivesItsDocument) {
    // On the heap, so that the document can go before `running` does.
    auto document = std::make_unique<CKAVORODoc>(AskBeforeRelease);
    RunningOperation running(*document, OperationKind::Extract);
    QTimer::singleShot(0, [&] { document.reset(); });
    EXPECT_TRUE(workUntilStopped(running));
    // The operation's pointer to the document is null by now, so this must return before it
    // touches the tab. The destructor then does the same.
    running.finish();
}
