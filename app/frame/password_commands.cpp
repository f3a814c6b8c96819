/*
 * Opens the password manager and acts on what it returns. The command first loads the master key;
 * if that was for authentication only, it opens the menu of archives and stops. Otherwise it may
 * test the shown archive to learn its password, then runs the manager with two functions that pack
 * a file into an encrypted zip and read one back into memory. An archive chosen there is opened in
 * the frame.
 */
#include "app/frame/password_commands.h"

#include <QMenuBar>
#include <QThreadPool>
#include <atomic>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/archiver/engine.h"
#include "app/document/running.h"
#include "app/frame/main_frame.h"
#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "app/security/password_manager.h"
#include "app/views/entry_names.h"
#include "common/archives/contents.h"
#include "common/look/worker.h"

namespace {

// The parent folder serves as base, so the zip holds the file under its bare name.
bool packWithPassword(const std::string& archive, const std::string& file, const std::string& password) {
    const std::filesystem::path source = file;
    ArcOperation operation;
    return GetArc()
               .Command({.type = ArchiveTypeCode::Zip,
                         .letter = 'a',
                         .switches = {"-mx=9", "-mem=AES256"},
                         .archive = archive,
                         .baseFolder = source.parent_path(),
                         .names = {{source.filename()}},
                         .password = password},
                        operation)
               .code == ArcDone;
}

// Keeps the contents of the first file in memory.
class FirstFile final : public ArcContentsTaker {
public:
    // Filled in complete() alone, so contents that never complete leave it empty.
    std::string contents;

private:
    class Reader final : public ArcContentsReader {
    public:
        explicit Reader(std::string& contents) : m_contents(contents) {}
        void write(std::string_view bytes) override { m_read += bytes; }
        // A hole becomes zero bytes, which keeps the bytes behind it at their right offsets.
        void hole(uint64_t length) override { m_read.append(length, 0); }
        void complete() override { m_contents = std::move(m_read); }

    private:
        std::string& m_contents;
        std::string m_read;
    };

    std::unique_ptr<ArcContentsReader> open(const ArcContentsItem& item) override {
        // The size is checked first, so an item that is too large does not use up the one place;
        // the exchange lets a single caller win even when several threads open items.
        const bool isWanted = item.size >= 0 && item.size <= int64_t{LargestPasswordFile} && !m_isFound.exchange(true);
        return isWanted ? std::make_unique<Reader>(contents) : nullptr;
    }
    void hardLink(const ArcContentsItem&, std::string_view) override {}

    std::atomic<bool> m_isFound = false;
};

// No value means a wrong password. Other failures give a string, which is empty if nothing was
// completed.
std::optional<std::string> readWithPassword(const std::string& archive, const std::string& password) {
    const Engine* const engine = LoadEngine();
    if (!engine) return "";
    const ArcCommand command = {.type = ArchiveTypeCode::Zip, .letter = 'x', .archive = archive, .password = password};
    FirstFile file;
    ArcResult result;
    RunOnWorker([&] { engine->readContents(&command, nullptr, &file, &result); });
    engine->forget(archive.c_str());
    if (result.code == ArcPasswordWrong) return std::nullopt;
    return std::move(file.contents);
}

// Tests the shown archive when it is encrypted and its password is not known, which asks for it. False: cancelled.
bool learnShownPassword(CKAVORODoc& document) {
    const TabData& tab = document.current();
    if (SelectionEncryption(*tab.entries, {}) == EncryptState::None || ArcPasswords().FindArcPassword(tab.path))
        return true;
    RunningOperation running(document, OperationKind::Test);
    // A test that fails still counts as true here; only a cancellation, or an operation that could
    // not start, gives false.
    return running && GetArc().Command(GetArc().MakeCommand(running.kind, tab), running).code != ArcCancelled;
}

void showArchivesMenu(CMainFrame& frame) {
    QAction* submenu = frame.commands().menuOf(Cmd::ManagePasswords)->menuAction();
    // The parent menu is opened before its submenu is made active in it.
    for (QAction* top : frame.menuBar()->actions()) {
        if (!top->menu() || !top->menu()->actions().contains(submenu)) continue;
        frame.menuBar()->setActiveAction(top);
        top->menu()->setActiveAction(submenu);
    }
}

void onPasswordManager(CMainFrame& frame) {
    bool authenticateOnly = false;
    const bool isUnlocked = LoadMasterKey(&frame, &authenticateOnly);
    if (isUnlocked && authenticateOnly) return showArchivesMenu(frame);
    CKAVORODoc& document = frame.document();
    // Whoever has just declined to unlock is not asked again for the sake of one archive.
    const bool mayLearn = isUnlocked || GetMasterKeyState() == MasterKeyState::None;
    // A cancelled test ends the command, except for a zip archive, for which the manager opens
    // anyway.
    if (mayLearn && !learnShownPassword(document) && document.current().type != ArchiveTypeCode::Zip) return;

    std::vector<std::string> open = {document.current().path};
    for (const auto& tab : document.tabs()) open.push_back(tab->path);
    if (const auto wanted = ShowPasswordManager(&frame, open, {packWithPassword, readWithPassword}))
        frame.openArchives({*wanted});
}

}  // namespace

// The binding keeps a reference to the frame, which must outlive it. The key is requested on a
// pool thread, so the window does not wait for it.
void BindPasswordCommands(CMainFrame& frame) {
    frame.commands().bind(Cmd::ManagePasswords, [&frame] { onPasswordManager(frame); });
    // A window that opens beside an unlocked one is unlocked too.
    if (GetMasterKeyState() != MasterKeyState::None)
        QThreadPool::globalInstance()->start([] { ArcPasswords().RequestMasterKey(); });
}
