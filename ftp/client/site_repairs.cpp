// How files on a site are replaced and what broken uploads leave is put in order.

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <functional>
#include <random>

#include "common/files/file_stamp.h"
#include "common/files/run_folders.h"
#include "common/text/path_words.h"
#include "ftp/client/pieces.h"
#include "ftp/client/site.h"

namespace {

constexpr std::chrono::seconds timeToCleanUp{10};
constexpr char temporaryStart[] = "kavoro-", temporaryEnd[] = ".part";

// Cleaning up goes on after the user has cancelled, but not for long, however slowly each answer comes.
class Janitor : public SiteUser {
    bool cancelled() override { return std::chrono::steady_clock::now() >= m_end; }
    const std::chrono::steady_clock::time_point m_end = std::chrono::steady_clock::now() + timeToCleanUp;
};

bool isTemporary(const std::string& path) {
    const std::string name = LastPart(path);
    return name.starts_with(temporaryStart) && name.ends_with(temporaryEnd);
}

// By a program that lives, maybe this one.
bool isBeingWritten(const Remain& remain) {
    if (remain.task == Remain::Exchange || remain.former.empty()) return false;
    if (remain.task == Remain::Remove && MayBeOtherMachines(remain.former)) return true;
    const Descriptor locked(open(remain.former.c_str(), O_RDONLY | O_CLOEXEC));
    return locked && flock(locked.get(), LOCK_SH | LOCK_NB) != 0;
}

bool isFormer(const Remain& remain, const std::string& path) {
    return remain.task == Remain::Former && remain.path == path;
}

// Whether it is to be done again: the server may have emptied the file before a transfer broke.
bool isLeftUndone(const Remain& remain, const SiteError& error) {
    const bool isBroken = remain.task == Remain::PutBack && error.code == SiteError::TransferBroken;
    return error && (isBroken || !error.concernsItem());
}

std::string attributesOf(const RemoteItem& item) {
    return item.owner + " " + item.group + " " + item.permissions;
}

bool hasSameOwner(const RemoteItem& a, const RemoteItem& b) {
    if (a.ids && b.ids) return a.ids == b.ids;
    const auto isSame = [](const std::string& one, const std::string& other) {
        return one == other || one.empty() || other.empty();  // not every server tells
    };
    return isSame(a.owner, b.owner) && isSame(a.group, b.group);
}

}  // namespace

std::string TemporaryRemotePath(const std::string& path) {
    return RemoteChild(RemoteParent(path), temporaryStart + std::to_string(std::random_device()()) + temporaryEnd);
}

bool Site::mayAdopt(const RemoteItem& old) const {
    return !m_notAdopted.contains(attributesOf(old));
}

uint32_t Site::privateMode(const RemoteItem& old) const {
    constexpr uint32_t readableByAll = 0444, allRights = 0777;
    const bool isPrivate = old.mode() && (old.mode() & readableByAll) != readableByAll;
    return m_login.sftp && isPrivate ? old.mode() & allRights : 0;
}

// What a new file has in its folder is asked for once: it depends on the login and the folder alone, unless the file
// began with a mode of its own.
SiteError Site::adopt(const std::string& path, const RemoteItem& old) {
    const bool isUsual = !privateMode(old);
    const bool isKnown = isUsual && m_newFiles.contains(RemoteParent(path));
    RemoteItem own;
    RemoteItem& made = isUsual ? m_newFiles[RemoteParent(path)] : own;
    if (!isKnown) {
        const SiteError error = call(path, [&](const std::string& bytes) { return m_session->readOwner(bytes, made); });
        if (error) return error;
    }
    constexpr uint32_t allBits = 07777;
    const bool isOwn = hasSameOwner(made, old);
    SiteError error;
    if (!isOwn) error = call(path, [&](const std::string& bytes) { return m_session->changeOwner(bytes, old); });
    const bool hasMode = isOwn && made.mode() && (made.mode() & allBits) == (old.mode() & allBits);
    if (!error && old.mode() && !hasMode) error = changeMode(path, old.mode());
    if (error.concernsItem()) m_notAdopted.insert(attributesOf(old));
    return error;
}

