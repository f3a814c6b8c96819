#include <deque>
#include <map>
#include <set>

#include "common/archives/ftp.h"
#include "common/files/file_stamp.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "ftp/client/transfer.h"
#include "ftp/commands/commands.h"
#include "ftp/commands/walk.h"

namespace fs = std::filesystem;

namespace {

struct Source {
    const ArcName& name;
    fs::path file;
    std::string path;  // on the site
    struct stat status = {};
    SiteError trouble = {};

    uint64_t bytes() const { return S_ISREG(status.st_mode) ? static_cast<uint64_t>(status.st_size) : 0; }
};

std::string codingNote(const std::string& path, TextCoding coding) {
    if (IsAscii(path)) return {};
    const char* name = coding == TextCoding::EucJp      ? "EUC-JP"
                       : coding == TextCoding::Utf8     ? "UTF-8N"
                       : coding == TextCoding::Utf8Mark ? "UTF-8"
                                                        : nullptr;
    return name ? std::string("  [filename encoded ") + name + "]" : "";
}

constexpr FileTime minute = std::chrono::nanoseconds(std::chrono::minutes(1)).count();

// Until it is known what time a server tells, that is taken for Greenwich's or for that of the site's setting.
bool mayBeZone(FileTime ahead, const Site& site) {
    const int zone = site.zone(), set = site.login().timeZone * 60;
    return ahead == zone * minute || ahead == (zone - set) * minute;
}

// Where a server lists the time of its own place, the file that shows which that is may be one of winter in one session
// and one of summer in the next. Then all files are listed an hour off. Where a server says that it is in Greenwich, a
// fresh file may show that it is elsewhere. By SFTP, and of links, the exact time is known, else the minute.
bool isListedOtherwise(const RemoteItem& now, int64_t size, FileTime time, const Site& site) {
    constexpr FileTime hour = 60 * minute;
    const bool isExact = now.ids || now.kind == RemoteItem::Link || now.time == NoTime || time == NoTime;
    const bool isMinute = !isExact && (now.time % minute == 0 || time % minute == 0);
    const FileTime there = isMinute ? now.time - now.time % minute : now.time;
    if (isMinute) time -= time % minute;
    const FileTime apart = isExact ? 1 : there - time;
    const bool isZone = std::abs(apart) == hour || mayBeZone(apart, site) || mayBeZone(-apart, site);
    return now.size != size || (there != time && !isZone);
}

// An edited file's name tells what that was made of.
bool hasChangedSince(const ArcName& edited, const RemoteItem& now, const Site& site) {
    return edited.size >= 0 &&
           isListedOtherwise(now, edited.size, edited.writeTime == NoTime ? now.time : edited.writeTime, site);
}

// A copy that was fetched before it was known what time the server tells may seem newer than its original. Almost every
// disk gives an edited file a time with parts of a second.
bool isUneditedCopy(const Source& source, const RemoteItem& there, const Site& site) {
    const FileTime here = WriteTimeOf(source.status), second = minute / 60;
    if (here % second != 0 || there.time == NoTime || there.size != static_cast<int64_t>(source.bytes())) return false;
    return mayBeZone(here - (here % minute == 0 ? there.time - there.time % minute : there.time), site);
}

class Upload {
public:
    Upload(Site& site, const ArcCommand& command, ArcResult& result)
        : m_site(site), m_command(command), m_result(result), m_overwrite(command.overwrite) {}

    std::vector<ArcFailure> remarks;  // on files that were sent all the same

    // Gives the number of items that were not reached.
    size_t run() {
        std::string target = RemotePath(m_command.outputFolder);
        if (const SiteError error = enterTarget(target)) {
            NoteFailure(m_result, target, error);
            return 0;
        }
        const std::vector<Source> sources = sourcesFor(target);
        const size_t notReached = TransferEach(m_site, sources, m_progress, m_result, [&](const Source& source) {
            const SiteError error = S_ISDIR(source.status.st_mode) ? sendFolder(source) : sendFile(source);
            const bool isLastThere =
                &source == &sources.back() || RemoteParent((&source + 1)->path) != RemoteParent(source.path);
            const SiteError lost = isLastThere && (!error || error.concernsItem()) ? checkSmallFiles() : SiteError{};
            return lost ? lost : error;
        });
        if (!m_unchecked.empty() && m_result.code != ArcCancelled) checkAfterLoss();
        return notReached;
    }

private:
    struct Unchecked {
        const Source& source;
        std::string path;
        uint64_t size;
    };

