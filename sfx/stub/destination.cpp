#include "sfx/stub/destination.h"

#include <algorithm>

namespace {

// A free name in the same folder.
std::string besides(const std::string& place) {
    const std::string stem = place.substr(0, place.rfind('/')) + "/.extracting";
    std::string name = stem;
    for (int number = 1; KindOfPath(name) != PathKind::Nothing; ++number) name = stem + std::to_string(number);
    return name;
}

}  // namespace

bool Destination::fail() {
    const bool isAboutName = LastErrorIsAboutName();
    m_reason = LastSystemError();
    m_refusedName = isAboutName && LeadsToFolder(m_root);  // the disk may have been taken out
    if (m_refusedName) m_reason = "このディスクでは使えない名前です。";
    return false;
}

bool Destination::open(const std::string& folder) {
    m_root = folder;
    std::vector<std::string> missing;
    for (std::string above = folder; !above.empty() && !LeadsToFolder(above + "/");) {
        missing.push_back(above);
        above.resize(above.rfind('/') == above.npos ? 0 : above.rfind('/'));
    }
    for (; !missing.empty(); missing.pop_back()) {
        if (LeadsToFolder(missing.back())) continue;  // "a/" after "a"
        if (!CreateFolder(missing.back())) return fail();
        m_written.push_back(missing.back());
    }
    return true;
}

bool Destination::enter(const std::string& path, const FileFacts& facts) {
    if (m_entered.contains(path)) return true;
    const PathKind kind = KindOfPath(placeOf(path));
    if (kind == PathKind::Link) {
        m_reason = "リンクの先へは解凍しません。";
        return false;
    }
    if (kind != PathKind::Folder) {
        if (!CreateFolder(placeOf(path), facts)) return fail();
        m_written.push_back(placeOf(path));
        m_madeFolders.insert(path);
    }
    m_entered.insert(path);
    return true;
}

bool Destination::makeWayTo(const std::string& path) {
    const size_t last = path.rfind('/');
    if (last == path.npos || m_entered.contains(path.substr(0, last))) return true;
    for (size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
        if (!enter(path.substr(0, end))) return false;
    }
    return true;
}

bool Destination::makeFolder(const std::string& path, const FileFacts& facts) {
    if (!enter(path, facts)) return false;
    if (m_madeFolders.contains(path)) m_folderFacts.emplace_back(path, facts);  // the user's own stay as they are
    return true;
}

bool Destination::takePlace(const std::string& made, const std::string& place) {
    if (made == place) {
        m_written.push_back(place);
        return true;
    }
    // What replaces a file of the user's is his from now on.
    if (RenameOver(made, place)) return true;
    fail();
    RemoveEntry(made);
    return false;
}

bool Destination::makeFile(const std::string& path, const FileFacts& facts, bool replaces,
                           const std::function<bool(NewFile&)>& fill) {
    const std::string place = placeOf(path), made = replaces ? besides(place) : place;
    NewFile file(made, facts);
    return file && fill(file) && file.finish() ? takePlace(made, place) : fail();
}

bool Destination::makeLink(const std::string& path, const std::string& target, bool replaces) {
    const std::string place = placeOf(path), made = replaces ? besides(place) : place;
    return CreateLink(made, target) ? takePlace(made, place) : fail();
}

void Destination::finishFolders() {
    // The deepest first: a folder may lose the right to be entered.
    std::ranges::sort(
        m_folderFacts, std::greater(), [](const auto& folder) -> auto& { return folder.first; });
    for (const auto& [path, facts] : m_folderFacts) SetFolderFacts(placeOf(path), facts);
}

void Destination::noteWritten() {
    m_writtenAt.clear();
    for (const std::string& path : m_written) m_writtenAt.push_back(WrittenAt(path));
}

bool Destination::isChanged(size_t index) const {
    const std::string& path = m_written[index];
    return index < m_writtenAt.size() && KindOfPath(path) == PathKind::File && WrittenAt(path) != m_writtenAt[index];
}

bool Destination::removeWritten() {
    // A program may have moved a folder elsewhere and left a link to it. What lies behind that is no longer ours.
    std::set<std::string> behindLinks;
    const auto isBehindLink = [&](const std::string& path) {
        return behindLinks.contains(path.substr(0, path.rfind('/')));
    };
    for (const std::string& path : m_written) {  // folders stand in front of their contents
        if (isBehindLink(path) || KindOfPath(path) == PathKind::Link) behindLinks.insert(path);
    }
    bool isUsersLeft = false, isOursLeft = false;
    for (; !m_written.empty(); m_written.pop_back()) {
        const std::string& path = m_written.back();
        if (isBehindLink(path)) continue;
        if (isChanged(m_written.size() - 1)) {
            isUsersLeft = true;
            continue;
        }
        const bool isFolder = KindOfPath(path) == PathKind::Folder;
        RemoveEntry(path);
        if (KindOfPath(path) == PathKind::Nothing) continue;
        // What keeps a folder is a file of ours that is still in use, or else one that has come since.
        if (isFolder && !isOursLeft) isUsersLeft = true;
        if (!isFolder) isOursLeft = true;
    }
    return !isUsersLeft;
}