SiteError Site::replace(const std::string& path, const std::string& target) {
    const SiteError refused = rename(path, target);
    if (refused.code != SiteError::Refused) return refused;
    // This server renames onto no file. The old one steps aside, and the new one takes over the bytes of its name.
    Remain exchanged{.task = Remain::Exchange, .most = 0};
    if (SiteError error = bytesOf(path, exchanged.added)) return error;
    if (SiteError error = bytesOf(target, exchanged.path)) return error;
    exchanged.former = TemporaryRemotePath(exchanged.path);
    SiteError error = call([&] { return exchange(exchanged, false); });
    if (error && !error.concernsItem()) {
        // In between nothing has that name, so a new connection goes on at once.
        error = tryAgain(exchanged);
        if (!error) m_lost = {};
        if (error && !error.concernsItem())
            error.detail += (error.detail.empty() ? "" : " ") +
                            std::string("次に接続するまで、このファイルはホスト側にないことがあります。");
    }
    if (!error) forgetRemains(exchanged.path);
    forget(RemoteParent(path));
    forget(RemoteParent(target));
    return error;
}

SiteError Site::exchange(const Remain& exchanged, bool isResumed) {
    const auto& [task, path, added, former, most, broken, written] = exchanged;
    std::optional<RemoteItem> there, aside;
    if (isResumed) {
        if (SiteError error = m_session->look(path, there)) return error;
        if (SiteError error = m_session->look(former, aside)) return error;
    }
    // Nothing was exchanged yet, or all. By the next command somebody may have put a newer file there. What was to take
    // its place is an upload, or a file that was to move and stays.
    if (isResumed && most >= 0 && there && !aside)
        return isTemporary(added) ? m_session->removeFile(added) : SiteError{};
    if (!aside && (there || !isResumed)) {
        if (SiteError error = m_session->rename(path, former)) return error;
    }
    if (!aside || !there) {
        const SiteError taking = m_session->rename(added, path);
        if (taking.concernsItem() && m_session->rename(former, path))
            return {SiteError::Other, "元のファイルは " + ServerWords(former) + " に残っています。"};
        if (taking) return taking;
    }
    const SiteError error = m_session->removeFile(former);
    if (!error.concernsItem()) return error;
    m_oldVersions.push_back(m_names.readPath(former));
    return {};
}

// Where nothing may be written the server's word has to do.
SiteError Site::learnClock(const std::string& path) {
    const std::pair server(m_login.host, m_login.port);
    if (m_keepsFresh.contains(server) || !m_session->needsFreshFile(RemoteParent(path))) return {};
    const std::string fresh = TemporaryRemotePath(path);
    SiteError error = m_session->upload(fresh, false, 0, [] { return std::string_view(); });
    if (error.code == SiteError::Refused) return {};  // nothing was made
    if (!error) error = m_session->learnClock(fresh);
    if (!error) m_zones[server] = m_session->zone();
    const SiteError removing = !error || error.concernsItem() ? m_session->removeFile(fresh) : error;
    if (removing) leaveUndone({.path = fresh});
    if (removing.code == SiteError::Refused) m_keepsFresh.insert(server);
    if (!error) error = removing;
    return error.concernsItem() ? SiteError{} : error;
}

SiteError Site::readTimeToCompare(const std::string& path, RemoteItem& item) {
    return call(path, [&](const std::string& bytes) -> SiteError {
        const SiteError error = learnClock(bytes);
        return error ? error : m_session->readTime(bytes, item);
    });
}

// The server's clock may be a little wrong.
SiteError Site::isStillHalf(const Remain& remain, bool& isHalf) {
    constexpr FileTime slack = std::chrono::nanoseconds(std::chrono::minutes(2)).count(), longestBreak = 30 * slack;
    std::optional<RemoteItem> there;
    if (SiteError error = m_session->look(remain.path, there)) return error;
    if (!there) return {};
    if (SiteError error = learnClock(remain.path)) return error;
    if (SiteError error = m_session->readTime(remain.path, *there)) return error;
    // Many programs keep the times of the files that they send, and a link may lead to another file by now. Those are
    // older than what was being written to. The copy tells when that was, however often it was to be put back since.
    const bool isNew = remain.task == Remain::Remove;
    const FileTime written = isNew ? remain.broken : fileStamp(remain.former).writeTime;
    const bool isOlder = there->time + longestBreak < written;
    const bool mayBe = isNew ? there->kind == RemoteItem::File : there->kind != RemoteItem::Folder;
    isHalf = mayBe && !isOlder && there->size <= remain.most && there->time != NoTime &&
             there->time <= remain.broken + slack;
    return {};
}

