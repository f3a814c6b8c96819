#include <algorithm>
#include <set>

#include "common/archives/ftp.h"
#include "common/files/disk_names.h"
#include "common/files/left_beside.h"
#include "common/text/texts.h"
#include "ftp/client/transfer.h"
#include "ftp/commands/commands.h"
#include "ftp/commands/walk.h"

namespace {

SiteError inTheWay() {
    return LocalError(std::make_error_code(std::errc::file_exists));
}

// Servers replace without a word what is in the way, so it is looked for first.
SiteError move(Site& site, const std::string& path, const std::string& target, bool replaces) {
    if (IsRemoteWithin(target, path)) return LocalError(std::make_error_code(std::errc::invalid_argument));
    const SiteEntry *moving = nullptr, *listed = nullptr;
    std::optional<RemoteItem> there;
    if (SiteError error = site.findTaken(target, there)) return error;
    const SiteError cut = there ? site.find(target, listed) : SiteError{};
    const SiteError unseen = there ? site.find(path, moving) : SiteError{};
    // Where the server does not tell letters' cases apart, or both kinds of a sign, an item is in its own way.
    const bool isItself = listed ? listed == moving : !cut && NameWithoutCase(path) == NameWithoutCase(target);
    if (!there || isItself) return site.rename(path, target);
    if (unseen) return unseen;
    if (!moving) return LocalError(std::make_error_code(std::errc::no_such_file_or_directory));
    const bool isFolder = moving->item.kind == RemoteItem::Folder;
    // Nobody can have agreed to the loss of what no listing shows under that name.
    if (!replaces || !listed || isFolder != (there->kind == RemoteItem::Folder)) return inTheWay();
    if (!isFolder) return site.replace(path, target);
    const Site::Folder* entries = nullptr;
    if (SiteError error = site.list(path, entries)) return error;
    for (const auto& [name, entry] : Site::Folder(*entries)) {
        if (SiteError error = move(site, RemoteChild(path, name), RemoteChild(target, name), true)) return error;
    }
    return site.removeFolder(path);
}

SiteError create(Site& site, const std::string& path, bool isFolder) {
    std::optional<RemoteItem> there;
    if (SiteError error = site.findTaken(path, there)) return error;
    if (there) return inTheWay();
    return isFolder ? site.makeFolder(path) : site.upload(path, false, 0, [] { return std::string_view(); });
}

// `work` gets the place of the name in the list.
void forEachName(const std::vector<ArcName>& names, ArcResult& result, const std::function<SiteError(size_t)>& work) {
    size_t reached = 0;
    while (reached < names.size()) {
        const size_t at = reached++;
        const SiteError error = work(at);
        if (!error) ++result.files;
        if (error && !NoteFailure(result, names[at].path, error)) break;
    }
    FinishResult(result, names.size() - reached);
}

using ItemCheck = std::function<SiteError(const WalkedItem&)>;  // why an item must stay

// Others may go on working in a folder while it is being moved off the site. A link holds nothing of its own, and a
// download leaves out those that lead back.
SiteError findChange(Site& site, const WalkedItem& one, const ArcCommand& moved, DiskRules rules) {
    if (one.item.kind == RemoteItem::Link) return {};
    const std::optional<std::string> name = SanitizeExtractPath(PathBelow(one.path, moved.baseFolder), rules);
    struct stat taken = {};
    bool isTaken = name && lstat((moved.outputFolder + "/" + *name).c_str(), &taken) == 0;
    if (isTaken && one.item.kind == RemoteItem::Folder) isTaken = S_ISDIR(taken.st_mode);
    if (isTaken && one.item.kind == RemoteItem::File) {
        RemoteItem now = one.item;
        if (SiteError error = site.readTime(one.path, now)) return error;
        isTaken = S_ISREG(taken.st_mode) && (now.size < 0 || now.size == taken.st_size) &&
                  (now.time == NoTime || now.time == WriteTimeOf(taken));
    }
    if (isTaken) return {};
    return {SiteError::Other, "移動中にほかの人またはプログラムが追加または変更したため、残しました。"};
}

// Who deletes a folder means what was listed in it. `seen` holds the folders that were listed, with "/" behind. Editors
// and file managers leave files there by themselves, as a Mac does that only looks into the folder.
SiteError findArrival(const std::string& item, const std::set<std::string>& seen) {
    for (std::string path = item; path != "/"; path = RemoteParent(path)) {
        const bool isNew = seen.contains(RemoteChild(RemoteParent(path), "")) && !seen.contains(path);
        if (isNew && !(path == item && IsLeftByEditors(LastPart(item))))
            return {SiteError::Other, "一覧を表示した後に追加されたため、残しました。"};
    }
    return {};
}

// Some servers show a link to a folder as that folder itself, contents and all. They delete it as they do a file, but
// no real folder.
SiteError removeDisguisedLinks(Site& site, std::vector<WalkedItem>& items, const ItemCheck& check, ArcResult& result) {
    std::vector<WalkedItem> others;
    std::string removed;
    for (WalkedItem& one : items) {
        if (!removed.empty() && IsRemoteWithin(one.path, removed)) continue;
        const bool mayGo = one.item.kind == RemoteItem::Folder && !check(one);
        const SiteError error = mayGo ? site.removeFile(one.path) : SiteError{SiteError::Refused};
        if (error && !error.concernsItem()) return error;
        if (error) {
            others.push_back(std::move(one));
        } else {
            removed = one.path;
            result.log += "DELE " + removed + "\tok.\r\n";
            ++result.files;
        }
    }
    items = std::move(others);
    return {};
}

}  // namespace

