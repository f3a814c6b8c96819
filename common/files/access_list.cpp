/*
 * Reads, copies and rewrites the access list that Linux keeps as an extended attribute of a file.
 * The bytes are unpacked into entries of a tag, rights and an id, changed in that form and packed
 * again by store. KeepFormerOwners reads the list of the new file itself, so the old one's list
 * has to be there already, by TakeAccessList, if its named users are to be kept.
 */
#include "common/files/access_list.h"

#include <endian.h>
#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <pwd.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "common/files/file_attribute.h"

namespace {

constexpr const char* attribute = "system.posix_acl_access";

struct Entry {
    unsigned tag = 0, rights = 0;
    uint32_t id = static_cast<uint32_t>(ACL_UNDEFINED_ID);
};

// fgetxattr refuses a descriptor opened with O_PATH with EBADF, while the link in /proc leads to
// the same file by name.
ssize_t getList(int file, char* list, size_t room) {
    const ssize_t size = fgetxattr(file, attribute, list, room);
    if (size >= 0 || errno != EBADF) return size;
    return getxattr(("/proc/self/fd/" + std::to_string(file)).c_str(), attribute, list, room);  // of an O_PATH one
}

std::string readList(int file) {
    // No attribute on Linux is larger than 65536 bytes. A failure leaves the text empty, the same
    // as having no list.
    std::string bytes(65536, '\0');
    const ssize_t size = getList(file, bytes.data(), bytes.size());
    bytes.resize(std::max<ssize_t>(size, 0));
    return bytes;
}

// The mask of a list limits all but the owner and those who are not named.
bool isLimited(const Entry& entry) {
    return entry.tag != ACL_USER_OBJ && entry.tag != ACL_OTHER;
}

// A file without a list has one all the same: its mode.
std::vector<Entry> entriesOf(int file, mode_t mode) {
    const std::string bytes = readList(file);
    std::vector<Entry> entries;
    posix_acl_xattr_entry stored = {};
    for (size_t at = sizeof(posix_acl_xattr_header); at + sizeof stored <= bytes.size(); at += sizeof stored) {
        memcpy(&stored, bytes.data() + at, sizeof stored);
        entries.push_back({le16toh(stored.e_tag), le16toh(stored.e_perm), le32toh(stored.e_id)});
    }
    // Mode 0640 gives the rights 6, 4 and 0.
    if (entries.empty())
        entries = {{ACL_USER_OBJ, mode >> 6 & 7}, {ACL_GROUP_OBJ, mode >> 3 & 7}, {ACL_OTHER, mode & 7}};
    return entries;
}

// What each entry allows in effect, without the mask.
std::vector<Entry> effectiveEntriesOf(int file, mode_t mode) {
    std::vector<Entry> entries = entriesOf(file, mode);
    const auto mask = std::ranges::find(entries, ACL_MASK, &Entry::tag);
    const unsigned most = mask == entries.end() ? 7 : mask->rights;
    std::erase_if(entries, [](const Entry& entry) { return entry.tag == ACL_MASK; });
    for (Entry& entry : entries) {
        // With a mask of 4, a named user's 6 counts as 4.
        if (isLimited(entry)) entry.rights &= most;
    }
    return entries;
}

// With a mask that takes nothing away.
void store(int file, std::vector<Entry> entries) {
    Entry mask = {ACL_MASK};
    for (const Entry& entry : entries) {
        if (isLimited(entry)) mask.rights |= entry.rights;
    }
    entries.push_back(mask);
    // The kernel accepts a list only with its tags in this order.
    std::ranges::sort(entries, {}, &Entry::tag);
    const posix_acl_xattr_header header = {htole32(POSIX_ACL_XATTR_VERSION)};
    std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
    for (const Entry& entry : entries) {
        const posix_acl_xattr_entry stored = {htole16(entry.tag), htole16(entry.rights), htole32(entry.id)};
        bytes.append(reinterpret_cast<const char*>(&stored), sizeof stored);
    }
    SetFileAttribute(file, attribute, bytes);
}

// Who shares by a group is in it, as a rule. But a folder may hand its own group down to the files of a guest, too.
bool isGuestIn(gid_t group, uid_t user) {
    std::vector<char> room(16384);
    passwd entry{}, *found = nullptr;
    // Root and users without an account entry are not counted as guests.
    if (user == 0 || getpwuid_r(user, &entry, room.data(), room.size(), &found) != 0 || !found) return false;
    int count = 0;
    getgrouplist(found->pw_name, found->pw_gid, nullptr, &count);  // tells how many
    std::vector<gid_t> groups(count);
    if (getgrouplist(found->pw_name, found->pw_gid, groups.data(), &count) < 0) return false;
    return std::ranges::find(groups, group) == groups.end();
}

}  // namespace

// Room for no bytes asks for the size alone; a failure is negative and counts as no list.
bool HasAccessList(int file) {
    return getList(file, nullptr, 0) > 0;
}

void TakeAccessList(int from, int to) {
    const std::string list = readList(from);
    if (!list.empty())
        SetFileAttribute(to, attribute, list);
    else
        fremovexattr(to, attribute);
}

void KeepFormerOwners(int file, const struct stat& old) {
    struct stat now = {};
    if (fstat(file, &now) != 0) return;
    std::vector<Entry> entries = effectiveEntriesOf(file, old.st_mode);
    const auto rightsOf = [&](unsigned tag) -> unsigned& {
        return std::ranges::find(entries, tag, &Entry::tag)->rights;
    };

    const bool keepsGroup = now.st_gid == old.st_gid;
    // Copied by value, because adding an entry may move the ones that rightsOf refers to.
    const unsigned owner = rightsOf(ACL_USER_OBJ), group = rightsOf(ACL_GROUP_OBJ);
    // The group serves the former owner if it allows all that he had: 6 against 6 leaves nothing
    // over, but 6 against 4 leaves 2, and he needs an entry of his own.
    const bool isCovered = now.st_uid == old.st_uid || ((owner & ~group) == 0 && !isGuestIn(old.st_gid, old.st_uid));
    if (keepsGroup && isCovered) return;
    const auto name = [&](unsigned tag, unsigned rights, uint32_t id) {
        const auto isNamed = [&](const Entry& entry) { return entry.tag == tag && entry.id == id; };
        if (std::ranges::none_of(entries, isNamed)) entries.push_back({tag, rights, id});
    };
    if (now.st_uid != old.st_uid) name(ACL_USER, owner, old.st_uid);
    if (!keepsGroup) {
        const unsigned others = rightsOf(ACL_OTHER);
        // The new group is a stranger and gets no more than others do. From mode 0640 it falls to
        // 0, while the old group is named with 4.
        rightsOf(ACL_GROUP_OBJ) = others;
        if (group != others) name(ACL_GROUP, group, old.st_gid);
    }
    store(file, std::move(entries));
}
