#include <algorithm>
#include <atomic>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/formats/tar/tar_names.h"
#include "engine/formats/tar/tar_reader.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/selection.h"
#include "engine/frontend/tidy_path.h"

namespace {

constexpr const char *damagedText = "データが破損しているか欠けています。", *damagedMark = "Data Error\t";
constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    "};

class Job {
public:
    Job(EngineRun& run, TarArchive& archive)
        : m_run(run),
          m_archive(archive),
          m_names(run),
          m_reader(archive.stream()),
          m_selection(run.command.names, [this](uint32_t) { return m_isFile; }),
          m_sink(run, words, WorkerCount(GetProfileInt({"Tar32", "CpuThread"})), SamePath::NewerState) {}

    int all() {
        m_run.start(m_archive.size(), static_cast<uint32_t>(m_run.command.names.size()));
        if (!m_sink.begin()) return ArcFailed;
        if (m_archive.isPacked()) m_sink.replaceWhenSound([this] { return isSound(); });
        TarEntry entry;
        while (!m_run.cancelled()) {
            const bool isThere = m_reader.next(entry);
            settleLast(isThere);
            tellSpecialFiles();
            if (!isThere) break;
            m_archive.tellProgress();
            const std::string path = m_names.path(entry.name);
            m_isFile = entry.type != TarEntry::Folder;
            const bool isHidden = path.empty() || (!m_sink.isTesting() && m_names.isLeftOut(entry, path));
            if (isHidden || !m_selection.wants(path, entry.index)) continue;
            m_run.item(path);
            take(m_reader, entry, path, entry.type != TarEntry::Folder && m_sink.expect(path));
            m_lastPath = path;
        }
        const bool sound = m_archive.finish(m_reader);
        m_isRead = true;
        if (!sound) {
            const bool othersMayBeWrong = !m_sink.isTesting() && m_archive.givesUnchecked() && m_archive.isMangled() &&
                                          !m_archive.isOnlyFollowed(m_reader);
            dropEarlierLinks();
            if (othersMayBeWrong)
                leaveLinksOut();
            else
                readForLinks();
            const char* consequence =
                othersMayBeWrong ? "\n解凍したほかのファイルも破損している可能性があります。" : "";
            const int code = TarDamaged(m_run, m_archive.trouble(&m_reader) + consequence);
            m_sink.finish();
            return m_run.cancelled() ? m_run.outcome() : code;
        }
        for (const HardLinkAlone& link : m_sink.takeLinksAlone())
            m_linksAlone[link.file].push_back({link.path, link.index});
        dropEarlierLinks();
        readForLinks();
        m_sink.finish();
        ReportNotFound(m_run, m_selection.notFound());
        if (m_reader.breaksOffInZeros() && m_archive.kind() == TarArchiveKind::Tar) {
            m_run.failed(m_lastPath, damagedText);  // it stays: nothing proves that the zeros aren't its own
            return TarDamaged(m_run, m_archive.trouble(&m_reader));
        }
        const int outcome = m_run.outcome();
        // The check of a packed one has shown that nothing is missing.
        if (outcome != ArcDone || !m_reader.lacksEnd() || m_archive.kind() != TarArchiveKind::Tar) return outcome;
        m_run.log("\n" + GetText(Str::EndMarkMissing));
        return m_sink.isTesting() ? ArcEndMarkMissing : ArcDone;
    }

private:
    // Whether the packed data pass their check. Before all of them are read that takes a second pass.
    bool isSound() {
        if (m_isRead) return m_archive.readToEnd();
        TarArchive again(m_run);
        return again.open(false) && again.readToEnd();
    }

    // Behind damaged data most decoders go on with nonsense. A file that ends there has its right length, and what
    // follows it is no header.
    void settleLast(bool isEntryNext) {
        const bool isBeforeEnd = !m_hasEnded && m_reader.isSoundToEnd();
        m_hasEnded = m_reader.isSoundToEnd();
        if (!m_last) return;
        // All that stood behind the damage may have become a part of the last file. It stays: it may also be whole.
        if (!isEntryNext && !m_reader.damaged() && m_archive.hasOddLength()) m_run.failed(m_lastPath, damagedText);
        // The compress format has no end of its own, so whatever follows it in the file is decoded, too.
        if (isBeforeEnd && StreamCodingOf(m_archive.kind()) == StreamCoding::Compress) {
            m_last->keep();
            return m_last.reset();
        }
        // Of a damaged block zstd gives nothing.
        const bool givesNonsense = StreamCodingOf(m_archive.kind()) != StreamCoding::Zstd;
        const bool breaksOff = !isEntryNext && ((m_reader.lacksEnd() && givesNonsense && m_archive.isMangled()) ||
                                                ((m_reader.endsInZeros() || givesNonsense) && m_archive.hasLostTail()));
        if (m_reader.passedDamage() && !m_isIntact) m_isIntact = isSound();
        if (breaksOff || (m_reader.passedDamage() && !*m_isIntact))
            m_last->damaged(damagedText, damagedMark);
        else
            m_last->keep();
        m_last.reset();
    }

    void tellSpecialFiles() {
        m_isFile = true;
        for (const std::string& name : m_reader.takeSpecialFiles()) {
            const std::string path = m_names.path(name);
            if (m_selection.wants(path, UINT32_MAX)) m_sink.special({.path = path});
        }
    }

