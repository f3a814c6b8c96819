// The exports of kavftp.so that take records; the main program uses these.

#include "ftp/add_on.h"

#include "common/look/worker.h"
#include "common/text/texts.h"
#include "ftp/client/site_visit.h"
#include "ftp/client/transfer.h"
#include "ftp/commands/commands.h"
#include "ftp/commands/walk.h"
#include "ftp/dialogs/properties.h"
#include "ftp/dialogs/window_user.h"

namespace {

constexpr uint16_t version = 218;

// No exception leaves the library.
SiteError visit(FtpSite& there, WindowUser::Job job, const ZelborHost* host,
                const std::function<SiteError(Site&)>& work, bool isOpenSite = true) try {
    // Taken before the session is touched and destroyed after user, so the session stays held
    // until the worker's result is there. A second call gets the busy text at once and does not
    // wait.
    const SessionTurn turn;
    if (!turn) return {SiteError::Other, GetText(Str::ArchiverBusy)};
    SettleHost(there.login);
    WindowUser user(static_cast<QWidget*>(there.owner), job, there.login.host, host);
    return RunOnWorker(
        [&] {
            // For a site that is not open yet the login is completed first, and giving up there
            // ends the visit before any connection is made.
            if (!isOpenSite && !CompleteLogin(there.login, user)) return SiteError{SiteError::Cancelled};
            // The visit object lives until work has returned. If connecting failed, work is not
            // run and the connection's error is the result.
            const SiteVisit connected(TheFtpSession().site, there, user);
            return connected.error ? connected.error : work(TheFtpSession().site);
        },
        user.stopFlag());
} catch (const std::exception& thrown) {
    // The locals of the function are gone by the time this runs, so the session has already been
    // released.
    return {SiteError::Other, thrown.what()};
}

// Line by line, since one folder may hold names in several codings.
std::string readableListing(Site& site, const std::string& bytes) {
    std::string text;
    for (size_t start = 0, end = 0; start < bytes.size(); start = end + 1) {
        // A last line without a line feed ends at the end of the text: find gives npos, and min
        // turns that into the size.
        end = std::min(bytes.find('\n', start), bytes.size());
        // Leaves out the carriage return of a CRLF ending. For "ab\r\n" end is 3 and the length 3
        // - 0 - 1 = 2; the test end > start keeps an empty line from looking at the byte before
        // it.
        const size_t length = end - start - (end > start && bytes[end - 1] == '\r');
        text += site.names().readPath(std::string_view(bytes).substr(start, length)) + "\n";
    }
    return text;
}

// Needs at least one name, since it reads the front one at once; RunFtpCommand turns an empty list
// away before it gets here. Names the site does not find are skipped, but an error of the search
// itself ends the collecting.
SiteError readProperties(Site& site, const std::vector<ArcName>& names, SiteProperties& properties) {
    const std::string first = RemotePath(names.front().path);
    // The first name counts as a folder until its entry is found. A single name without an entry
    // therefore still gets its listing below.
    properties = {{first, TextCoding::Old, {.kind = RemoteItem::Folder}}, RemoteParent(first), names.size()};
    for (const ArcName& name : names) {
        const SiteEntry* entry = nullptr;
        if (SiteError error = site.find(RemotePath(name.path), entry)) return error;
        if (!entry) continue;
        if (&name == &names.front()) properties.first = *entry;
        // Gathers the permission bits in which some entry departs from the first. For 0644 and
        // 0600 the XOR is 0044, so the read bits of group and others are marked as differing.
        properties.differing |= (entry->item.mode() ^ properties.first.item.mode()) & PermissionBits;
        // The size is signed; a negative one would become a huge number in the cast and spoil the
        // sum.
        if (entry->item.kind == RemoteItem::File && entry->item.size > 0)
            properties.size += static_cast<uint64_t>(entry->item.size);
    }
    if (names.size() > 1 || properties.first.item.kind != RemoteItem::Folder) return {};
    std::string bytes;
    const SiteError error = site.listingText(first, bytes);
    properties.listing = readableListing(site, bytes);
    // An error that concerns just this item does not keep the sheet from opening; it then shows
    // whatever text had arrived. Other errors end the command.
    return error.concernsItem() ? SiteError{} : error;
}

SiteError showProperties(Site& site, const ArcCommand& command, QWidget* owner, ArcResult& result) {
    SiteProperties properties;
    if (SiteError error = readProperties(site, command.names, properties)) return error;
    site.user().status(RemotePath(command.names.front().path));
    std::optional<PermissionChange> change;
    // This code runs on the worker, while Qt allows widgets only in the thread of the application,
    // so the sheet is opened over there and the answer comes back through change.
    RunInWindow([&] { change = ShowPropertiesSheet(owner, properties); });
    // Set before the answer is looked at, so a sheet closed without a change reports that nothing
    // was done.
    result.code = ArcNothingToDo;
    if (!change) return {};
    site.resume();
    ChangePermissions(site, command.names, *change, result);
    return {};
}

SiteError dispatch(Site& site, const ArcCommand& command, QWidget* owner, ArcResult& result) {
    switch (command.letter) {
        case 'x':
            DownloadItems(site, command, result);
            break;
        case 'a':
            UploadItems(site, command, result);
            break;
        case 't':
            CompareItems(site, command, result);
            break;
        case 'd':
            DeleteItems(site, command, result);
            break;
        case 'n':
            MoveItems(site, command, result);
            break;
        case 'm':
        case 's':
            CreateItems(site, command, result);
            break;
        // Returns directly and so passes by the loop below, which reports replaced files that
        // stayed behind.
        case 'p':
            return showProperties(site, command, owner, result);
        default:
            result.code = ArcImpossible;
    }
    // These notes are added to the failures without touching the code, so a command may report
    // success and still name files.
    for (const std::string& path : site.takeOldVersions())
        result.failures.push_back({path, "置き換える前のファイルです。サーバーが削除を許可しないため、残っています。"});
    return {};
}

WindowUser::Job jobOf(char letter) {
    return letter == 'x'   ? WindowUser::Download
           : letter == 'a' ? WindowUser::Upload
           : letter == 't' ? WindowUser::Compare
           : letter == 'd' ? WindowUser::Delete
                           : WindowUser::Brief;
}

ArcListItem itemOf(const ListedEntry& entry) {
    ArcEntry facts{};
    facts.size = entry.item.size;
    facts.packedSize = -1;
    facts.writeTime = entry.item.time;
    facts.createTime = NoTime;
    facts.mode = entry.item.mode();
    facts.timeKind = TimeUnix;
    facts.nameCode = static_cast<uint8_t>(entry.coding);
    // The order matters: the folder line assigns, the link line adds. A link that counts as a
    // folder thus carries all three marks.
    if (entry.isFolder) facts.kind = EntryFolder | EntryOwnFolder;
    if (entry.item.kind == RemoteItem::Link) facts.kind |= EntrySiteLink;
    return {entry.name, entry.item.owner, entry.target, facts};
}

}  // namespace

