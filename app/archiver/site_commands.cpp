#include "app/archiver/site_commands.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "app/archiver/host.h"
#include "app/sites/open_sites.h"
#include "app/sites/site_call.h"
#include "app/sites/site_logins.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace {

struct ListedItem {
    std::string name, owner, target;
    ArcEntry facts;
};

// What has been seen of one site.
struct SiteListing {
    std::map<std::string, std::vector<ListedItem>> folders;
    std::map<std::string, bool> marked;  // to be listed next, and whether they have been before
    std::set<std::string> cut;           // of which the server lists only a part, as the user knows
};

std::map<std::string, SiteListing>& listings() {
    static std::map<std::string, SiteListing> all;
    return all;
}

// Null: the user has cancelled, or was told.
CMyFtp* siteOf(const std::string& path) {
    if (CMyFtp* open = FindOpenSite(path)) return open;
    for (CMyFtp& site : LoadFtpSites()) {
        if (site.path() != path) continue;
        if (!ReadSiteCredentials(FrontWindow(), site)) return nullptr;
        AddOpenSite(site);
        return FindOpenSite(path);
    }
    AppMessageBox(Tr(Str::NamedItemNotFound, path), Box::Error);
    return nullptr;
}

using LibraryCall = std::function<void(const ArcCommand*, FtpSite*, const ZelborHost*, ArcResult*)>;

ArcResult callLibrary(CMyFtp& site, const ArcCommand& command, ArcOperation& operation, const LibraryCall& library) {
    SiteCall call(site, FrontWindow());
    OperationHost host(operation, std::nullopt);
    ArcResult result;
    RunOnWorker([&] { library(&command, &call.there, host.record(), &result); }, &operation.cancel);
    host.finish();
    if (call.takeLogin(site)) StoreCorrectedLogin(site);
    return result;
}

// What the user has typed for a copy of the site serves its next command, too.
void keepLogin(const CMyFtp& asked) {
    if (CMyFtp* open = FindOpenSite(asked.path())) {
        open->user = asked.user;
        open->password = asked.password;
    }
}

void tellFailures(char letter, const ArcResult& result) {
    const std::string text = FtpFailureText(letter, result);
    if (!text.empty()) AppMessageBox(ToQString(text), Box::Warning);
}

int takeItems(void* owner, const ArcListItem* items, uint32_t count) {
    for (const ArcListItem& item : std::span(items, count)) {
        static_cast<std::vector<ListedItem>*>(owner)->push_back(
            {std::string(item.path), std::string(item.method), std::string(item.linkTarget), item.facts});
    }
    return 0;
}

// What was seen in subfolders that are gone goes with them.
void takeFolder(SiteListing& listing, const std::string& folder, std::vector<ListedItem> items) {
    std::set<std::string> subfolders;
    for (const ListedItem& item : items) {
        if (item.facts.kind & EntryFolder) subfolders.insert(item.name);
    }
    const std::string start = PathIn(folder, "");
    std::erase_if(listing.folders, [&](const auto& seen) {
        const std::string& path = seen.first;
        return path.starts_with(start) &&
               !subfolders.contains(path.substr(start.size(), path.find('/', start.size()) - start.size()));
    });
    listing.folders[folder] = std::move(items);
}

ArcResult fetchFolder(CMyFtp& site, const std::string& folder, ArcOperation& operation,
                      std::vector<ListedItem>& items) {
    const FtpAddOn addOn = *LoadFtpAddOn();
    return callLibrary(site, {.type = ArchiveTypeCode::Ftp, .baseFolder = folder}, operation,
                       [&](auto command, auto there, auto host, auto answer) {
                           addOn.list(command, there, host, &items, takeItems, answer);
                       });
}

// A part of a listing is better than none, and said to be one.
ArcResult listFolder(CMyFtp& site, SiteListing& listing, const std::string& folder, ArcOperation& operation) {
    std::vector<ListedItem> items;
    ArcResult result = fetchFolder(site, folder, operation, items);
    if (result.code == ArcSomeFailed) {
        if (listing.cut.insert(folder).second) tellFailures('l', result);
        result = {.code = ArcDone};
    }
    if (result.code == ArcDone) takeFolder(listing, folder, std::move(items));
    if (result.code == ArcNoSuchFile) listing.folders.erase(folder);
    return result;
}