void DeleteItems(Site& site, const ArcCommand& command, ArcResult& result) {
    result.log = GetText(Str::HostNameLabel) + site.login().host + "\r\n\r\n";
    std::vector<WalkedItem> items;
    if (!WalkSite(site, command.names, FolderLinks::Leave, items, result)) items.clear();
    const bool isSftp = site.login().sftp, isMove = std::ranges::count(command.switches, FtpMoveSwitch) > 0;
    const DiskRules rules = isMove ? DiskRulesOf(command.outputFolder) : DiskRules::Unix;
    std::set<std::string> seen;
    for (const std::string& path : command.targets) seen.insert(RemotePath(path) + (path.ends_with('/') ? "/" : ""));
    const ItemCheck check = [&](const WalkedItem& one) {
        return isMove ? findChange(site, one, command, rules) : findArrival(one.path, seen);
    };
    if (SiteError error = isSftp ? SiteError{} : removeDisguisedLinks(site, items, check, result)) {
        NoteFailure(result, {}, error);
        items.clear();
    }
    // First the files, then the folders from the innermost on.
    const auto folders = std::stable_partition(
        items.begin(), items.end(), [](const WalkedItem& one) { return one.item.kind != RemoteItem::Folder; });
    std::reverse(folders, items.end());
    SiteProgress progress{.items = static_cast<uint32_t>(items.size())};
    std::set<std::string> staying;  // folders in which something stays
    for (const WalkedItem& one : items) {
        ++progress.item;
        progress.name = one.path;
        site.user().progress(progress);
        const bool isFolder = one.item.kind == RemoteItem::Folder;
        if (staying.contains(one.path)) {
            staying.insert(RemoteParent(one.path));
            continue;
        }
        SiteError error = check(one);
        if (error)
            staying.insert(RemoteParent(one.path));
        else
            error = isFolder ? site.removeFolder(one.path) : site.removeFile(one.path);
        result.log += (isFolder ? (isSftp ? "rmdir " : "RMD ") : (isSftp ? "del " : "DELE ")) + one.path +
                      (isFolder ? "/" : "") + (error ? "\terror.\r\n" : "\tok.\r\n");
        if (!error) ++(isFolder ? result.folders : result.files);
        if (error && !NoteFailure(result, one.path, error)) break;
    }
    FinishResult(result, items.size() - progress.item);
    if (result.code == ArcCancelled)
        result.log += "\r\n\r\naborted.\r\n";
    else if (result.files + result.folders)
        result.log += FormatText(Str::FilesDeletedCount, result.files + result.folders);
}

void MoveItems(Site& site, const ArcCommand& command, ArcResult& result) {
    forEachName(command.names, result, [&](size_t at) {
        if (at >= command.targets.size()) return LocalError(std::make_error_code(std::errc::invalid_argument));
        const std::string path = RemotePath(command.names[at].path), target = RemotePath(command.targets[at]);
        const SiteError error = move(site, path, target, command.overwrite == Overwrite::All);
        if (!error) site.noteMoved(path, target);
        return error;
    });
}

void CreateItems(Site& site, const ArcCommand& command, ArcResult& result) {
    forEachName(command.names, result, [&](size_t at) {
        return create(site, RemotePath(command.outputFolder + "/" + command.names[at].path), command.letter == 'm');
    });
}

void ChangePermissions(Site& site, const std::vector<ArcName>& names, const PermissionChange& change,
                       ArcResult& result) {
    forEachName(names, result, [&](size_t at) {
        const std::string path = RemotePath(names[at].path);
        const SiteEntry* entry = nullptr;
        if (SiteError error = change.kept ? site.find(path, entry) : SiteError{}) return error;
        const uint32_t own = entry ? entry->item.mode() : 0;
        if (change.kept && !own) return LocalError(std::make_error_code(std::errc::no_such_file_or_directory));
        // A link is listed with all permissions, whatever its target has.
        if (change.kept && entry->item.kind == RemoteItem::Link)
            return SiteError{SiteError::Other, "リンク先の今のパーミッションが分かりません。数字で指定してください。"};
        return site.changeMode(path, (change.bits & ~change.kept) | (own & change.kept));
    });
}
