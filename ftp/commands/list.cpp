/*
 * Turns the site's listing of one folder into entries, and asks the site about each link to settle
 * whether it leads to a folder and where.
 */
#include "ftp/commands/commands.h"

SiteError ListRemoteFolder(Site& site, const std::string& folder, std::vector<ListedEntry>& entries) {
    const Site::Folder* listed = nullptr;
    const SiteError cut = site.list(folder, listed);
    // A listing that was cut can still give entries: they are filled in, and the error goes back
    // at the end.
    if (!listed) return cut;
    entries.reserve(listed->size());
    for (const auto& [name, found] : *listed) {
        ListedEntry& entry = entries.emplace_back(ListedEntry{found, {}, found.item.kind == RemoteItem::Folder});
        if (found.item.kind != RemoteItem::Link) continue;
        const std::string link = RemoteChild(folder, name), target = site.names().readPath(found.item.linkTarget);
        const SiteError error = site.resolveFolder(link, entry.target);
        // An error about the item alone marks the link as no folder; any other ends the loop, with
        // the entries so far left in place.
        if (error && !error.concernsItem()) return error;
        entry.isFolder = !error;
        if (error) entry.target = target;
        if (SiteError reading = error ? site.readTime(link, entry.item) : SiteError{}) return reading;
        // Some servers keep the link's own name as the folder's; then only the listing tells where it leads.
        if (entry.target != link || target.empty()) continue;
        // A relative target counts from the link's folder: "../b" in "/a" is joined as "/a/../b".
        const std::string meant = RemotePath(target.starts_with('/') ? target : folder + "/" + target);
        if (std::string place; !site.resolveFolder(meant, place)) entry.target = place;
    }
    return cut;
}
