/*
 * Tells on which disk or share a path lies and whether a disk that should be there is missing. The
 * system's list of present mounts is compared with a table such as /etc/fstab, and forEachMount
 * reads both. Paths are matched as text through IsBelow, and where several mounts fit, the longest
 * wins. The root folder is the answer when nothing else fits.
 */
#include "app/core/volumes.h"

#include <mntent.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <set>
#include <string_view>

#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* presentMounts = "/proc/self/mounts";

// Where desktops and people mount what comes and goes.
bool isUsersPlace(const std::string& root) {
    return IsBelow(root, "/media") || IsBelow(root, "/run/media") || IsBelow(root, "/mnt");
}

bool isNetworkType(std::string_view type) {
    constexpr std::array<std::string_view, 7> types = {"cifs", "smb3", "smbfs", "nfs", "nfs4", "fuse.sshfs", "davfs"};
    return std::ranges::find(types, type) != types.end();
}

// The texts of an entry lie in a buffer that the next line of the table overwrites, so "look" must
// copy what it keeps. A table that cannot be opened yields no entries.
void forEachMount(const char* table, const std::function<void(const mntent&)>& look) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(setmntent(table, "r"),
                                                     [](FILE* open) { return open ? endmntent(open) : 0; });
    mntent entry = {};
    std::array<char, 8192> texts = {};
    while (file && getmntent_r(file.get(), &entry, texts.data(), texts.size())) look(entry);
}

bool isPlaceIn(const char* table, const fs::path& folder) {
    const std::vector<std::string> places = PlacesOfDisks(table);
    // Joining an empty name ends both paths with a slash, so that "/mnt/usb" and "/mnt/usb/" are
    // equal.
    return std::ranges::any_of(places, [&](const std::string& place) { return folder / "" == fs::path(place) / ""; });
}

std::string nearestAbove(const std::string& path, const std::vector<std::string>& places) {
    std::string nearest = "/";  // is always there, though a container's table of mounts may lack it
    for (const std::string& place : places) {
        const std::string folder = WithoutSlashButRoot(place);
        if (IsBelow(path, folder) && folder.size() > nearest.size()) nearest = folder;
    }
    return nearest;
}

// "host:/share" and "//host/share" are written alike.
std::string shareName(std::string device) {
    const size_t colon = device.find(':');
    if (colon == std::string::npos || device.starts_with("//")) return device;
    // "host:/share" loses its colon and becomes "//host/share". In "host:share" the colon stays,
    // as nothing else would part the two names.
    return "//" + device.erase(colon, device[colon + 1] == '/' ? 1 : 0);
}

}  // namespace

std::string Volume::name() const {
    return root == "/" ? root : LastPart(root);
}

std::vector<Volume> MountedVolumes() {
    // The root stands first whatever the table says, since VolumeOf falls back to the first
    // volume. Its device stays empty.
    std::vector<Volume> volumes = {{"/", {}, false}};
    forEachMount(presentMounts, [&](const mntent& entry) {
        const std::string root = entry.mnt_dir;
        const bool isNetwork = isNetworkType(entry.mnt_type);
        const bool isKnown = std::ranges::any_of(volumes, [&](const Volume& one) { return one.root == root; });
        // Of several mounts on one folder the first counts. A local disk mounted elsewhere, say on
        // /home, is left out, and its paths belong to "/".
        if (isKnown || (!isNetwork && !isUsersPlace(root))) return;
        volumes.push_back({root, isNetwork ? shareName(entry.mnt_fsname) : entry.mnt_fsname, isNetwork});
    });
    return volumes;
}

bool IsRemovable(const Volume& volume) {
    std::error_code trouble;
    const fs::path device = fs::canonical(volume.device, trouble);
    // The root volume ends here too: its empty device has no canonical path.
    if (trouble || volume.isNetwork) return false;
    // A partition lies in the folder of its disk, which alone has the mark.
    const fs::path place = "/sys/class/block" / device.filename();
    // The entry of a partition is a link into the folder of its disk, and the system follows it
    // before it applies "..". Shortening the path as text would lose the disk.
    return std::ifstream(place / "removable").get() == '1' || std::ifstream(place / "../removable").get() == '1';
}

