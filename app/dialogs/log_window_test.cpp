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
    const struct {
        LogCounts counts;
        const char* end;
    } cases[] = {
        {{'x', 2, 0}, "a.txt\n\n----\nExtracted 2 File(s).\n"},
        {{'a', 1, 1}, "a.txt\n\n----\nCompressed 1 Folder(s) 1 File(s)\n"},
        {{'n', 1, 0}, "a.txt\n"},
        {{'d', 0, 0}, "a.txt\n"},
    };
    for (const auto& one : cases)
        EXPECT_EQ(BuildLogText("\r\nMelted   a.txt\r\n\n", one.counts), QString("Melted   ") + one.end);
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

TEST(LogCounts, AreThoseOfTheCommands) {
    const fs::path folder = fs::temp_directory_path() / "counted";
    fs::remove_all(folder);
    fs::create_directories(folder / "in/docs");
    for (const char* name : {"in/a.txt", "in/docs/Extracted"}) std::ofstream(folder / name) << name;
    ScriptedUser user;
    ArcOperation operation;
    operation.choices.format = CompressFormat::Zip;
    const std::string archive = folder / "archive.zip";
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
    create.baseFolder = folder / "in";
    create.names = {{.path = "a.txt"}, {.path = "docs"}, {.path = "docs/Extracted"}};
    const auto expectCounts = [&](char letter, uint32_t files, uint32_t folders) {
        EXPECT_EQ(operation.counts.letter, letter);
        EXPECT_EQ(operation.counts.files, files);
        EXPECT_EQ(operation.counts.folders, folders);
    };
    ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
    expectCounts('a', 2, 1);
    std::error_code trouble;
    ArcCommand extract = GetArc().MakeCommand(OperationKind::ExtractAll, GetArc().GetArcType(archive, trouble));
    for (const uint32_t times : {1, 2}) {  // several archives have one log
        extract.outputFolder = folder / std::to_string(times);
        ASSERT_EQ(GetArc().Command(extract, operation).code, ArcDone);
        expectCounts('x', 2 * times, times);
    }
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