    std::vector<Source> sourcesFor(const std::string& target) {
        std::vector<Source> sources;
        for (const ArcName& name : m_command.names) {
            // The name is made plain by itself, so that a ".." in it does not lead out of the target.
            Source& source = sources.emplace_back(
                Source{name, fs::path(m_command.baseFolder) / name.path, RemotePath(target + RemotePath(name.path))});
            if (stat(source.file.c_str(), &source.status) != 0)
                source.trouble = LocalError({errno, std::generic_category()});
            else if (!S_ISREG(source.status.st_mode) && !S_ISDIR(source.status.st_mode))
                source.trouble = {SiteError::Other, "通常のファイルではありません。"};
            m_progress.total += source.bytes();
        }
        m_progress.items = static_cast<uint32_t>(sources.size());
        return sources;
    }

    // Where "/" may not be entered it stands for the home folder.
    SiteError enterTarget(std::string& target) {
        m_site.user().status(GetText(Str::CheckingDirectory));
        std::string real;
        SiteError error = m_site.resolveFolder(target, real);
        if (error.concernsItem() && target == "/") {
            target = m_site.home();
            error = {};
        }
        // Web hosts name a folder as it is seen after the login: "public_html". Where "/backup" is gone, files must not
        // silently land in another folder of that name.
        const std::string inHome = RemotePath(m_site.home() + "/" + target);
        const bool mayLieInHome = m_command.archive.empty() && !m_command.outputFolder.starts_with('/');
        if (error.concernsItem() && mayLieInHome && !m_site.resolveFolder(inHome, real)) {
            target = inHome;
            error = {};
        }
        if (!error) m_folders.insert(target);
        if (!error.concernsItem()) return error;
        if (!m_site.user().confirm(FormatText(Str::DirectoryMissingCreateQuestion, target)))
            return {SiteError::Cancelled};
        m_site.resume();
        error = ensureFolder(target, m_isTargetNew);
        if (error.concernsItem()) error.detail = GetText(Str::CreatingDirectoryFailed) + " " + error.detail;
        return error;
    }

    SiteError ensureFolder(const std::string& path, bool& made) {
        if (path == "/" || m_folders.contains(path)) return {};
        std::string real;
        SiteError error = m_site.resolveFolder(path, real);
        if (error.concernsItem()) {
            error = ensureFolder(RemoteParent(path), made);
            if (!error) error = m_site.makeFolder(path);
            made = !error;
            // Another program may have made it at the same moment.
            if (error.concernsItem() && !m_site.resolveFolder(path, real)) error = {};
        }
        if (!error) m_folders.insert(path);
        return error;
    }

    SiteError sendFolder(const Source& source) {
        const std::string& path = source.path;
        bool made = false;
        const SiteError error = ensureFolder(path, made);
        m_result.log += "mkdir     " + path + "/\t" +
                        (error  ? GetText(Str::CreatingDirectoryFailed)
                         : made ? "ok."
                                : "already exists.") +
                        "\r\n";
        if (!error) ++m_result.folders;
        return made && !error ? keepMode(source, path) : error;
    }

    // What the server has given to a new folder; 0 where it does not tell. Some tell permissions in listings alone, and
    // those may be long, so the first new folder stands for all beside it.
    SiteError readFolderMode(const std::string& path, uint32_t& mode) {
        if (const auto known = m_givenModes.find(RemoteParent(path)); known != m_givenModes.end()) {
            mode = known->second;
            return {};
        }
        std::optional<RemoteItem> made;
        SiteError error = m_site.look(path, made);
        if (!error && made && !made->mode()) {
            const SiteEntry* listed = nullptr;
            m_site.forget(RemoteParent(path));
            error = m_site.find(path, listed);
            if (listed) made = listed->item;
        }
        if (made && !error) mode = m_givenModes[RemoteParent(path)] = made->mode();
        return error.concernsItem() ? SiteError{} : error;
    }

