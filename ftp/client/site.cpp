/*
 * Does a task's work on a site over a session that outlives the task. begin() pings the kept
 * session or connects anew, and end() lets go of the user. The requests that take a path go
 * through call(), which turns the path into the server's bytes, opens a session where there is
 * none and remembers in m_lost why one was lost. Listings are kept in m_listed during a task and
 * follow the changes made here through noteAdded() and noteGone(). Turning a name into bytes may
 * itself need the listing of its parent, so bytesOf(), find(), list() and call() lead to one
 * another, one folder further up each time.
 */
#include "ftp/client/site.h"

#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/password_spellings.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace {

// Beyond the first attempt, so there are three in all.
constexpr int mostRetries = 2;
constexpr uint32_t leastSftpVersion = 140;
constexpr std::chrono::milliseconds timeToPing{2000};
constexpr uint64_t largestSmallFile = 1 << 20;
constexpr uint64_t leastToTellSpeed = 1 << 16;  // the time of anything smaller is that of the server's answers

// Whatever shapes a session must be equal for it to be used again; only the host's case does not
// matter.
bool isSameAccount(const SiteLogin& a, const SiteLogin& b) {
    return EqualNoCase(a.host, b.host) && a.port == b.port && a.user == b.user && a.password == b.password &&
           a.keyFile == b.keyFile && a.sftp == b.sftp && a.passive == b.passive && a.timeZone == b.timeZone;
}

// The key for what was learnt of a site's names. The password is not in it, so a new one does not
// lose that.
std::string accountOf(const SiteLogin& login) {
    return login.user + "@" + login.host + ":" + std::to_string(login.port);
}

std::optional<Module> loadSftpLibrary() {
    ModuleTrouble trouble = ModuleTrouble::None;
    return LoadArcLibrary("kavsftp.dll", "SftpGetVersion", leastSftpVersion, trouble);
}

SiteError openSftpSession(const SiteLogin& login, const Patience& patience, std::unique_ptr<SiteSession>& session) {
    const std::optional<Module> module = loadSftpLibrary();
    // A library that cannot be loaded and one that lacks the function end in the same message.
    auto* open = module ? module->function<decltype(SftpOpenSession)>("SftpOpenSession") : nullptr;
    if (!open) return {SiteError::Other, FormatText(Str::MissingOrTooOld, "kavsftp.so")};
    SiteError error;
    open(&login, &patience, &session, &error);
    return error;
}

// All keys that begin with "folder/" lie before "folder0", whose last character follows "/".
template <typename Map>
void eraseWithin(Map& map, const std::string& folder) {
    map.erase(folder);
    // For "/pub" this takes "/pub/a.txt" and "/pub/b/c", but neither "/pub.old", which sorts
    // before "/pub/", nor "/public", which sorts after "/pub0".
    map.erase(map.lower_bound(folder + "/"), map.lower_bound(folder + static_cast<char>('/' + 1)));
}

}  // namespace

// Gives a key for comparison, not a name to show or send: spellings that differ only in case
// become one.
std::string NameWithoutCase(const std::string& name) {
    return FoldCase(NfdToNfcName(name, true));
}

// On return `login` holds what the connection was made with, which may be a name and password that
// the user typed, or a password without its outer blanks. A result other than success means that
// the task must not go on.
SiteError Site::begin(SiteLogin& login, SiteUser& user) {
    // Its sessions fit only the build that this library is from. Loaded at once, also for FTP, it stays that one when a
    // new installation replaces both while the program runs.
    loadSftpLibrary();
    // A setting below 100 ms is raised to 100, so that 0 does not make every wait fail at once.
    m_patience = {
        &user, std::chrono::milliseconds(std::clamp<int64_t>(GetProfileInt({"FtpSite", "TimeOut"}), 100, INT32_MAX))};
    m_lost = {};
    m_listed.clear();
    m_newFiles.clear();
    m_notAdopted.clear();
    m_mayRename.clear();
    m_keepsNames = false;
    if (!isSameAccount(login, m_login)) {
        // The names are put away under the old login, so this must come before m_login changes.
        // They are found again when the user returns to that account.
        m_namesOfOthers[accountOf(m_login)] = m_names;
        disconnect();
        m_uploadSpeed = 0;
        m_names = m_namesOfOthers[accountOf(login)];
    }
    m_login = login;
    if (m_session) {
        // A failed ping has dropped the session, so connect() follows below. A cancel must end the
        // task before that.
        m_lost = ping();
        if (m_lost.code == SiteError::Cancelled) return m_lost;
    }
    if (!m_session) m_lost = connect();
    if (!m_lost) {
        // This may lose the session again. As the loss is then forgotten, the next call() opens a
        // new one.
        settleRemains();
        if (m_lost.code != SiteError::Cancelled) m_lost = {};  // what could not be done yet stops nobody
    }
    login = m_login;
    return m_lost;
}

