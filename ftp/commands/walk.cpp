#include "ftp/commands/walk.h"

#include <algorithm>

#include "common/text/path_words.h"

namespace {

// For servers that hide where links lead, or make up folders without end.
constexpr size_t deepest = 100;

class Walk {
public:
    Walk(Site& site, FolderLinks links, std::vector<WalkedItem>& items, ArcResult& result)
        : m_site(site), m_links(links), m_items(items), m_result(result) {}

    bool start(const std::string& path, bool isFolder) {
        const SiteEntry* entry = nullptr;
        const SiteError error = path == "/" ? SiteError{} : m_site.find(path, entry);
        if (error && !error.concernsItem()) return NoteFailure(m_result, path, error);
        // What a server does not list may still be there. It may be a link too, so it is only entered to be read.
        const bool mayEnter = isFolder && m_links == FolderLinks::Follow;
        if (isFolder && !entry && !mayEnter) return NoteFailure(m_result, path, LocalError(missing()));
        if (entry && m_links == FolderLinks::Leave && isOther(entry->item, isFolder)) {
            const auto found = isFolder ? std::errc::not_a_directory : std::errc::is_a_directory;
            return NoteFailure(m_result, path, LocalError(std::make_error_code(found)));
        }
        m_places = {RemoteParent(path)};
        RemoteItem item{.kind = mayEnter ? RemoteItem::Folder : RemoteItem::File};
        if (entry) item = entry->item;
        // Without a size nobody could tell a part of the file from the whole.
        if (!entry && !isFolder && m_links == FolderLinks::Follow) {
            std::optional<RemoteItem> there;
            const SiteError looking = m_site.look(path, there);
            if (looking && !looking.concernsItem()) return NoteFailure(m_result, path, looking);
            if (there && there->kind == RemoteItem::File) item = *there;
        }
        return visit(path, std::move(item));
    }

private:
    static std::error_code missing() { return std::make_error_code(std::errc::no_such_file_or_directory); }

    // Others may have put a folder in the place of the file that was named, or a file in that of the folder. A link may
    // have been named as either.
    static bool isOther(const RemoteItem& there, bool isFolder) {
        return there.kind != RemoteItem::Link && isFolder != (there.kind == RemoteItem::Folder);
    }

    bool visit(const std::string& path, RemoteItem item) {
        std::string place = RemoteChild(m_places.back(), LastPart(path));
        if (item.kind == RemoteItem::Link && m_links == FolderLinks::Follow) {
            const SiteError error = m_site.resolveFolder(path, place);
            if (error && !error.concernsItem()) return NoteFailure(m_result, path, error);
            if (!error) {
                if (place == path && !item.linkTarget.empty()) place = placeOfTarget(item.linkTarget);
                if (m_places.size() > 1 && leadsBack(place)) return true;
                item.kind = RemoteItem::Folder;
            }
        }
        const bool isFolder = item.kind == RemoteItem::Folder;
        if (!isFolder) {
            m_items.push_back({path, std::move(item)});
            return true;
        }
        if (m_places.size() > deepest)
            return NoteFailure(m_result, path, {SiteError::Aborted, "フォルダが深すぎます。"});
        const Site::Folder* entries = nullptr;
        if (SiteError error = m_site.list(path, entries); error && !NoteFailure(m_result, path, error)) return false;
        if (!entries) return true;
        m_items.push_back({path, std::move(item)});
        m_places.push_back(place);
        for (const auto& [name, entry] : *entries) {
            if (!visit(RemoteChild(path, name), entry.item)) return false;
        }
        m_places.pop_back();
        return true;
    }

    std::string placeOfTarget(const std::string& bytes) const {
        const std::string target = m_site.names().readPath(bytes);
        return RemotePath(target.starts_with('/') ? target : m_places.back() + "/" + target);
    }

    bool leadsBack(const std::string& place) const {
        return std::any_of(m_places.begin(), m_places.end(),
                           [&](const std::string& outer) { return IsRemoteWithin(outer, place); });
    }

    Site& m_site;
    const FolderLinks m_links;
    std::vector<WalkedItem>& m_items;
    ArcResult& m_result;
    std::vector<std::string> m_places;  // where the folders really lie in which the walk is, the innermost last
};

}  // namespace

bool WalkSite(Site& site, const std::vector<ArcName>& names, FolderLinks links, std::vector<WalkedItem>& items,
              ArcResult& result) {
    Walk walk(site, links, items, result);
    return std::all_of(names.begin(), names.end(), [&](const ArcName& name) {
        return walk.start(RemotePath(name.path), name.kind == ArcName::Tree);
    });
}

SiteProgress ProgressFor(const std::vector<WalkedItem>& items) {
    SiteProgress progress{.items = static_cast<uint32_t>(items.size())};
    for (const WalkedItem& one : items) progress.total += one.bytes();
    return progress;
}

std::string PathBelow(const std::string& path, const std::string& baseFolder) {
    const std::string base = RemotePath(baseFolder);
    if (path == base) return {};
    return path.substr(IsRemoteWithin(path, base) ? RemoteChild(base, "").size() : 1);
}