    // Of a new item from another site. A private page must not become public, and a script should go on running.
    SiteError keepMode(const Source& source, const std::string& path) {
        const bool isFolder = S_ISDIR(source.status.st_mode);
        const uint32_t mode = source.status.st_mode & PermissionBits;
        if (mode == UsualMode(isFolder) || !std::ranges::count(m_command.switches, FtpModesSwitch)) return {};
        uint32_t given = 0;
        if (SiteError error = isFolder ? readFolderMode(path, given) : SiteError{}) return error;
        if ((given & PermissionBits) == mode) return {};
        // A folder in one that several people share has this bit from there: what is put into it belongs to their
        // group, too. vsftpd takes it away with every change, and servers from BSD refuse to set it.
        SiteError error = m_site.changeMode(path, mode | (given & S_ISGID));
        if (error.concernsItem() && (given & S_ISGID)) error = m_site.changeMode(path, mode);
        if (!error.concernsItem()) return error;
        remarks.push_back({path, "元のパーミッションを引き継げませんでした: " + PermissionText(source.status.st_mode)});
        return {};
    }

    // Of a new file from another site, which a move would take its date for good. One that was replaced may be the
    // original itself, seen through another tab: by its new time the move knows that it must stay. The first refusal
    // stands for all.
    SiteError keepTime(const Source& source, const std::string& path) {
        if (!m_keepsTimes) return {};
        const SiteError error = m_site.changeTime(path, WriteTimeOf(source.status));
        if (!error.concernsItem()) return error;
        m_keepsTimes = false;
        remarks.push_back({path, "元の更新日時を引き継げませんでした。"});
        return {};
    }

    SiteError findFreeName(std::string& path, std::optional<RemoteItem>& old) {
        const fs::path taken = path;
        for (int number = 1; old; ++number) {
            path = RemoteChild(RemoteParent(path), taken.stem().string() + " (" + std::to_string(number) + ")" +
                                                       taken.extension().string());
            old.reset();
            if (SiteError error = m_site.findTaken(path, old)) return error;
        }
        return {};
    }

    SiteError sendFile(const Source& source) {
        m_result.log += "uploading " + source.path + "\t";
        const SiteError error = source.trouble ? source.trouble : transfer(source);
        if (error.code == SiteError::Cancelled)
            m_result.log += "\r\naborted.\r\n";
        else if (error)
            m_result.log +=
                source.trouble || error.code == SiteError::Refused ? "can not open file.\r\n" : "file write error!\r\n";
        return error;
    }

    // One listing tells of a folder's new files what takes a question for each otherwise. When the line is lost, those
    // stay unchecked that it has not told of.
    SiteError checkSmallFiles() {
        constexpr size_t mostQuestions = 2;
        if (m_unchecked.size() > mostQuestions) m_site.forget(RemoteParent(m_unchecked.front().path));
        for (; !m_unchecked.empty(); m_unchecked.pop_front()) {
            const SiteError error = checkSmallFile(m_unchecked.front());
            if (error && !error.concernsItem()) return error;
        }
        return {};
    }

    SiteError checkSmallFile(const Unchecked& sent) {
        constexpr size_t mostRewritten = 3;
        const auto& [source, path, size] = sent;
        const SiteEntry* listed = nullptr;
        SiteError error = m_site.find(path, listed);
        if (error && !error.concernsItem()) return error;
        if (listed && listed->item.size >= static_cast<int64_t>(size)) return {};
        // A server that makes pictures smaller does so with all, and each takes a second to tell from a loss.
        const bool isSmaller = listed && listed->item.size >= 0;
        if (isSmaller && m_rewritten >= mostRewritten) return {};
        error = CheckUpload(m_site, source.file, path, size);
        if (!error && isSmaller) ++m_rewritten;
        if (!error.concernsItem()) return error;
        NoteFailure(m_result, source.path, error);
        m_result.log += "uploading " + path + "\tfile write error!\r\n";
        m_result.bytes -= source.bytes();
        --m_result.files;
        return error;
    }

