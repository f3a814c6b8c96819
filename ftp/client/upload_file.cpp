#include <fcntl.h>
#include <sys/file.h>

#include <chrono>
#include <thread>
#include <tuple>

#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/text/path_words.h"
#include "ftp/client/pieces.h"
#include "ftp/client/transfer.h"

namespace fs = std::filesystem;

namespace {

bool takesLong(const Site& site, int file) {
    struct stat status = {};
    return fstat(file, &status) == 0 && site.takesLong(static_cast<uint64_t>(status.st_size));
}

struct SizeAndTime {
    int64_t size = -1;
    FileTime time = NoTime;
};

// Of the file behind a link, too; unchanged where the server does not tell.
SiteError readSize(Site& site, const std::string& path, SizeAndTime& now) {
    RemoteItem there{.kind = RemoteItem::Link};
    const SiteError error = site.readTime(path, there);
    now = {there.size, there.time};
    return error.concernsItem() ? SiteError{} : error;
}

// Whether what the site has there begins otherwise than the file here.
SiteError findOther(Site& site, const std::string& path, int file, bool& isOther) {
    isOther = false;
    std::string own;
    off_t place = 0;
    const SiteError reading = site.download(path, false, -1, [&](std::string_view there) {
        own.resize(there.size());
        isOther = pread(file, own.data(), own.size(), place) != std::ssize(own) || own != there;
        place += std::ssize(own);
        return !isOther;
    });
    return isOther ? SiteError{} : reading;
}

// Servers and proxies call it a success when the line between them has ended early, but in good order. Others call it
// one while they still write, so what is too short is looked at again as long as it grows.
SiteError findLoss(Site& site, const std::string& path, uint64_t sent) {
    for (int64_t before = -1;;) {
        std::optional<RemoteItem> there;
        const SiteError error = site.look(path, there);
        if (error) return error.concernsItem() ? SiteError{} : error;  // not every server tells
        const bool isKnown = there && there->kind == RemoteItem::File && there->size >= 0;
        if (!isKnown || static_cast<uint64_t>(there->size) >= sent) return {};
        if (there->size <= before) return {SiteError::TransferBroken, "サーバーに届いたのはファイルの一部だけです。"};
        before = there->size;
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
}

class Sender {
public:
    Sender(Site& site, int file, bool asText, SiteProgress& progress)
        : m_site(site), m_file(file), m_asText(asText), m_progress(progress), m_doneBefore(progress.done) {}

    // The upload will take a while. When others put something else under the name meanwhile, that stays.
    SiteError watch(const std::string& path, bool isTaken) {
        const SiteError error = isTaken ? lookAt(path, m_before) : SiteError{};
        if (!error) m_watched = path;
        return error.concernsItem() ? SiteError{} : error;  // not every server tells
    }

    // For a name that is not taken. To ask whether all has arrived takes up to two more answers of the server.
    SiteError sendNew(const std::string& path, bool isChecked = true, uint32_t mode = 0) {
        SiteError error = send(path, mode);
        if (!error && isChecked && !m_asText) error = findLoss(m_site, path, m_sent);
        if (error && m_hasBegun) m_site.cleanUp(path, mostOfHalf());
        if (isClosed(error) && isEmpty(path)) {
            m_hasBegun = true;
            m_site.removeFile(path);
        }
        return error;
    }

    // Under another name first, so that a part is never taken for the whole.
    SiteError sendNewAside(const std::string& path) {
        const std::string part = TemporaryRemotePath(path);
        SiteError error = sendPart(part);
        if (error) return isClosed(error) ? sendNew(path) : error;
        if (SiteError changed = findChange(part)) return changed;
        error = m_site.rename(part, path);
        if (!error) return {};
        m_site.cleanUp(part, m_sent);
        if (error.code != SiteError::Refused) return error;
        error = sendNew(path);
        if (!error) m_site.noteKeptNames(RemoteParent(path));
        return error;
    }

    // The new file takes the old one's place when it is whole and has got owner, group and mode of it. Where the server
    // cannot do that, the new contents go into the old file. Where this is closed too, they come first.
    SiteError replace(const std::string& path, const RemoteItem& old, std::string& notKept) {
        const std::string part = TemporaryRemotePath(path);
        const uint32_t privateMode = m_site.privateMode(old);
        bool hasPart = false;
        // By FTP the question takes longer than most files.
        const bool mayRename = !m_site.login().sftp || m_site.mayRename(RemoteParent(path));
        if (mayRename && m_site.mayAdopt(old)) {
            SiteError error = sendPart(part, privateMode);
            if (error && !isClosed(error)) return error;
            hasPart = !error;
            if (SiteError changed = hasPart ? findChange(part) : SiteError{}) return changed;
            if (!error) error = m_site.adopt(part, old);
            if (!error) error = m_site.replace(part, path);
            if (!error) return {};
            if (!error.concernsItem()) {
                m_site.cleanUp(part, m_sent);
                return error;
            }
        }
        const SiteError writing = sendInto(path);
        if (!isClosed(writing) || !mayRename) {
            if (hasPart) m_site.cleanUp(part, m_sent);
            return writing;
        }
        if (SiteError error = hasPart ? SiteError{} : sendPart(part, privateMode)) return error;
        // Who could not read the old file must not read the new one, though it may be another's now.
        SiteError error = old.mode() ? m_site.changeMode(part, old.mode()) : SiteError{};
        const std::string mode = error ? " " + old.permissions : "";
        if (!error || error.concernsItem()) error = m_site.replace(part, path);
        if (error)
            m_site.cleanUp(part, m_sent);
        else
            notKept = "元のファイルの所有者を引き継げませんでした: " + old.owner + " " + old.group + mode;
        return error;
    }

    // Text may become shorter on its way.
    std::optional<uint64_t> size() const { return m_asText ? std::nullopt : std::optional(m_sent); }

    // What the link leads to gets the contents; it may not be there yet.
    SiteError sendThroughLink(const std::string& path) {
        const SiteError error = sendInto(path);
        return isClosed(error) ? send(path) : error;
    }

private:
    // It would stay there for good when the program is killed meanwhile. A short moment is not worth the notes.
    SiteError sendPart(const std::string& part, uint32_t mode = 0) {
        if (!takesLong(m_site, m_file)) return sendNew(part, true, mode);
        std::error_code reason;
        const fs::path marker = GetUniqueTempPath("upload", "sending", reason);
        const Descriptor lock(open(marker.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR));
        const bool isNoted = !reason && lock && flock(lock.get(), LOCK_EX) == 0;
        if (isNoted) m_site.noteSending(part, marker);
        const SiteError error = sendNew(part, true, mode);
        if (isNoted) m_site.noteWritten(marker);
        if (!reason) RemoveFolderTree(marker.parent_path(), reason);
        return error;
    }

    // What the old file held waits on this computer until the new contents are there.
    SiteError sendInto(const std::string& path) {
        const fs::path folder = UserFolder(UserPlace::Data) / "rescued";
        std::error_code reason;
        if (!MakeFolderTree(folder, reason)) return LocalError(reason);
        const fs::path copy = folder / MakeUniqueName(folder, LastPart(path));
        SiteProgress unseen = m_progress;
        m_hasBegun = false;
        SizeAndTime former;
        if (SiteError error = readSize(m_site, path, former)) return error;
        RemoteItem old{.kind = RemoteItem::Link, .time = former.time};
        if (SiteError error = m_site.readFormerTime(path, old)) return error;
        if (SiteError error = DownloadFile(m_site, path, {.size = former.size}, copy, 0, {{}, unseen})) return error;
        m_copy.reset(open(copy.c_str(), O_RDONLY | O_CLOEXEC));
        struct stat status = {};
        if (m_copy && flock(m_copy.get(), LOCK_EX) == 0 && fstat(m_file, &status) == 0)
            m_site.noteWriting(path, copy, status.st_size, old.time);
        SiteError error = send(path);
        if (isClosed(error) && former.size > 0) m_hasBegun = isEmpty(path);
        if (!error && !m_asText) error = checkWritten(path, former);
        m_site.noteWritten(copy);
        m_copy.reset();
        if (error && m_hasBegun && !m_site.putBack(path, copy, m_sent, old.time)) {
            error.detail += (error.detail.empty() ? "" : " ") + ("元の内容: " + copy.string());
            return error;
        }
        fs::remove(copy, reason);
        return error;
    }

    // Pure-FTPd makes or empties the file before it refuses it because the quota is exceeded.
    bool isEmpty(const std::string& path) {
        SizeAndTime now;
        return !readSize(m_site, path, now) && now.size == 0;
    }

    SiteError lookAt(const std::string& path, std::optional<RemoteItem>& item) {
        if (SiteError error = m_site.look(path, item)) return error;
        return item && item->time == NoTime ? m_site.readTime(path, *item) : SiteError{};
    }

    // The new file `part` goes when it may not take its place.
    SiteError findChange(const std::string& part) {
        if (m_watched.empty()) return {};
        std::optional<RemoteItem> now;
        SiteError error = lookAt(m_watched, now);
        const auto stateOf = [](const RemoteItem& item) { return std::tuple(item.kind, item.size, item.time); };
        const bool isSame = now && m_before ? stateOf(*now) == stateOf(*m_before) : !now == !m_before;
        if (error.concernsItem()) return {};
        if (!error && !isSame)
            error = {SiteError::Other,
                     "送信中にほかの人またはプログラムが追加または変更したため、置き換えませんでした。"};
        if (error) m_site.cleanUp(part, m_sent);
        return error;
    }

    // A corrected price leaves the size as it was, and within one second the time, too. Then the contents tell.
    SiteError findFormer(const std::string& path, const SizeAndTime& former, const SizeAndTime& now, bool& isFormer) {
        isFormer = now.size >= 0 && now.size == former.size;
        if (!isFormer || static_cast<uint64_t>(now.size) != m_sent) return {};
        isFormer = now.time == former.time;
        const SiteError error = isFormer ? findOther(m_site, path, m_file, isFormer) : SiteError{};
        return error.concernsItem() ? SiteError{} : error;
    }

    // Some servers put a new file beside the old one, under another name, and call that a success. They may also do so
    // when only a part has arrived, or while they still write.
    SiteError checkWritten(const std::string& path, const SizeAndTime& former) {
        for (int64_t before = -1;;) {
            SizeAndTime now;
            bool isFormer = false;
            SiteError error = readSize(m_site, path, now);
            if (error && !m_site.reconnect()) error = readSize(m_site, path, now);
            if (!error) error = findFormer(path, former, now, isFormer);
            if (error) return error;
            if (isFormer) {
                m_hasBegun = false;
                return {SiteError::Other, "サーバーは元のファイルを置き換えずに、別の名前で保存しました。"};
            }
            // It may have more, as a guest book, to which somebody has added.
            if (now.size < 0 || static_cast<uint64_t>(now.size) >= m_sent) return {};
            if (now.size <= before) return {SiteError::TransferBroken, "サーバーに届いたのはファイルの一部だけです。"};
            before = now.size;
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
    }

    // One that has all bytes is no half: it has arrived after all, or somebody has sent it again.
    uint64_t mostOfHalf() const {
        struct stat status = {};
        const bool isKnown = !m_asText && fstat(m_file, &status) == 0 && status.st_size > 0;
        return isKnown ? std::min(m_sent, static_cast<uint64_t>(status.st_size) - 1) : m_sent;
    }

    // The server takes no such file, and has not touched what is there.
    bool isClosed(const SiteError& error) const { return error.code == SiteError::Refused && !m_hasBegun; }

    SiteError send(const std::string& path, uint32_t mode = 0) {
        Pieces pieces(m_file);
        std::string converted;
        char last = 0;
        m_hasBegun = false;
        m_sent = 0;
        m_progress.done = m_doneBefore;
        const SiteError error = m_site.upload(path, m_asText, mode, [&]() -> std::optional<std::string_view> {
            m_hasBegun = true;
            if (m_copy) futimens(m_copy.get(), nullptr);
            const std::optional<std::string_view> piece = pieces.next();
            if (!piece) return piece;
            m_progress.done += piece->size();
            m_site.user().progress(m_progress);
            converted.clear();
            for (const char byte : m_asText ? *piece : std::string_view()) {
                if (byte == '\n' && last != '\r') converted += '\r';
                converted += last = byte;
            }
            const std::string_view bytes = m_asText ? converted : *piece;
            m_sent += bytes.size();
            return bytes;
        });
        // Unless the server has refused to open the file, it may have emptied it.
        if (error && error.code != SiteError::Refused) m_hasBegun = true;
        return pieces.error ? pieces.error : error;
    }

    Site& m_site;
    const int m_file;
    const bool m_asText;
    SiteProgress& m_progress;
    const uint64_t m_doneBefore;
    uint64_t m_sent = 0;
    std::string m_watched;
    std::optional<RemoteItem> m_before;  // what was there when the upload began
    Descriptor m_copy;                   // of the file that is being written to
    bool m_hasBegun = false;             // the server has opened the file, as far as anybody knows
};

}  // namespace

SiteError UploadFile(Site& site, const fs::path& source, const std::string& path, const std::optional<RemoteItem>& old,
                     const TransferWatch& watch, UploadNotes& notes) {
    const Descriptor file(open(source.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file) return LastLocalError();
    const TransferRules::Type type = watch.rules.typeOf(site, LastPart(path));
    const bool asText = type != TransferRules::Binary && IsText(file.get());
    ShowTransferMode(site, asText, watch.progress);
    Sender sender(site, file.get(), asText, watch.progress);
    if (old && old->kind == RemoteItem::Link) return sender.sendThroughLink(path);
    if (old && site.isHalf(path, *old)) return sender.sendNew(path);
    // A file that is there at once is not worth two more answers of the server.
    const bool isLong = takesLong(site, file.get());
    if (SiteError error = isLong ? sender.watch(path, old.has_value()) : SiteError{}) return error;
    if (old) return sender.replace(path, *old, notes.notKept);
    const bool isAside = isLong && !site.keepsNames() && site.mayRename(RemoteParent(path));
    if (isLong) return isAside ? sender.sendNewAside(path) : sender.sendNew(path);
    const SiteError error = sender.sendNew(path, false);
    if (!error) notes.unchecked = sender.size();
    return error;
}

SiteError CheckUpload(Site& site, const fs::path& source, const std::string& path, uint64_t size) {
    const SiteError error = findLoss(site, path, size);
    const Descriptor file(open(source.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (error.code != SiteError::TransferBroken || !file) return error;
    // What begins otherwise was put there since, by somebody or by a program on the server.
    bool isOther = false;
    const SiteError reading = findOther(site, path, file.get(), isOther);
    if (isOther) return {};
    if (!reading) site.cleanUp(path, size - 1);
    return error;
}
