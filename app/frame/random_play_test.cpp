// A user who does everything at once, and other programs that come in between: a seeded random play of tabs, name
// fields, drags, questions, second starts, editors and closings over a few small archives. Every text in it is
// somebody's work: it must be somewhere at the end.
//
//   KAVORO_PLAY_SEED=7 KAVORO_PLAY_STEPS=20000 build/sanitize/tests/app_tests --gtest_filter='RandomPlayWithDrags.*'

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QDropEvent>
#include <QFileDialog>
#include <QLineEdit>
#include <QMimeData>
#include <QPointer>
#include <QTimer>
#include <QWindow>
#include <deque>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <random>
#include <regex>
#include <set>

#include "app/core/application.h"
#include "app/core/file_urls.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_bar.h"
#include "app/frame/tab_drags.h"
#include "app/operations/open_entry.h"
#include "app/operations/store_files.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/base/places.h"
#include "common/files/clean_work_folders.h"
#include "common/files/folders.h"
#include "common/files/whole_file.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

// What Qt's own tests press keys and the mouse with: as if the window system had told of it.
QT_BEGIN_NAMESPACE
Q_GUI_EXPORT void qt_handleMouseEvent(QWindow*, const QPointF& local, const QPointF& global, Qt::MouseButtons held,
                                      Qt::MouseButton button, QEvent::Type, Qt::KeyboardModifiers, int time);
Q_GUI_EXPORT void qt_handleKeyEvent(QWindow*, QEvent::Type, int key, Qt::KeyboardModifiers, const QString& text,
                                    bool repeated, ushort count);
QT_END_NAMESPACE

namespace fs = std::filesystem;

