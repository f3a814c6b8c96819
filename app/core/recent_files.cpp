/*
 * Keeps the list of recently used archives in the profile, newest first, and shortens paths for
 * its menu. Adding and removing go through change(), which reads, edits and writes the list as one
 * transaction. removeMissing() checks the files on a LookUp thread and waits just briefly, so a
 * dead disk can't hold up the menu.
 */
#include "app/core/recent_files.h"

#include <QSemaphore>
#include <algorithm>
#include <filesystem>
#include <memory>
#include <mutex>

#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

constexpr Setting storedList("Recent File List", "File%d");

constexpr int64_t mostArchives = 16;
constexpr size_t longest = 48;  // characters of a menu's item

// In UTF-8 the later bytes of a character have the form 10xxxxxx; any other byte begins one.
bool startsCharacter(char c) {
    return (c & 0xC0) != 0x80;
}

size_t characters(const std::string& text) {
    return static_cast<size_t>(std::count_if(text.begin(), text.end(), startsCharacter));
}

// Ends before the start of the character after the last one wanted, so none is cut in two. Shorter
// text comes back whole.
std::string firstCharacters(const std::string& text, size_t wanted) {
    const auto end =
        std::find_if(text.begin(), text.end(), [&](char c) { return startsCharacter(c) && wanted-- == 0; });
    return {text.begin(), end};
}

// Reading and writing are one transaction, or two windows would undo each other's change.
template <typename Change>
void change(const CMyRecent& list, Change apply) {
    ProfileTransaction together;
    std::vector<std::string> archives = list.archives();
    apply(archives);
    // Without the commit, nothing of a failed write is kept.
    if (WriteHistory(storedList, archives, list.most())) together.commit();
}

}  // namespace

size_t CMyRecent::most() const {
    // Limited before the cast, where -1 would become a huge number: -1 gives 0, 40 gives 16.
    return static_cast<size_t>(std::clamp<int64_t>(GetProfileInt({"Option", "Recent File Count"}), 0, mostArchives));
}

std::vector<std::string> CMyRecent::archives() const {
    std::vector<std::string> archives = ReadHistory(storedList);
    if (archives.size() > most()) archives.resize(most());
    return archives;
}

void CMyRecent::add(const std::string& archive) {
    const std::vector<std::string> known = archives();
    // Opening the newest archive again needs no write.
    if (!known.empty() && known.front() == archive) return;
    change(*this, [&](auto& archives) { archives.insert(archives.begin(), archive); });
}

void CMyRecent::remove(const std::string& archive) {
    change(*this, [&](auto& archives) { std::erase(archives, archive); });
}

void CMyRecent::removeMissing() {
    constexpr int longest = 100;  // milliseconds: a menu waits, and the disk may sleep or have died
    struct Look {
        std::mutex lock;
        std::vector<std::string> missing;
        QSemaphore done;
    };
    // Expires when both the caller and the worker have let go of their Look.
    static std::weak_ptr<Look> last;
    if (!last.expired()) return;  // that one still waits for its disk
    // Shared, because the worker may go on long after this call has returned.
    const auto look = std::make_shared<Look>();
    last = look;
    LookUpThreads().start([look, archives = archives()] {
        const std::vector<Volume> volumes = MountedVolumes();
        for (const std::string& archive : archives) {
            // Archives on the network aren't looked at and so stay in the list.
            if (archive.starts_with("//") || IsFtpUrl(archive) || VolumeOf(volumes, archive).isNetwork) continue;
            std::error_code ignored;
            // An error gives false instead of an exception, so such an archive counts as missing.
            if (std::filesystem::is_regular_file(archive, ignored)) continue;
            const std::lock_guard hold(look->lock);
            look->missing.push_back(archive);
        }
        look->done.release();
    });
    // When time runs out, what was found missing so far is still removed; the rest waits for a
    // later call.
    look->done.tryAcquire(1, longest);
    const std::lock_guard hold(look->lock);
    for (const std::string& archive : look->missing) remove(archive);
}

void CMyRecent::clear() {
    WriteHistory(storedList, {});
}

std::string CMyRecent::shortPath(std::string archive, const std::string& here) {
    // With the slash, "/a/b" doesn't match "/a/bc/x.zip".
    if (!here.empty() && archive.starts_with(here + "/")) archive.erase(0, here.size() + 1);
    // The search starts at 1 to pass over the slash of the root.
    const size_t firstEnd = archive.find('/', 1), nameStart = archive.rfind('/');
    if (characters(archive) <= longest) return archive;
    const bool hasMiddle = firstEnd != std::string::npos && nameStart > firstEnd;
    // "/home/hana/long/way/x.zip" becomes "/home/.../x.zip" when it is too long.
    const std::string text = hasMiddle ? archive.substr(0, firstEnd + 1) + "..." + archive.substr(nameStart) : archive;
    // If that is still too long, 45 characters and three dots make up the 48.
    return characters(text) <= longest ? text : firstCharacters(text, longest - 3) + "...";
}
