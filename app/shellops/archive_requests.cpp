#include "app/shellops/archive_requests.h"

#include <QClipboard>
#include <QGuiApplication>
#include <cctype>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/core/clipboard.h"
#include "app/dialogs/extract_dialog.h"
#include "app/dialogs/log_window.h"
#include "app/operations/extract_command.h"
#include "app/operations/repair_archive.h"
#include "app/shellops/reports.h"
#include "app/shellops/requests.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// The entries that a user named: exactly, or with "*" and "?". False, and a message, when one is not there.
bool findNames(ArcFile& file, const std::vector<std::string>& wanted, std::shared_ptr<ArcEntryMap>& entries,
               std::vector<ArcName>& names) {
    if (wanted.empty()) return true;
    ArcOperation listing;
    if (GetArc().ReadArchiveList(file, listing, entries); !entries) {  // of a damaged one there is a part
        FailRequest(file.path, "書庫の一覧を読み取れません。");
        return false;
    }
    for (const std::string& given : wanted) {
        const std::string name = WithoutSlash(given);
        const uint32_t entry = entries->find(name);
        if (entry != ArcEntryMap::None) {
            const bool isFolder = (*entries)[entry].kind & EntryFolder;
            names.push_back({entries->path(entry), isFolder ? ArcName::Tree : ArcName::Entry});  // given as "./a", too
        } else if (name.find_first_of("*?") != std::string::npos) {
            names.push_back({name.starts_with("./") ? name.substr(2) : name, ArcName::Pattern});
        } else {
            const std::string hint = name.starts_with("-p") ? "パスワードなら、端末か標準入力で渡してください。" : "";
            FailRequest(name, "書庫の中に見つかりません。" + hint);
            return false;
        }
    }
    return true;
}

// Other programs take the entry there and extract into the current folder. Listing a packed tar takes as long as
// extracting it, so only what looks like a file's name is looked for, and no "release-1.2".
bool isFileInside(ArcFile& file, const std::string& folder) {
    const std::string extension = fs::path(folder).extension();
    const bool isLikeFile = extension.size() > 1 && std::isalpha(static_cast<unsigned char>(extension[1]));
    if (folder.starts_with('/') || !isLikeFile || IsThere(folder)) return false;
    ArcOperation listing;
    std::shared_ptr<ArcEntryMap> entries;
    if (GetArc().ReadArchiveList(file, listing, entries); !entries) return false;
    const uint32_t entry = entries->find(folder);
    return entry != ArcEntryMap::None && !((*entries)[entry].kind & EntryFolder);
}

}  // namespace

int ExtractToFolderFromShell(CFromExt& job) {
    const std::vector<std::string>& arguments = job.names;
    ExtractPlan plan;
    if (!ReadOverwriteRule(job, plan.choices.overwrite)) return exitWrongCall;
    if (job.hasList() && arguments.size() == 2) {  // it asks for nothing, and least of all for every entry
        RefuseRequest(arguments[0], "一覧に項目がないため、解凍しませんでした。");
        return exitWrongCall;
    }
    std::optional<ArcFile> file = OpenRequestedArchive(arguments[0]);
    if (!file) return exitFailed;
    if (isFileInside(*file, arguments[1])) {
        RefuseRequest(arguments[1],
                      "書庫の中のファイルです。解凍先のフォルダを先に、その後ろに項目を指定してください。\n"
                      "この名前のフォルダなら、最後に / を付けてください。");
        return exitWrongCall;
    }
    std::shared_ptr<ArcEntryMap> entries;
    std::vector<ArcName> names;
    if (!findNames(*file, {arguments.begin() + 2, arguments.end()}, entries, names)) return exitFailed;

    plan.folder = FullPath(arguments[1]);
    ArcOperation operation;
    operation.kind = names.empty() ? OperationKind::ExtractAll : OperationKind::Extract;
    const ExtractOutcome outcome = ExtractByPlan(nullptr, *file, entries.get(), {names, {}}, plan, operation);
    return FinishExtractRequest(arguments[0], outcome.folder, operation);
}

int RepairArchiveFromShell(CFromExt& job) {
    const std::optional<ArcFile> file = OpenRequestedArchive(job.names.front());
    if (!file) return exitFailed;
    ArcOperation operation;
    operation.kind = OperationKind::Repair;
    const int code = RepairAndTell(*file, operation, nullptr).code;
    return code == ArcDone || code == ArcNothingToDo ? exitDone : exitFailed;
}

int ListArchiveFromShell(CFromExt& job) {
    const std::optional<ArcFile> file = OpenRequestedArchive(job.names.front());
    if (!file) return exitFailed;
    ArcOperation operation;
    operation.kind = OperationKind::List;
    const std::string listing = GetArc().RunListCommand(*file, operation);
    if (!HasDisplay() || job.has("/d")) {
        if (!listing.empty()) ShowOrPrintLog(nullptr, {.text = listing, .type = LogWindowType::List});
    } else if (operation.result.code == ArcDone) {
        QGuiApplication::clipboard()->setText(ToQString(listing));
        ServeClipboard();
    }
    return FinishRequest(job.names.front(), operation.result);
}
