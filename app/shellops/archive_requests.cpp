#include "app/shellops/archive_requests.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QClipboard>
#include <QGuiApplication>
#include <algorithm>
#include <ctime>
#include <filesystem>
#include <iostream>
#include <optional>
#include <set>

#include "app/archiver/arc.h"
#include "app/core/clipboard.h"
#include "app/dialogs/extract_dialog.h"
#include "app/dialogs/log_window.h"
#include "app/operations/extract_command.h"
#include "app/operations/may_lack_edits.h"
#include "app/operations/repair_archive.h"
#include "app/shellops/reports.h"
#include "app/shellops/requests.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/wayland.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// Else whoever is in a hurry would take it that the archive lacks what he has named by its last part, or by its place
// on the disk.
std::string hintOfPath(const ArcEntryMap& entries, const std::string& name) {
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        if (entries.name(entry) == LastPart(name))
            return "同じ名前の項目がほかの場所にあります。kavoro -clp で表示されるパスで指定してください。";
    }
    return {};
}

// A folder that a pattern means brings what is in it, as one that is named in full does.
void addMatching(const ArcEntryMap& entries, const std::string& pattern, std::vector<ArcName>& names) {
    const auto means = [&](uint32_t entry, bool folder) {
        return entries.isFolder(entry) == folder && WildcardMatch(entries.path(entry), pattern);
    };
    const size_t before = names.size();
    // One that ends with a star means also what is in the folders.
    for (uint32_t entry = 0; !pattern.ends_with('*') && entry < entries.size(); ++entry) {
        if (means(entry, true))
            names.push_back({.path = entries.path(entry), .kind = ArcName::Tree, .listed = entries.stamp});
    }
    bool meansFiles = names.size() == before;
    for (uint32_t entry = 0; !meansFiles && entry < entries.size(); ++entry) meansFiles = means(entry, false);
    if (meansFiles) names.push_back({pattern, ArcName::Pattern});
}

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
            const std::string path = entries->path(entry);  // given as "./a", too
            // What was a file may have become a folder while the archive grew.
            const bool isFolder = entries->findFolder(path) != ArcEntryMap::None;
            names.push_back(
                {.path = path, .kind = isFolder ? ArcName::Tree : ArcName::Entry, .listed = entries->stamp});
        } else if (name.find_first_of("*?") != std::string::npos) {
            addMatching(*entries, name.starts_with("./") ? name.substr(2) : name, names);
        } else {
            const std::string hint = name.starts_with("-p") ? "パスワードなら、端末か標準入力で渡してください。"
                                                            : hintOfPath(*entries, name);
            FailRequest(name, "書庫の中に見つかりません。" + hint);
            return false;
        }
    }
    return true;
}

std::optional<uid_t> ownerOf(const fs::path& item) {
    struct stat status {};
    if (lstat(item.c_str(), &status) != 0 || S_ISLNK(status.st_mode)) return std::nullopt;
    return status.st_uid;
}

bool wasTouchedSince(const fs::path& item, std::time_t begin) {
    struct stat status {};
    return lstat(item.c_str(), &status) == 0 && status.st_ctim.tv_sec >= begin;
}

// Whether root has put it there since. An older one, like a log, is not the restore's.
bool isRootsSince(const fs::path& item, std::time_t begin) {
    return ownerOf(item) == 0 && wasTouchedSince(item, begin);
}

// Something of root's in a folder of another user there. Empty: nothing. A restore touches the folders that it fills:
// the others may be a whole home with its network disks.
fs::path rootsItemBelow(const fs::path& folder, std::time_t begin) {
    const bool isRoots = ownerOf(folder) == 0;  // then only its folders have to be looked at
    std::error_code ignored;
    for (fs::directory_iterator item(folder, ignored), end; item != end; item.increment(ignored)) {
        if (!isRoots && isRootsSince(item->path(), begin)) return item->path();
        std::error_code gone;
        if (item->is_symlink(gone) || !item->is_directory(gone) || !wasTouchedSince(item->path(), begin)) continue;
        if (fs::path found = rootsItemBelow(item->path(), begin); !found.empty()) return found;
    }
    return {};
}

// The folder itself, or the nearest one above it that is there.
fs::path thereOf(fs::path folder) {
    while (!IsThere(folder) && folder.has_relative_path()) folder = folder.parent_path();
    std::error_code ignored;
    return fs::canonical(folder, ignored);
}

void tellOfRootsItem(const fs::path& item) {
    std::cerr << "Kavoro: root のものになった項目があります (" << item.string()
              << " など)。フォルダの持ち主が使えるように、chown で所有者を直してください。\n";
}

// What root restores in a user's folder is root's when it was missing there: the user would find it locked. `known` was
// there before, which the target itself may not have been.
void tellWhatIsRoots(const std::string& target, const fs::path& known, std::vector<ArcName> names, std::time_t begin) {
    if (geteuid() != 0 || HasDisplay()) return;
    const fs::path folder = thereOf(target);  // a link's owner says nothing about the folder's
    if (names.empty()) names.push_back({"*", ArcName::Pattern});
    std::set<fs::path> places;  // a list may name thousands of files in one folder
    for (const ArcName& name : names) {
        const bool isPattern = name.kind == ArcName::Pattern;
        fs::path place = folder / (isPattern ? name.path.substr(0, name.path.find_first_of("*?")) : name.path);
        if (name.kind != ArcName::Tree) place = place.parent_path();
        fs::path above = place, made;  // what was missing on the way is new, too
        while (above != known && above.has_relative_path() && isRootsSince(above, begin)) {
            made = above;
            above = above.parent_path();
        }
        // Without a look at what else is there: a dead disk in a user's home would hold up the end.
        if (!made.empty() && ownerOf(above).value_or(0) != 0) return tellOfRootsItem(made);
        if (place.has_relative_path()) places.insert(place);  // in "/" too much changes by itself
    }
    for (const fs::path& place : places) {
        if (const fs::path item = rootsItemBelow(place, begin); !item.empty()) return tellOfRootsItem(item);
    }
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
    if (!MayLackEdits(nullptr, {arguments[0]}, ArchivesGo::Nowhere)) return exitFailed;
    std::optional<ArcFile> file = OpenRequestedArchive(arguments[0]);
    if (!file) return exitFailed;
    std::shared_ptr<ArcEntryMap> entries;
    std::vector<ArcName> names;
    if (!findNames(*file, {arguments.begin() + 2, arguments.end()}, entries, names)) return exitFailed;

    plan.folder = FullPath(arguments[1]);
    ArcOperation operation;
    operation.kind = names.empty() ? OperationKind::ExtractAll : OperationKind::Extract;
    const std::time_t begin = std::time(nullptr);
    const fs::path known = HasDisplay() ? fs::path() : thereOf(plan.folder);  // a dead disk would hold up the window
    const ExtractOutcome outcome = ExtractByPlan(nullptr, *file, entries.get(), {names, {}}, plan, operation);
    const int code = FinishExtractRequest(arguments[0], outcome.folder, operation);
    if (operation.result.files > 0) tellWhatIsRoots(outcome.folder, known, names, begin);
    return code;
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
    // Wayland's desktops take nothing for the clipboard from a program without a window.
    if (!HasDisplay() || job.has("/d") || IsWayland()) {
        if (!listing.empty()) ShowOrPrintLog(nullptr, {.text = listing, .type = LogWindowType::List});
    } else if (operation.result.code == ArcDone) {
        QGuiApplication::clipboard()->setText(ToQString(listing));
        ServeClipboard();
    }
    return FinishRequest(job.names.front(), operation.result);
}
