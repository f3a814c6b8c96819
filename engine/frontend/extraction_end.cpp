#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <string_view>

#include "common/files/safe_file.h"
#include "common/text/texts.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/extraction.h"

// The end of an extraction: what can only be made when everything else has arrived.

namespace {

// Whether a symbolic link at `path` can only lead to places inside the destination. ".." counts only at the target's
// beginning, where the folders are known to be real ones: behind another link it could lead anywhere.
bool staysInside(std::string_view path, std::string_view target) {
    if (target.empty() || target.starts_with('/') || target.find('\0') != std::string_view::npos) return false;
    auto depth = std::count(path.begin(), path.end(), '/');
    bool atBeginning = true;
    for (size_t start = 0; start <= target.size();) {
        const size_t end = std::min(target.find('/', start), target.size());
        const std::string_view part = target.substr(start, end - start);
        start = end + 1;
        if (part.empty() || part == ".") continue;
        if (part != "..")
            atBeginning = false;
        else if (!atBeginning || --depth < 0)
            return false;
    }
    return true;
}

}  // namespace

// One attempt to make the link under a name that is still free.
bool Extraction::place(const Deferred& wanted, const Folder& folder, const std::string& name, std::error_code& reason) {
    int made = -1;
    if (wanted.kind == Kind::Link) {
        made = symlinkat(wanted.target.c_str(), folder->get(), name.c_str());
    } else {
        const std::optional<std::string> other = diskPath(wanted.target);
        const auto renamed = other ? otherNames.find(*other) : otherNames.end();
        if (!other ||
            (renamed == otherNames.end() &&
             !written.find(*other))) {  // a file that was there before must not be changed through this name later
            reason = std::make_error_code(std::errc::no_such_file_or_directory);
            return false;
        }
        const Folder otherFolder = openFolder(folderOf(*other), reason);
        if (!otherFolder) return false;
        const std::string otherName = renamed == otherNames.end() ? nameOf(*other) : renamed->second;
        made = linkat(otherFolder->get(), otherName.c_str(), folder->get(), name.c_str(), 0);
        if (made != 0 && (errno == EPERM || errno == EOPNOTSUPP || errno == EMLINK)) {
            return CopyFile(pathOf(*otherFolder) + "/" + otherName, pathOf(*folder) + "/" + name, false, reason);
        }
    }
    if (made != 0) reason = lastError();
    return made == 0;
}

// Asked once for all links of the archive. Nothing is written through them, as they are made last.
bool Extraction::mayLeadOutside(const std::string& path, const std::string& target) {
    if (!linksOutside) {
        const std::string question = "リンク先が展開先フォルダの外を指しています。\n\n" + path + " → " + target +
                                     "\n\nこの書庫のこのようなリンクを作成しますか？";
        linksOutside = run.confirm(question, EngineRun::StandsOn::No);
    }
    return *linksOutside;
}

void Extraction::makeLink(const Deferred& wanted) {
    const std::optional<std::string> planned = diskPath(wanted.item.path);
    std::error_code reason;
    if (!planned) return run.failed(wanted.item.path, GetText(Str::NameHasForbiddenCharacters));
    if (wanted.kind == Kind::Link && !staysInside(*planned, wanted.target) &&
        !mayLeadOutside(wanted.item.path, wanted.target)) {
        return run.failed(wanted.item.path, "リンク先が展開先フォルダの外を指しています。");
    }
    const Folder folder = openFolder(folderOf(*planned), reason);
    if (!folder) return report(wanted.item.path, reason);
    std::string path = *planned, name = nameOf(path);
    while (!place(wanted, folder, name, reason)) {
        if (reason != std::errc::file_exists) return report(wanted.item.path, reason);
        const Existing existing = judge(wanted.item, folder, path, name);
        if (existing == Existing::Skip) return;
        if (existing == Existing::Replace && unlinkat(folder->get(), name.c_str(), 0) != 0 && errno != ENOENT) {
            return report(wanted.item.path, lastError());
        }
    }
    if (wanted.kind == Kind::Link && wanted.item.writeTime != NoTime) {
        const timespec times[2] = {ToTimespec(NoTime), ToTimespec(wanted.item.writeTime)};
        utimensat(folder->get(), name.c_str(), times, AT_SYMLINK_NOFOLLOW);
    }
    written[path] = {wanted.item.index, static_cast<uint32_t>(written.digest(wanted.item.path)), true};
    run.count(false, 0);
}

// Folders that were there before keep their mode.
void Extraction::finishFolder(const Deferred& wanted) {
    std::error_code reason;
    const Folder folder = openFolder(wanted.target, reason);
    if (!folder) return;
    struct stat status {};
    if (wanted.item.mode && !plainAttributes && ownFolders.contains(wanted.target) &&
        fstat(folder->get(), &status) == 0) {
        fchmod(folder->get(), status.st_mode & wanted.item.mode & 0777);
    }
    const timespec times[2] = {ToTimespec(NoTime), ToTimespec(wanted.item.writeTime)};
    if (wanted.item.writeTime != NoTime) futimens(folder->get(), times);
}

void Extraction::finish() {
    std::vector<Deferred> last;
    last.swap(deferred);
    for (const Deferred& wanted : last) {
        if (wanted.kind != Kind::Folder && root && !run.cancelled()) makeLink(wanted);
    }
    // The inner ones first: afterwards the outer ones may be closed to us.
    std::stable_sort(last.begin(), last.end(),
                     [](const Deferred& a, const Deferred& b) { return a.target.size() > b.target.size(); });
    for (const Deferred& wanted : last) {
        if (wanted.kind == Kind::Folder) finishFolder(wanted);
    }
    folders.clear();
}
