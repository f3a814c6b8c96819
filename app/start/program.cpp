#include "app/start/program.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QApplication>
#include <QCborArray>
#include <QIcon>
#include <QLibraryInfo>
#include <QLocale>
#include <QPointer>
#include <QSocketNotifier>
#include <QThreadPool>
#include <QTimer>
#include <QTranslator>
#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>
#include <thread>

#include "app/core/clipboard.h"
#include "app/core/desktop.h"
#include "app/core/file_urls.h"
#include "app/core/show_options.h"
#include "app/document/work_archives.h"
#include "app/frame/change_commands.h"
#include "app/frame/main_frame.h"
#include "app/frame/update_commands.h"
#include "app/operations/later_runs.h"
#include "app/operations/rescued_work.h"
#include "app/operations/secret_copies.h"
#include "app/operations/transfer_data.h"
#include "app/options/options_dialog.h"
#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "app/security/password_dialog.h"
#include "app/security/private_memory.h"
#include "app/shellops/hand_over.h"
#include "app/shellops/requests.h"
#include "app/start/session_end.h"
#include "common/base/places.h"
#include "common/files/clean_work_folders.h"
#include "common/files/folders.h"
#include "common/files/was_encrypted.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/qt_messages.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"

namespace {

int signalSockets[2];
volatile time_t interruptedAt = 0;  // by Ctrl+C

// Work on a share that no longer answers never ends, so Ctrl+C ends the program at once when it comes again. Before
// that the first one gets the time to remove what is unfinished or decrypted: an impatient second one would leave it
// there.
void tellSignal(int number) {
    constexpr time_t enoughToEnd = 5;
    const time_t now = time(nullptr);
    if (number == SIGINT && interruptedAt && now > interruptedAt + enoughToEnd) {
        signal(SIGINT, SIG_DFL);
        raise(SIGINT);  // comes when this function has returned
    }
    if (number == SIGINT && !interruptedAt) interruptedAt = now;
    const char byte = 1;
    if (write(signalSockets[0], &byte, 1) != 1) _exit(1);
}

QString firstNames(const auto& files) {
    constexpr size_t mostNames = 10;
    QString names;
    size_t count = 0;
    for (const auto& file : files) {
        if (++count > mostNames) return names + "\n...";
        names += "\n" + ToQString(file);
    }
    return names;
}

// Else it is still where the run left it.
bool isInRescueFolder(const std::filesystem::path& file) {
    return file.parent_path() == UserFolder(UserPlace::Data) / "rescued";
}

// Work that a run left behind when it was killed.
void tellRescued(const std::vector<std::filesystem::path>& files, const std::set<std::string>& archives) {
    QString names = firstNames(files);
    const bool areSafe = std::ranges::all_of(files, isInRescueFolder);
    if (!areSafe) {
        names += "\n\n空き容量の不足などで移動できなかったファイルは、一時フォルダ「" +
                 ToQString(UserFolder(UserPlace::Cache) / "work") + "」に残っています。";
    }
    if (std::ranges::any_of(files, WasEncrypted))
        names += "\n\n暗号化された書庫から取り出したファイルは、暗号化されないまま置かれています。";
    if (!archives.empty())
        names +=
            "\n\n次の書庫を開くと、編集したファイルを書庫に保存するかどうかを確認します。\n" + firstNames(archives);
    // File managers hide that folder, so its name alone helps few.
    const int answer = AppMessageBox(
        "前回の終了時に保存されていなかったか、その後に編集されたファイルがあります。"
        "次の場所に残しました。\n" +
            names + "\n\nフォルダを開きますか？",
        Box::YesNo | (areSafe ? Box::Information : Box::Warning), nullptr, {.isSeenFirst = true});
    if (answer == Button::Yes) OpenFolderWindow(files.front());
}

// Nobody was asked about these, since their archives had been closed before.
void tellSavedSince(const std::set<std::string>& files) {
    if (files.empty()) return;
    AppMessageBox(
        "次のファイルは、書庫を閉じた後に編集されたため、書庫には入っていません。"
        "編集したファイルは残してあり、次回の起動時にお知らせします。\n" +
            firstNames(files),
        Box::Information, nullptr, {.isSeenFirst = true});
}

// Archives that were open when an update closed the window, each closed by a zero byte. The list is taken away first,
// so that one that cannot be opened does no harm twice.
std::vector<std::string> takeReopenList() {
    const std::filesystem::path list = UserFolder(UserPlace::Runtime) / "reopen";
    std::ifstream file(list, std::ios::binary);
    std::vector<std::string> archives;
    for (std::string path; std::getline(file, path, '\0');) archives.push_back(path);
    std::error_code ignored;
    std::filesystem::remove(list, ignored);
    if (archives.size() > 1) archives.push_back(archives.front());  // the one that was shown is shown again
    return archives;
}

// Of several starts at once the first one opens the window and the others find it. Whoever waits too long goes on
// alone.
Descriptor startLock() {
    const std::filesystem::path path = UserFolder(UserPlace::Runtime) / "start.lock";
    Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    for (int turn = 0; file && turn < 100 && flock(file.get(), LOCK_EX | LOCK_NB) != 0; ++turn) {
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
    }
    return file;
}

// The menus of the file managers start the program that ran last. Most starts find nothing to write.
void rememberProgramFolder() {
    const Setting setting{"Folders", "KavoroDir"};
    const std::string folder = GetProgramFolder();
    if (!HasProfileValue(setting) || GetProfileString(setting) != folder) WriteProfileString(setting, folder);
}

// Where the main window used last stands.
std::optional<QRect> otherWindow() {
    const std::vector<Instance> others = OtherInstances();
    if (others.empty()) return std::nullopt;
    const auto state = AskInstance(others.front(), {{"request", "state"}}, 1000);
    const QCborArray place = state ? state->value(QLatin1String("place")).toArray() : QCborArray();
    if (place.size() != 4) return std::nullopt;
    const auto number = [&](qsizetype i) { return static_cast<int>(place.at(i).toInteger()); };
    return QRect(number(0), number(1), number(2), number(3));
}

// Once, where somebody can read it.
void tellOfDamagedSettings() {
    const std::string aside = SettingsStore::get().takeDamagedFile();
    if (aside.empty()) return;
    const QString text = "設定ファイルが壊れていたので、最初の設定から始めます。壊れたファイルは残してあります。\n\n";
    AppMessageBox(text + ToQString(aside), Box::Warning);
}

}  // namespace