namespace {

// Text that is no number becomes 0 through atoi, so KAVORO_PLAY_STEPS=abc goes home without having
// played a step.
int numberFrom(const char* variable, int usual) {
    const char* given = getenv(variable);
    return given ? atoi(given) : usual;
}

constexpr const char* Password = "secret";
// 7z wants the password directly behind -p. Both constants must hold the same one, or textOf could
// not read what the game has encrypted.
constexpr const char* PasswordSwitch = "-psecret";

// The texts that must not get lost, and who has given one up.
class Works {
public:
    // Gives a token such as <work 7> that no earlier call has given, and notes its maker for the
    // report of losses.
    std::string make(const std::string& by) {
        const std::string text = "<work " + std::to_string(m_made++) + ">";
        m_makers[text] = by;
        return text;
    }
    // The text may be a whole file or archive: each work found in it is struck off, and one that
    // is already gone does no harm.
    void giveUp(const std::string& text) {
        for (const std::string& work : in(text)) m_makers.erase(work);
    }
    // Repeated tokens collapse, so "x<work 3>y<work 3>" gives one element.
    static std::set<std::string> in(const std::string& text) {
        static const std::regex work("<work \\d+>");
        return {std::sregex_token_iterator(text.begin(), text.end(), work), {}};
    }
    // A file's text, and that of an archive's entries, as an independent tool reads them. Archives may lie in it.
    static std::string textOf(const fs::path& file) {
        std::ifstream stream(file, std::ios::binary);
        std::string text{std::istreambuf_iterator(stream), {}};
        std::error_code reason;
        // With -so the contents of all entries come out as one text. If the file is no archive,
        // the tool's failure is ignored and the file's raw text still counts.
        const std::string entries = RunConsoleTool({"7z", "x", "-so", PasswordSwitch, file}, {}, reason).output;
        // Without a zip signature in the unpacked text there is no need to go deeper. The tar
        // inside a .tgz is no exception, as its texts lie plain in the output.
        if (entries.find("PK\3\4") == entries.npos) return text + entries;
        const fs::path folder = file.string() + " apart";
        fs::create_directory(folder);
        // With -aou entries of equal names get new names instead of replacing each other, so the
        // text of each one is searched.
        RunConsoleTool({"7z", "x", "-aou", PasswordSwitch, "-o" + folder.string(), file}, {}, reason);
        for (const auto& inside : fs::recursive_directory_iterator(folder)) {
            // Each nested archive goes through textOf again: outer.zip leads to inner.zip, and
            // that one to the work in deep.txt.
            const bool isZip = ReadWhatIsThere(inside.path()).starts_with("PK\3\4");  // it may have got any name
            if (isZip || inside.path().extension() == ".tar") text += textOf(inside);
        }
        fs::remove_all(folder);
        return text + entries;
    }
    // Returns a line for each work that none of the folders holds, or an empty text if nothing was
    // lost. Works that were given up are no longer in m_makers and so are not looked for.
    std::string missingBelow(const std::vector<fs::path>& folders) const {
        std::set<std::string> found;
        for (const fs::path& folder : folders) {
            for (const auto& file : fs::recursive_directory_iterator(folder)) {
                if (file.is_regular_file()) found.merge(in(textOf(file)));
            }
        }
        std::string missing;
        for (const auto& [work, maker] : m_makers) {
            if (!found.contains(work)) missing += work + " of " + maker + "\n";
        }
        return missing;
    }

private:
    int m_made = 0;  // also those that were given up: each text means one work
    std::map<std::string, std::string> m_makers;
};

class Game {
public:
    // Fills the disk with four archives, each with works at the top, in folders and two zips deep,
    // then opens the first window. The seed settles the random numbers, but what they meet also
    // depends on how the event loop runs.
    Game(int seed, int steps) : m_random(static_cast<unsigned>(seed)), m_steps(steps) {
        for (const char* name : {"a.zip", "b.zip", "c.zip", "d.lzh"}) {
            std::vector<std::string> files;
            for (const char* entry : {"one.txt", "two.txt", "docs/three.txt", "docs/sub/four.txt", "junk.txt"}) {
                const fs::path file = m_disk / "in" / entry;
                const bool isTop = !std::string_view(entry).starts_with("docs/");
                // This entry holds no work, so the game may agree to its deletion. Its length of
                // four bytes is what answerTo later checks.
                write(file, std::string_view(entry) == "junk.txt" ? "junk"
                                                                  : m_works.make(entry + std::string(" in ") + name));
                // Files below docs are not listed one by one, since the folder added after the
                // loop brings them along.
                if (isTop) files.push_back(file);
            }
            files.push_back(m_disk / "in/docs");
            ArcOperation operation;
            // Zips inside a zip make the play open archives from archives, where an edit has to
            // travel back through two levels.
            const fs::path deep = m_disk / "in/deep.txt", inner = m_disk / "in/inner.zip";
            write(deep, m_works.make(std::string("deep in ") + name));
            const fs::path outer = m_disk / "in/outer.zip";
            EXPECT_TRUE(StoreFiles({.path = inner, .type = ArchiveTypeCode::Zip}, {deep}, {}, operation).done());
            EXPECT_TRUE(StoreFiles({.path = outer, .type = ArchiveTypeCode::Zip}, {inner}, {}, operation).done());
            files.push_back(outer);
            const bool isLzh = std::string_view(name).ends_with(".lzh");
            const ArcFile archive{.path = m_disk / name, .type = isLzh ? ArchiveTypeCode::Lzh : ArchiveTypeCode::Zip};
            EXPECT_TRUE(StoreFiles(archive, files, {}, operation).done());
            m_archives.push_back(archive.path);
            // The sources must go: a copy left here would be found at the end and hide the loss of
            // a work from its archive.
            fs::remove_all(m_disk / "in");
        }
        fs::create_directories(m_disk / "saved");
        openWindow();
    }

    // Starts the chain of timers and then only turns the event loop. Steps run inside
    // processEvents, or inside a nested loop that an earlier step has opened.
    void play() {
        next();
        while (m_steps > 0) {
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
            if (!m_window->isVisible()) openWindow();  // the user has closed it; no handler is left in it here
        }
    }

