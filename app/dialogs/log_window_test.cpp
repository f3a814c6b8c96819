#include "app/dialogs/log_window.h"

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QDialog>
#include <QLineEdit>
#include <QScrollBar>
#include <filesystem>
#include <fstream>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "app/dialogs/log_file.h"
#include "app/dialogs/log_text.h"
#include "app/dialogs/log_view.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

TEST(LogText, EndsInASummary) {
    const std::string digits(64, 'a');
    const struct {
        const char* log;
        const char* end;
    } cases[] = {
        {"header\r\nMelted   a.txt\r\nMelted   b.txt\r\n", "\n----\nExtracted 2 File(s).\n"},
        {"Frozen   docs/\nFrozen   docs/a.txt\n", "\n----\nCompressed 1 Folder(s) 1 File(s)\n"},
        {"Extracting from archive : a.zip\n\nExtracted   a.txt\nSkipped  b.txt\n", "\n----\nExtracted 1 File(s).\n"},
        {"Tested   docs/\nTested   docs/a.txt\n", "\n----\nTested 1 Folder(s) 1 File(s)\n"},
        {"Deleting archive : a.zip\nDeleted  a.txt", "\n----\nDeleted 1 File(s).\n"},
        {"Tested   a.txt\n\naborted.\n", "aborted.\n"},
        {"List of extracted\nExtracted   a.txt\n", "a.txt\n"},
        {"Extract the file\n", "file\n"},
        {"\n\n", ""},
    };
    for (const auto& one : cases) EXPECT_TRUE(BuildLogText(one.log, true).endsWith(one.end)) << one.log;
    EXPECT_EQ(BuildLogText("\r\nMelted   a\r\n", false), "Melted   a\n");
}

TEST(LogText, FindsWhatCanBeOpened) {
    const QString digest(64, 'a');
    const auto found = [](const QString& line) {
        const auto links = FindLogLinks(line, true, true);
        return links.empty() ? QString() : line.mid(links[0].start, links[0].length);
    };
    EXPECT_EQ(found("SHA256: " + digest), digest);
    EXPECT_EQ(found("SHA256: " + digest + "a"), "");
    EXPECT_EQ(found("see (https://example.org/a) there"), "https://example.org/a");
    EXPECT_EQ(found("http:/example.org"), "");
}

// Whatever family an archive is of, its log is counted.
class EngineLog : public testing::TestWithParam<CompressFormat> {};
INSTANTIATE_TEST_SUITE_P(Formats, EngineLog,
                         testing::Values(CompressFormat::Zip, CompressFormat::SevenZip, CompressFormat::TarGz,
                                         CompressFormat::Lzh));

TEST_P(EngineLog, IsCounted) {
    const fs::path folder = fs::temp_directory_path() / "counted";
    fs::remove_all(folder);
    fs::create_directories(folder / "in");
    for (const char* name : {"in/a.txt", "in/archive.txt", "in/c.txt"}) std::ofstream(folder / name) << name;
    ScriptedUser user;
    ArcOperation operation;
    operation.choices.format = GetParam();
    const std::string archive = folder / "archive";
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
    create.baseFolder = folder / "in";
    create.names = {{.path = "a.txt"}, {.path = "archive.txt"}, {.path = "c.txt"}};
    const ArcResult created = GetArc().Command(create, operation);
    ASSERT_EQ(created.code, ArcDone);
    const auto expectCounted = [](const ArcResult& result, LogOperation operation) {
        const LogCounts counts = CountLogLines(result.log);
        EXPECT_EQ(counts.operation, operation) << result.log;
        EXPECT_EQ(counts.files, 3) << result.log;
        EXPECT_EQ(counts.folders, 0) << result.log;
    };
    expectCounted(created, LogOperation::Compressed);
    std::error_code trouble;
    const ArcFile file = GetArc().GetArcType(archive, trouble);
    expectCounted(GetArc().Command(GetArc().MakeCommand(OperationKind::Test, file), operation), LogOperation::Tested);
    ArcCommand extract = GetArc().MakeCommand(OperationKind::ExtractAll, file);
    extract.outputFolder = folder / "out";
    expectCounted(GetArc().Command(extract, operation), LogOperation::Extracted);
    if (GetParam() != CompressFormat::Zip) return;
    operation.password = "pass";
    expectCounted(GetArc().Command(GetArc().MakeCommand(OperationKind::Encrypt, file), operation),
                  LogOperation::Encrypted);
}

TEST(LogFile, HasOneMarkAndABlockForEachTime) {
    const std::string path = fs::temp_directory_path() / "kavoro.log";
    std::error_code reason;
    const auto contents = [&] {
        std::ifstream file(path, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    EXPECT_TRUE(WriteLogFile(path, false, LogBlock("あ", "now"), reason));
    const std::string once = contents();
    EXPECT_TRUE(once.starts_with(std::string("\xFF\xFEn\0o\0w\0\r\0\n\0\x42\x30\r\0", 16)));
    EXPECT_EQ(once.size(), 2u * (1 + 3 + 2 + 1 + 2 + 75 + 2));
    EXPECT_TRUE(WriteLogFile(path, true, LogBlock("あ\n", "now"), reason));
    EXPECT_EQ(contents(), once + once.substr(2));
    EXPECT_TRUE(WriteLogFile(path, false, LogBlock("あ", "now"), reason));
    EXPECT_EQ(contents(), once);
    EXPECT_TRUE(WriteLogFile(path, false,
                             ToQString("\xFF"
                                       "a\U0001F600"),
                             reason));
    EXPECT_EQ(contents(), std::string("\xFF\xFE\xFD\xFF"
                                      "a\0\x3D\xD8\0\xDE",
                                      10))
        << "no half characters";
    EXPECT_FALSE(WriteLogFile("/nowhere/kavoro.log", false, LogBlock("", ""), reason));
    EXPECT_TRUE(reason);
}

TEST(LogWindow, FindsAndSwitchesItselfOff) {
    WriteProfileInt({"Option", "LogOut"}, 1);
    WhenDialogOpens([](QWidget* window) {
        auto* view = window->findChild<LogView*>();
        EXPECT_TRUE(view->findNext("B.TXT"));
        EXPECT_EQ(view->textCursor().selectedText(), "b.txt");
        EXPECT_FALSE(view->findNext("b.txt"));
        EXPECT_TRUE(view->findNext("b.txt")) << "from the top again";
        window->findChild<QCheckBox*>("1006")->setChecked(true);
        qobject_cast<QDialog*>(window)->accept();
    });
    ShowLogWindow(nullptr, {.text = "Extracted   a.txt\nExtracted   b.txt\n"});
    EXPECT_EQ(GetProfileInt({"Option", "LogOut"}), 0);
}

TEST(LogView, LaysOutALongLogOnlyAsItIsWanted) {
    QString text;
    for (int line = 0; line < 200'000; ++line) text += "Tested   a file\n";
    text += "the end";
    LogView view(text, {}, nullptr);
    view.show();
    EXPECT_LT(view.blockCount(), 100'000);
    const int before = view.blockCount();
    view.verticalScrollBar()->setValue(view.verticalScrollBar()->maximum());
    EXPECT_GT(view.blockCount(), before);
    EXPECT_TRUE(view.findNext("The End"));
    EXPECT_EQ(view.textCursor().selectedText(), "the end");
    EXPECT_EQ(view.toPlainText(), text);
}