// The session stays for the next task, but others may change the site until then, so the listings
// go. The user object need not live longer than the task.
void Site::end() {
    m_listed.clear();
    m_patience.user = nullptr;
}

// Listings may be out of date by now. A session that no longer answers is dropped, and the next
// call() opens another.
void Site::resume() {
    m_listed.clear();
    if (m_session) ping();
}

SiteError Site::reconnect() {
    // After a timeout the loss stands, and call() returns it at once instead of waiting for the
    // same server again. Any other loss is forgotten, which lets call() open a session.
    if (m_lost.code != SiteError::Timeout) m_lost = {};
    return call([] { return SiteError{}; });
}

// Routers forget idle connections without a word to either end. A new one is made sooner than it pays to wait long.
SiteError Site::ping() {
    // The session holds a reference to m_patience, so the shorter limit takes effect on it at
    // once: 2000 ms where 30000 are set, but 500 where 500 are. It must be put back before
    // anything else is sent.
    const std::chrono::milliseconds usual = std::exchange(m_patience.limit, std::min(m_patience.limit, timeToPing));
    const SiteError error = m_session->ping();
    m_patience.limit = usual;
    if (error) m_session.reset();
    return error;
}

// What was learnt of names and time zones stays, as it belongs to the server and not to the
// connection.
void Site::disconnect() {
    m_session.reset();
    m_listed.clear();
    m_folderBytes.clear();
    m_seconds.clear();
}

// A password that was copied from the provider's letter often has a blank behind it, which nobody sees.
SiteError Site::open() {
    auto* const openSession = m_login.sftp ? openSftpSession : OpenFtpSession;
    SiteError error = openSession(m_login, m_patience, m_session);
    SiteLogin inner = m_login;
    inner.password = WithoutOuterBlanks(m_login.password);
    // The password is tried as it was given first, since a blank may belong to it. "abc " is
    // followed by "abc" only when the server refuses it; if that fails, too, the first error is
    // the one that counts.
    if (error.code == SiteError::WrongPassword && inner.password != m_login.password &&
        !openSession(inner, m_patience, m_session)) {
        m_login = inner;
        error = {};
    }
    if (error) return error;
    // Brought into the usual form because list() compares it with other paths.
    m_home = RemotePath(m_session->home());
    const auto zone = m_zones.find({m_login.host, m_login.port});
    // Minutes learnt in an earlier session with this host and port still hold, and spare the new
    // one from learning them again.
    if (zone != m_zones.end()) m_session->assumeZone(zone->second);
    agreeOnNames();
    return {};
}

// Before each call, since the user may have chosen another coding since the connection was made.
void Site::agreeOnNames() {
    // Must come before a path is turned into bytes, as the agreement decides which bytes a name
    // has.
    const bool isUtf8 = m_session->useUtf8(m_names.mayBeUtf8());
    if (isUtf8 == m_names.isAgreedUtf8) return;
    NameCoder fresh;  // what was learnt of the names holds no longer
    // What the user chose is kept; only what was derived from listed names starts anew.
    fresh.listed = m_names.listed;
    fresh.written = m_names.written;
    fresh.isAgreedUtf8 = isUtf8;
    m_names = std::move(fresh);
    m_folderBytes.clear();
}

