/*
 * Searches one archive, or the candidates below a folder, for matching entries. run() probes a
 * given archive directly or lets workers draw paths from one FolderWalk; tryFile judges each path
 * by name, target and contents, and searchArchive passes it to ArchiveSearch. Hits, failures and
 * status gather in m_news under m_newsLock until takeNews fetches them. m_stop ends the work
 * early, after cancel() or once MostHits is reached.
 */
#include "app/search/search_run.h"

#include <algorithm>
#include <utility>

#include "app/search/archive_search.h"
#include "app/search/folder_walk.h"
#include "common/archives/cabinet_header.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/process/parallel.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace {

const SearchFormat* formatByName(const std::string& path, const SearchRequest& request) {
    std::string_view name = LastPart(std::string_view(path));
    constexpr std::string_view firstPiece = ".001";  // "a.7z.001" is a 7z archive, and its other pieces belong to it
    if (name.ends_with(firstPiece)) name.remove_suffix(firstPiece.size());
    for (const SearchFormat& format : SearchFormats()) {
        // With SelfExtractors as the target, only the ISO row is still tried by name.
        const bool isTried = request.target != SearchTarget::SelfExtractors || format.type == ArchiveTypeCode::Iso;
        if (isTried && request.formats & format.bit && MatchAnyPattern(name, format.patterns)) return &format;
    }
    return nullptr;
}

// The 7-Zip engine also opens programs, packages and much else.
bool isGuestOfSevenZip(const ArcFile& file) {
    return file.type == ArchiveTypeCode::SevenZip && file.headerKind != SevenZipFormatId::SevenZip;
}

// Its sections are no files that anybody looks for.
bool isBareProgram(const ArcFile& file) {
    const bool isProgram = file.headerKind == SevenZipFormatId::Pe || file.headerKind == SevenZipFormatId::Elf;
    // A self-extracting archive is a program too, but its container tells it apart and it stays in
    // the search.
    return isProgram && file.container != ArcFile::SelfExtractor;
}

// A set is searched once, from its first volume.
bool isLaterVolume(const ArcFile& file) {
    if (archiveOfPart(file.path) != file.path) return true;
    if (file.type == ArchiveTypeCode::Cab) return !CabinetsBefore(file.path).empty();
    if (file.type != ArchiveTypeCode::Rar && file.type != ArchiveTypeCode::Arj) return false;
    const std::string first = BeginningOfSet(file.path);
    // A later volume whose first one is absent is searched by itself, or nothing of the set would
    // be.
    return first != file.path && IsThere(first);
}

}  // namespace

// m_text is built from m_request, which is declared before it and so already filled; the parameter
// has been moved from by then.
SearchRun::SearchRun(SearchRequest request)
    : m_request(std::move(request)),
      m_text(m_request.text.empty() ? std::nullopt : std::optional(CTextSearch(m_request.text, m_request.ignoreCase))) {
}

void SearchRun::run() {
    if (!m_request.archive.empty()) {
        std::error_code trouble;
        const ArcFile file = probeArchive(m_request.archive, ProbeDepth::Full, trouble);
        const SearchFormat* format = SearchFormatOf(file);
        if (trouble) return fail(m_request.archive, SystemErrorText(trouble));
        // An archive named outright is searched whatever its family, so the format may be null
        // here and needs a name of its own.
        return searchArchive(file, format ? format->name : file.type == ArchiveTypeCode::Dgca ? "DGC" : "");
    }
    FolderWalk walk(
        m_request.folder, m_request.subFolders, m_stop,
        [this](const std::string& folder, const std::error_code& reason) { fail(folder, SystemErrorText(reason)); });
    // One task per worker, each drawing paths until the walk ends, so a worker held up by a large
    // archive doesn't keep the others from the remaining files.
    RunParallel(WorkerCount(), WorkerCount(), [&](size_t, unsigned) {
        while (const std::optional<std::string> path = walk.next()) tryFile(*path);
        return true;
    });
}

