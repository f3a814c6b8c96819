#pragma once

#include <chrono>
#include <set>

#include "app/search/search_run.h"
#include "common/archives/contents.h"

struct Engine;

constexpr uint64_t LargeArchive = 16 << 20;  // bytes from which one archive is worth all processors

// The search inside one archive, as a part of a SearchRun, to which it hands its hits. Contents are read in one pass,
// so a solid archive is decoded once.
class ArchiveSearch final : ArcContentsTaker {
public:
    ArchiveSearch(SearchRun& search, const ArcFile& file, const char* format);

    std::optional<std::string> run();  // why not all of it was searched

private:
    class Reader;

    std::optional<std::string> list(const Engine& engine);
    std::optional<std::string> readContents(const Engine& engine);
    void take(const ArcListItem& item);
    std::unique_ptr<ArcContentsReader> open(const ArcContentsItem& item) override;
    void hardLink(const ArcContentsItem& item, std::string_view otherEntry) override;
    bool wantsName(std::string_view path) const;
    bool wantsText(std::string_view path) const;
    void holdsText(CData entry);
    void found(CData hit);
    void handOver();
    int password(bool wasWrong, char* answer, size_t room);

    SearchRun& m_search;
    const SearchRequest& m_request;
    const std::shared_ptr<const FoundArchive> m_archive;
    const bool m_isStream;  // listing it would take as long as reading it
    ArcCommand m_command;
    ZelborHost m_host{};

    std::mutex m_lock;  // for the next four, while the engine's threads read
    std::vector<CData> m_hits;
    std::chrono::steady_clock::time_point m_handedOver = std::chrono::steady_clock::now();
    std::set<std::string, std::less<>> m_withText;  // paths of entries that hold the text
    std::vector<std::pair<CData, std::string>> m_hardLinks;

    std::set<std::string> m_triedPasswords;
    bool m_wasLookedUp = false, m_wasAsked = false, m_isSkipped = false;
};
