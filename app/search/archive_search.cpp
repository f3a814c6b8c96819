#include "app/search/archive_search.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "app/archiver/engine.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace {

constexpr std::chrono::milliseconds longestWait(300);  // of a hit for the end of its archive

ArchiveSearch& from(void* owner) {
    return *static_cast<ArchiveSearch*>(owner);
}

std::optional<std::string> troubleOf(const ArcResult& result, const std::string& archive) {
    if (result.code == ArcDone || result.code == ArcEndMarkMissing) return std::nullopt;
    if (result.failures.empty())
        return result.code == ArcPasswordWrong ? "パスワードが必要です。" : GetText(Str::ArchiveIsBroken);
    const ArcFailure& first = result.failures.front();
    const size_t others = result.failures.size() - 1;
    return (first.path.empty() || first.path == archive ? "" : first.path + ": ") + first.reason +
           (others ? " (ほか " + std::to_string(others) + " 件)" : "");
}

// Whether an old name from another country fits when it is read in the code page of that country, for which a search
// asks nobody. Read in the usual one, nearly all are no text or have half-width Katakana by chance.
bool matchesInForeignPage(std::string_view path, std::string_view patterns) {
    constexpr int pages[] = {936, 949, 950, 850, 852, 866};  // those of Windows' own archiver
    constexpr std::string_view halfWidth = "\xEF\xBD", moreHalfWidth = "\xEF\xBE";
    if (IsAscii(patterns)) return false;
    const bool isText = IsValidUtf8(path);
    if (isText && path.find(halfWidth) == path.npos && path.find(moreHalfWidth) == path.npos) return false;
    const std::string bytes = isText ? EncodeText(path, OldCodePage()) : std::string(path);
    return std::ranges::any_of(pages, [&](int page) {
        bool lossy = false;
        const std::string name = DecodeText(bytes, page, &lossy);
        return !lossy && MatchAnyPattern(name, patterns);
    });
}

}  // namespace

class ArchiveSearch::Reader : public ArcContentsReader {
public:
    Reader(ArchiveSearch& owner, const ArcContentsItem& item)
        : m_owner(owner),
          m_scan(*owner.m_search.m_text),
          m_entry{{}, std::string(item.path), item.index, 0, item.writeTime} {}

    void write(std::string_view bytes) override {
        m_scan.write(bytes);
        m_entry.size += std::ssize(bytes);
    }
    // A text holds only a few zeros in a row, so more of them change nothing.
    void hole(uint64_t length) override {
        constexpr char zeros[16] = {};
        m_scan.write({zeros, std::min<uint64_t>(length, sizeof zeros)});
        m_entry.size += static_cast<int64_t>(length);
    }
    void complete() override {
        if (m_scan.finish()) m_owner.holdsText(std::move(m_entry));
    }

private:
    ArchiveSearch& m_owner;
    TextScan m_scan;
    CData m_entry;
};

ArchiveSearch::ArchiveSearch(SearchRun& search, const ArcFile& file, const char* format)
    : m_search(search),
      m_request(search.m_request),
      m_archive(std::make_shared<FoundArchive>(FoundArchive{file.path, format, file.stamp})),
      m_isStream(file.type == ArchiveTypeCode::Tar) {
    m_command.type = file.type;
    m_command.tarKind = file.tarKind;
    m_command.archive = file.path;
    m_command.switches = {"--once", "--ZoneID"};
    // The other processors have archives of their own, and threads would cost a small one more than they gain.
    if (m_request.archive.empty() && file.size <= LargeArchive) m_command.switches.push_back("--threads=1");
    m_host.size = sizeof m_host;
    m_host.owner = this;
    m_host.position = [](void* owner, uint64_t) { return from(owner).m_search.m_stop ? -1 : 0; };
    m_host.password = [](void* owner, const char*, const char*, int wrong, char* answer, size_t room) {
        return from(owner).password(wrong, answer, room);
    };
    m_host.passwordAccepted = [](void* owner, const char* archive, const char* password) {
        if (const auto& tell = from(owner).m_request.passwordAccepted) tell(archive, password);
    };
}

std::optional<std::string> ArchiveSearch::run() {
    const Engine* engine = LoadEngine();
    if (!engine) return FormatText(Str::NamedItemNotFound, "zelbor.so");
    const bool readsAll = m_search.m_text && m_isStream;
    std::optional<std::string> trouble = readsAll ? std::nullopt : list(*engine);
    if (readsAll || (!m_command.names.empty() && !m_search.m_stop)) {
        const std::optional<std::string> unread = readContents(*engine);
        if (!trouble) trouble = unread;
    }
    handOver();
    if (std::ranges::count(m_request.shownArchives, m_archive->path) == 0) engine->forget(m_archive->path.c_str());
    return trouble;
}

