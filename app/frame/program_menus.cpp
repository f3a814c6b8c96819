/*
 * Builds the parts of context menus that hand entries to other programs or folders, or the archive
 * file itself when the entry list is empty. The kinds of the entries are gathered first, and a
 * program is offered only if it is known for each kind. The open and send actions keep entry
 * numbers, which count in one listing only, so both first check that the window still shows that
 * listing. The caption menu of the tree combines these parts with empty entry lists.
 */
#include "app/frame/program_menus.h"

#include <QMenu>
#include <algorithm>
#include <filesystem>
#include <set>

#include "app/document/work_archives.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/search_command.h"
#include "app/operations/hand_entries.h"
#include "app/operations/open_entry.h"
#include "app/operations/save_as.h"
#include "app/tools/send_to/send_to.h"
#include "app/views/entry_view.h"
#include "common/look/message_box.h"
#include "common/look/run_menu.h"

namespace {

// A 33rd kind leaves no programs at all, while a program list that is too long is just cut to its
// first 13.
constexpr size_t mostPrograms = 13, mostKinds = 32;

// One name or type for each kind among them.
std::set<std::string> kindsOf(const TabData& tab, const std::vector<uint32_t>& entries) {
    if (entries.empty()) return {std::filesystem::path(tab.path).filename()};
    std::set<std::string> kinds, extensions;
    for (const uint32_t entry : entries) {
        const std::filesystem::path name = tab.entries->name(entry);
        // Folders share one kind and files count once per extension: a.txt, b.txt and two folders
        // give a.txt and inode/directory.
        if (tab.entries->isFolder(entry))
            kinds.insert("inode/directory");
        else if (extensions.insert(name.extension()).second)
            kinds.insert(name);
        if (kinds.size() > mostKinds) return {};  // no program knows them all
    }
    return kinds;
}

std::vector<AssociatedProgram> programsFor(const std::set<std::string>& kinds) {
    std::vector<AssociatedProgram> programs;
    for (const std::string& kind : kinds) {
        const std::vector<AssociatedProgram> known = FindAssociatedProgram(kind);
        // Comparing addresses finds the first round: its programs start the list and give it its
        // order, and each kind then strikes out those it does not know by id.
        if (&kind == &*kinds.begin()) programs = known;
        std::erase_if(programs, [&](const AssociatedProgram& program) {
            return std::ranges::find(known, program.id, &AssociatedProgram::id) == known.end();
        });
    }
    if (programs.size() > mostPrograms) programs.resize(mostPrograms);
    return programs;
}

// Tells whether the window still shows the listing in which the entries' numbers count.
auto sameListing(CMainFrame& window) {
    // Compares pointers, not contents, so an equal listing in another object counts as a different
    // one.
    return [&window, listing = window.document().current().entries] {
        return window.document().current().entries == listing;
    };
}

bool hasSomethingToHand(const TabData& tab, const std::vector<uint32_t>& entries) {
    return !entries.empty() || tab.hadFile();
}

}  // namespace

std::vector<uint32_t> MeantEntries(CMainFrame& window) {
    if (window.document().listFocus()) return window.list().selectedEntries();
    // A tree folder without an entry of its own gives an empty list, just as an empty selection
    // does.
    const uint32_t folder = window.list().rows().folder();
    return folder == ArcEntryMap::None ? std::vector<uint32_t>() : std::vector{folder};
}

void AddOpenWithMenu(QMenu& menu, CMainFrame& window, const std::vector<uint32_t>& entries) {
    const TabData& tab = window.document().current();
    QMenu* list = menu.addMenu(window.commands().action(Cmd::OpenWithMenu)->text());
    for (const AssociatedProgram& program : programsFor(kindsOf(tab, entries))) {
        // Entries and program are copied, because the references given to this function need not
        // last until the action fires.
        const auto open = [&window, entries, program, isSame = sameListing(window)] {
            if (!isSame()) return;
            if (!entries.empty()) return OpenWithProgram(window.document(), &window, entries, program);
            // Null stands both for work that could not begin and for a save that gave no archive.
            const TabData* archive =
                window.commands().beginWork() ? SaveArchiveIfNew(window.document(), &window) : nullptr;
            if (!archive) return;
            LendArchive(archive->path);
            std::error_code trouble;
            if (!program.open({archive->path}, trouble)) ShowSystemErrorBox(trouble, program.name, &window);
        };
        // Qt takes a single & for a shortcut mark, so a program called R&D has to be passed as
        // R&&D.
        list->addAction(program.icon, QString(program.name).replace("&", "&&"), &window, open);
    }
    list->setEnabled(!list->isEmpty() && hasSomethingToHand(tab, entries));
}

void AddSendToMenu(QMenu& menu, CMainFrame& window, const std::vector<uint32_t>& entries) {
    const QAction* command = window.commands().action(Cmd::SendToMenu);
    QMenu* list = menu.addMenu(command->icon(), command->text());
    list->menuAction()->setIconVisibleInMenu(command->isIconVisibleInMenu());
    list->setEnabled(hasSomethingToHand(window.document().current(), entries));
    FillSendToMenu(*list, [&window, entries, isSame = sameListing(window)](const std::filesystem::path& target) {
        if (!isSame() || !window.commands().beginWork()) return;
        // Programs get the edited copies, folders what the archive holds.
        std::error_code ignored;
        // With the error code nothing is thrown, and a target that cannot be examined counts as no
        // folder.
        const bool isExtracted = !entries.empty() && std::filesystem::is_directory(target, ignored);
        if (isExtracted && !PutBackBeforeTaking(window, MeantEntries(window))) return;
        // The listing may be a new one now, in which the same entries are selected.
        const std::vector<uint32_t> meant = entries.empty() ? entries : MeantEntries(window);
        // If the selection has vanished meanwhile, an empty list would mean the whole archive, so
        // nothing is sent.
        if (meant.empty() == entries.empty()) SendToTarget(window.document(), &window, meant, target);
    });
}

void AddSearchItem(QMenu& menu, CMainFrame& window) {
    window.commands().addRenamed(menu, Cmd::FindInArchives, "書庫内検索(&I)...");
    // Relies on addRenamed having put its item last in the menu.
    QObject::connect(menu.actions().back(), &QAction::triggered, &window, [&window] { StartFolderSearch(window); });
}

void ShowArchiveFileMenu(CMainFrame& window, const QPoint& onScreen) {
    // A copy, so that the properties still concern this archive if another tab is current by then.
    const std::string archive = window.document().current().path;
    if (window.document().operation()) return;
    CommandTable& commands = window.commands();
    commands.update();
    QMenu menu(&window);
    if (hasSomethingToHand(window.document().current(), {})) {
        const auto properties = [&](QMenu& own) {
            own.addAction("ファイルのプロパティ(&R)", &window, [archive] { ShowFileProperties(archive); });
        };
        commands.fillMenu(menu, CommandMenu::TreeTitle,
                          {{Cmd::OpenWithMenu, [&](QMenu& own) { AddOpenWithMenu(own, window, {}); }},
                           {Cmd::FindInArchives, [&](QMenu& own) { AddSearchItem(own, window); }},
                           {Cmd::SendToMenu, [&](QMenu& own) { AddSendToMenu(own, window, {}); }},
                           {Cmd::ShowProperties, properties}});
    } else {
        menu.addAction(commands.action(Cmd::ToggleFolderTree));
    }
    RunMenu(menu, onScreen);
}