void EndLikeInterrupted() {
    if (!interruptedAt) return;
    std::fflush(nullptr);
    std::signal(SIGINT, SIG_DFL);
    std::raise(SIGINT);
}

Program::Program(bool hasDisplay) : m_hasDisplay(hasDisplay) {
    SetHasDisplay(hasDisplay);
    SetOptionsOpener(RunOptionsDialog);
}

Program::~Program() = default;

int Program::run(const std::vector<std::string>& arguments) {
    startLook();
    if (m_hasDisplay || isatty(STDERR_FILENO)) tellOfDamagedSettings();
    HideMemory();
    watchSignals();
    rememberProgramFolder();
    std::vector<std::string> asked(arguments.size());
    std::ranges::transform(arguments, asked.begin(), PathOutsideSandbox);
    const QMetaObject::Connection holding = m_hasDisplay ? connect(qApp, &QGuiApplication::commitDataRequest, this,
                                                                   HoldSessionForWork, Qt::DirectConnection)
                                                         : QMetaObject::Connection();
    RequestAnswer answer = RunRequests(asked);
    disconnect(holding);  // the window has its own way
    int exitCode = answer.exitCode;
    if (!answer.ends && m_hasDisplay && !SortGivenPaths(answer.start))
        answer = {.ends = true, .exitCode = exitCode = 1};
    if (m_signalled) {  // a question that the signal has closed got no answer
        exitCode = 1;
    } else if (!answer.ends) {
        if (m_hasDisplay && !answer.start.ownWindow) m_startLock = startLock();
        if (m_hasDisplay && arguments.empty()) answer.start.archives = takeReopenList();
        exitCode = m_hasDisplay && HandOverArchives(answer.start) ? 0 : runWindow(answer.start);
    }
    end();
    return exitCode;
}

