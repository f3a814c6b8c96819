/*
 * Fetches pages of the update site through the caller's session and reduces them to the lines that
 * carry the version marker. The page or library name decides the folder, fetchIfThere turns an
 * absent optional page into an empty success, and linesOf does the filtering.
 */
#include "update/web/version_pages.h"

#include <algorithm>
#include <initializer_list>
#include <sstream>

#include "common/modules/download.h"
#include "common/text/texts.h"

namespace {

// 1,048,576 bytes. A longer page fails as TooLarge.
constexpr size_t largestPage = 1 << 20;

bool holdsAny(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return text.find(word) != text.npos; });
}

// Only these three spellings count, and an unwanted word rules a line out even when it has the
// marker. A last line without "\n" gains one.
std::string linesOf(std::string_view page, std::initializer_list<std::string_view> unwanted) {
    std::string lines;
    std::istringstream text{std::string(page)};
    for (std::string line; std::getline(text, line);) {
        if (holdsAny(line, {"\"WWWC\"", "\"wwwc\"", "\"Wwwc\""}) && !holdsAny(line, unwanted)) lines += line + "\n";
    }
    return lines;
}

// `page` is then empty, because the body of an error answer is not delivered.
FetchResult fetchIfThere(CMyInet& session, const std::string& location, std::string& page) {
    const FetchResult result = session.FetchToMemory(location, largestPage, page);
    return result.code == FetchResult::NotFound ? FetchResult() : result;
}

}  // namespace

std::string VersionLinesOf(std::string_view page) {
    return linesOf(page, {});
}

FetchResult FetchVersionPage(CMyInet& session, const std::string& page, std::string& lines) {
    std::string text;
    // Stands when the name is none of the pages below.
    FetchResult result = {FetchResult::Failed, GetText(Str::ErrorInvalidUrl)};
    if (page == VersionPage::Release)
        result = session.FetchToMemory(WebFolder() + "kavoro/kavoroarm64.htm", largestPage, text);
    else if (page == VersionPage::Beta || page == VersionPage::Ftp)
        result = fetchIfThere(session, WebFolder() + "kavoro/" + page, text);
    else if (page == VersionPage::Modules)
        result = fetchIfThere(session, WebFolder() + "others/" + page, text);
    lines = VersionLinesOf(text);
    // A release page that arrives without version lines counts as missing. A failed fetch keeps
    // its own code and reason.
    if (result && lines.empty() && page == VersionPage::Release)
        return {FetchResult::NotFound, GetText(Str::NoUpdateInfo)};
    return result;
}

FetchResult FetchLibraryList(CMyInet& session, std::string& list) {
    return session.FetchToMemory(WebFolder() + "others/arclib64.dat", largestPage, list);
}

FetchResult FetchLibraryPage(CMyInet& session, const std::string& name, std::string& lines) {
    // Matches parts of names: "unace64" goes to the shared modules page, while "unlha64" has its
    // own "unlha64.html".
    const std::string location = holdsAny(name, {"unace", "bud"}) ? WebFolder() + "others/" + VersionPage::Modules
                                                                  : LibraryFolderOnSite() + name + ".html";
    std::string text;
    const FetchResult result = fetchIfThere(session, location, text);
    // Appends, so one string can gather several libraries.
    lines += linesOf(text, {"ZIP64J.DLL", "unzp600d", "UNRAR64.DLL"});
    return result;
}

std::vector<std::string> UsualLibraryPages() {
    return {"unlha64", "unzip64", "zip64",   "tar64", "cab64",   "unrar64j", "unarj64",
            "ish64",   "bga64",   "ungca64", "yz164", "7-zip64", "uniso64",  "unace64"};
}