    // The user goes home and saves everything.
    void finish() {
        // From now on steps only answer questions and close menus. Planned moves are dropped and a
        // held mouse button is released, so that a drag under way can end.
        m_isGoingHome = true;
        m_hands.clear();
        letGo();
        EXPECT_TRUE(WaitFor([&] { return !AtWork::isHandler(); }));
        // One close need not be enough, as it may merely stop a running job or open another
        // window's worth of questions. After 20 tries the window counts as stuck and the next
        // check fails.
        for (int tries = 0; tries < 20 && m_window->isVisible(); ++tries) {
            m_window->close();
            // What it has stopped ends first, and a torn tab gets its window.
            WaitFor([&] { return !AtWork::isHandler() && !m_window->tabDrags().isHandingOver(); });
        }
        EXPECT_FALSE(m_window->isVisible());
        m_window.reset();
        // Objects given to deleteLater wait for an event loop that does not come here, so they are
        // deleted by hand before anybody left is looked for.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        EXPECT_FALSE(AtWork::isAnybody()) << "somebody was forgotten";
        // A timer shot that is still pending now returns at once, without ordering another.
        m_isOver = true;
        // These are the sections that changeSetting writes to. A section added there needs its
        // name here too, or its values outlive the play.
        for (const char* section : {"Option", "Zip32", "7-Zip"}) DeleteProfileSection(section);
        RemoveOwnWorkFolders();  // the end of the program, which keeps what was saved after the last question
        // A work may have ended in an archive, a saved file or a place where the program keeps
        // things for the user. Both XDG variables must be set, as a path cannot be made from null.
        EXPECT_EQ(m_works.missingBelow(
                      {m_disk, UserFolder(UserPlace::Home), getenv("XDG_DATA_HOME"), getenv("XDG_CACHE_HOME")}),
                  "");
    }

private:
    // Gives 0 to count - 1, so count must be at least 1. The standard leaves the distribution's
    // method open, so another library may play the same seed differently.
    int pick(size_t count) { return std::uniform_int_distribution(0, static_cast<int>(count) - 1)(m_random); }
    bool chance(int percent) { return pick(100) < percent; }
    // Returns a reference into the items, so one taken from a temporary list must be used or
    // copied within the same statement. A value listed twice comes twice as often.
    template <typename Items>
    const auto& anyOf(const Items& items) {
        return items[static_cast<size_t>(pick(std::size(items)))];
    }
    // The number only grows, so names such as n12.txt do not collide with each other.
    std::string freshName() { return "n" + std::to_string(++m_names) + ".txt"; }
    static void write(const fs::path& file, const std::string& text) {
        fs::create_directories(file.parent_path());
        std::ofstream(file, std::ios::binary) << text;
    }
    CKAVORODoc& document() { return m_window->document(); }
    void openWindow() {
        // Qt remembers over which widget something is being dragged, also when that goes with its window.
        QDragLeaveEvent leave;
        if (m_window) QCoreApplication::sendEvent(m_window->list().currentWidget(), &leave);
        // The new window is complete before the assignment destroys the old one, so for a moment
        // both exist.
        m_window = std::make_unique<CMainFrame>(m_application);
        m_window->resize(900, 600);
        m_window->show();
        m_window->activateWindow();
        // Both picks are independent, so the same archive may be asked for twice.
        m_window->openArchives({anyOf(m_archives), anyOf(m_archives)});
    }

    // Each step first sees to the next one, which comes in whatever loop this one leads to.
    void next() {
        QTimer::singleShot(1, qApp, [this] {
            if (m_isOver) return;
            next();
            // Steps go on after the count has reached 0, since questions still have to be answered
            // while going home.
            if (m_steps > 0) --m_steps;
            step();
        });
    }
    void step() {
        if (!m_window) return;
        EXPECT_EQ(&m_window->list().rows().entries(), document().current().entries.get())
            << "the list shows another archive than the tab";
        QWidget* const asking = QApplication::activeModalWidget();
        // One time in five a question stays open and the play goes on around it. On the way home
        // each one is answered, or the window could not close.
        if (asking && !(chance(20) && !m_isGoingHome)) {
            letGo();
            answer(*asking);
        } else if (QWidget* const menu = QApplication::activePopupWidget()) {
            menu->close();
        } else if (m_isGoingHome) {
            // No new moves or acts on the way home: finish waits for the work under way to end.
            return;
        } else if (!m_hands.empty() && chance(85)) {
            const std::function<void()> move = std::move(m_hands.front());
            // The move must be out of the queue before it runs: a drag may open a loop of its own,
            // in which further steps take the next moves.
            m_hands.pop_front();
            move();
        } else {
            // Reached also in 15 of 100 steps while moves are waiting, so a tab may be closed or a
            // file edited in the middle of a drag.
            act();
        }
    }