SiteError Site::connect() {
    if (m_login.host.empty()) return {SiteError::Other, GetText(Str::EnterFtpHostName)};
    // Without a user name the dialog comes before any attempt, and closing it is a cancel.
    if (m_login.user.empty() && !user().askLogin(m_login.user, m_login.password, {})) return {SiteError::Cancelled};
    for (int retries = 0;;) {
        user().status(FormatText(Str::ConnectingToHost, m_login.host));
        const SiteError error = open();
        user().status({});
        if (error.code == SiteError::WrongUser || error.code == SiteError::WrongPassword) {
            // Without a password the dialog gives no reason, unless a key file is set and the
            // error has a detail: then it asks for the key's passphrase.
            const std::string why = !m_login.password.empty() ? error.line()
                                    : m_login.keyFile.empty() || error.detail.empty()
                                        ? ""
                                        : "秘密鍵のパスフレーズを入力してください。";
            // Another attempt with new input does not count as a retry. When the dialog gives
            // none, the server's error is returned unless the user has cancelled.
            if (user().askLogin(m_login.user, m_login.password, why)) continue;
            return user().cancelled() ? SiteError{SiteError::Cancelled} : error;
        }
        // Only TryAgain is repeated; after the third such answer it is returned like any other
        // error.
        if (error.code != SiteError::TryAgain || retries++ == mostRetries) return error;
    }
}

bool Site::hasOwnLineEnds() {
    bool has = false;
    // "/" is the same in every coding, so no listing is needed first. A failure leaves the answer
    // false.
    call("/", [&](const std::string&) {
        has = m_session->hasOwnLineEnds();
        return SiteError{};
    });
    return has;
}

// A name that the server has goes back in the bytes in which it came.
SiteError Site::bytesOf(const std::string& path, std::string& bytes) {
    // This also ends the recursion: going up from parent to parent arrives at "/" at the latest.
    if (IsPrintableAscii(path)) {
        bytes = path;
        return {};
    }
    // The folder comes first, since each part may be in another coding. The name's own bytes are
    // then put behind it.
    if (SiteError error = bytesOf(RemoteParent(path), bytes)) return error;
    std::optional<std::string> name = LastPart(path);
    // Known bytes of folders spare listing their parents again for every path below them.
    if (const auto known = m_folderBytes.find(path); known != m_folderBytes.end()) {
        name = known->second;
    } else if (!IsPrintableAscii(*name)) {
        const SiteEntry* entry = nullptr;
        if (SiteError error = find(path, entry); error && !error.concernsItem()) return error;
        // A parent that cannot be listed does not stop this: the name is then coded like a new
        // one. write() gives nothing where the coding lacks a letter.
        name = entry ? entry->item.name : m_names.write(*name);
    }
    if (!name) return {SiteError::Other, "この名前には、ホスト側のファイル名に使えない文字が含まれています。"};
    bytes = RemoteChild(bytes, *name);
    return {};
}

// An error that concerns only the item leaves the session in use. After any other the session is
// gone, and unless the work was merely stopped, m_lost keeps the reason.
SiteError Site::call(const std::string& path, const std::function<SiteError(const std::string&)>& work) {
    if (m_session) agreeOnNames();
    std::string bytes;
    // This may list folders and so open or lose a session itself, which is why m_session and
    // m_lost are looked at only afterwards.
    if (SiteError error = bytesOf(path, bytes)) return error;
    if (!m_session && !m_lost) m_lost = open();
    // While a loss is noted, nothing tries to connect again, so a long task does not wait anew for
    // each file. begin() clears it, and reconnect() does after anything but a timeout.
    if (m_lost) return m_lost;
    const SiteError error = work(bytes);
    if (!error || error.concernsItem()) return error;
    // Servers answer ABOR in many ways, so a transfer is stopped by hanging up. The command may still go on.
    m_session.reset();
    // After a stop the next call may simply open a new session.
    if (error.code != SiteError::Stopped) m_lost = error;
    return error;
}

