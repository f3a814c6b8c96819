/*
 * Checks the log code from the building of the text to the dialog. The text and link functions are
 * called directly, the counts come from archives made in the temporary folder, the file test
 * compares the bytes written, and the window test acts on an open dialog through a callback. The
 * count, file and window tests use fixed paths or settings, so each sets its own start first.
 */
#include "app/dialogs/log_window.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QDialog>
#include <QKeyEvent>
#include <QLineEdit>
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

// The blank lines around the text must go, also the one with CRLF. The letter 'n' has no word and
// 'd' comes with no files, so both stay without a summary.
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
    // A 65th digit breaks the match, as the pattern is bound to both ends of the line.
    EXPECT_EQ(found("SHA256: " + digest + "a"), "");
    EXPECT_EQ(found("see (https://example.org/a) there"), "https://example.org/a");
    EXPECT_EQ(found("http:/example.org"), "");
}

TEST(LogCounts, AreThoseOfTheCommands) {
    const fs::path folder = fs::temp_directory_path() / "counted";
    fs::remove_all(folder);
    fs::create_directories(folder / "in/docs");
    // One file is named like a word of the summary, and such a name must not upset the counts.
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
        // The operation is used again without a reset: 2 files and 1 folder after the first round,
        // 4 and 2 after the second. The counts of the creation are not added to them.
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
    // The mark, "now", CRLF, U+3042 and a carriage return make 16 bytes. The length is given
    // because the zeros would end the string.
    EXPECT_TRUE(once.starts_with(std::string("\xFF\xFEn\0o\0w\0\r\0\n\0\x42\x30\r\0", 16)));
    // In units: mark, "now", CRLF, one letter, CRLF, 75 equals signs, CRLF. That makes 86, so 172
    // bytes.
    EXPECT_EQ(once.size(), 2u * (1 + 3 + 2 + 1 + 2 + 75 + 2));
    // LogBlock adds no second line end to this text, so the block equals the first one, and it
    // stands behind it without the two bytes of the mark.
    EXPECT_TRUE(WriteLogFile(path, true, LogBlock("あ\n", "now"), reason));
    EXPECT_EQ(contents(), once + once.substr(2));
    EXPECT_TRUE(WriteLogFile(path, false, LogBlock("あ", "now"), reason));
    EXPECT_EQ(contents(), once);
    // The stray byte FF becomes U+FFFD, written as FD FF, while U+1F600 is a proper pair, D83D
    // DE00, and stays whole.
    EXPECT_TRUE(WriteLogFile(path, false,
                             ToQString("\xFF"
                                       "a\U0001F600"),
                             reason));
    EXPECT_EQ(contents(), std::string("\xFF\xFE\xFD\xFF"
                                      "a\0\x3D\xD8\0\xDE",
                                      10))
        << "no half characters";
    // The second text has CRLF, so the appended block has to take it over.
    for (const std::string text : {"覚え書き\n", "notes\r\n"}) {
        std::ofstream(path, std::ios::binary) << text;
        EXPECT_TRUE(WriteLogFile(path, true, "あ\n", reason));
        EXPECT_EQ(contents(), text + "あ" + (text.ends_with("\r\n") ? "\r\n" : "\n")) << "a text in UTF-8 stays one";
    }
    EXPECT_FALSE(WriteLogFile("/nowhere/kavoro.log", false, LogBlock("", ""), reason));
    EXPECT_TRUE(reason);
}

TEST(LogWindow, FindsAndSwitchesItselfOff) {
    // Starts as 1, so that the 0 at the end shows the work of the box.
    WriteProfileInt({"Option", "LogOut"}, 1);
    // Set up before the window is shown, as ShowLogWindow returns only after it is closed.
    WhenDialogOpens([](QWidget* window) {
        auto* view = window->findChild<LogView*>();
        EXPECT_TRUE(view->findNext("B.TXT"));
        EXPECT_EQ(view->selectedText(), "b.txt");
        // The match just found is the last one. This failure makes the next search start at the
        // top.
        EXPECT_FALSE(view->findNext("b.txt"));
        EXPECT_TRUE(view->findNext("b.txt")) << "from the top again";
        window->findChild<QCheckBox*>("1006")->setChecked(true);
        qobject_cast<QDialog*>(window)->accept();
    });
    ShowLogWindow(nullptr, {.text = "Extracted   a.txt\nExtracted   b.txt\n"});
    EXPECT_EQ(GetProfileInt({"Option", "LogOut"}), 0);
}

TEST(LogView, IsReadByKeysWhateverItsLength) {
    QString text;
    constexpr int lines = 100'000;
    // 17 letters a line make 1.7 million, more than the view lays out at first, so the end is not
    // in the document yet.
    for (int line = 0; line < lines; ++line) text += "Tested   a file\r\n";
    text += "see https://example.org/";
    LogView view(text, {}, nullptr);
    view.resize(300, 200);
    view.show();
    text.replace("\r\n", "\n");
    EXPECT_EQ(view.text(), text);
    const auto press = [&view](int key, Qt::KeyboardModifiers with = {}) {
        QKeyEvent event(QEvent::KeyPress, key, with);
        QApplication::sendEvent(&view, &event);
    };
    press(Qt::Key_End, Qt::ControlModifier);
    EXPECT_EQ(view.caret(), text.size());
    EXPECT_TRUE(view.viewport()->rect().contains(view.caretRect(view.caret())));
    EXPECT_EQ(view.linkAtCursor(LogLink::Web), "https://example.org/");
    press(Qt::Key_Up);
    press(Qt::Key_Home);
    press(Qt::Key_Right, Qt::ShiftModifier | Qt::ControlModifier);
    press(Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text().trimmed(), "Tested");
    EXPECT_TRUE(view.findPrevious("A FILE"));
    // The selection was in the last "Tested" line, number 99'999 from zero, so the match is one
    // line up. sizeof counts the closing zero, which stands in for the line end: 16 letters a
    // line.
    EXPECT_EQ(view.lineAt(view.caret()).start, (lines - 2) * qsizetype(sizeof "Tested   a file"));
    press(Qt::Key_A, Qt::ControlModifier);
    press(Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text(), text);
    press(Qt::Key_PageUp);
    EXPECT_EQ(view.lineAt(view.caret()).text, "Tested   a file");
    press(Qt::Key_Home, Qt::ControlModifier);
    EXPECT_EQ(view.positionAt(view.caretRect(3).center()), 3);
}

TEST(LogView, ShowsNamesInTheOrderOfTheirLettersAndCopiesThemAsTheyAre) {
    const QString name = "photo\u202Egpj.exe";  // would read as "photoexe.jpg"
    LogView view(name, {}, nullptr);
    // Position 6 is just behind the override and 13 is the end; in the order of the letters the
    // first lies further left.
    EXPECT_LT(view.caretRect(6).x(), view.caretRect(name.size()).x());
    view.selectAll();
    EXPECT_EQ(view.selectedText(), name);
}