void Program::startLook() {
    QCoreApplication::setApplicationName(CKAVOROApp::title());
    if (GetUiLanguage() == 1) QLocale::setDefault(QLocale(QLocale::Japanese, QLocale::Japan));
    if (!m_hasDisplay) return;
    QApplication::setDesktopFileName("kavoro");
    auto* texts = new QTranslator(this);
    if (GetUiLanguage() == 1 && texts->load("qtbase_ja", QLibraryInfo::path(QLibraryInfo::TranslationsPath))) {
        QCoreApplication::installTranslator(texts);
    }
    ApplyLook();
    QApplication::setWindowIcon(QIcon(ToQString(GetProgramFolder() / "icons/kavoro.svg")));
    StayOutOfSavedSessions();
    std::error_code ignored;
    if (!std::filesystem::is_directory(UserFolder(UserPlace::Data), ignored)) {
        AppMessageBox("設定などを保存するフォルダを作成できません。", Box::Warning);
    } else if (!ProfileIsStored()) {
        AppMessageBox("設定ファイルを開けません。変更した設定は、終了すると失われます。\n\n" +
                          ToQString(UserFolder(UserPlace::Config) / "settings.sqlite"),
                      Box::Warning);
    }
}

// At the window's start also what the runs that are gone have decrypted goes.
void Program::rescueLeftWork(CMainFrame& window, const Cleaning& cleaning) {
    if (m_isRescuing.exchange(true)) return;
    const LateEdits late = LateEditsOf(window.document());
    QThreadPool::globalInstance()->start([this, shown = QPointer(&window), cleaning, late] {
        std::vector<std::filesystem::path> rescued = RescueLeftWork(cleaning, late);
        if (!cleaning.onlyEnded) RemoveSecretCopies(Runs::Dead, cleaning.clipboard);
        m_isRescuing = false;
        // It is told but once, so at the latest when the window closes.
        const auto tell = [this, shown, rescued]() mutable {
            // On a full disk it stays where it is, and is found again whenever the user comes back to the window.
            std::erase_if(rescued, [&](const std::filesystem::path& file) {
                return !isInRescueFolder(file) && !m_toldInPlace.insert(file).second;
            });
            if (rescued.empty()) return;
            const auto say = [shown, rescued] {
                tellRescued(rescued, ArchivesToGetEdits(shown ? shown->document().closedCopies() : ClosedCopies()));
            };
            if (m_signalled) return;
            if (!shown)
                say();
            else if (shown->isHidden())
                m_untold = say;  // it has just closed, and until its event loop has ended no dialog would stay
            else
                shown->document().whenAtRest(say, say);
        };
        if (!rescued.empty()) QMetaObject::invokeMethod(this, tell, Qt::QueuedConnection);
    });
}

int Program::runWindow(const StartWishes& wishes) {
    if (!m_hasDisplay) {
        std::cerr << "Kavoro: ウィンドウを開くにはディスプレイが必要です。\n"
                     "ディスプレイなしで解凍するには: kavoro -x 書庫 フォルダ\n";
        return 1;
    }
    LeaveStartFolder();
    CMainFrame window(m_application);
    m_channel = std::make_unique<InstanceChannel>();
    m_channel->listen([&window](const QCborMap& request) {
        if (request[QLatin1String("request")].toString() == "password") return ArcPasswords().answer(request);
        return window.answerInstance(request);
    });
    m_startLock.reset();
    const SessionEnd sessionEnd(window, std::ranges::any_of(wishes.archives, IsFetchedCopy));
    // Qt would first ask the other windows, and a running search refuses: the program went on without its main window.
    connect(qApp, &QGuiApplication::lastWindowClosed, &window, [&window] {
        if (window.isHidden()) QCoreApplication::exit();
    });
    window.place(wishes.place, otherWindow());
    window.show();
    StartUpdateCheck(window);
    // Other windows answer within it, and an archive opens whose double click has brought the user to this one.
    static constexpr std::chrono::seconds untilArchivesHaveCopies(1);
    // Not for requests and handed over archives: a script must not wait for a message, nor may it get lost.
    const auto rescue = [this, &window] {
        rescueLeftWork(window, {.clipboard = FilesOnClipboard(), .stop = &m_stopsCleaning});
        // An editor may still show an entry that an ended run has opened. What it saves then is in no archive.
        const auto rescueLate = [this, &window] {
            rescueLeftWork(window, {.clipboard = std::nullopt, .stop = &m_stopsCleaning, .onlyEnded = true});
        };
        // The archive that brought him back may first ask for its password.
        const auto whenOpen = [&window, rescueLate] { window.document().whenAtRest(rescueLate); };
        connect(qApp, &QGuiApplication::applicationStateChanged, &window, [&window, whenOpen](auto state) {
            if (state == Qt::ApplicationActive) QTimer::singleShot(untilArchivesHaveCopies, &window, whenOpen);
        });
    };
    // What was saved since one of the archives was closed is offered for it, and needs no rescue. Decrypted copies that
    // nobody needs do not wait: the archive may ask for its password first.
    const bool mayGetCopies = !wishes.archives.empty();
    if (mayGetCopies)
        QThreadPool::globalInstance()->start(
            [clipboard = FilesOnClipboard()] { RemoveSecretCopies(Runs::Dead, clipboard); });
    else
        rescue();
    bool isArchiveMissing = false;
    QMetaObject::invokeMethod(
        &window,
        [&] {
            window.openArchives(wishes.archives, {wishes.inside});
            if (mayGetCopies)
                window.document().whenAtRest([&] { QTimer::singleShot(untilArchivesHaveCopies, &window, rescue); });
            if (wishes.files.empty() || AddFiles(window, wishes.files) || !window.document().current().isFree()) return;
            isArchiveMissing = true;  // there is nothing else that the window was opened for
            window.close();
        },
        Qt::QueuedConnection);
    const auto leaveEdits = [&window] {
        if (!window.isVisible()) return;
        LeaveUnasked(window.document());
        LeaveToLaterRun(window.document());
    };
    const AtLossOfDisplay leavesEdits(leaveEdits);
    const int exitCode = QApplication::exec();
    m_channel.reset();  // its requests are answered by the window
    if (m_signalled) leaveEdits();
    if (m_untold && !m_signalled) m_untold();
    if (!m_signalled) sessionEnd.tellOfUpload();
    if (!m_signalled && !sessionEnd.isDecided()) tellSavedSince(window.document().closedCopies().savedSince());
    return isArchiveMissing ? 1 : exitCode;
}

