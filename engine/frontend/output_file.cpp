#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "common/files/access_list.h"
#include "common/files/passing_comment.h"
#include "common/files/safe_file.h"
#include "common/files/sqlite_files.h"
#include "common/files/written_at.h"
#include "common/text/path_words.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/extraction.h"

namespace {

struct Wanted {
    mode_t mode;
    bool isTold;  // by the entry
};

// The mask of whoever restores a shared file would shut the others out of it. They keep the rights that its entry has,
// too, also those who share it by an access list, whose rights the mode limits. Archives from Windows tell no rights:
// there a script can be run as before, and a file with passwords stays private.
mode_t modeAfter(mode_t old, mode_t now, const Wanted& wanted) {
    constexpr mode_t canRun = S_IXUSR | S_IXGRP | S_IXOTH;
    return wanted.isTold ? now | (old & wanted.mode) : (old | S_IWUSR) & (wanted.mode | canRun);
}

void leaveToOthers(int file, const Wanted& wanted, int replaced) {
    struct stat old {
    }, now{};
    if (fstat(replaced, &old) != 0 || !S_ISREG(old.st_mode) || fstat(file, &now) != 0) return;
    const bool hasList = HasAccessList(replaced);
    if (!hasList && now.st_gid != old.st_gid) return;
    if (hasList) TakeAccessList(replaced, file);
    fchmod(file, modeAfter(old.st_mode, now.st_mode, wanted));
    // The list, which may be the folder's, tells only what the new owner may do, and the old one may be in none of its
    // entries. Nor does he get in by the mode of a private file.
    const bool staysPrivate = !wanted.isTold && !(old.st_mode & S_IROTH);
    if (HasAccessList(file) || staysPrivate) KeepFormerOwners(file, old);
}

// Else root, who restores single files of a home or a service, would lock their owner out.
void leaveToOwner(const Descriptor& file, const Wanted& wanted, const Descriptor& folder, const std::string& replaced) {
    const std::optional<struct stat> there = FormerOwner(folder.get(), replaced);
    if (!there || !S_ISREG(there->st_mode)) return;
    const bool isGiven = fchown(file.get(), there->st_uid, there->st_gid) == 0;  // only root may give files away
    if (!isGiven && fchown(file.get(), -1, there->st_gid) != 0) errno = 0;       // only members of the group may, too
    // Not to read it: once a file on a Windows share was open, the kernel may tell that moment as its time, as if
    // somebody had just saved it.
    const Descriptor old(openat(folder.get(), replaced.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (old) leaveToOthers(file.get(), wanted, old.get());
}

}  // namespace

std::optional<struct stat> FormerOwner(int folder, const std::string& name) {
    struct stat around {
    }, there{};
    if (fstat(folder, &around) != 0 || around.st_mode & (S_ISVTX | S_IWOTH)) return std::nullopt;
    if (fstatat(folder, name.c_str(), &there, AT_SYMLINK_NOFOLLOW) != 0) return std::nullopt;
    return there;
}

OutputFile::~OutputFile() {
    m_file.reset();  // a full disk of Windows does not let go of an open one
    if (!m_folder || m_partName.empty()) return;
    if (unlinkat(m_folder->get(), m_partName.c_str(), 0) != 0 && errno != ENOENT && m_note) m_note->keep();
}

bool OutputFile::write(std::string_view bytes, std::error_code& reason) {
    if (m_reader) {
        m_reader->write(bytes);
    } else if (!WriteAll(m_file.get(), bytes, reason)) {
        if (isDiskFull(reason)) m_extraction->report(m_path, reason);
        return false;
    }
    if (m_written == 0) m_item.isDatabase = bytes.starts_with(SqliteBeginning);
    m_written += bytes.size();
    return true;
}

bool OutputFile::hole(uint64_t length, std::error_code& reason) {
    const auto end = static_cast<off_t>(m_written + length);
    if (m_reader && end >= 0) {
        m_reader->hole(length);
    } else if (end < 0 || ftruncate(m_file.get(), end) != 0 || lseek(m_file.get(), end, SEEK_SET) != end) {
        reason = end < 0 ? std::make_error_code(std::errc::file_too_large) : lastError();
        return false;
    }
    m_written += length;
    return true;
}

bool OutputFile::keep(std::error_code& reason) {
    if (m_reader) {
        m_reader->complete();
        m_extraction->m_run.count(false, m_written);
        return true;
    }
    if (!m_extraction->isGenuine(*this)) return false;
    m_extraction->m_origin.put(m_file.get());
    if (!m_item.comment.empty()) PutPassingComment(m_file.get(), m_item.comment);
    if (m_extraction->m_passesOn && m_item.mode != 0) fchmod(m_file.get(), m_mode);
    // A time that the disk cannot keep is no reason to lose the file.
    if (m_item.writeTime != NoTime) futimens(m_file.get(), WrittenAt(m_item.writeTime).data());
    const bool isTold = m_item.mode != 0 && !m_extraction->m_plainAttributes;
    // Whoever uses a database needs its journal, too.
    if (m_replaces || m_item.comesAgain || !m_database.empty())
        leaveToOwner(m_file, {m_mode, isTold}, *m_folder, m_database.empty() ? m_name : LastPart(m_database));
    return m_extraction->moveIntoPlace(*this, reason);
}