// Where nothing may be deleted, a half file is known by its size and time until the whole one has come.
SiteError Site::removeHalf(const std::string& bytes) {
    const SiteError error = m_session->removeFile(bytes);
    if (error.code != SiteError::Refused || isTemporary(bytes)) return error;
    Remain half{.task = Remain::Half, .path = bytes};
    const SiteError reading = readHalf(half);
    if (!reading && half.broken != NoTime) leaveUndone(half);
    return reading && !reading.concernsItem() ? reading : error;
}

// Without a time where the server tells none.
SiteError Site::readHalf(Remain& half) {
    std::optional<RemoteItem> there;
    if (SiteError error = m_session->look(half.path, there); error || !there) return error;
    if (SiteError error = there->time == NoTime ? m_session->readTime(half.path, *there) : SiteError{}) return error;
    half.most = there->size;
    half.broken = there->time;
    return {};
}

SiteError Site::settle(const Remain& remain, bool& isWritten) {
    if (remain.task == Remain::Exchange) return exchange(remain, true);
    bool isHalf = remain.most < 0;
    if (!isHalf) {
        Remain timed = remain;
        if (timed.broken == NoTime) timed.broken = fileStamp(remain.former).writeTime;
        if (SiteError error = isStillHalf(timed, isHalf)) return error;
    }
    if (!isHalf) return {};
    if (remain.task == Remain::Remove) return removeHalf(remain.path);
    const Descriptor copy(::open(remain.former.c_str(), O_RDONLY | O_CLOEXEC));
    if (!copy) return LastLocalError();
    Pieces pieces(copy.get());
    isWritten = true;
    SiteError error = m_session->upload(remain.path, false, 0, [&] { return pieces.next(); });
    RemoteItem there{.kind = RemoteItem::Link};  // which may be followed
    if (!error) error = m_session->readTime(remain.path, there);
    const int64_t size = static_cast<int64_t>(fileStamp(remain.former).size);
    if (!error && there.size >= 0 && there.size != size) error = {SiteError::TransferBroken};
    if (error) return error;
    std::error_code ignored;
    std::filesystem::remove(remain.former, ignored);
    ChangeRemains(m_login, [&](std::vector<Remain>& remains) {
        std::erase_if(remains, [&](const Remain& one) { return isFormer(one, remain.path); });
        if (remain.written != NoTime && there.time != NoTime)
            remains.push_back(
                {.task = Remain::Former, .path = remain.path, .broken = there.time, .written = remain.written});
    });
    return {};
}

void Site::settleRemains() {
    // Whoever has not sent a file again by then will not.
    constexpr FileTime longestWait = std::chrono::nanoseconds(std::chrono::days(30)).count();
    const FileTime oldest = FromUnixTime(std::time(nullptr)) - longestWait;
    for (const Remain& remain : StoredRemains(m_login)) {
        const bool isKnowledge = remain.task == Remain::Half || remain.task == Remain::Former;
        if (isKnowledge && remain.broken < oldest)
            ChangeRemains(m_login, [&](std::vector<Remain>& remains) { std::erase(remains, remain); });
        if (isKnowledge || isBeingWritten(remain)) continue;
        // A writer takes back his note before he lets go of the lock, maybe while an earlier one was settled here.
        const std::vector<Remain> now = StoredRemains(m_login);
        if (std::ranges::find(now, remain) == now.end()) continue;
        bool isWritten = false;
        const SiteError error = call([&] { return settle(remain, isWritten); });
        ChangeRemains(m_login, [&](std::vector<Remain>& remains) {
            if (!isLeftUndone(remain, error)) std::erase(remains, remain);
            // What was put back by half is ours, too.
            const auto half = isWritten ? std::ranges::find(remains, remain) : remains.end();
            if (half == remains.end()) return;
            half->broken = FromUnixTime(std::time(nullptr));
            half->most = std::max(half->most, static_cast<int64_t>(fileStamp(half->former).size));
        });
        if (error && !error.concernsItem()) break;
    }
}

