/*
 * Carries out flat calls with C strings on a Site and turns their outcome into numbers. connect()
 * sets the login, the home and the current folder; the later calls complete their paths with that
 * folder in pathOf(). What needs the server goes through run(), which begins the site's task, does
 * the work and ends the task again, so the connection can serve the next call.
 */
#include "ftp/client/sftp_calls.h"

#include "common/text/path_words.h"
#include "ftp/client/site_request.h"
#include "ftp/client/transfer.h"

namespace {

// The bytes are added even after a failure or a cancel, since `done` counts on over several files.
// The block may be null.
int transferResult(const SiteError& error, const SiteProgress& progress, SftpProgressBlock* block) {
    if (block) block->done += static_cast<int64_t>(progress.done);
    return !error ? ArcDone : error.code == SiteError::Cancelled ? ArcCancelled : ArcFailed;
}

}  // namespace

// The work is left out when the task cannot begin. end() follows in either case, also after an
// exception, and drops the site's pointer to the user before `nobody` goes out of scope.
SiteError SftpCalls::run(const std::function<SiteError()>& work, SiteUser* asked) {
    SiteUser nobody;
    SiteError error;
    try {
        error = m_site.begin(m_login, asked ? *asked : nobody);
        if (!error) error = work();
    } catch (const std::exception& thrown) {  // none may leave a library
        error = {SiteError::Other, thrown.what()};
    }
    m_site.end();
    return error;
}

// With "/pub" as the current folder, "a/../b.txt" gives "/pub/b.txt", and null or an empty text
// gives "/pub" itself.
std::string SftpCalls::pathOf(const char* path) const {
    const std::string given = path ? path : "";
    return RemotePath(given.starts_with('/') ? given : m_current + "/" + given);
}

// The home is emptied first, so home() is null after a failed login. begin() may change m_login,
// and later calls use what it left there.
SiteError SftpCalls::connect(const char* host, const char* user, const char* password, SiteUser* asked) {
    m_home.clear();
    m_login = SftpLoginOf(host, user, password);
    return run(
        [&] {
            m_current = m_home = m_site.home();
            return SiteError{};
        },
        asked);
}

void SftpCalls::disconnect() {
    m_site.disconnect();
    m_login = {};
    // An empty home also makes getFolder() answer 0, although m_current keeps its text.
    m_home.clear();
}

int SftpCalls::setFolder(const char* path) {
    std::string real;
    const SiteError error = run([&] { return m_site.resolveFolder(pathOf(path), real); });
    // The folder is kept under the name that the server gives it; after a failure the former one
    // stays.
    if (!error) m_current = real;
    return !error ? 1 : error.code == SiteError::Refused ? CannotEnter : 0;
}

int SftpCalls::getFolder(uint32_t room, char* buffer) const {
    // The zero byte needs room, too: "/pub" takes 5.
    if (!home() || !buffer || m_current.size() >= room) return 0;
    CopyToCaller(m_current, buffer, room);
    return 1;
}

int SftpCalls::createFolder(const char* path) {
    return !run([&] {
        std::string real;
        // A folder that is already there counts as made.
        return m_site.resolveFolder(pathOf(path), real) ? m_site.makeFolder(pathOf(path)) : SiteError{};
    });
}

int SftpCalls::deleteFile(const char* path) {
    return !run([&] { return m_site.removeFile(pathOf(path)); });
}

int SftpCalls::removeFolder(const char* path) {
    return !run([&] { return m_site.removeFolder(pathOf(path)); });
}

int SftpCalls::move(const char* path, const char* target) {
    return !run([&] { return m_site.rename(pathOf(path), pathOf(target)); });
}

int SftpCalls::changePermission(const char* octal, const char* path) {
    return octal && !run([&] {
               // The digits are read in base 8, so "644" gives 0644, which is 420.
               return m_site.changeMode(pathOf(path), static_cast<uint32_t>(std::strtoul(octal, nullptr, 8)));
           });
}

int SftpCalls::fileList(const char* command, const char** text) {
    const std::string_view words = command ? command : "";
    if (!text || (words != "ls" && !words.starts_with("ls "))) return 0;
    // "ls /pub" leaves "/pub" after three characters; "ls" alone lists the current folder.
    const std::string folder = pathOf(words == "ls" ? "" : command + 3);
    if (run([&] { return m_site.listingText(folder, m_list); })) return 0;
    // The caller gets a pointer into m_list, so the next listing makes the former text invalid.
    m_list = "ls\n" + ServerWords(folder) + ":\n" + m_list;
    *text = m_list.c_str();
    return 1;
}

int SftpCalls::putFile(SftpProgressBlock* block, const char* local, const char* remote) {
    if (!local) return ArcFailed;
    // "/tmp/b.txt" without a remote name goes to "b.txt" in the current folder. pathOf() copies
    // the text while the temporary string still lives.
    const std::string path = pathOf(remote && *remote ? remote : LastPart(std::string(local)).c_str());
    SiteProgress progress;
    const SiteError error = run([&] {
        std::optional<RemoteItem> old;
        UploadNotes notes;
        if (SiteError finding = m_site.findTaken(path, old)) return finding;
        const SiteError sending = UploadFile(m_site, local, path, old, {{}, progress}, notes);
        // Where the upload leaves something unchecked, the result of that check counts instead of
        // its own.
        return notes.unchecked ? CheckUpload(m_site, local, path, *notes.unchecked) : sending;
    });
    return transferResult(error, progress, block);
}

int SftpCalls::getFile(SftpProgressBlock* block, const char* remote, const char* local) {
    if (!local) return ArcFailed;
    SiteProgress progress;
    const SiteError error = run([&] { return DownloadFile(m_site, pathOf(remote), {}, local, 0, {{}, progress}); });
    return transferResult(error, progress, block);
}