// A folder that the user asks for must be there. One that was there before, or with which the site opens, may give way
// to the one above it.
ArcResult listWanted(CMyFtp& site, SiteListing& listing, ArcOperation& operation) {
    std::string shown = ShownSiteFolder(site.path());
    const std::map<std::string, bool> marked = std::exchange(listing.marked, {});
    bool mayLieInHome = listing.folders.empty();
    const bool mayGoUp = listing.folders.empty() || listing.folders.contains(shown) || !marked.empty();
    for (const auto& [folder, wasListed] : marked) {
        if (wasListed && !listing.folders.contains(folder)) continue;  // it went with the listing of one above it
        const ArcResult result = listFolder(site, listing, folder, operation);
        if (result.code == ArcDone || (result.code == ArcNoSuchFile && wasListed)) continue;
        // What may have changed and was not listed again is not known any more. It is listed when the user comes there.
        std::erase_if(listing.folders,
                      [&](const auto& known) { return known.first != shown && marked.contains(known.first); });
        return result;
    }
    if (!marked.empty() && listing.folders.contains(shown)) return {.code = ArcDone};
    while (true) {
        const ArcResult result = listFolder(site, listing, shown, operation);
        if (result.code == ArcDone) SyncFtpRemoteDir(site.path(), shown);
        if (result.code != ArcNoSuchFile || !mayGoUp || shown.empty()) return result;
        // Web hosts name a folder as it is seen after the login: "public_html".
        const std::string inHome = std::filesystem::path(site.home).relative_path() / shown;
        if (std::exchange(mayLieInHome, false) && inHome != shown) {
            const ArcResult other = listFolder(site, listing, inHome, operation);
            if (other.code == ArcDone) SyncFtpRemoteDir(site.path(), inHome);
            if (other.code != ArcNoSuchFile) return other;
        }
        shown = FolderOf(shown);
    }
}

// A folder comes before those in it. One whose parent was never listed is made up.
std::shared_ptr<ArcEntryMap> tableOf(const SiteListing& listing) {
    const auto table = std::make_shared<ArcEntryMap>();
    for (const auto& [folder, items] : listing.folders) {
        if (table->find(folder) == ArcEntryMap::None) {
            table->add(folder, {.writeTime = NoTime,
                                .createTime = NoTime,
                                .archiveIndex = MadeUpEntry,
                                .kind = EntryFolder | EntrySiteListed});
        }
        for (const ListedItem& item : items) {
            const std::string path = PathIn(folder, item.name);
            ArcEntry facts = item.facts;
            facts.archiveIndex = table->size();
            if (facts.kind & EntryFolder && listing.folders.contains(path)) facts.kind |= EntrySiteListed;
            table->add(path, facts, item.owner, item.target);
        }
    }
    table->finish();
    return table;
}

bool goesWith(const std::string& folder, const ArcName& name) {
    return name.kind == ArcName::Tree && IsWithin(folder, name.path);
}

// For a deletion: the folders that go with the names, as far as they were listed, and what the user saw in them.
// Nothing of those of which the server lists only a part, or which have changed since by the user's own work.
std::vector<std::string> seenWithin(const SiteListing& listing, const std::vector<ArcName>& names) {
    std::vector<std::string> seen;
    for (const auto& listed : listing.folders) {
        const std::string& folder = listed.first;
        const bool isNamed = std::ranges::any_of(names, [&](const ArcName& name) { return goesWith(folder, name); });
        if (!isNamed || listing.cut.contains(folder) || listing.marked.contains(folder)) continue;
        seen.push_back(PathIn(folder, ""));
        for (const ListedItem& item : listed.second) seen.push_back(PathIn(folder, item.name));
    }
    return seen;
}

// The folders that a command may have changed are listed again by the next refresh.
void markChanged(const ArcCommand& command) {
    SiteListing& listing = listings()[command.archive];
    const auto mark = [&](const std::string& folder) {
        if (listing.folders.contains(folder)) listing.marked[folder] = true;
    };
    const bool adds = command.letter == 'a' || command.letter == 'm' || command.letter == 's';
    for (const ArcName& name : command.names) {
        mark(FolderOf(adds ? PathIn(command.outputFolder, name.path) : name.path));
        if (name.kind == ArcName::Tree) mark(name.path);
        if (command.letter != 'd') continue;
        for (const auto& [folder, items] : listing.folders) {  // something may have stayed deep in it
            if (goesWith(folder, name)) mark(folder);
        }
    }
    for (const std::string& target : command.targets) {
        mark(FolderOf(target));
        mark(target);
    }
}

}  // namespace

int ReadSiteList(ArcFile& file, ArcOperation& operation, std::shared_ptr<ArcEntryMap>& entries) {
    CMyFtp* site = GetArc().CheckDll(ArchiveTypeCode::Ftp, &operation) ? siteOf(file.path) : nullptr;
    if (!site) return ArcFailed;
    SiteListing& listing = listings()[file.path];
    const bool isFirst = listing.folders.empty();
    const ArcResult result = listWanted(*site, listing, operation);
    if (result.code != ArcDone) {
        tellFailures('l', result);
        if (isFirst) ForgetSite(file.path);
        return result.code == ArcCancelled ? ArcCancelled : ArcFailed;
    }
    entries = RunOnWorker([&] { return tableOf(listing); });
    // Nobody can tell whether a site has changed, so every listing counts as another state of it.
    file = {.path = file.path, .type = ArchiveTypeCode::Ftp};
    file.stamp.writeTime = Now();
    return ArcDone;
}

