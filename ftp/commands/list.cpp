#include "ftp/commands/commands.h"

SiteError ListRemoteFolder(Site& site, const std::string& folder, std::vector<ListedEntry>& entries) {
    const Site::Folder* listed = nullptr;
    if (SiteError error = site.list(folder, listed)) return error;
    entries.reserve(listed->size());
    for (const auto& [name, found] : *listed) {
        ListedEntry& entry = entries.emplace_back(ListedEntry{found, {}, found.item.kind == RemoteItem::Folder});
        if (found.item.kind != RemoteItem::Link) continue;
        const SiteError error = site.resolveFolder(RemoteChild(folder, name), entry.target);
        if (error && !error.concernsItem()) return error;
        entry.isFolder = !error;
        if (error) entry.target = site.names().readPath(found.item.linkTarget);
    }
    return {};
}