bool IsOnRemovable(const std::string& path) {
    return IsRemovable(VolumeOf(MountedVolumes(), path));
}

bool LacksItsDisk(const std::string& folder, const char* table) {
    std::error_code ignored;
    // After the loop "there" is the nearest folder that exists and "missing" the topmost one that
    // does not, or empty if the whole path exists. For "/media/anna/STICK/a" with only /media
    // present they are "/media" and "/media/anna".
    fs::path there = folder, missing;
    while (there.has_relative_path() && !fs::exists(there, ignored)) there = (missing = there).parent_path();
    // One with files in it may be what somebody uses in place of the disk.
    const fs::path real = fs::canonical(there, ignored);
    if (isPlaceIn(table, real) && !isPlaceIn(presentMounts, real) && fs::is_empty(real, ignored)) return true;
    // Beyond this point something is missing and the existing part lies on the computer's own
    // disk.
    if (missing.empty() || VolumeOf(MountedVolumes(), real).root != "/") return false;
    // These hold disks, and the last two also folders of users with the disks of each.
    const auto isPlace = [](const fs::path& path) { return path == "/media" || path == "/run/media"; };
    // With /media/anna present and its STICK missing, the parent of "real" is /media, which makes
    // it a missing disk. A missing folder inside an existing /media/anna/STICK is none.
    return real == "/mnt" || isPlace(missing) || isPlace(real) || isPlace(real.parent_path());
}

std::string TextOfMissingDisks(const std::vector<std::string>& paths, const char* table) {
    const std::vector<std::string> wanted = PlacesOfDisks(table), present = PlacesOfDisks(presentMounts);
    // A set names a place once, however many of the paths lie below it.
    std::set<std::string> missing;
    for (const std::string& path : paths) {
        std::error_code ignored;
        const std::string real = fs::weakly_canonical(path, ignored);
        const std::string place = nearestAbove(real, wanted);
        // Both places lie above the same path, so the longer one is the deeper. With /mnt/backup
        // in the table and only "/" mounted, /mnt/backup is longer and its disk is absent; once it
        // is mounted, both are equal.
        if (place.size() > nearestAbove(real, present).size() && !fs::is_empty(place, ignored)) missing.insert(place);
    }
    std::string text;
    for (const std::string& place : missing) text += (text.empty() ? "" : ", ") + place;
    if (!text.empty())
        text += ": /etc/fstab にあるディスクがマウントされていないため、マウント先のフォルダをそのまま使います。";
    return text;
}

std::vector<std::string> PlacesOfDisks(const char* table) {
    std::vector<std::string> places;
    forEachMount(table, [&](const mntent& entry) { places.emplace_back(entry.mnt_dir); });
    return places;
}

bool IsBelow(const std::string& path, const std::string& folder) {
    // The slash keeps "/media/usb2" from lying below "/media/usb". The folder must therefore come
    // without a slash at its end, except for "/".
    return folder == "/" || path == folder || (path.starts_with(folder) && path[folder.size()] == '/');
}

fs::path FolderOfAll(const std::vector<fs::path>& paths) {
    // The list must not be empty. The folder only moves upwards, so paths already checked stay
    // below it. A path that equals the folder moves it up as well: "/a/b/c.txt" and "/a/b" give
    // "/a".
    fs::path folder = paths.front().parent_path();
    for (const fs::path& path : paths) {
        while (folder.has_relative_path() && (path == folder || !IsBelow(path, folder))) folder = folder.parent_path();
    }
    return folder;
}

Volume VolumeOf(const std::vector<Volume>& volumes, const std::string& path) {
    // Needs at least one volume. The longest root wins, so a stick is preferred to the "/" that
    // also fits.
    const Volume* best = &volumes.front();
    for (const Volume& volume : volumes) {
        if (IsBelow(path, volume.root) && volume.root.size() > best->root.size()) best = &volume;
    }
    return *best;
}