void MarkSiteFolder(const std::string& site, const std::string& folder) {
    listings()[site].marked[folder] = IsSiteFolderListed(site, folder);
}

bool IsSiteFolderListed(const std::string& site, const std::string& folder) {
    const auto listing = listings().find(site);
    return listing != listings().end() && listing->second.folders.contains(folder);
}

bool LookIntoSiteFolder(const std::string& site, const std::string& folder, ArcOperation& operation,
                        SiteFolder& entries) {
    CMyFtp* const open = siteOf(site);
    if (!open) return false;
    CMyFtp asked = *open;  // its tab may be closed meanwhile
    std::vector<ListedItem> items;
    operation.result = fetchFolder(asked, folder, operation, items);
    keepLogin(asked);
    const int code = operation.result.code;
    const bool isKnown = code == ArcDone || code == ArcSomeFailed || code == ArcNoSuchFile;
    for (ListedItem& item : items) entries.emplace(std::move(item.name), item.facts);
    return isKnown;
}

std::string InnerSiteFolder(const std::string& remote) {
    const std::filesystem::path folder = std::filesystem::path("/./" + remote).lexically_normal();
    return (folder.has_filename() ? folder : folder.parent_path()).relative_path();
}

std::string ShownSiteFolder(const std::string& site) {
    const CMyFtp* open = FindOpenSite(site);
    return InnerSiteFolder(open ? open->uploadDir : "");
}

void SyncFtpRemoteDir(const std::string& site, const std::string& folder) {
    if (CMyFtp* open = FindOpenSite(site)) open->uploadDir = "/" + PathIn(folder, "");
}

ArcResult RunSiteCommand(const ArcCommand& wanted, ArcOperation& operation) {
    if (!siteOf(wanted.archive)) return {.code = ArcCancelled};
    ArcCommand command = wanted;
    if (command.letter == 'd') command.targets = seenWithin(listings()[command.archive], command.names);
    if (command.letter != 'x' && command.letter != 't') markChanged(command);
    CMyFtp site = *siteOf(command.archive);  // its tab may be closed while the command works for another one
    const bool uploads = command.letter == 'a';
    const ArcResult result = uploads ? GetArc().FtpUpload(site, command, operation)
                                     : callLibrary(site, command, operation, LoadFtpAddOn()->run);
    keepLogin(site);
    const bool hasReport = command.letter == 't' && !result.log.empty();  // whoever compares shows it
    if (!uploads && !hasReport) tellFailures(command.letter, result);
    return result;
}

// Only what was read back and found the same counts as stored.
ArcResult VerifyUploaded(const ArcFile& file, const ArcSources& sources, const std::string& folder,
                         ArcOperation& operation) {
    ArcCommand compare{.type = ArchiveTypeCode::Ftp,
                       .letter = 't',
                       .archive = file.path,
                       .baseFolder = folder,
                       .outputFolder = sources.baseFolder};
    for (const ArcName& name : sources.names) {
        std::error_code ignored;
        if (!std::filesystem::is_directory(std::filesystem::path(sources.baseFolder) / name.path, ignored))
            compare.names.push_back({PathIn(folder, name.path)});
    }
    if (compare.names.empty()) return {.code = ArcDone};
    ArcResult result = RunSiteCommand(compare, operation);
    if (result.code == ArcDone || result.code == ArcCancelled || result.log.empty()) return result;
    const std::string start = "/" + PathIn(folder, "");
    for (ArcFailure& failure : result.failures) {
        if (!failure.path.starts_with(start)) result.code = ArcFailed;  // the rest was not looked at
        failure.path.erase(0, start.size());
        failure.reason = "ホスト側と同じ内容であると確認できなかったため、元のファイルを残しました。";
    }
    tellFailures(compare.letter, result);
    return result;
}

void ForgetSite(const std::string& site) {
    listings().erase(site);
    if (CloseOpenSite(site)) GetArc().DisconnectFtp();
}

void CArc::SetCurrentFtpSite(const CMyFtp& site) {
    listings().erase(site.path());
    AddOpenSite(site);
}

void CArc::DisconnectFtp() {
    if (const std::optional<FtpAddOn> addOn = LoadFtpAddOn()) addOn->disconnect();
}

ArcResult CArc::FtpUpload(CMyFtp& site, const ArcCommand& command, ArcOperation& operation) {
    if (!CheckDll(ArchiveTypeCode::Ftp, &operation)) return {};
    ArcResult result = callLibrary(site, command, operation, LoadFtpAddOn()->run);
    const std::vector<ArcFailure> left = std::exchange(operation.left, {});
    result.failures.insert(result.failures.end(), left.begin(), left.end());
    if (result.code == ArcDone && !left.empty()) result.code = ArcSomeFailed;
    tellFailures('a', result);
    return result;
}
