/*
 * Downloads one file at a time through a SafeFile and keeps the account of a command's failures.
 * TransferRules picks text or binary, receive() streams the bytes and compares sizes, and
 * DownloadFile then checks the contents, converts line ends, sets mode and times and commits last,
 * so that an early return never puts a partial file in place. OverwriteRule decides about files in
 * the way, and FinishResult turns the collected failures into the final code.
 */
#include "ftp/client/transfer.h"

#include <fcntl.h>

#include <array>
#include <cstring>

#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/safe_file.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "ftp/client/pieces.h"

namespace {

// A file may grow while it is fetched, but what goes on beyond twice its size and this much never ends.
constexpr uint64_t mostGrowth = uint64_t{64} << 20;

// CR LF becomes LF, in place.
SiteError toLocalLineEnds(int file) {
    Pieces pieces(file);
    std::string converted;
    off_t written = 0;
    // A CR is held back until the next byte is known, even across pieces: "a CR" followed by "LF
    // b" is written as "a" and then "LF b". An empty piece is the end, where a CR still held is
    // written after all.
    for (bool heldReturn = false, atEnd = false; !atEnd;) {
        const std::optional<std::string_view> piece = pieces.next();
        if (!piece) return pieces.error;
        atEnd = piece->empty();
        converted.assign(atEnd && heldReturn ? "\r" : "");
        for (const char byte : *piece) {
            if (heldReturn && byte != '\n') converted += '\r';
            heldReturn = byte == '\r';
            if (!heldReturn) converted += byte;
        }
        // The output is never longer than what has been read so far, so writing in place does not
        // overtake the reading.
        if (pwrite(file, converted.data(), converted.size(), written) != static_cast<ssize_t>(converted.size()))
            return LastLocalError();
        written += static_cast<off_t>(converted.size());
    }
    return ftruncate(file, written) == 0 ? SiteError{} : LastLocalError();
}

// The file may have changed since its size was told; then the server tells another one now.
SiteError checkSize(Site& site, const std::string& path, int64_t listed, int64_t received) {
    // A negative size means that none is known, so there is nothing to compare.
    if (listed < 0 || listed == received) return {};
    site.forget(RemoteParent(path));
    std::optional<RemoteItem> now;
    if (SiteError error = site.findTaken(path, now)) return error;
    // Accepted are the size told now, or one on the way to it while the file still grows: listed
    // 100, received 150, now 180 passes, but received 80 with 100 still told fails.
    if (now && (now->size == received || (listed < received && received < now->size))) return {};
    return {SiteError::TransferBroken, "受信したサイズ (" + std::to_string(received) + ") がサーバーの一覧 (" +
                                           std::to_string(listed) + ") と一致しません。"};
}

SiteError receive(Site& site, const std::string& path, int64_t listed, bool asText, SafeFile& file,
                  SiteProgress& progress) {
    std::error_code reason;
    uint64_t received = 0;
    const SiteError error = site.download(path, asText, listed, [&](std::string_view bytes) {
        received += bytes.size();
        progress.done += bytes.size();
        site.user().progress(progress);
        // Both sides are halved so that no size has to be doubled. With 10 MiB listed, the
        // transfer is stopped beyond 84 MiB; without a listed size there is no limit.
        const bool isEndless = listed >= 0 && received / 2 > static_cast<uint64_t>(listed) + mostGrowth / 2;
        return !isEndless && file.write(bytes, reason);
    });
    // A failed write stops the download too, so its own reason has to be looked at before the code
    // Stopped.
    if (reason) return LocalError(reason);
    if (error.code == SiteError::Stopped)
        return {SiteError::Other, "サーバーが一覧のサイズを超えて送信し続けています。"};
    if (error) return error;
    // As text a file only grows on the wire.
    const int64_t size = static_cast<int64_t>(received);
    return asText && size >= listed ? SiteError{} : checkSize(site, path, listed, size);
}

// What the user's umask takes from reading, it takes from running too. The owner can always use the file.
void setMode(int file, uint32_t mode) {
    struct stat usual = {};
    // Each read bit that the file has now also allows the run bit of the same class: 0644 counts
    // as 0755, so a wanted 0755 stays whole, while a file at 0600 gets 0700 of it.
    if (fstat(file, &usual) == 0) fchmod(file, (mode & (usual.st_mode | (usual.st_mode & 0444) >> 2) & 0777) | S_IRUSR);
}

}  // namespace

void ShowTransferMode(Site& site, bool asText, SiteProgress& progress) {
    progress.mode = site.login().sftp ? "Automatic Transfer Mode"
                    : asText          ? "Ascii Transfer Mode"
                                      : "Binary Transfer Mode";
    site.user().progress(progress);
}

TransferRules TransferRules::stored(const ArcCommand& command) {
    if (std::ranges::count(command.switches, "-ol")) return {};
    const int64_t type = GetProfileInt({"FtpSite", "TransferType"});
    // A setting outside 1 to 3 counts as Automatic.
    return {type >= Binary && type <= ByName ? static_cast<Type>(type) : Automatic,
            GetProfileString({"FtpSite", "Asccii"})};
}