    // What had been sent into a folder before the line was lost may have been cut, too.
    void checkAfterLoss() {
        if (!m_site.reconnect() && !checkSmallFiles()) return;
        remarks.push_back(
            {RemoteParent(m_unchecked.front().path), "最後に送った " + std::to_string(m_unchecked.size()) +
                                                         " 個のファイルがすべて届いたか、確認できませんでした。"});
    }

    // A corrected price leaves the size as it was, and the listing tells the minute alone. What differs by more than
    // that was seen in the listing, or is the server's idea of its time zone.
    SiteError findChangeInMinute(const std::string& path, bool& hasChanged) {
        constexpr FileTime slack = std::chrono::nanoseconds(std::chrono::seconds(2)).count(), minute = 30 * slack;
        const std::optional<FileTime> known = m_site.secondOf(path);
        RemoteItem now;
        SiteError error = known ? m_site.readTime(path, now) : SiteError{};
        if (known && !error) error = m_site.readFormerTime(path, now);  // it may have been put back since
        if (error && !error.concernsItem()) return error;
        const FileTime apart = known && now.time != NoTime ? std::abs(now.time - *known) : 0;
        hasChanged = apart > slack && apart < minute;
        return {};
    }

    std::string listedPath(const std::string& path) const {
        if (path == "/") return path;
        return RemoteChild(listedPath(RemoteParent(path)), m_site.names().asListed(LastPart(path)));
    }

    // Whether others have changed the file since the copy was opened that goes back there.
    SiteError findChange(const Source& source, const std::string& path, RemoteItem& old, bool& hasChanged) {
        // What is listed of a link tells nothing of what has become of the file.
        if (SiteError error = old.kind == RemoteItem::Link ? m_site.readTime(path, old) : SiteError{}) return error;
        hasChanged = hasChangedSince(source.name, old, m_site);
        if (hasChanged) {  // or it was put back after a broken upload
            if (SiteError error = m_site.readFormerTime(path, old)) return error;
            hasChanged = hasChangedSince(source.name, old, m_site);
        }
        const bool isEdit = old.kind == RemoteItem::File && source.name.size >= 0;
        return isEdit && !hasChanged ? findChangeInMinute(path, hasChanged) : SiteError{};
    }

    // `before` is the file as it was when sending it began.
    void noteSent(const Source& source, const std::string& path, const FileStamp& before, const UploadNotes& notes) {
        if (RemoteItem sent; source.name.size >= 0 && !m_site.readTime(path, sent)) m_site.noteSecond(path, sent.time);
        if (notes.unchecked) m_unchecked.push_back({source, path, *notes.unchecked});
        if (!notes.notKept.empty()) remarks.push_back({path, notes.notKept});
        if (before != fileStamp(source.file)) remarks.push_back({path, "読み込み中にファイルが変更されました。"});
        if (path != source.path) m_result.renamed.push_back({source.file, path.substr(1)});
        ++m_result.files;
        m_result.bytes += source.bytes();
        m_result.log += "ok." + codingNote(LastPart(path), m_site.names().codingOfNewNames()) + "\r\n";
    }

