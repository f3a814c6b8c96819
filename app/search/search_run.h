#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/search/search_formats.h"
#include "app/search/text_search.h"
#include "common/archives/command.h"
#include "common/archives/host.h"

struct SearchRequest {
    std::string folder;
    bool subFolders = true;
    uint32_t formats = AllSearchFormats;
    SearchTarget target = SearchTarget::Extensions;
    std::string archive;  // this one in place of the folder

    std::string patterns = "*";  // "*.txt;docs/*": one of them must match an entry's whole path
    std::string text;            // empty: names alone decide
    bool ignoreCase = true;
    std::string skippedExtensions;  // ".exe;.png;": entries in which no text is looked for

    std::vector<std::string> shownArchives;  // open in a window: the engine keeps what it knows about them

    // For encrypted archives; called from the search's threads, one at a time. Without them such archives are not
    // searched.
    std::function<std::optional<std::string>(const std::string& archive)> knownPassword;
    std::function<ZelborAnswer(const std::string& archive, bool wasWrong, std::string& typed, size_t longest)>
        askPassword;
    std::function<void(const std::string& archive, const std::string& password)> passwordAccepted;
};

struct FoundArchive {
    std::string path;
    const char* format;  // its name
    FileStamp stamp;     // as it was searched
};

// One hit.
struct CData {
    std::shared_ptr<const FoundArchive> archive;
    std::string name;  // the entry's path
    uint32_t index;    // its place in the archive
    int64_t size;      // -1: not known
    FileTime writeTime;
    uint32_t crc = 0;

    ArcName entry() const {
        return {
            .path = name, .index = index, .listed = archive->stamp, .size = size, .writeTime = writeTime, .crc = crc};
    }
};

// What a search has come to. Hits and failures are handed over once; the rest are totals.
struct SearchNews {
    std::vector<CData> hits;
    std::vector<ArcFailure> notSearched;  // archives and folders, wholly or in part
    size_t archives = 0;                  // searched to their end
    std::string status;                   // names the archive or the entry that was begun last
};

// One search. It writes nothing to disk, and its memory grows with the hits, not with the size of entries.
class SearchRun {
public:
    static constexpr size_t MostHits = 999'999;

    explicit SearchRun(SearchRequest request);

    void run();  // on all processors; returns at the end. The rest may be called from any thread meanwhile.
    void cancel();
    bool isCancelled() const { return m_cancelled; }
    bool isFull() const { return m_hitCount >= MostHits; }
    SearchNews takeNews();

private:
    friend class ArchiveSearch;

    void tryFile(const std::string& path);
    void searchArchive(const ArcFile& file, const char* format);
    void add(std::vector<CData> hits);
    void fail(const std::string& path, const std::string& reason);
    void setStatus(std::string text);

    const SearchRequest m_request;
    const std::optional<CTextSearch> m_text;
    std::atomic<bool> m_stop = false, m_cancelled = false;
    std::atomic<size_t> m_hitCount = 0;
    std::mutex m_newsLock;
    SearchNews m_news;
    std::mutex m_questionLock;                  // held during a question, so that its answer serves the other threads
    std::vector<std::string> m_typedPasswords;  // tried on other archives before the user is asked again
    std::mutex m_largeLock;  // held for an archive whose decoder takes all processors and much memory by itself
};

// The patterns of what the user typed: a plain word means every path that holds it.
std::string SearchPatterns(const std::string& typed);

// Whether one of these patterns finds nothing below the archive's folders, as "draft*", which begins the whole path.
bool MissesFolders(std::string_view patterns);
