/*
 * Passes entries of the current archive, or the archive file itself, to other programs and
 * folders. For the viewer and the editor the entries are reduced to files, taken out as copies and
 * given to a starter one by one. Sending chooses between extraction into a folder and handing over
 * a list of files. Extraction and sending each hold a RunningOperation and do nothing when it is
 * refused.
 */
#include "app/operations/hand_entries.h"

#include <filesystem>
#include <functional>

#include "app/archiver/missing.h"
#include "app/dialogs/extract_dialog.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/extract_command.h"
#include "app/operations/open_entry.h"
#include "app/operations/save_as.h"
#include "app/tools/send_to/send_to.h"
#include "common/archives/volumes.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

using Starter = std::function<bool(const std::string& file, std::error_code& reason)>;

// The question whether to open so many comes before anything is taken out. The first start that
// fails ends the loop, so the files after it are not started and the user sees one box instead of
// one for each.
void showEach(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries, const Starter& start) {
    const std::vector<uint32_t> files = FilesAmong(*document.current().entries, entries);
    if (!MayOpenEach(document, owner, files)) return;
    for (const std::string& file : TakeOutForOpening(document, owner, files, OpenFor::Showing)) {
        if (std::error_code trouble; !start(file, trouble))
            return ShowSystemErrorBox(trouble, Tr(Str::CouldNotRun), owner);
    }
}

void showEach(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
              const std::vector<std::string>& program) {
    // Checked first, so that no copies are taken out for a program that cannot start.
    if (!RequireProgram(program.front())) return;
    showEach(document, owner, entries, [&](const std::string& file, std::error_code& reason) {
        // A fresh copy for each file: with a shared list the second start would also get the first
        // file.
        std::vector<std::string> arguments = program;
        arguments.push_back(file);
        return StartProgram(arguments, {}, reason);
    });
}

// What is sent to a folder stays there, so it is extracted, with its rights. Programs get copies.
void extractInto(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
                 const std::string& folder) {
    RunningOperation running(document, OperationKind::Extract);
    if (!running) return;
    const ArcFile archive = *running.tab;
    // A shared pointer of its own keeps the table alive while the extraction uses it, even if the
    // tab gets another one meanwhile.
    const std::shared_ptr<ArcEntryMap> table = running.tab->entries;
    ExtractPlan plan;
    plan.folder = folder;
    plan.choices.overwrite = Overwrite::Ask;
    ExtractByPlan(owner, archive, table.get(), MakeExtractList(*table, entries), plan, running);
    running.finish();
}

}  // namespace

void OpenInViewer(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries) {
    const std::vector<std::string> viewer = SplitArguments(GetProfileString({"Option", "ViewApp"}));
    if (!viewer.empty()) return showEach(document, owner, entries, viewer);
    AppMessageBox(
        "ビューアが指定されていません。\nメニューの [ツール]-[オプション]-[アプリケーション連携] で指定してください。",
        Box::Information, owner);
}

void OpenInEditor(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries) {
    if (const std::vector<std::string> editor = ChosenTextEditor(); !editor.empty())
        return showEach(document, owner, entries, editor);
    // Without a chosen editor the first program associated with plain text is taken, whatever the
    // type of the entry.
    const std::vector<AssociatedProgram> programs = FindAssociatedProgram("text/plain");
    if (programs.empty()) {
        CNotDLLMsg::tell({FormatText(Str::NamedItemNotFound, "テキストエディタ"), "mousepad"});
        return;
    }
    showEach(document, owner, entries,
             [&](const std::string& file, std::error_code& reason) { return programs.front().open({file}, reason); });
}

void SendToTarget(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
                  const std::filesystem::path& target) {
    std::error_code ignored;
    // With an error code this does not throw: a target that is gone counts as no folder. Links are
    // followed, so a link to a folder is one.
    const bool isFolder = std::filesystem::is_directory(target, ignored);
    if (isFolder && !entries.empty() && document.current().type != ArchiveTypeCode::Dgca)  // that gives all or nothing
        return extractInto(document, owner, entries, std::filesystem::canonical(target, ignored));
    // For the whole archive there must be a file first. A null pointer here means there is none to
    // send, and the command ends quietly.
    TabData* const archive = entries.empty() ? SaveArchiveIfNew(document, owner) : &document.current();
    if (!archive) return;
    if (entries.empty()) LendArchive(archive->path);
    const OpenFor purpose = isFolder ? OpenFor::Showing : OpenFor::Running;
    // A program finds the other volumes itself.
    const std::vector<std::string> files = !entries.empty()     ? TakeOutForOpening(document, owner, entries, purpose)
                                           : OpensFiles(target) ? std::vector{archive->path}
                                                                : FilesOfSet(*archive);
    // Nothing was taken out, so the target is not started with an empty list.
    if (files.empty()) return;
    RunningOperation running(document, OperationKind::Other);
    running.tab = archive;  // it and its copies stay meanwhile
    if (running) SendFilesTo(owner, target, files, entries.empty());
}
