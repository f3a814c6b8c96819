// A remote folder, read entry by entry as an archive is.

#include "common/look/message_box.h"
#include "ftp/add_on.h"
#include "ftp/client/site_request.h"
#include "ftp/commands/commands.h"
#include "ftp/kavftp.h"

namespace {

constexpr uint16_t wholeRatio = 1000;

struct Listing {
    FtpSiteRequest* request = nullptr;
    void* owner = nullptr;
    std::string folder;
    std::vector<ListedEntry> entries;
    size_t next = 0;

    // next stands one past the entry given last; 0 means that none has been given since list()
    // began anew.
    const ListedEntry* last() const { return next ? &entries[next - 1] : nullptr; }
};

// One listing serves the whole process. The handle is only its address, and opening again replaces
// what was there.
Listing& theListing() {
    static Listing listing;
    return listing;
}

SiteError list(const std::string& folder) {
    Listing& listing = theListing();
    // The text pointers in earlier FtpFindEntry records point into these entries and end here.
    listing.entries.clear();
    listing.next = 0;
    RequestedSite site(*listing.request);
    site.listedNames = site.newNames;  // callers who list fill in the coding of what is there
    if (listing.owner) site.owner = listing.owner;
    return ListSiteFolder(site, folder, nullptr, listing.entries);
}

// An empty folder still shows the way down to the request's own.
void makeUpFolders(Listing& listing) {
    const std::string way = listing.request->remoteFolder ? listing.request->remoteFolder : "";
    const size_t start = way.find_first_not_of('/');
    listing.folder = "/";
    // Each slash behind the start ends one more folder: "/home/user/" gives "home" and
    // "home/user". What follows the last slash is left out, and an empty path gives nothing.
    for (size_t end = way.find('/', start); end != way.npos; end = way.find('/', end + 1)) {
        const RemoteItem item{.permissions = "d---------", .kind = RemoteItem::Folder};
        listing.entries.push_back({{way.substr(start, end - start), TextCoding::Old, item}, {}, true});
    }
}

const char* textOrNull(const std::string& text) {
    return text.empty() ? nullptr : text.c_str();
}

}  // namespace

void* FtpOpenFindFile(void* owner, FtpSiteRequest* request) {
    if (!request) return nullptr;
    theListing() = {request, owner};
    const SiteError error = list({});
    if (!error) return &theListing();
    // Without a request FtpFindFirst fails at once, so a host that goes on after a failed opening
    // does no harm.
    theListing() = {};
    if (error.code != SiteError::Cancelled)
        AppMessageBox(ToQString(error.message()), Box::Error, static_cast<QWidget*>(owner), {.caption = "KavFtp"});
    return nullptr;
}

int FtpFindFirst(void* handle, const char* folder, FtpFindEntry* entry) {
    Listing& listing = theListing();
    if (!listing.request || !folder) return ArcFailed;
    std::string path = std::string("/") + folder;
    if (path.ends_with("/*")) path.pop_back();
    listing.folder = RemotePath(path);
    if (const SiteError error = list(listing.folder)) {
        // What had come before the failure is dropped, so FtpFindNext cannot give half a folder.
        listing.entries.clear();
        return error.code == SiteError::Cancelled ? -ArcCancelled : ArcFailed;
    }
    if (listing.entries.empty()) makeUpFolders(listing);
    // Without a record the folder is only listed, and the first FtpFindNext begins at its first
    // entry.
    return entry ? FtpFindNext(handle, entry) : ArcDone;
}

int FtpFindNext(void*, FtpFindEntry* entry) {
    Listing& listing = theListing();
    while (entry && listing.next < listing.entries.size()) {
        const ListedEntry& found = listing.entries[listing.next++];
        const std::string path = RemoteChild(listing.folder, found.name) + (found.isFolder ? "/" : "") +
                                 (found.isFolder && !found.target.empty() ? "**" + found.target : "");
        // The name has room for 512 bytes and the closing zero. A longer path is passed over, and
        // the search goes on with the next entry.
        if (path.size() >= sizeof entry->name) continue;  // cut short it would name something else
        const uint32_t written = found.item.time == NoTime ? 0 : ToDosTime(found.item.time);
        *entry = {.size = static_cast<uint32_t>(std::max<int64_t>(found.item.size, 0)),
                  .ratio = wholeRatio,
                  .date = static_cast<uint16_t>(written >> 16),
                  .time = static_cast<uint16_t>(written),
                  .permissions = textOrNull(found.item.permissions),
                  .owner = textOrNull(found.item.owner)};
        CopyToCaller(path, entry->name, sizeof entry->name);
        // Found by the value of coding, so the order must be that of TextCoding. The empty tag
        // leaves the zeros set above, and no closing zero is written.
        constexpr std::string_view tags[] = {"", "JI", "EU", "UT", "BU"};
        tags[static_cast<size_t>(found.coding)].copy(entry->coding, sizeof entry->coding);
        return ArcDone;
    }
    return ArcFailed;
}

int FtpCloseFindFile(void*) {
    // This also lets go of the request, which the caller may free from now on.
    theListing() = {};
    return ArcDone;
}

int FtpGetAttribute(void*) {
    const ListedEntry* entry = theListing().last();
    if (!entry || entry->item.permissions.empty()) return ArcFailed;
    // The first letter is the kind, so "drwxr-xr-x" is read from "rwxr-xr-x" on. An empty text has
    // to be turned away before, as substr(1) would throw.
    return PermissionTextToBits(std::string_view(entry->item.permissions).substr(1));
}

// Unlike its neighbours it gives 1 for success and 0 for failure. A negative size becomes 0.
int FtpGetFileSizeEx(void*, uint64_t* size) {
    const ListedEntry* entry = theListing().last();
    if (!entry || !size) return 0;
    *size = static_cast<uint64_t>(std::max<int64_t>(entry->item.size, 0));
    return 1;
}

int FtpGetOSType(void*) {
    return -1;
}