// `entries` is set after success and after a Cut, when it holds what arrived; otherwise it is left
// alone. It points into m_listed and is valid until that listing is dropped, as by forget() or
// end().
SiteError Site::list(const std::string& folder, const Folder*& entries) {
    if (const auto known = m_listed.find(folder); known != m_listed.end()) {
        const Listed& listed = known->second;
        // Also for a kept listing, because new names go by the folder that was entered last.
        m_names.enter(folder);
        if (!listed.trouble || listed.trouble.code == SiteError::Cut) entries = &listed.entries;
        return listed.trouble;
    }
    std::vector<RemoteItem> items;
    // The age counts from before the request, since the server may have read the folder at any
    // moment after it.
    const auto begin = std::chrono::steady_clock::now();
    const SiteError error = call(folder, [&](const std::string& bytes) {
        std::string text;
        const SiteError listing = m_session->list(bytes, items, text);
        // An empty folder has no lines whose style tells it.
        if (!listing && items.empty()) m_names.isWindows |= m_session->isWindows();
        // Some servers refuse to list the folders above the home. The way down to it is shown all
        // the same, as a single folder.
        if (!listing.concernsItem() || !items.empty() || bytes == m_home || !IsRemoteWithin(m_home, bytes))
            return listing;
        // For "/usr" and the home "/usr/home/me", "home/me" is left, and the entry becomes "home".
        const std::string below = m_home.substr(RemoteChild(bytes, "").size());
        items = {{.name = below.substr(0, below.find('/')), .kind = RemoteItem::Folder}};
        return SiteError{};
    });
    // A lost connection tells nothing of the folder, so it is not kept. A refusal is, and the
    // folder is not asked for again while the listing stands.
    if (error && !error.concernsItem()) return error;
    m_names.enter(folder);
    const auto took = std::chrono::steady_clock::now() - begin;
    Folder& listed = m_listed.insert_or_assign(folder, Listed{{}, error, begin, took}).first->second.entries;
    if (error && error.code != SiteError::Cut) return error;
    for (SiteEntry& entry : m_names.read(std::move(items))) {
        if (!IsPrintableAscii(entry.name)) {
            const std::string path = RemoteChild(folder, entry.name);
            // Only what can be part of a longer path is kept, so links count as well as folders.
            // For a file, the bytes of a former folder with its name are removed.
            if (entry.item.kind == RemoteItem::File)
                m_folderBytes.erase(path);
            else
                m_folderBytes[path] = entry.item.name;
        }
        listed.emplace(std::string(entry.name), std::move(entry));
    }
    entries = &listed;
    return error;
}

// The text goes out as the server wrote it, and nothing of it enters m_listed.
SiteError Site::listingText(const std::string& folder, std::string& text) {
    std::vector<RemoteItem> items;
    return call(folder, [&](const std::string& bytes) { return m_session->list(bytes, items, text); });
}

// A null entry without an error means that the name is not listed. After a Cut it comes with that
// error, since the name may be in the part that did not arrive.
SiteError Site::find(const std::string& path, const SiteEntry*& entry) {
    entry = nullptr;
    const Folder* folder = nullptr;
    const SiteError error = list(RemoteParent(path), folder);
    if (!folder) return error;
    auto found = folder->find(LastPart(path));
    // The server may list the name with the other of two like signs once it has been written in
    // its coding.
    if (found == folder->end()) found = folder->find(m_names.asListed(LastPart(path)));
    if (found == folder->end()) return error;
    entry = &found->second;
    return {};
}

// A long upload would replace what others have put there since it began. A folder that takes long to list is listed
// less often.
bool Site::Listed::isOld() const {
    constexpr std::chrono::seconds usualAge(5);
    constexpr int timesToList = 20;
    // A listing that took 0.1 seconds is old after 5, one that took a second after 20.
    return std::chrono::steady_clock::now() - seen > std::max<decltype(took)>(usualAge, timesToList * took);
}

std::optional<FileTime> Site::Listed::timeOfNamesake(const std::string& name) {
    // Filled on the first question, as many listings never get one; from then on noteAdded()
    // enters new names. Of several names that differ only in case, the first one's time counts.
    if (likeNames.empty()) {
        for (const auto& [other, entry] : entries) likeNames.emplace(NameWithoutCase(other), entry.item.time);
    }
    const auto found = likeNames.find(NameWithoutCase(name));
    return found == likeNames.end() ? std::nullopt : std::optional(found->second);
}

