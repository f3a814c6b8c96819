#include <fcntl.h>

#include <algorithm>
#include <ctime>
#include <map>
#include <set>

#include "common/archives/ftp.h"
#include "common/files/disk_names.h"
#include "common/files/folded_names.h"
#include "common/files/folders.h"
#include "common/files/open_below.h"
#include "common/files/sqlite_files.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "ftp/client/pieces.h"
#include "ftp/client/transfer.h"
#include "ftp/commands/commands.h"
#include "ftp/commands/walk.h"

namespace fs = std::filesystem;

namespace {

class Download {
public:
    Download(Site& site, const ArcCommand& command, ArcResult& result)
        : m_site(site), m_command(command), m_result(result), m_overwrite(command.overwrite) {}

    std::vector<ArcFailure> remarks;  // on files that were fetched all the same
    bool isCutShort = false;          // by the connection

    // Gives the number of items that were not reached.
    size_t run(const std::vector<WalkedItem>& items) {
        std::error_code reason;
        if (MakeFolderTree(m_command.outputFolder, reason)) {
            m_folder.reset(open(m_command.outputFolder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
            if (!m_folder) reason.assign(errno, std::generic_category());
        }
        if (!m_folder) {
            NoteFailure(m_result, m_command.outputFolder, LocalError(reason));
            return items.size();
        }
        m_diskRules = TriedDiskRules(m_command.outputFolder);
        m_foldsCase = FoldsCase(m_command.outputFolder);
        m_progress = ProgressFor(items);
        const size_t notReached = TransferEach(m_site, items, m_progress, m_result, [&](const WalkedItem& one) {
            const SiteError error = fetch(one);
            isCutShort |= error.isOfLine();
            return error;
        });
        if (m_result.code != ArcCancelled) noteGrowth();
        return notReached;
    }

private:
    bool has(std::string_view word) const {
        return std::find(m_command.switches.begin(), m_command.switches.end(), word) != m_command.switches.end();
    }

    SiteError fetch(const WalkedItem& one) {
        const bool isFolder = one.item.kind == RemoteItem::Folder;
        const std::optional<std::string> relative = SanitizeExtractPath(
            has("-j") ? LastPart(one.path) : PathBelow(one.path, m_command.baseFolder), m_diskRules);
        if (isFolder && (has("-j") || !relative)) return {};
        if (!relative) return LocalError(std::make_error_code(std::errc::invalid_argument));
        std::error_code reason;
        const std::string folder = isFolder ? *relative : fs::path(*relative).parent_path().string();
        if (!OpenFolderBelow(m_folder.get(), folder, MissingFolders::Make, reason)) return LocalError(reason);
        if (isFolder) {
            ++m_result.folders;
            return keepMode(one.item, fs::path(m_command.outputFolder) / *relative);
        }
        m_result.log += (m_site.login().sftp ? "get " : "RETR ") + one.path;
        const std::string key = m_foldsCase ? FoldCase(*relative) : *relative;
        const auto owner = m_owners.find(key);
        const SiteError error =
            owner != m_owners.end() && owner->second != one.path && !m_overwrite.asks()
                ? SiteError{SiteError::Other, "同じ名前の別のファイルを、すでにダウンロードしています。"}
                : fetchFile(one, fs::path(m_command.outputFolder) / *relative);
        if (error)
            m_result.log += "\terror.\r\n";
        else
            m_owners.try_emplace(key, one.path);
        return error;
    }

    // What the site does not tell, as of a link's target, is usual. The copy must stay open to its owner here.
    SiteError keepMode(const RemoteItem& item, const fs::path& copy) const {
        if (!has(FtpModesSwitch)) return {};
        const bool isFolder = item.kind == RemoteItem::Folder, isKnown = item.mode() && item.permissions[0] != 'l';
        const uint32_t mode = isKnown ? item.mode() & PermissionBits : UsualMode(isFolder);
        return chmod(copy.c_str(), mode | (isFolder ? S_IRWXU : S_IRUSR)) == 0 ? SiteError{} : LastLocalError();
    }

    SiteError readTime(WalkedItem& one) {
        one.item.tellsDayAlone = false;
        return m_site.readTime(one.path, one.item);
    }

    SiteError fetchFile(WalkedItem one, const fs::path& target) {
        const bool isLink = one.item.kind == RemoteItem::Link;  // listed with its own time, not that of the file
        if (struct stat there = {}; lstat(target.c_str(), &there) == 0) {
            if (!S_ISREG(there.st_mode))
                return {SiteError::Other, "ダウンロード先に同名のフォルダまたはリンクがあります。"};
            // A file that came with a listed time, which has no seconds, is known to be no older. Before the server's
            // clock is known again the list may tell another.
            constexpr FileTime minute = std::chrono::nanoseconds(std::chrono::minutes(1)).count();
            const FileTime here = WriteTimeOf(there);
            FileTime theirs = one.item.time;
            if (m_overwrite.comparesTimes() && (isLink || theirs != here)) {
                one.item.tellsDayAlone = false;
                if (SiteError error = m_site.readTimeToCompare(one.path, one.item)) return error;
                RemoteItem former = one.item;  // whose new contents may be here alone, since their upload broke
                if (SiteError error = m_site.readFormerTime(one.path, former)) return error;
                theirs = former.time;
                if (!m_site.login().sftp && theirs - theirs % minute == here) theirs = here;
            }
            const OverwriteRule::Verdict verdict = m_overwrite.decide(
                m_site, {target.c_str(), static_cast<uint64_t>(there.st_size), here},
                {one.path.c_str(), static_cast<uint64_t>(std::max<int64_t>(one.item.size, 0)), theirs});
            if (verdict == OverwriteRule::Cancel) return {SiteError::Cancelled};
            // A power cut leaves such files of those that were fetched up to half a minute before.
            const bool isEmptied = verdict == OverwriteRule::KeepNewer && one.item.kind == RemoteItem::File &&
                                   theirs == here && there.st_size == 0 && one.item.size > 0;
            if (verdict != OverwriteRule::Replace && !isEmptied) {
                ++m_result.skipped;
                m_result.log += GetText(Str::SkippedLocalIsNewer);
                return {};
            }
        }
        // A copy that seems to come from the future would later pass for newer than what others have put there since.
        constexpr int slack = 60;
        const bool isAhead = one.item.time > FromUnixTime(std::time(nullptr) + slack);
        if (SiteError error = isAhead ? m_site.readTimeToCompare(one.path, one.item) : SiteError{}) return error;
        // A listing tells no seconds. What changes later in the same minute would seem to be no newer than this copy.
        const bool mayChangeInMinute = isWithin(std::chrono::minutes(5), one.item.time);
        const bool needsTime = one.item.tellsDayAlone || isLink || mayChangeInMinute || has(FtpMoveSwitch);
        if (SiteError error = needsTime ? readTime(one) : SiteError{}) return error;
        m_site.noteSecond(one.path, mayChangeInMinute ? one.item.time : NoTime);
        const uint32_t mode = has("-g") || one.item.kind != RemoteItem::File ? 0 : one.item.mode();
        const uint64_t before = m_progress.done;
        if (SiteError error = DownloadFile(m_site, one.path, one.item, target, mode, {m_rules, m_progress}))
            return error;
        removeOldJournals(target);
        const uint64_t received = m_progress.done - before;
        if (isOtherSize(one, static_cast<int64_t>(received)) || isRewritten(one))
            noteChange(one);
        else if (!m_site.login().sftp && one.item.kind == RemoteItem::File &&
                 isWithin(std::chrono::hours(24), one.item.time))  // whatever zone the server's listing is in
            m_recent.push_back(one);
        ++m_result.files;
        m_result.bytes += received;
        m_result.log += "\tok.\r\n";
        return keepMode(one.item, target);
    }

    // What a killed program has left beside an older database would damage this one. The site's own journals stay.
    void removeOldJournals(const std::string& fetched) {
        if (IsSqliteJournal(fetched)) m_journals.insert(fetched);
        const Descriptor file(open(fetched.c_str(), O_RDONLY | O_CLOEXEC));
        if (!file || !IsSqliteDatabase(file.get())) return;
        for (const std::string_view ending : SqliteJournalEndings) {
            const std::string journal = std::string(fetched).append(ending);
            if (!m_journals.contains(journal)) unlink(journal.c_str());
        }
    }

    // Files are listed when the command begins. As text they have another size anyway.
    bool isOtherSize(const WalkedItem& one, int64_t size) const {
        return one.item.kind == RemoteItem::File && one.item.size >= 0 && size != one.item.size &&
               m_rules.typeOf(m_site, LastPart(one.path)) != TransferRules::Text;
    }

    // Who overwrites a picture that is not compressed leaves its size as it was, and the copy would begin with the old
    // one and end with the new one. A small file is not worth the question, and FTP tells times in too many ways.
    bool isRewritten(const WalkedItem& one) {
        constexpr int64_t largestSmallFile = 1 << 20;
        if (!m_site.login().sftp || one.item.kind != RemoteItem::File || one.item.size <= largestSmallFile)
            return false;
        std::optional<RemoteItem> now;
        const SiteError error = m_site.look(one.path, now);  // a lost line is told with the next file
        const bool isKnown = !error && now && now->time != NoTime && one.item.time != NoTime;
        return isKnown && now->time != one.item.time;
    }

    // Of this moment, before or after it.
    static bool isWithin(std::chrono::nanoseconds span, FileTime time) {
        return time != NoTime && std::abs(FromUnixTime(std::time(nullptr)) - time) < span.count();
    }

    void noteChange(const WalkedItem& one) {
        remarks.push_back({one.path, "受信中にファイルが変更されました。アップロードの途中かもしれません。"});
    }

    // Of a file that somebody is still uploading, many FTP servers send what they had of it when they were asked.
    void noteGrowth() {
        std::set<std::string> listed;
        for (const WalkedItem& one : m_recent) {
            if (listed.insert(RemoteParent(one.path)).second) m_site.forget(RemoteParent(one.path));
            const SiteEntry* now = nullptr;
            if (const SiteError error = m_site.find(one.path, now); error && !error.concernsItem()) return;
            if (now && now->item.size > one.item.size) noteChange(one);
        }
    }

    Site& m_site;
    const ArcCommand& m_command;
    ArcResult& m_result;
    OverwriteRule m_overwrite;
    const TransferRules m_rules = TransferRules::stored(m_command);
    // By the name here: the file on the site. Without folders, and on some disks, two files may want one name.
    std::map<std::string, std::string> m_owners;
    std::set<std::string> m_journals;  // of SQLite, as they are called here
    std::vector<WalkedItem> m_recent;  // fetched as they were listed, but changed not long before
    DiskRules m_diskRules = DiskRules::Unix;
    bool m_foldsCase = false;
    Descriptor m_folder;
    SiteProgress m_progress;
};

}  // namespace

void DownloadItems(Site& site, const ArcCommand& command, ArcResult& result) {
    result.log = GetText(Str::HostNameLabel) + site.login().host + "\r\n\r\n";
    std::vector<WalkedItem> items;
    const bool walked = WalkSite(site, command.names, FolderLinks::Follow, items, result);
    Download download(site, command, result);
    FinishResult(result, walked ? download.run(items) : 0);
    result.failures.insert(result.failures.end(), download.remarks.begin(), download.remarks.end());
    if (download.isCutShort && result.code != ArcCancelled)
        result.failures.push_back({{}, "通信が途中で切れました。もう一度実行すると、残りも受信できる場合があります。"});
    if (result.code == ArcCancelled) result.log += "\r\n\r\naborted.\r\n";
}