FtpSession& TheFtpSession() {
    static auto* session = new FtpSession;  // never destroyed: at the end of a process libssh has gone before it
    return *session;
}

SiteError ListSiteFolder(FtpSite& there, const std::string& folder, const ZelborHost* host,
                         std::vector<ListedEntry>& entries) {
    return visit(there, WindowUser::Brief, host, [&](Site& site) {
        return folder.empty() ? SiteError{} : ListRemoteFolder(site, RemotePath(folder), entries);
    });
}

uint16_t FtpGetVersion() {
    return version;
}

uint32_t FtpGetLayout() {
    return ArcCommandLayout;
}

int RunFtpCommand(const ArcCommand* command, FtpSite* there, const ZelborHost* host, ArcResult* result) {
    // A caller with another layout is turned away before its other fields are read, and its result
    // is left untouched.
    if (!command || !there || !result || command->layout != ArcCommandLayout) return ArcFailed;
    *result = {};
    if (command->names.empty()) return result->code = ArcNothingToDo;  // on a site no names never mean everything
    // False just for an upload with an empty archive name; visit then completes the login before
    // it connects.
    const bool isOpenSite = command->letter != 'a' || !command->archive.empty();  // whose login has served already
    const auto work = [&](Site& site) {
        return dispatch(site, *command, static_cast<QWidget*>(there->owner), *result);
    };
    const SiteError error = visit(*there, jobOf(command->letter), host, work, isOpenSite);
    if (error) NoteSiteFailure(*result, error);
    return result->code;
}

int ListFtpEntries(const ArcCommand* command, FtpSite* there, const ZelborHost* host, void* owner, ArcListSink sink,
                   ArcResult* result) {
    if (!command || !there || !sink || !result || command->layout != ArcCommandLayout) return ArcFailed;
    *result = {};
    std::vector<ListedEntry> entries;
    // The leading slash keeps the text from being empty, which ListSiteFolder would take as a wish
    // to connect without listing.
    if (const SiteError error = ListSiteFolder(*there, "/" + command->baseFolder, host, entries)) {
        NoteSiteFailure(*result, error);
        if (error.code == SiteError::Refused) return result->code = ArcNoSuchFile;
        // A listing that was cut off goes on to the sink with the entries that did arrive. Other
        // errors end here.
        if (error.code != SiteError::Cut) return result->code;
    }
    for (const ListedEntry& entry : entries) {
        const ArcListItem item = itemOf(entry);
        // The item lives for one round of the loop, so the sink must not keep the pointer. A
        // result other than 0 stops the listing.
        if (sink(owner, &item, 1) != 0) return result->code = ArcCancelled;
    }
    return result->code = result->failures.empty() ? ArcDone : ArcSomeFailed;
}

// A session that is at work stays: it is another tab's.
void DisConnectSession() {
    // The turn is declared in the condition so that it lasts through the disconnect; no other call
    // can start on the session meanwhile.
    if (const SessionTurn turn; turn) TheFtpSession().site.disconnect();
}
