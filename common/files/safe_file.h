#pragma once

#include <array>
#include <cstdint>
#include <ctime>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

#include "common/base/descriptor.h"
#include "common/files/unfinished.h"

// The way to change anything a user would miss: a new hidden file beside the target, put in its place by one rename
// (two on a Windows share: rename_over.h).
// Without commit() the old file stays and the new one goes. A link as target keeps being a link: the file behind it is
// replaced. Two writers of one target at a time are refused (device_or_resource_busy).
class SafeFile {
public:
    SafeFile(const std::filesystem::path& target, std::error_code& reason);
    ~SafeFile();
    SafeFile(const SafeFile&) = delete;
    SafeFile& operator=(const SafeFile&) = delete;

    explicit operator bool() const { return static_cast<bool>(m_file); }
    int descriptor() const { return m_file.get(); }               // to read and write by other means
    const std::filesystem::path& path() const { return m_part; }  // the new file until commit()
    bool write(std::string_view bytes, std::error_code& reason);

    // As futimens takes them. The file has them after commit(), too, where a share gives it the time of that moment.
    void setTimes(const std::array<timespec, 2>& times);
    void keepAttributes() { m_ownAttributes = true; }  // the target's mode and owner do not pass to the new file
    void takeAttributes();                             // they do so now, before commit(), and can still be changed

    enum Target { Replace, Keep };  // Keep: an existing target is an error and stays
    enum Flush { ToDisk, Later };   // Later: for what can be made again
    // A flush takes as long as the disk does. `lastLook` comes between it and the rename, for a caller whom somebody
    // else's change of the target concerns; its false leaves everything as it was (operation_canceled).
    // Whoever has read the target closes it first. An NFS client gives a file that is open another name before a new
    // one takes its place: until it has done both, other machines find none, and who is killed just then leaves none.
    bool commit(std::error_code& reason, Target existing = Replace, Flush flush = ToDisk,
                const std::function<bool()>& lastLook = {});

private:
    std::filesystem::path m_target, m_part;
    std::filesystem::path m_stayed;  // the old file, where it could not go because it was open: the destructor's
    UnfinishedNote m_note;
    Descriptor m_file;
    std::optional<std::array<timespec, 2>> m_times;
    bool m_ownAttributes = false;
};

// The hidden name beside the target under which its successor grows. It is made from the target's, so that the next
// writer finds what a killed one left. Where another user has taken it and nobody else may remove his file, as in /tmp,
// the target has a next such name.
std::filesystem::path PartPath(const std::filesystem::path& target);
// Whether the name is such a one: nothing that a user knows of.
bool IsPartFile(std::string_view path);

// Where a link leads, also when nothing is there yet; any other path as it is. For a MoveFile that brings a file its
// new contents: the user's link to a file on another disk keeps being one.
std::filesystem::path BehindLinks(std::filesystem::path path);

// For a MoveFile out of a private folder: the file gets the group and the rights that it would have if it had been
// written at the target, so that whoever shares that folder can use it.
void TakeRightsOfPlace(const std::filesystem::path& file, const std::filesystem::path& target);
// For a new file that holds what another one does: nobody may read it who may not read that one. Whoever may do that
// keeps the rights that its place gives him, as to write in a shared folder. What a mail program has handed out
// (lent_file.h) is hidden by that program and not by the user, so that its copies are not.
void HideLike(const std::filesystem::path& original, const std::filesystem::path& file);

// Whether the descriptor still is the file or folder of that name.
bool IsNamed(int descriptor, const std::filesystem::path& path);

// Puts the file, its name and the folders above on the disk: needed before anything goes that it was made from.
bool FlushFile(const std::filesystem::path& path, std::error_code& reason);
// The same for a file that may have been there for long. A slow stick can have minutes to write, so `isStopped` is
// asked on the way. The time of the last reading is not waited for: each test of an old archive would write it.
bool FlushContents(const std::filesystem::path& path, const std::function<bool()>& isStopped, std::error_code& reason);

// Writes all of it, however many calls that takes.
bool WriteAll(int descriptor, std::string_view bytes, std::error_code& reason);

// For a file on which another program may hold a lock. On a network disk only what is open for writing can be locked;
// a folder, and a file that is read-only by now, are opened for reading.
Descriptor OpenToLock(const std::filesystem::path& path);

// Locks it for as long as it is open, unless another program has done so, here or on a machine that gets this disk over
// the network. Some disks know no locks: there nobody has.
bool IsLockedElsewhere(int descriptor);