    void take(TarReader& from, const TarEntry& entry, const std::string& path, bool comesAgain) {
        OutputItem item;
        item.path = path;
        if (!IsAscii(path)) item.stored = TidyPath(entry.name);
        item.index = entry.index;
        item.size = entry.size;
        item.writeTime = entry.writeTime;
        item.mode = entry.mode;
        item.timeKind = TimeUnix;
        item.comesAgain = comesAgain;
        switch (entry.type) {
            case TarEntry::Folder:
                return m_sink.folder(item);
            case TarEntry::Link:
                return m_sink.link(item, m_names.text(entry.target));
            case TarEntry::HardLink: {
                const std::string file = m_names.path(entry.target);
                if (!m_selection.everything() && !m_files.contains(file) && !m_sink.isTesting())
                    m_linksAlone[file].push_back({path, entry.index});
                else
                    m_sink.hardLink(item, file);
                return;
            }
            case TarEntry::File:
                if (!m_selection.everything()) m_files[path] = entry.index;
                takeContents(from, entry, std::move(item));
        }
    }

    void takeContents(TarReader& from, const TarEntry& entry, OutputItem item) {
        m_sink.makeRoom(static_cast<uint64_t>(entry.size));
        EntrySink::File& file = m_last.emplace(m_sink, std::move(item));
        const bool whole = from.expand(
            entry,
            [&](std::string_view bytes) {
                m_archive.tellProgress();
                return file.write(bytes);
            },
            [&](int64_t length) { return file.hole(static_cast<uint64_t>(length)); });
        if (whole && m_archive.givesUnchecked() && !m_isRead) return;  // what comes next tells more
        if (whole)
            file.keep();
        else
            file.damaged(damagedText, damagedMark);
        m_last.reset();
    }

    // What lies behind a link of the same name, a file or the link's newer state, has taken its place.
    void dropEarlierLinks() {
        std::unordered_map<std::string, uint32_t> last;
        for (const auto& [target, links] : m_linksAlone) {
            for (const Link& link : links) {
                const auto file = m_files.find(link.path);
                uint32_t& index = last[link.path];
                index = std::max({index, link.index, file == m_files.end() ? 0 : file->second});
            }
        }
        for (auto& [target, links] : m_linksAlone)
            std::erase_if(links, [&](const Link& link) { return last[link.path] > link.index; });
        std::erase_if(m_linksAlone, [](const auto& each) { return each.second.empty(); });
    }

    // Nobody knows which data are wrong, in the files that have come out, too.
    void leaveLinksOut() {
        m_run.filesUnsure();
        for (const auto& [file, links] : m_linksAlone) {
            for (const Link& link : links) m_run.failed(link.path, damagedText);
        }
    }

    // Links whose file is not wanted itself, or has stayed as it was on the disk, get its contents: the last state that
    // lies before them.
    void readForLinks() {
        if (m_linksAlone.empty()) return;
        TarArchive again(m_run);
        if (!again.open(false)) return;
        uint32_t last = 0;
        for (const auto& [file, links] : m_linksAlone) last = std::max(last, links[0].index);
        std::unordered_set<std::string> found;
        TarReader from(again.stream());
        for (TarEntry entry; !m_run.cancelled() && from.next(entry) && entry.index < last;) {
            const std::string file = m_names.path(entry.name);
            const auto links = m_linksAlone.find(file);
            const bool hasContents = entry.type == TarEntry::File || entry.type == TarEntry::Link;
            if (links == m_linksAlone.end() || !hasContents) continue;
            const Link& first = links->second[0];
            if (entry.index > first.index) continue;
            entry.index = first.index;
            take(from, entry, first.path, m_sink.expect(first.path));
            found.insert(file);
        }
        for (const auto& [file, links] : m_linksAlone) {
            const bool isThere = found.contains(file);
            for (const Link& link : std::span(links).subspan(isThere))
                m_sink.hardLink({.path = link.path, .index = link.index}, isThere ? links[0].path : file);
        }
    }

    struct Link {
        std::string path;
        uint32_t index;
    };

    EngineRun& m_run;
    TarArchive& m_archive;
    TarNames m_names;
    TarReader m_reader;
    Selection m_selection;
    std::atomic<bool> m_isRead = false;
    std::optional<bool> m_isIntact;                                   // what isSound() has told, which may take long
    bool m_isFile = false;                                            // the entry that the selection is asked about
    bool m_hasEnded = false;                                          // an end mark was read
    std::unordered_map<std::string, uint32_t> m_files;                // extracted, when not everything is
    std::unordered_map<std::string, std::vector<Link>> m_linksAlone;  // by the file that they are names of
    EntrySink m_sink;
    std::optional<EntrySink::File> m_last;  // read to its end; settleLast() decides about it
    std::string m_lastPath;                 // of the last entry that was taken
};

}  // namespace

int ReadTarEntries(EngineRun& run) {
    TarArchive archive(run);
    if (!archive.open(false)) return ArcFailed;
    run.log("Processing archive: " + run.command.archive + "\n");
    return archive.isSingle() ? ReadPackedFile(run, archive) : Job(run, archive).all();
}
