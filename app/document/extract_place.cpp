/*
 * Works out what an extraction takes and where it goes. A site's own local folder comes first,
 * then the folder beside the archive if the settings want that, then the usual folder.
 */
#include "app/document/extract_place.h"

#include <filesystem>

#include "app/archiver/tab.h"
#include "app/document/work_archives.h"
#include "app/sites/open_sites.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"

ArcSelection MakeExtractList(const ArcEntryMap& entries, const std::vector<uint32_t>& selected) {
    ArcSelection selection;
    if (selected.empty()) return selection;
    // The first entry's parent stands for all, so the selected entries must share one folder.
    // Those at the top level leave baseFolder empty.
    const uint32_t folder = entries[selected.front()].parent;
    if (folder != ArcEntryMap::None) selection.baseFolder = entries.path(folder);
    selection.names.reserve(selected.size());
    for (const uint32_t entry : selected) selection.names.push_back(entries.nameOf(entry));
    return selection;
}

std::string LocalFolderOfSite(const TabData& tab) {
    const CMyFtp* site = FindOpenSite(tab.path);
    return site ? site->localPathOf(tab.currentFolder).value_or("") : "";
}

std::string DefaultExtractFolder(const TabData& tab) {
    if (const std::string local = LocalFolderOfSite(tab); !local.empty()) return local;
    // What lies beside an archive that came out of another one goes when that is closed.
    const bool hasPlace =
        !tab.path.empty() && !tab.isNew && !tab.isSite() && !IsWorkCopy(tab.path) && !HasNoOwnPlace(tab.path);
    const bool isBeside = hasPlace && GetProfileInt({"Folders", "EAddress"}) != 0;
    return isBeside ? std::filesystem::path(tab.path).parent_path().string()
                    : GetProfileString({"Folders", "ExtractDir"});
}

bool IsExtractFolder(const std::string& folder) {
    // The added slash also catches a way up at the end: "/a/.." becomes "/a/../", while "/a/..b"
    // passes.
    return folder.starts_with('/') && (folder + "/").find("/../") == std::string::npos;
}

void RememberExtractFolder(const std::string& folder) {
    std::vector<std::string> folders = ReadHistory({"DirHistory", "File%d"});
    folders.insert(folders.begin(), WithSlash(folder));
    WriteHistory({"DirHistory", "File%d"}, folders);
}
