/*
 * Collects the facts of the items for a new archive, and the contents of small files, ahead of
 * their use. next() keeps up to 128 loads begun on at most four threads and takes results from the
 * front of the queue, so the order is that of the items, whichever load ends first. Owners' names
 * are looked up in next() and not in load(), so the maps are touched by its caller alone and need
 * no lock. The items are held by reference and must outlive this object.
 */
#include "engine/formats/tar/tar_sources.h"

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>

#include <algorithm>

#include "common/files/open_below.h"
#include "engine/codecs/file_part.h"
#include "engine/frontend/disk_places.h"

namespace {

constexpr int64_t smallFile = 256 * 1024;
constexpr size_t ahead = 128;

FileTime timeOf(const statx_timestamp& time) {
    return FromUnixTime(time.tv_sec, time.tv_nsec);
}

// Empty when this machine knows no name for the number. Each is asked for once: the answer may come from a server.
template <typename Entry, typename Find>
const std::string& nameOf(uint32_t number, Find find, char* Entry::*name, std::map<uint32_t, std::string>& known) {
    // The empty name goes in before the search, so a number without a name is remembered too and
    // not asked for again.
    const auto [place, isNew] = known.try_emplace(number);
    if (!isNew) return place->second;
    std::vector<char> room(16 * 1024);
    Entry entry{}, *found = nullptr;
    while (find(number, &entry, room.data(), room.size(), &found) == ERANGE)
        room.resize(room.size() * 2);  // a group comes with all its members
    if (found) place->second = found->*name;
    return place->second;
}

}  // namespace

TarSources::TarSources(const std::vector<NewItem>& items, bool plainModes, unsigned threads)
    : m_items(items), m_plainModes(plainModes), m_tasks(std::min(threads, 4u)) {}

TarSource TarSources::load(const NewItem& source) const {
    TarSource loaded;
    TarItem& item = loaded.item;
    item.name = source.path + (source.isFolder ? "/" : "");
    item.type = source.isFolder ? '5' : source.linkTarget.empty() ? '0' : '2';
    item.target = source.linkTarget;
    item.mode = source.isFolder ? 0755 : 0644;
    item.writeTime = source.writeTime;
    // Without a source there is nothing to ask the disk for, so the usual mode and the time from
    // the plan stay.
    if (source.source.empty()) return loaded;  // a new empty one

    // The item keeps its name and its place in the order; only the trouble tells that it failed.
    const auto refuse = [&](const std::error_code& why) {
        loaded.trouble = why;
        return std::move(loaded);
    };
    struct statx status {};
    const bool isFile = item.type == '0';
    if (isFile) {  // what is open stays the same file, and its facts are those of now
        std::error_code reason;
        loaded.file = OpenFoundFile(source.source, source.followed, reason);
        if (!loaded.file) return refuse(reason);
    }
    const int from = isFile ? loaded.file.get() : AT_FDCWD;
    // With AT_EMPTY_PATH the open descriptor itself is asked. A link is asked about itself, not
    // its target.
    const int flags = isFile ? AT_EMPTY_PATH : item.type == '2' ? AT_SYMLINK_NOFOLLOW : 0;
    if (statx(from, isFile ? "" : source.source.c_str(), flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
        return refuse(lastError());
    if (isFile && !S_ISREG(status.stx_mode)) return refuse(std::make_error_code(std::errc::not_supported));
    if (!m_plainModes) item.mode = status.stx_mode & 07777;
    item.user = status.stx_uid;
    item.group = status.stx_gid;
    item.readTime = timeOf(status.stx_atime);
    item.writeTime = timeOf(status.stx_mtime);
    // Not all file systems record a creation time; the mask tells whether this one gave it.
    if (status.stx_mask & STATX_BTIME) item.createTime = timeOf(status.stx_btime);
    loaded.device = uint64_t{status.stx_dev_major} << 32 | status.stx_dev_minor;
    loaded.inode = status.stx_ino;
    if (!isFile) return loaded;
    loaded.names = status.stx_nlink;
    item.size = static_cast<int64_t>(status.stx_size);
    if (item.size > smallFile) return loaded;
    loaded.contents.resize(static_cast<size_t>(item.size));
    // Closed as soon as the contents are in memory, so that many waiting small files do not hold
    // descriptors. If the read fails, the file stays open.
    if (ReadAt(loaded.file.get(), 0, loaded.contents.data(), loaded.contents.size())) loaded.file.reset();
    return loaded;
}

std::optional<TarSource> TarSources::next() {
    // The position is copied into the task, since m_begun moves on before the task may run.
    for (; m_begun < m_items.size() && m_waiting.size() < ahead; ++m_begun)
        m_waiting.push_back(m_tasks.ask([this, at = m_begun] { return load(m_items[at]); }));
    if (m_waiting.empty()) return std::nullopt;
    TarSource source = m_waiting.front().get();
    m_waiting.pop_front();
    source.item.userName = nameOf(source.item.user, getpwuid_r, &passwd::pw_name, m_userNames);
    source.item.groupName = nameOf(source.item.group, getgrgid_r, &group::gr_name, m_groupNames);
    return source;
}