std::optional<std::string> ArchiveSearch::list(const Engine& engine) {
    const ArcListSink sink = [](void* owner, const ArcListItem* items, uint32_t count) {
        for (const ArcListItem& item : std::span(items, count)) from(owner).take(item);
        return from(owner).m_search.m_stop ? -1 : 0;
    };
    const ArcCommand listing = m_command;  // take() adds names to ours
    ArcResult result;
    engine.list(&listing, &m_host, this, sink, &result);
    return troubleOf(result, m_archive->path);
}

void ArchiveSearch::take(const ArcListItem& item) {
    const ArcEntry& facts = item.facts;
    if (facts.kind & EntryFolder || item.path.empty() || item.path.ends_with('/')) return;
    if (!m_search.m_text) {
        if (wantsName(item.path))
            found({{}, std::string(item.path), facts.archiveIndex, facts.size, facts.writeTime, facts.crc});
        return;
    }
    const bool isTooSmall = facts.size >= 0 && static_cast<uint64_t>(facts.size) < m_search.m_text->shortest() &&
                            !(facts.kind & EntryHardLink);
    if (!isTooSmall && wantsText(item.path))
        m_command.names.push_back({std::string(item.path), ArcName::Entry, facts.archiveIndex});
}

std::optional<std::string> ArchiveSearch::readContents(const Engine& engine) {
    m_triedPasswords.clear();  // the one that opened the listing is asked for again
    m_wasLookedUp = false;
    m_command.letter = 'x';
    ArcResult result;
    engine.readContents(&m_command, &m_host, this, &result);
    for (auto& [link, other] : m_hardLinks) {
        if (m_withText.contains(other)) found(std::move(link));
    }
    return troubleOf(result, m_archive->path);
}

// Of a stream every file is looked at, whatever its name: a hard link to it may follow.
std::unique_ptr<ArcContentsReader> ArchiveSearch::open(const ArcContentsItem& item) {
    if (m_search.m_stop) return nullptr;
    const std::string name(LastPart(item.path));
    if (wantsText(item.path)) m_search.setStatus("Searching for '" + m_request.text + "' from " + name);
    return std::make_unique<Reader>(*this, item);
}

void ArchiveSearch::hardLink(const ArcContentsItem& item, std::string_view otherEntry) {
    if (!wantsText(item.path)) return;
    const std::lock_guard hold(m_lock);
    m_hardLinks.emplace_back(CData{{}, std::string(item.path), item.index, item.size, item.writeTime}, otherEntry);
}

bool ArchiveSearch::wantsName(std::string_view path) const {
    return MatchAnyPattern(path, m_request.patterns) || matchesInForeignPage(path, m_request.patterns);
}

bool ArchiveSearch::wantsText(std::string_view path) const {
    const size_t dot = path.rfind('.');
    return wantsName(path) && (dot == path.npos || !MatchAnyPattern(path.substr(dot), m_request.skippedExtensions));
}

void ArchiveSearch::holdsText(CData entry) {
    const bool isWanted = wantsText(entry.name);
    const std::lock_guard hold(m_lock);
    m_withText.insert(entry.name);
    if (isWanted) found(std::move(entry));
}

void ArchiveSearch::found(CData hit) {
    hit.archive = m_archive;
    m_hits.push_back(std::move(hit));
    if (std::chrono::steady_clock::now() - m_handedOver > longestWait) handOver();
}

void ArchiveSearch::handOver() {
    std::ranges::stable_sort(m_hits, {}, &CData::index);  // the engine's threads finish in any order
    m_search.add(std::exchange(m_hits, {}));
    m_handedOver = std::chrono::steady_clock::now();
}

// What is known for this archive, then what was typed for others, then the user. Skipping one entry skips the archive.
int ArchiveSearch::password(bool wasWrong, char* answer, size_t room) {
    const std::lock_guard hold(m_search.m_questionLock);
    const auto give = [&](const std::string& password) {
        if (password.empty() || password.size() >= room) return false;
        memcpy(answer, password.c_str(), password.size() + 1);
        return true;
    };
    const auto offer = [&](const std::string& password) {
        return m_triedPasswords.insert(password).second && give(password);
    };
    if (m_search.m_stop) return ZelborCancel;
    if (m_request.knownPassword && !std::exchange(m_wasLookedUp, true) &&
        offer(m_request.knownPassword(m_archive->path).value_or("")))
        return ZelborYes;
    if (std::ranges::any_of(m_search.m_typedPasswords, offer)) return ZelborYes;
    if (m_isSkipped || !m_request.askPassword) return ZelborNo;

    std::string typed;
    const ZelborAnswer reply = m_request.askPassword(m_archive->path, wasWrong && m_wasAsked, typed, room - 1);
    m_wasAsked = true;
    if (reply == ZelborCancel) m_search.cancel();
    m_isSkipped = reply != ZelborYes || !give(typed);
    if (m_isSkipped) return reply == ZelborCancel ? ZelborCancel : ZelborNo;
    m_triedPasswords.insert(typed);
    m_search.m_typedPasswords.push_back(typed);
    return ZelborYes;
}