// A file whose name promises an archive is searched as what it is, or reported. Others count only by their contents.
void SearchRun::tryFile(const std::string& path) {
    const SearchFormat* promised = formatByName(path, m_request);
    const bool triesEvery = m_request.target == SearchTarget::EveryFile;
    const bool triesProgram = m_request.target != SearchTarget::Extensions && MatchAnyPattern(path, "*.exe;*.run");
    // Decided by name before the probe, so files that are no candidates are not opened.
    if (!promised && !triesEvery && !triesProgram) return;

    std::error_code trouble;
    const ArcFile file = probeArchive(path, ProbeDepth::Full, trouble);
    if (trouble) return fail(path, SystemErrorText(trouble));
    const SearchFormat* format = SearchFormatOf(file);
    if (promised) {
        // Of an archive that was lost in a crash or on a full disk, often only a name with no byte is left.
        if (file.size == 0) return fail(path, "ファイルが空です。");
        if (file.type == ArchiveTypeCode::Unknown) return fail(path, GetText(Str::NotRecognisedAsArchive));
        // The promised family also labels what the 7-Zip engine opens as a guest: a .deb probed
        // that way is listed as TAR, whose patterns hold "*.deb".
        if (!format || isGuestOfSevenZip(file)) format = promised;
    } else {
        // Nothing was promised by the name, so a mismatch is passed over without a report. Past
        // this point format is not null in either branch.
        if (!format || !(m_request.formats & format->bit) || isBareProgram(file)) return;
    }
    if (!isLaterVolume(file)) searchArchive(file, format->name);
}

void SearchRun::searchArchive(const ArcFile& file, const char* format) {
    const bool isDecoded = file.type == ArchiveTypeCode::Tar || (m_text && file.type == ArchiveTypeCode::SevenZip);
    // The RAR library keeps state for the whole process.
    const bool goesAlone = file.type == ArchiveTypeCode::Rar || (isDecoded && file.size > LargeArchive);
    // A lock without a mutex holds nothing, so the other archives run side by side.
    const std::unique_lock turn = goesAlone ? std::unique_lock(m_largeLock) : std::unique_lock<std::mutex>();
    // The wait for the lock can be long, and the search may have been stopped meanwhile.
    if (m_stop) return;
    setStatus(FormatText(Str::SearchingArchive, file.path));
    const std::optional<std::string> trouble = ArchiveSearch(*this, file, format).run();
    // A stopped archive was not read to its end, so it is neither counted nor reported.
    if (m_stop) return;
    if (trouble) return fail(file.path, *trouble);
    // Taken only after fail() is out of the way, since fail() locks the same mutex, which is not
    // recursive.
    const std::lock_guard hold(m_newsLock);
    ++m_news.archives;
}

void SearchRun::add(std::vector<CData> hits) {
    const std::lock_guard hold(m_newsLock);
    // m_hitCount never passes MostHits, so the difference cannot wrap. With 999,990 hits held and
    // 25 arriving, 9 are taken and the search stops.
    const size_t taken = std::min(hits.size(), MostHits - m_hitCount);
    std::move(hits.begin(), hits.begin() + static_cast<ptrdiff_t>(taken), std::back_inserter(m_news.hits));
    m_hitCount += taken;
    if (isFull()) m_stop = true;
}

void SearchRun::fail(const std::string& path, const std::string& reason) {
    const std::lock_guard hold(m_newsLock);
    m_news.notSearched.push_back({path, reason});
}

void SearchRun::setStatus(std::string text) {
    const std::lock_guard hold(m_newsLock);
    m_news.status.swap(text);
}

void SearchRun::cancel() {
    // Set before m_stop, so that a thread that sees a stop by cancel() also finds isCancelled()
    // true. A stop by a full list leaves it false.
    m_cancelled = true;
    m_stop = true;
}

SearchNews SearchRun::takeNews() {
    const std::lock_guard hold(m_newsLock);
    return {std::exchange(m_news.hits, {}), std::exchange(m_news.notSearched, {}), m_news.archives, m_news.status};
}

// "abc; *.txt;;docs/a" gives "*abc*;*.txt;docs/a;": outer blanks and empty pieces go, and only a
// word without slash or wildcard gets stars. WithEitherBlank may turn one word into several
// patterns.
std::string SearchPatterns(const std::string& typed) {
    std::string patterns;
    for (size_t at = 0; at < typed.size();) {
        const size_t end = std::min(typed.find(';', at), typed.size());
        const std::string piece = typed.substr(at, end - at);
        const size_t first = piece.find_first_not_of(' ');
        if (first != piece.npos) {
            const std::string word = piece.substr(first, piece.find_last_not_of(' ') + 1 - first);
            const bool isPlain = word.find_first_of("/?*") == word.npos;
            for (const std::string& one : WithEitherBlank(word)) patterns += (isPlain ? "*" + one + "*" : one) + ";";
        }
        at = end + 1;
    }
    return patterns;
}

bool MissesFolders(std::string_view patterns) {
    for (size_t at = 0; at < patterns.size();) {
        const std::string_view word = patterns.substr(at, patterns.find(';', at) - at);
        // "draft*" counts, as it has neither a leading star nor a slash; "*b*" and "docs/c*"
        // don't.
        if (!word.empty() && !word.starts_with('*') && word.find('/') == word.npos) return true;
        at += word.size() + 1;
    }
    return false;
}