    SiteError transfer(const Source& source) {
        std::string path = source.path;
        bool made = false;
        std::optional<RemoteItem> old;
        if (SiteError error = ensureFolder(RemoteParent(path), made)) return error;
        if (SiteError error = m_site.findTaken(path, old)) return error;
        if (m_command.overwrite == Overwrite::Rename) {
            if (SiteError error = findFreeName(path, old)) return error;
        }
        if (old && old->kind == RemoteItem::Folder) return LocalError(std::make_error_code(std::errc::is_a_directory));
        const RemoteItem listed = old.value_or(RemoteItem{});
        const bool isLink = old && old->kind == RemoteItem::Link;
        bool hasChanged = false;
        if (SiteError error = old ? findChange(source, path, *old, hasChanged) : SiteError{}) return error;
        // An edit would come back beside the page that others have moved, or on another server of the site's name.
        const bool isGone = !old && source.name.size >= 0 && !m_isTargetNew;
        if (hasChanged || isGone) {
            const std::string question = "'" + path + "' は、開いた後に" +
                                         (isGone ? "削除または移動されています。\n\nもう一度アップロードしますか？"
                                                 : "ほかの人またはプログラムが変更しています。\n\n上書きしますか？");
            if (!m_site.user().confirm(question)) {
                ++m_result.skipped;  // a No is about this file alone
                return {SiteError::Cancelled};
            }
            m_site.resume();
        }
        if (SiteError error = isGone ? m_site.findTaken(path, old) : SiteError{}) return error;
        if (isGone && old) return transfer(source);  // it has come during the question
        if (old && !m_site.isHalf(path, *old)) {
            FileTime here = FromUnixTime(source.status.st_mtime);
            if (m_overwrite.comparesTimes() && !isLink) {
                if (SiteError error = m_site.readTimeToCompare(path, *old)) return error;
                if (SiteError error = m_site.readFormerTime(path, *old)) return error;
                if (isUneditedCopy(source, *old, m_site)) here = old->time;
            }
            const OverwriteRule::Verdict verdict = m_overwrite.decide(
                m_site, {path.c_str(), static_cast<uint64_t>(std::max<int64_t>(old->size, 0)), old->time},
                {source.file.c_str(), source.bytes(), here});
            if (verdict == OverwriteRule::Cancel) return {SiteError::Cancelled};
            if (verdict != OverwriteRule::Replace) {
                m_result.log += verdict == OverwriteRule::KeepNewer ? GetText(Str::SkippedNewerExists) : "skipped.\r\n";
                ++m_result.skipped;
                return {};
            }
            // The answer was about what was there when the user was asked.
            std::optional<RemoteItem> now;
            if (SiteError error = m_site.findTaken(path, now)) return error;
            if (now && (now->kind != listed.kind || isListedOtherwise(*now, listed.size, listed.time, m_site)))
                return transfer(source);
        }
        // What the listing does not show under that name has it in another case. And the site's coding may have one
        // name for both.
        const std::string key = NameWithoutCase(listedPath(path));
        const auto owner = m_owners.find(key);
        const bool isOther = owner != m_owners.end() && owner->second != path;
        const bool isSame = isOther && listedPath(owner->second) == listedPath(path);
        if ((isSame || (isOther && old && old->name.empty())) && !(old && m_overwrite.asks()))
            return {SiteError::Other, "同じ名前の別のファイルを、すでにアップロードしています。"};
        UploadNotes notes;
        const FileStamp sent = fileStamp(source.file);
        if (SiteError error = UploadFile(m_site, source.file, path, old, {m_rules, m_progress}, notes)) return error;
        m_owners.try_emplace(key, path);
        noteSent(source, path, sent, notes);
        if (old) return {};
        if (SiteError error = keepMode(source, path)) return error;
        return keepTime(source, path);
    }

    Site& m_site;
    const ArcCommand& m_command;
    ArcResult& m_result;
    OverwriteRule m_overwrite;
    bool m_keepsTimes = std::ranges::count(m_command.switches, FtpModesSwitch) > 0;
    const TransferRules m_rules = TransferRules::stored(m_command);
    std::deque<Unchecked> m_unchecked;             // new files in the folder that is being filled
    size_t m_rewritten = 0;                        // of them, by the server
    std::set<std::string> m_folders;               // those known to be there
    bool m_isTargetNew = false;                    // the user has agreed to make it
    std::map<std::string, std::string> m_owners;   // by the name without case: the file that was sent under it
    std::map<std::string, uint32_t> m_givenModes;  // of new folders, by the one around them
    SiteProgress m_progress;
};

}  // namespace

void UploadItems(Site& site, const ArcCommand& command, ArcResult& result) {
    result.log = GetText(Str::HostNameLabel) + site.login().host + "\r\n\r\n";
    Upload upload(site, command, result);
    FinishResult(result, upload.run());
    result.failures.insert(result.failures.end(), upload.remarks.begin(), upload.remarks.end());
    if (result.code == ArcCancelled)
        result.log += "\r\n" + GetText(Str::UploadStopped) + "\r\n";
    else if (result.files)
        result.log += "\r\n" + FormatText(Str::FilesUploadedCount, result.files) + "\r\n";
}