// TERM, INT and HUP end the program in the usual order, but nobody is asked. The handler itself may only write a byte.
void Program::watchSignals() {
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, signalSockets) != 0) return;
    auto* notifier = new QSocketNotifier(signalSockets[1], QSocketNotifier::Read, this);
    connect(notifier, &QSocketNotifier::activated, this, [this, notifier] {
        notifier->setEnabled(false);
        m_signalled = true;
        QCoreApplication::exit(1);
        // A dialog that the desktop brings may have an event loop of its own, which ends only with it.
        for (QWidget* window : m_hasDisplay ? QApplication::topLevelWidgets() : QWidgetList()) {
            if (window->isModal()) window->hide();
        }
    });
    struct sigaction action = {};
    action.sa_handler = tellSignal;
    action.sa_flags = SA_RESTART;
    for (int number : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction before = {};
        sigaction(number, nullptr, &before);
        if (before.sa_handler != SIG_IGN) sigaction(number, &action, nullptr);  // nohup keeps its word
    }
}

void Program::end() {
    if (m_signalled)
        ArcPasswords().SavePasswordFile();
    else
        SaveWaitingPasswords();
    // Whoever waits for the end of a command, or has closed the window, does not wait for tens of thousands of files
    // that a killed extraction has left. The next run goes on with them.
    constexpr std::chrono::seconds longestCleaning(2);
    QTimer::singleShot(longestCleaning, this, [this] { m_stopsCleaning = true; });
    // Large folders take a while, in which other programs may ask for what is on the clipboard.
    RunOnWorker([] { QThreadPool::globalInstance()->waitForDone(); });
    RunOnWorker([this, isSignalled = m_signalled, clipboard = m_hasDisplay ? FilesOnClipboard() : std::nullopt] {
        // Of windows that close together each saw the other. A signal mostly ends the whole session, and an editor or
        // viewer that still shows an entry goes a moment later. Ctrl+C ends no session, and somebody waits for it.
        RemoveSecretCopies(Runs::DeadAndOwn, clipboard, std::chrono::seconds(isSignalled && !interruptedAt ? 2 : 0));
        if (isSignalled) return;
        if (m_hasDisplay) RemoveUnusedCopies(CrowdingFolders(Runs::DeadAndOwn), clipboard);
        RemoveOwnWorkFolders();
        // What killed requests left, also where no window opens.
        CleanTempWorkFolders({.unsaved = Unsaved::Stays, .clipboard = clipboard, .stop = &m_stopsCleaning});
    });
    if (m_hasDisplay && !m_signalled && GeneratedPasswordIsOnClipboard()) {
        ArcPasswords().forgetAll();
        std::cerr << "Kavoro: 生成したパスワードを貼り付けられるよう、他のものがコピーされるまで待機します。\n";
        ServeClipboard();
    }
}