    // questions

    void answer(QWidget& asking) {
        // Progress is left alone and ends by itself.
        if (asking.inherits("ProgressDialog")) return;
        if (auto* dialog = qobject_cast<QFileDialog*>(&asking)) {
            // On the way home a save is not cancelled, as the work in it might then have no place
            // left.
            if (!m_isGoingHome && chance(30)) return dialog->reject();
            const fs::path folder = m_disk / "saved" / freshName();  // where nothing is in the way
            fs::create_directories(folder);
            dialog->setDirectory(ToQString(folder));
            // Gives names such as n5.txt.7z. Zip stands twice among five endings and so comes two
            // times in five.
            if (dialog->acceptMode() == QFileDialog::AcceptSave)
                dialog->selectFile(ToQString(freshName() + anyOf(std::array{".zip", ".zip", ".7z", ".lzh", ".tgz"})));
            // QFileDialog::accept is protected, so it is called by its name through the meta
            // object.
            QMetaObject::invokeMethod(dialog, "accept");
            return;
        }
        bool wantsPassword = false;
        // A field that hides its text is taken for a password field. All get the same password,
        // which also makes a repeated entry match the first.
        for (auto* field : asking.findChildren<QLineEdit*>()) {
            if (field->echoMode() == QLineEdit::Normal) continue;
            field->setText(Password);
            wantsPassword = true;
        }
        // Buttons are found by their number as object name. A disabled one counts as found though
        // it is not clicked, and the dialog then waits for a later step.
        const auto press = [&](int number) {
            auto* button = asking.findChild<QAbstractButton*>(QString::number(number));
            if (button && button->isEnabled()) button->click();
            return button != nullptr;
        };
        if (wantsPassword && chance(80) && press(Button::Ok)) return;
        // The question's text decides the answer; a dialog without a description is judged by its
        // title.
        const QString text = asking.accessibleDescription();
        const int wish = answerTo(text.isEmpty() ? asking.windowTitle() : text);
        // Without the wished button Cancel is tried before OK, and a dialog that has none of them
        // is closed.
        if (!press(wish) && !press(Button::Cancel) && !press(Button::Ok)) asking.close();
    }
    // Chooses an answer and keeps the list of works in step with it: where No throws work away,
    // that work is given up before the button is pressed, while its file can still be read.
    int answerTo(const QString& question) {
        // Only the text before the first placeholder and the first line break is compared: for
        // "Save %1?" that is "Save ".
        const auto isAbout = [&](Str text) {
            return question.startsWith(Tr(text).section('%', 0, 0).section('\n', 0, 0));
        };
        const int any = anyOf(std::array{Button::Yes, Button::Yes, Button::Ok, Button::No, Button::Cancel});
        // Going home means Yes to whatever is not refused below, so no work is given up there.
        const int wish = m_isGoingHome ? Button::Yes : any;
        const ArcOperation* const running = document().operation();  // it may close a tab that is not shown
        const TabData& tab = running && running->tab ? *running->tab : document().current();
        const bool isAboutAll =  // it does not name each
            question.contains("個のファイルは変更されています") || question.contains("\n...");
        // Whether it is about the archive from which the shown one was saved. That one is next, unless it lacks the
        // entry.
        const bool isAboutOlder = question.contains("元の書庫に保存") || question.contains("最初の書庫に保存");
        if (isAbout(Str::SaveNewArchiveQuestion)) {
            // No discards an archive that was not saved yet, and with it all works that its file
            // holds, nested ones included.
            if (wish == Button::No) m_works.giveUp(Works::textOf(tab.path));
        } else if (isAboutAll || isAbout(Str::OpenedFileChangedUpdateQuestion) ||
                   question.contains("書庫から開いたファイル") || question.contains("編集したファイル") ||
                   isAboutOlder) {
            // The question may concern files opened from any tab, so the tabs are all searched and
            // not just the shown one.
            for (const auto& one : document().tabs()) {
                for (const OpenedItem& item : one->openedItems) {
                    if (isAboutOlder && one->entries->find(item.entry) != ArcEntryMap::None) continue;
                    // Only the part before the line with the archive counts, or an archive's path
                    // that contains the entry's name would match too.
                    const bool isNamed = question.section("\n書庫: ", 0, 0).contains(ToQString(item.entry));
                    // A question about all files does not name each, so there the edited ones are
                    // given up; otherwise only those that the text names.
                    if (wish == Button::No && (isAboutAll ? item.isEdited() : isNamed))
                        m_works.giveUp(Works::textOf(item.file));
                }
            }
        } else if (question.startsWith("選択されたファイルを削除")) {
            // By now another tab may be shown, or something else be selected.
            const QStringList names = question.section("\n\n", 1, 1).split('\n');
            const ArcOperation* const asking = document().operation();
            if (!asking || !asking->tab || names != QStringList(names.size(), "junk.txt")) return Button::No;
            const ArcEntryMap& entries = *asking->tab->entries;
            bool isJunk = true;  // and no editor's work has been put into it
            // Each junk.txt of the archive must still have the size of "junk". An edit appends a
            // work and makes it longer, and then the answer is No.
            for (uint32_t entry = 0; entry < entries.size(); ++entry)
                isJunk &= entries.name(entry) != "junk.txt" || entries[entry].size == 4;
            return isJunk ? Button::Yes : Button::No;
        } else if (question.contains("上書き") || question.contains("完全に")) {
            // Replacing or finally removing something could destroy works that nobody has given
            // up, so this is refused even on the way home.
            return Button::No;
        }
        return wish;
    }