TransferRules::Type TransferRules::typeOf(Site& site, const std::string& name) const {
    if (site.login().sftp) return Binary;
    if (type == Binary || type == Text) return type;
    if (!MatchAnyPattern(name, textPatterns)) return Binary;
    if (type == ByName) return Text;
    // Automatic as an answer leaves the decision to DownloadFile, which fetches the file unchanged
    // and then looks at its contents.
    return site.hasOwnLineEnds() ? Automatic : Binary;
}

SiteError DownloadFile(Site& site, const std::string& path, const RemoteItem& item, const std::filesystem::path& target,
                       uint32_t mode, const TransferWatch& watch) {
    TransferRules::Type type = watch.rules.typeOf(site, LastPart(path));
    const bool replaces = IsThere(target);
    // Taken before the first byte arrives, so that a change to the target during the transfer is
    // noticed at the commit.
    const FileStamp old = FreshFileStamp(target);
    std::error_code reason;
    SafeFile file(target, reason);
    if (!file) return LocalError(reason);
    // Others must not read a private file while it arrives either.
    if (mode && !replaces) setMode(file.descriptor(), mode | S_IWUSR);
    ShowTransferMode(site, type != TransferRules::Binary, watch.progress);
    // What its contents decide about comes unchanged, and is converted here once it is known to be text.
    const int64_t listed = item.kind == RemoteItem::File ? item.size : -1;
    const uint64_t before = watch.progress.done;
    const bool asText = type == TransferRules::Text;
    if (SiteError error = receive(site, path, listed, asText, file, watch.progress)) return error;
    // Sent as text, pictures and the like are damaged, but for servers that send everything as it is.
    const bool hasListedSize = listed >= 0 && watch.progress.done - before == static_cast<uint64_t>(listed);
    if (type == TransferRules::Text && !IsText(file.descriptor())) type = TransferRules::Binary;
    // What turned out not to be text is fetched again as binary. The first copy is kept only if
    // its size matched the list exactly and the site has no line ends of its own.
    if (asText && type == TransferRules::Binary && (!hasListedSize || site.hasOwnLineEnds())) {
        watch.progress.done = before;
        // Both length and position go back to zero; with the position left behind, the second run
        // would start after a gap of zeros. The progress was taken back as well, so that no byte
        // counts twice.
        if (ftruncate(file.descriptor(), 0) != 0 || lseek(file.descriptor(), 0, SEEK_SET) != 0) return LastLocalError();
        if (SiteError error = receive(site, path, listed, false, file, watch.progress)) return error;
    }
    if (type == TransferRules::Text || (type == TransferRules::Automatic && IsText(file.descriptor()))) {
        if (SiteError error = toLocalLineEnds(file.descriptor())) return error;
    }
    if (mode && !replaces) setMode(file.descriptor(), mode);
    // Has to come after the last write, which would set the modification time anew.
    file.setTimes({ToTimespec(item.time), ToTimespec(item.time)});
    const auto mayGo = [&] { return IsFileUnchanged(target, old); };
    const bool isPut = replaces ? file.commit(reason, SafeFile::Replace, SafeFile::ToDisk, mayGo)
                                : file.commit(reason, SafeFile::Keep, SafeFile::Later);
    if (reason == std::errc::operation_canceled) reason = std::make_error_code(std::errc::device_or_resource_busy);
    return isPut ? SiteError{} : LocalError(reason);
}

OverwriteRule::Verdict OverwriteRule::decide(Site& site, const ZelborItem& there, const ZelborItem& coming) {
    if (m_rule == Overwrite::Ask) {
        const ZelborAnswer answer = site.user().askOverwrite(there, coming);
        if (answer != ZelborCancel) site.resume();
        // All and Newer are remembered and go on to the rules below, so they hold for this file
        // too; Yes and No hold for it alone.
        if (answer == ZelborAll || answer == ZelborNewer)
            m_rule = answer == ZelborAll ? Overwrite::All : Overwrite::Newer;
        else
            return answer == ZelborYes ? Replace : answer == ZelborCancel ? Cancel : Keep;
    }
    // With equal times the file that is there stays.
    if (m_rule == Overwrite::Newer) return coming.writeTime > there.writeTime ? Replace : KeepNewer;
    return m_rule == Overwrite::All ? Replace : Keep;
}

bool NoteFailure(ArcResult& result, const std::string& path, const SiteError& error) {
    // Cancelling is not listed as a failure of the item; only the code is set, and FinishResult
    // leaves that code alone.
    if (error.code == SiteError::Cancelled)
        result.code = ArcCancelled;
    else
        result.failures.push_back({path, error.line()});
    result.diskFull |= error.isDiskFull;
    return error.concernsItem();
}

void NoteSiteFailure(ArcResult& result, const SiteError& error) {
    result.code = error.code == SiteError::Cancelled ? ArcCancelled : ArcFailed;
    // The empty path marks a failure of the whole command instead of one item.
    if (result.code == ArcFailed) result.failures.push_back({{}, error.message()});
}

void FinishResult(ArcResult& result, size_t notReached) {
    if (result.code == ArcCancelled) return;
    // Items not reached count as a failure, so the code cannot become ArcDone: with 3 files done
    // and 2 left it is ArcSomeFailed, with nothing done ArcFailed.
    if (notReached)
        result.failures.push_back({{}, "残りの " + std::to_string(notReached) + " 個は処理されていません。"});
    result.code = result.failures.empty() ? ArcDone : result.files + result.folders ? ArcSomeFailed : ArcFailed;
}