// On a new connection if need be, and at once, so that nobody else can have written there, unless this computer has
// slept since. What cannot be reached is left to the next command.
SiteError Site::tryAgain(const Remain& remain) {
    const std::chrono::nanoseconds age(remain.broken == NoTime ? 0 : FromUnixTime(std::time(nullptr)) - remain.broken);
    Remain now = remain;
    if (age < m_patience.limit + std::chrono::minutes(1)) now.most = -1;
    Janitor janitor;
    const Patience usual = std::exchange(m_patience, {&janitor, m_patience.limit});
    const SiteError lost = std::exchange(m_lost, {});
    bool isWritten = false;
    const SiteError error = call([&] { return settle(now, isWritten); });
    m_patience = usual;
    m_lost = lost;
    if (isLeftUndone(remain, error)) leaveUndone(remain);
    return error;
}

void Site::leaveUndone(const Remain& remain) {
    ChangeRemains(m_login, [&](std::vector<Remain>& remains) { remains.push_back(remain); });
}

void Site::forgetRemains(const std::string& bytes) {
    const auto isOver = [&](const Remain& one) {
        return one.task != Remain::Exchange && one.path == bytes && !isBeingWritten(one);
    };
    if (std::ranges::none_of(StoredRemains(m_login), isOver)) return;
    ChangeRemains(m_login, [&](std::vector<Remain>& remains) { std::erase_if(remains, isOver); });
}

bool Site::isHalf(const std::string& path, const RemoteItem& there) {
    constexpr FileTime quarter = std::chrono::nanoseconds(std::chrono::minutes(15)).count();
    Remain now{.task = Remain::Half};
    if (there.kind != RemoteItem::File || bytesOf(path, now.path)) return false;
    std::vector<Remain> halves = StoredRemains(m_login);
    std::erase_if(halves, [&](const Remain& one) {
        return one.task != Remain::Half || one.path != now.path || one.most != there.size;
    });
    if (halves.empty() || call([&] { return readHalf(now); }) || now.broken == NoTime) return false;
    // Some servers tell the time of their own place, which only shows later.
    return std::ranges::any_of(
        halves, [&](const Remain& one) { return one.most == now.most && (one.broken - now.broken) % quarter == 0; });
}

void Site::cleanUp(const std::string& path, uint64_t most) {
    Remain remain;
    if (bytesOf(path, remain.path)) return;
    for (const Remain& stored : StoredRemains(m_login)) {
        if (stored.added == remain.path) return;  // it still is to take the place of another
    }
    if (!isTemporary(path)) {
        remain.most = static_cast<int64_t>(most);
        remain.broken = FromUnixTime(std::time(nullptr));
    }
    // A wait that was in vain is not worth another one, nor is an empty file, which may not even be there.
    const bool isEmpty = most == 0 && (m_lost || !isTemporary(path));
    if (m_lost.code == SiteError::Timeout || isEmpty) return leaveUndone(remain);
    if (!tryAgain(remain)) noteGone(path);
}

void Site::noteWriting(const std::string& path, const std::filesystem::path& copy, int64_t size, FileTime written) {
    Remain remain{.task = Remain::PutBack, .former = copy, .most = size - 1, .written = written};
    if (size > 0 && !bytesOf(path, remain.path)) leaveUndone(remain);
}

void Site::noteSending(const std::string& part, const std::filesystem::path& locked) {
    Remain remain{.former = locked};
    if (!bytesOf(part, remain.path)) leaveUndone(remain);
}

void Site::noteWritten(const std::filesystem::path& former) {
    ChangeRemains(m_login, [&](std::vector<Remain>& remains) {
        std::erase_if(remains, [&](const Remain& one) { return one.former == former; });
    });
}

bool Site::putBack(const std::string& path, const std::filesystem::path& copy, uint64_t sent, FileTime written) {
    std::error_code ignored;
    Remain remain{.task = Remain::PutBack,
                  .former = copy,
                  .most = static_cast<int64_t>(std::max<uint64_t>(sent, std::filesystem::file_size(copy, ignored))),
                  .broken = fileStamp(copy).writeTime,
                  .written = written};
    return !bytesOf(path, remain.path) && !tryAgain(remain) && !std::filesystem::exists(copy, ignored);
}

SiteError Site::readFormerTime(const std::string& path, RemoteItem& item) {
    std::string bytes;
    if (SiteError error = bytesOf(path, bytes)) return error;
    std::vector<Remain> formers = StoredRemains(m_login);
    std::erase_if(formers, [&](const Remain& one) { return !isFormer(one, bytes); });
    RemoteItem now = item;
    const SiteError error = formers.empty() ? SiteError{} : readTime(path, now);
    for (const Remain& one : formers) {
        if (!error && one.broken == now.time) item.time = one.written;
    }
    return error;
}