    // hands

    struct Place {
        // Moves are played later than they are planned. If the widget is deleted in between, this
        // turns null and mouse() does nothing.
        QPointer<QWidget> on;
        QPoint at;
    };
    void mouse(QEvent::Type type, const QPointer<QWidget>& on, const QPoint& place, Qt::KeyboardModifiers keys = {}) {
        if (!on || !on->window()->windowHandle()) return;
        // The held buttons are set before the event is sent, because Qt expects the state after
        // the change: the button is included in a press and missing in a release.
        if (type == QEvent::MouseButtonPress) m_held = Qt::LeftButton;
        if (type == QEvent::MouseButtonRelease) m_held = Qt::NoButton;
        const Qt::MouseButton button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
        // Remembered so that letGo can release the button where the mouse was last.
        m_at = {on, place};
        m_time += 600;  // milliseconds: none is a double click
        qt_handleMouseEvent(on->window()->windowHandle(), on->mapTo(on->window(), place), on->mapToGlobal(place),
                            m_held, button, type, keys, m_time);
    }
    void letGo() {
        if (!m_at.on) m_at = {m_window.get(), {}};  // what was pressed has gone
        if (m_held) mouse(QEvent::MouseButtonRelease, m_at.on, m_at.at);
    }
    // Keys go to the window that has the focus, which may be a dialog and not the main window.
    // Without such a window they are dropped.
    void key(int key, Qt::KeyboardModifiers keys = {}, const QString& text = {}) {
        QWindow* const window = QGuiApplication::focusWindow();
        if (!window) return;
        for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease})
            qt_handleKeyEvent(window, type, key, keys, text, false, 1);
    }
    Place row() {
        auto* list = qobject_cast<QAbstractItemView*>(m_window->list().currentWidget());
        const int rows = m_window->list().rows().rowCount();
        // An empty list still gives a point in its free area, which a click or drop may hit.
        if (rows == 0) return {list->viewport(), {50, 50}};
        return {list->viewport(),
                list->visualRect(m_window->list().rows().index(pick(static_cast<size_t>(rows)), 0)).topLeft() +
                    QPoint(30, 8)};
    }
    Place tab(bool onCross = false) {
        auto* bar = m_window->findChild<CMyTabCtrl*>();
        const QRect place = bar->tabRect(pick(document().tabs().size()));
        // The cross is taken to lie 14 pixels from the tab's right edge, at half its height.
        return {bar, onCross ? place.topRight() + QPoint(-14, place.height() / 2) : place.center()};
    }
    // One of four heights, 10, 30, 50 or 70, whether or not a folder is shown there.
    Place folder() { return {m_window->tree().viewport(), {60, 10 + 20 * pick(4)}}; }
    // Only plans the moves. step() plays them one at a time, so questions, edits and other acts
    // can come in between.
    void click(const Place& place) {
        m_hands.push_back([=, this] { mouse(QEvent::MouseMove, place.on, place.at); });
        m_hands.push_back([=, this] { mouse(QEvent::MouseButtonPress, place.on, place.at); });
        m_hands.push_back([=, this] { mouse(QEvent::MouseButtonRelease, place.on, place.at); });
    }
    void drag(const Place& from, const Place& to) {
        const Qt::KeyboardModifiers keys =
            anyOf(std::array{Qt::NoModifier, Qt::NoModifier, Qt::ShiftModifier, Qt::ControlModifier});
        m_hands.push_back([=, this] { mouse(QEvent::MouseButtonPress, from.on, from.at); });
        // Qt starts a drag after 10 pixels by default, counted as x plus y: the first move makes 8
        // and does not reach that, the second makes 20 and does.
        for (const QPoint& by : {QPoint(6, 2), QPoint(14, 6), QPoint(24, 12)})
            m_hands.push_back([=, this] { mouse(QEvent::MouseMove, from.on, from.at + by); });
        // Each move is one pixel further than the last, so that none repeats the position before
        // it. The modifier keys are held only from here to the drop.
        for (int time = 0; time < 3; ++time)
            m_hands.push_back([=, this] { mouse(QEvent::MouseMove, to.on, to.at + QPoint(time, 0), keys); });
        m_hands.push_back([=, this] { mouse(QEvent::MouseButtonRelease, to.on, to.at, keys); });
    }

    // what happens

    void act() {
        struct Way {
            int weight;
            void (Game::*go)();
        };
        static constexpr Way ways[] = {{20, &Game::command},       {20, &Game::type},       {10, &Game::clickSomewhere},
                                       {15, &Game::dragSomething}, {8, &Game::secondStart}, {8, &Game::edit},
                                       {5, &Game::dropFile},       {5, &Game::comeBack},    {2, &Game::closeWindow},
                                       {3, &Game::outside},        {6, &Game::openInner},   {3, &Game::changeSetting}};
        // Must be the sum of the weights above: with more, some steps would do nothing, with less,
        // the last ways would come too rarely. A pick of 41 goes to 21, 1 and -9, which means
        // clickSomewhere.
        int left = pick(105);
        for (const Way& way : ways) {
            if ((left -= way.weight) < 0) return (this->*way.go)();
        }
    }
    void command() {
        // Commands that stand twice, such as RenameEntry and EncryptZip, come twice as often.
        static constexpr Cmd commands[] = {
            Cmd::NewWindow,        Cmd::CloseTab,         Cmd::RenameEntry,         Cmd::RenameEntry,
            Cmd::NewFolder,        Cmd::NewFile,          Cmd::CutEntries,          Cmd::CopyEntries,
            Cmd::PasteFiles,       Cmd::Refresh,          Cmd::SelectAll,           Cmd::FolderUp,
            Cmd::TestArchive,      Cmd::ToggleFolderTree, Cmd::NextViewMode,        Cmd::SaveArchiveAs,
            Cmd::Escape,           Cmd::CloseOtherTabs,   Cmd::DeleteEntries,       Cmd::OpenSelectedEntries,
            Cmd::FocusAddressBar,  Cmd::Extract,          Cmd::AddressQuickExtract, Cmd::OpenArchive,
            Cmd::ShowProperties,   Cmd::CloseAllTabs,     Cmd::SetArchiveTime,      Cmd::AddArchiveComment,
            Cmd::TrialRun,         Cmd::CloseArchive,     Cmd::InvertSelection,     Cmd::ConvertToUtf8Names,
            Cmd::EncryptZip,       Cmd::EncryptZip,       Cmd::DecryptZip,          Cmd::SplitFile,
            Cmd::SortByName,       Cmd::SortBySize,       Cmd::SortDescending,      Cmd::SortNone,
            Cmd::FindInArchives,   Cmd::RepairArchive,    Cmd::ToggleThumbnails,    Cmd::CreateSelfExtractor,
            Cmd::AddFiles,         Cmd::ListSha256,       Cmd::ShowOptions,         Cmd::PasteAsDrop,
            Cmd::ToggleMakeFolder, Cmd::CheckForVirus,    Cmd::PresetCompression};
        QAction* const action = m_window->commands().action(anyOf(commands));
        // A disabled command is passed over, as a user could not choose it either; the step then
        // does nothing.
        if (action->isEnabled()) action->trigger();
    }
    void type() {
        // An open name field first gets a name that was not used before, so that Return finishes a
        // real renaming.
        if (auto* field = qobject_cast<QLineEdit*>(QApplication::focusWidget()); field && field->objectName() == "name")
            field->setText(ToQString(freshName()));
        static constexpr int keys[] = {Qt::Key_Return, Qt::Key_Return, Qt::Key_Escape, Qt::Key_F2,
                                       Qt::Key_Down,   Qt::Key_Tab,    Qt::Key_X};
        const int pressed = anyOf(keys);
        key(pressed, {}, pressed == Qt::Key_X ? "x" : "");
    }
    // Of 100 clicks about 40 go to a row, 30 to a tab and 30 to the tree.
    void clickSomewhere() { click(chance(40) ? row() : chance(50) ? tab() : folder()); }
    void dragSomething() {
        if (chance(25)) return drag(tab(chance(30)), chance(50) ? tab() : row());
        const Place from = chance(80) ? row() : folder();
        // The click is queued before the drag and so selects what is then dragged.
        click(from);
        drag(from, chance(40) ? row() : chance(50) ? tab() : folder());
    }
    void secondStart() {
        const char* mode = anyOf(std::array{"plain", "plain", "tab", "here"});
        // Hands the window the request directly, so no second process has to be started.
        m_window->answerInstance({{"request", "open"},
                                  {"archive", QByteArray::fromStdString(anyOf(m_archives))},
                                  {"mode", QLatin1String(mode)}});
    }
    // Other programs save what was opened in them, some by renaming a new file.
    void edit() {
        // Files of the open tabs are added on each call and stay in the set after their tab has
        // closed, as an editor may still save them then.
        for (const auto& tab : document().tabs()) {
            for (const OpenedItem& item : tab->openedItems) m_lent.insert(item.file);
        }
        // Nested zips are left out, since text appended to one would not become an entry.
        std::erase_if(m_lent, [](const std::string& file) { return !IsThere(file) || file.ends_with(".zip"); });
        if (m_lent.empty()) return;
        const fs::path file = anyOf(std::vector(m_lent.begin(), m_lent.end()));
        std::ifstream stream(file, std::ios::binary);
        const std::string text{std::istreambuf_iterator(stream), {}};
        const fs::path written = chance(50) ? file : fs::path(file.string() + "~");
        // The old text is kept and a work added, so an editor does not drop works that were in the
        // file before.
        write(written, text + m_works.make("an editor, in " + file.string()));
        if (written != file) fs::rename(written, file);
    }
    void dropFile() {
        const fs::path file = m_disk / "drops" / freshName();
        write(file, m_works.make("a drop, " + file.string()));
        // Shared by the queued events, which run after this function has returned; the last of
        // them to go frees the data.
        const auto data = std::make_shared<QMimeData>();
        data->setUrls({FileUrl(file)});
        const Place place = chance(70) ? row() : chance(50) ? tab() : folder();
        // Shift asks for a move, after which the archive may be the only place that holds the
        // work. After a copy the file in drops still has it.
        const Qt::KeyboardModifiers keys = chance(30) ? Qt::ShiftModifier : Qt::NoModifier;
        // Takes the event by value, because sendEvent needs the address of an object and the
        // callers pass temporaries.
        const auto send = [=](auto event) {
            if (place.on) QCoreApplication::sendEvent(place.on, &event);
        };
        constexpr Qt::DropActions all = Qt::CopyAction | Qt::MoveAction;
        m_hands.push_back([=] { send(QDragEnterEvent(place.at, all, data.get(), Qt::LeftButton, keys)); });
        m_hands.push_back([=] { send(QDragMoveEvent(place.at, all, data.get(), Qt::LeftButton, keys)); });
        // One drag in five leaves again without a drop, which the target has to cope with as well.
        if (chance(20))
            m_hands.push_back([=] { send(QDragLeaveEvent()); });
        else
            m_hands.push_back([=] { send(QDropEvent(place.at, all, data.get(), Qt::NoButton, keys)); });
    }
    // Whatever the options may be, nothing gets lost.
    void changeSetting() {
        static constexpr Setting settings[] = {{"Option", "ArcDlgBox"},       {"Option", "Backup"},
                                               {"Option", "OpenSingleClick"}, {"Option", "CompSort"},
                                               {"Option", "SaveArcName"},     {"Option", "PreserveModifiedDate"},
                                               {"Zip32", "Encrypt"},          {"Zip32", "SetExtraTime"},
                                               {"7-Zip", "Encrypt"},          {"7-Zip", "HeaderEncrypt"}};
        // Switches the setting to 0 or 1. It also holds for windows opened later, until finish
        // deletes the sections.
        WriteProfileInt(anyOf(settings), pick(2));
    }
    void openInner() {
        const TabData& tab = document().current();
        // outer.zip lies in the archives on the disk and inner.zip within outer.zip, so the second
        // is found only after the first was opened.
        const uint32_t entry = tab.entries->find(chance(50) ? "outer.zip" : "inner.zip");
        // RunItem is called directly and not through a command, so whether somebody is at work has
        // to be asked here.
        if (!AtWork::isAnybody() && entry != ArcEntryMap::None) RunItem(document(), m_window.get(), entry);
    }
    // Somebody else renames an archive for a while, or edits an entry of it.
    void outside() {
        const fs::path archive = anyOf(m_archives), away = archive.string() + ".away", folder = m_disk / "others";
        // What a question is about may change while it is read. Two programs that write at once lose each other's work.
        const QWidget* const asking = QApplication::activeModalWidget();
        if (AtWork::isHandler() && (!asking || asking->inherits("ProgressDialog"))) return;
        if (IsThere(away) || chance(40)) {
            std::error_code reason;  // it may have gone with its last entry, or be saved anew
            // Brings an archive back or takes it away. If both names exist, it was saved anew
            // meanwhile, and a renaming would replace one with the other, so nothing is done.
            if (!IsThere(away) || !IsThere(archive))
                fs::rename(IsThere(away) ? away : archive, IsThere(away) ? archive : away, reason);
        } else if (IsThere(archive) && archive.extension() == ".zip") {
            std::error_code reason;
            // Makes the folder and an empty file, so that there is something to append to even if
            // the archive has no two.txt.
            write(folder / "two.txt", "");
            RunConsoleTool({"7z", "x", "-y", PasswordSwitch, "-o" + folder.string(), archive, "two.txt"}, {}, reason);
            // Appends to the extracted text, so the works that were in the entry remain in it.
            std::ofstream(folder / "two.txt", std::ios::app) << m_works.make("another program, in " + archive.string());
            // With -j the path is left out, so the file replaces two.txt at the top of the
            // archive.
            RunConsoleTool({"zip", "-qj", archive, folder / "two.txt"}, {}, reason);
            fs::remove_all(folder);
        }
    }
    void comeBack() {
        // Sent by hand, as if the user had come back from one of the programs that edit() and
        // outside() stand for.
        QEvent event(QEvent::WindowActivate);
        QCoreApplication::sendEvent(m_window.get(), &event);
    }
    void closeWindow() { m_window->close(); }

    std::mt19937 m_random;
    int m_steps, m_names = 0, m_time = 0;
    bool m_isGoingHome = false, m_isOver = false;
    const fs::path m_disk = fs::temp_directory_path() / "disk";
    Works m_works;
    std::vector<std::string> m_archives;
    std::set<std::string> m_lent;               // what editors have, also of archives that were closed
    std::deque<std::function<void()>> m_hands;  // what they are about to do
    Qt::MouseButton m_held = Qt::NoButton;
    Place m_at;  // the mouse
    // Declared before the window, which is built on it and therefore has to be destroyed first.
    CKAVOROApp m_application;
    std::unique_ptr<CMainFrame> m_window;
};

}  // namespace

TEST(RandomPlayWithDrags, LosesNothing) {
    const int seed = numberFrom("KAVORO_PLAY_SEED", 1), steps = numberFrom("KAVORO_PLAY_STEPS", 2500);
    // Printed so that a play that failed can be started again with the same numbers.
    std::cout << "seed " << seed << ", " << steps << " steps\n";
    Game game(seed, steps);
    game.play();
    game.finish();
}