// Tells what an upload to this path would replace; `there` stays as it was when nothing is found.
SiteError Site::findTaken(const std::string& path, std::optional<RemoteItem>& there) {
    const std::string folder = RemoteParent(path), name = LastPart(path);
    if (const auto known = m_listed.find(folder); known != m_listed.end() && known->second.isOld())
        m_listed.erase(known);
    const SiteEntry* entry = nullptr;
    const SiteError error = find(path, entry);
    if (entry) there = entry->item;
    if (entry || (error && !error.concernsItem())) return error;
    // list() has stored the folder even if the server refused it, so at() finds it here.
    const std::optional<FileTime> listed = m_listed.at(folder).timeOfNamesake(name);
    // The listing alone proves a name free only if it is complete. Names with a leading dot may be
    // left out of it, and a server that ignores case would take "A.txt" for "a.txt"; in these
    // cases the server is asked for the one path.
    const bool isFree = !error && !name.starts_with('.') && !listed;
    const SiteError looking = isFree ? SiteError{} : look(path, there);
    // Old servers tell no time of a single file, and without one any other file would count as newer.
    if (there && there->time == NoTime && listed) there->time = *listed;
    return looking;
}

SiteError Site::look(const std::string& path, std::optional<RemoteItem>& there) {
    return call(path, [&](const std::string& bytes) { return m_session->look(bytes, there); });
}

SiteError Site::resolveFolder(const std::string& path, std::string& real) {
    return call(path, [&](const std::string& bytes) {
        const SiteError error = m_session->resolveFolder(bytes, real);
        // Where the server's own path has the same bytes, the caller's spelling is kept instead of
        // being converted back.
        if (!error) real = RemotePath(real) == bytes ? path : m_names.readPath(RemotePath(real));
        return error;
    });
}

SiteError Site::download(const std::string& path, bool asText, int64_t expected, const ByteSink& sink) {
    return call(path, [&](const std::string& bytes) { return m_session->download(bytes, asText, expected, sink); });
}

// A server may take longer to write a large file down than to receive it, and answers only then.
SiteError Site::upload(const std::string& path, bool asText, uint32_t mode, const ByteSource& source) {
    constexpr size_t leastPerMillisecond = 10'000;
    const std::chrono::milliseconds usual = m_patience.limit;
    size_t sent = 0;
    auto start = std::chrono::steady_clock::now();
    const auto next = [&] {
        // Starting again at the first piece keeps the time for connecting out of the speed.
        if (sent == 0) start = std::chrono::steady_clock::now();  // the server has made the file
        const std::optional<std::string_view> piece = source();
        // The empty piece marks the end of the data, so only the wait for the final answer gets
        // longer: 1,000,000,000 bytes add 100 seconds.
        if (piece && piece->empty()) m_patience.limit = usual + std::chrono::milliseconds(sent / leastPerMillisecond);
        if (piece) sent += piece->size();
        return piece;
    };
    const SiteError error = call(path, [&](const std::string& bytes) {
        const SiteError sending = m_session->upload(bytes, asText, mode, next);
        // The size and time on the server are not known here, so the entry says only that the file
        // exists.
        if (!sending) noteAdded(path, bytes, {});
        return sending;
    });
    // Put back after failures, too, or later requests would wait as long.
    m_patience.limit = usual;
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    if (!error && sent >= leastToTellSpeed) m_uploadSpeed = static_cast<double>(sent) / took.count();
    return error;
}

// Until a speed is known, 64 KiB are enough to count as long. At 100,000 bytes a second, 150,000
// do; above 1 MiB the speed no longer matters.
bool Site::takesLong(uint64_t size) const {
    if (m_uploadSpeed == 0) return size >= leastToTellSpeed;
    return size > largestSmallFile || static_cast<double>(size) > m_uploadSpeed;  // more than a second
}

SiteError Site::removeFile(const std::string& path) {
    const SiteError error = call(path, [&](const std::string& bytes) { return m_session->removeFile(bytes); });
    if (!error) noteGone(path);
    return error;
}

SiteError Site::removeFolder(const std::string& path) {
    const SiteError error = call(path, [&](const std::string& bytes) { return m_session->removeFolder(bytes); });
    if (!error) noteGone(path);
    return error;
}

SiteError Site::makeFolder(const std::string& path) {
    return call(path, [&](const std::string& bytes) {
        const SiteError error = m_session->makeFolder(bytes);
        if (error) return error;
        noteAdded(path, bytes, {.kind = RemoteItem::Folder});
        // A new folder is empty, so list() can answer for it without asking the server.
        m_listed[path] = {};
        return error;
    });
}

