/*
 * Compares remote files with their local counterparts and writes the outcome as a two-column text
 * log. CompareItems walks the remote selection, drops folders and hands each remaining item to
 * compareFile, which tries an exact byte comparison first and, for files not transferred as
 * binary, a second one against a converted temporary copy. One SiteProgress and one ArcResult are
 * passed by reference through the whole run, so the log, the failure list and the file count build
 * up item by item. The closing log line depends on the result code, so it is written after
 * FinishResult.
 */
#include <array>
#include <fstream>

#include "common/files/private_folder.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"
#include "common/text/sizes.h"
#include "common/text/texts.h"
#include "ftp/client/transfer.h"
#include "ftp/commands/commands.h"
#include "ftp/commands/walk.h"

namespace {

constexpr size_t columnWidth = 32;

// Pads by display columns, not by the bytes of the string: three kanji take 6 columns and get 26
// spaces. A left text of 32 columns or more is kept whole and pushes the right one along.
std::string logRow(std::string left, const std::string& right) {
    constexpr int shiftJis = 932;  // in which a character has as many bytes as columns
    const size_t width = EncodeText(left, shiftJis).size();
    if (width < columnWidth) left.append(columnWidth - width, ' ');
    return left + " " + right + "\r\n";
}

std::string ruleRow() {
    const std::string dashes(columnWidth, '-');
    return logRow(dashes, dashes);
}

// Sizes round up to whole KB: 1 byte gives 1KB, 1025 bytes give 2KB and 0 stays 0KB. A negative
// size also shows as 0KB, and NoTime leaves the date out.
std::string dateAndSize(FileTime time, int64_t size) {
    const std::string date = FormatDateTimeText(time, GetUiLanguage() ? "%Y/%m/%d %H:%M " : "%Y-%m-%d %H:%M ");
    return (time == NoTime ? "" : date) +
           FormatThousands((static_cast<uint64_t>(std::max<int64_t>(size, 0)) + 1023) / 1024) + "KB";
}

SiteError unreadable() {
    return LocalError(std::make_error_code(std::errc::io_error));
}

// Compares while downloading, without storing the remote file. The callback returns false at the
// first differing piece, or when the local file runs out, which ends the download early.
SiteError compareBytes(Site& site, const WalkedItem& one, std::ifstream& local, SiteProgress& progress, bool& same) {
    std::string piece;
    const SiteError error = site.download(one.path, false, one.item.size, [&](std::string_view bytes) {
        progress.done += bytes.size();
        site.user().progress(progress);
        piece.resize(bytes.size());
        return local.read(piece.data(), static_cast<std::streamsize>(piece.size())) && piece == bytes;
    });
    // The error test must come first, since peek also returns eof on a stream whose read has
    // failed. The peek itself catches a local file that goes on after the remote one has ended.
    same = !error && local.peek() == std::ifstream::traits_type::eof();
    if (local.bad()) return unreadable();
    // Stopped here means a difference was found, which is a result and not an error.
    return error.code == SiteError::Stopped ? SiteError{} : error;
}

// Text from another system has other line ends there.
SiteError compareAsDownloaded(Site& site, const WalkedItem& one, const std::string& file, const TransferWatch& watch,
                              bool& same) {
    const PrivateFolder folder("compare");
    if (folder.reason) return LocalError(folder.reason);
    const std::filesystem::path copy = folder.path / "copy";
    if (SiteError error = DownloadFile(site, one.path, one.item, copy, 0, watch)) return error;
    std::ifstream local(file, std::ios::binary), remote(copy, std::ios::binary);
    std::array<char, 65536> here, there;
    // A short read ends the loop through the state of local. If the local file ends exactly on a
    // block boundary, one more round compares its 0 bytes with whatever remote still has.
    do {
        local.read(here.data(), here.size());
        remote.read(there.data(), there.size());
        same = std::string_view(here.data(), static_cast<size_t>(local.gcount())) ==
               std::string_view(there.data(), static_cast<size_t>(remote.gcount()));
    } while (same && local);
    return local.bad() || remote.bad() ? unreadable() : SiteError{};
}

SiteError compareFile(Site& site, const WalkedItem& one, const ArcCommand& command, SiteProgress& progress,
                      ArcResult& result) {
    const std::string name = PathBelow(one.path, command.baseFolder);
    const std::string file = command.outputFolder + "/" + name;
    struct stat status = {};
    std::ifstream local;
    // A folder or other non-regular file of that name stays unopened and is reported as missing.
    if (stat(file.c_str(), &status) == 0 && S_ISREG(status.st_mode)) local.open(file, std::ios::binary);
    bool same = false;
    SiteError error;
    // Two known sizes that differ, say 100 and 120, settle the byte comparison without a download.
    // The size of a link or a negative size can't settle it, so those are read.
    if (local.is_open() && (one.item.kind == RemoteItem::Link || one.item.size < 0 || one.item.size == status.st_size))
        error = compareBytes(site, one, local, progress, same);
    const TransferRules rules = TransferRules::stored(command);
    if (local.is_open() && !error && !same && rules.typeOf(site, LastPart(one.path)) != TransferRules::Binary)
        error = compareAsDownloaded(site, one, file, {rules, progress}, same);
    if (error) {
        result.log += logRow(name, "error.");
        return error;
    }
    const std::string word = GetText(same              ? Str::CompareSame
                                     : local.is_open() ? Str::CompareDifferent
                                                       : Str::CompareFileMissing);
    result.log += logRow(name, word);
    // Missing files count as failures too, but only those with a local counterpart are added to
    // result.files below.
    if (!same) result.failures.push_back({one.path, word});
    if (!local.is_open()) return {};
    ++result.files;
    if (!same)
        result.log +=
            logRow(dateAndSize(one.item.time, one.item.size), dateAndSize(WriteTimeOf(status), status.st_size));
    return {};
}

}  // namespace

void CompareItems(Site& site, const ArcCommand& command, ArcResult& result) {
    result.log = site.login().host + " Compare files...\r\n\r\n" +
                 logRow(RemotePath(command.baseFolder), command.outputFolder) + ruleRow();
    std::vector<WalkedItem> items;
    // After a failed walk nothing is compared, not even the items found so far.
    if (!WalkSite(site, command.names, FolderLinks::Follow, items, result)) items.clear();
    std::erase_if(items, [](const WalkedItem& one) { return one.item.kind == RemoteItem::Folder; });
    SiteProgress progress = ProgressFor(items);
    progress.mode = "Binary Transfer Mode";
    FinishResult(result, TransferEach(site, items, progress, result, [&](const WalkedItem& one) {
                     return compareFile(site, one, command, progress, result);
                 }));
    if (result.code == ArcCancelled)
        result.log += "\r\n\r\naborted.\r\n";
    else if (result.files)
        result.log +=
            ruleRow() + std::to_string(result.files) + (result.files == 1 ? " file" : " files") + " was compared.\r\n";
}