// Asked once for each folder in a task. A failed call counts as no, and that answer is kept as
// well.
bool Site::mayRename(const std::string& folder) {
    if (const auto known = m_mayRename.find(folder); known != m_mayRename.end()) return known->second;
    bool may = false;
    call(folder, [&](const std::string& bytes) {
        may = m_session->mayRename(bytes);
        return SiteError{};
    });
    m_mayRename[folder] = may;
    return may;
}

SiteError Site::rename(const std::string& path, const std::string& target) {
    // The target must be in bytes before the request starts, as finding them may need a listing of
    // its own.
    std::string targetBytes;
    if (SiteError error = bytesOf(target, targetBytes)) return error;
    if (SiteError error = call(path, [&](const std::string& bytes) { return m_session->rename(bytes, targetBytes); }))
        return error;
    // The item must be copied before noteGone() erases it, so that size and time go along to the
    // new name. Where the old folder is not listed, it stays empty.
    RemoteItem moved;
    if (const auto folder = m_listed.find(RemoteParent(path)); folder != m_listed.end()) {
        const Folder& entries = folder->second.entries;
        if (const auto entry = entries.find(LastPart(path)); entry != entries.end()) moved = entry->second.item;
    }
    noteGone(path);
    // Whatever the server replaced under the target's name goes first, along with anything known
    // below it.
    noteGone(target);
    noteAdded(target, targetBytes, std::move(moved));
    return {};
}

SiteError Site::changeMode(const std::string& path, uint32_t mode) {
    return call(path, [&](const std::string& bytes) { return m_session->changeMode(bytes, mode); });
}

SiteError Site::changeTime(const std::string& path, FileTime time) {
    return call(path, [&](const std::string& bytes) { return m_session->changeTime(bytes, time); });
}

SiteError Site::readTime(const std::string& path, RemoteItem& item) {
    return call(path, [&](const std::string& bytes) { return m_session->readTime(bytes, item); });
}

// Keeps the exact time of a file for FTP only. Without a time, an older note is removed, since it
// no longer fits the file.
void Site::noteSecond(const std::string& path, FileTime exact) {
    if (m_login.sftp || exact == NoTime)
        m_seconds.erase(path);
    else
        m_seconds[path] = exact;
}

std::optional<FileTime> Site::secondOf(const std::string& path) const {
    const auto known = m_seconds.find(path);
    return known == m_seconds.end() ? std::nullopt : std::optional(known->second);
}

// When "/a" becomes "/b", the time of "/a/x.txt" goes to "/b/x.txt", and what was known of "/b"
// itself is dropped.
void Site::noteMoved(const std::string& path, const std::string& target) {
    std::map<std::string, FileTime> moved;
    std::erase_if(m_seconds, [&](const auto& known) {
        const bool goes = IsRemoteWithin(known.first, path);
        if (goes) moved[target + known.first.substr(path.size())] = known.second;
        return goes || known.first == target;
    });
    // merge() does not replace keys that are already there, so a moved time wins over an old one
    // under the same path.
    moved.merge(m_seconds);
    m_seconds = std::move(moved);
}

// Folders below keep their listings; only this one is asked for again.
void Site::forget(const std::string& folder) {
    m_listed.erase(folder);
}

void Site::noteAdded(const std::string& path, const std::string& bytes, RemoteItem item) {
    // Done even where the folder is not listed: what was noted for the old file must not be
    // applied to the new one.
    forgetRemains(bytes);
    const auto folder = m_listed.find(RemoteParent(path));
    // A listing is not begun with this one entry, or list() would take it for the whole folder.
    if (folder == m_listed.end()) return;
    item.name = LastPart(bytes);
    // An empty map is left alone, as it is later built from the entries, among which the new one
    // then is.
    if (!folder->second.likeNames.empty())
        folder->second.likeNames.insert_or_assign(NameWithoutCase(LastPart(path)), item.time);
    folder->second.entries[LastPart(path)] = {LastPart(path), m_names.codingOfNewNames(), std::move(item)};
}

void Site::noteGone(const std::string& path) {
    if (const auto folder = m_listed.find(RemoteParent(path)); folder != m_listed.end())
        folder->second.entries.erase(LastPart(path));
    // The path may have been a folder, so the listings and bytes of everything below it go, too.
    eraseWithin(m_listed, path);
    eraseWithin(m_folderBytes, path);
}
