/*
 * Hands the files of one folder to a sink while the folder is unpacked once from front to end. The
 * files are first sorted by their places, and those that overlap an earlier one are refused; the
 * rest become stretches of the unpacked data, which the pieces then run through. Unknown bytes
 * move the position on and cost just the files they touch, so later ones can still come out. What
 * is left when unpacking ends in trouble is refused with the reason.
 */
#include "engine/formats/cab/folder_output.h"

#include <algorithm>
#include <list>

#include "common/text/texts.h"
#include "engine/formats/cab/cab_handler.h"

namespace {

class FolderOutput {
public:
    FolderOutput(EngineRun& run, EntrySink& sink, const Cabinet& cabinet, std::vector<uint32_t> files,
                 const std::vector<bool>& comesAgain)
        : m_run(run), m_sink(sink), m_cabinet(cabinet), m_comesAgain(comesAgain) {
        // Has to come first, because it also sorts `files`, and place() and take() need them in
        // order.
        for (const uint32_t index : TakeMisplacedCabFiles(cabinet, files)) refuse(index, GetText(Str::ArchiveIsBroken));
        for (const uint32_t index : files) place(index);
    }

    // The stretches are in order and do not overlap, so the last one reaches furthest.
    uint64_t length() const { return m_stretches.empty() ? 0 : m_stretches.back().end(); }

    // Take a stretch of 5,000 bytes at 30,000 and pieces of 32,768. The first piece gives its
    // first 2,768 bytes and the loop breaks off; the second gives the other 2,232, the files are
    // kept, and the next stretch has its turn.
    bool take(std::string_view piece) {
        while (m_next < m_stretches.size() && m_stretches[m_next].at < m_position + piece.size()) {
            const Stretch& stretch = m_stretches[m_next];
            const uint64_t from = std::max(stretch.at, m_position),
                           to = std::min(stretch.end(), m_position + piece.size());
            write(stretch, piece.substr(static_cast<size_t>(from - m_position), static_cast<size_t>(to - from)));
            if (to < stretch.end()) break;
            for (EntrySink::File& file : m_begun) file.keep();
            m_begun.clear();
            ++m_next;
        }
        m_position += piece.size();
        m_run.advance(piece.size());
        return !m_run.cancelled();
    }

    // So many bytes are not known, and the files lost of which they are a part.
    void lose(uint64_t length) {
        m_position += length;
        m_run.advance(length);
        // The position has moved on already, so this includes a stretch that begins inside the gap
        // and ends behind it.
        giveUp(GetText(Str::ArchiveIsBroken), m_position);
    }

    // The files that begin before `end` and have not come out.
    void giveUp(const std::string& reason, uint64_t end = UINT64_MAX) {
        for (; m_next < m_stretches.size() && m_stretches[m_next].at < end; ++m_next) {
            m_begun.clear();
            for (const uint32_t index : m_stretches[m_next].files) refuse(index, reason);
        }
    }

private:
    // A stretch of the folder's data. Some makers store equal files once.
    struct Stretch {
        uint64_t at;
        uint32_t size;
        std::vector<uint32_t> files;
        uint64_t end() const { return at + size; }
    };

    // Empty files are put out at once, even if no block can be read later. Equal places are
    // neighbours after the sorting, so a look at the last stretch is enough.
    void place(uint32_t index) {
        const CabFile& file = m_cabinet.files()[index];
        if (file.size == 0) {
            whole(index, {});
        } else if (!m_stretches.empty() && m_stretches.back().at == file.offset &&
                   m_stretches.back().size == file.size) {
            m_stretches.back().files.push_back(index);
        } else {
            m_stretches.push_back({file.offset, file.size, {index}});
        }
    }

    OutputItem itemOf(uint32_t index) const {
        const CabFile& file = m_cabinet.files()[index];
        const ArcEntry facts = CabFacts(file, index);
        OutputItem item;
        item.path = file.path;
        item.index = index;
        item.size = file.size;
        item.writeTime = facts.writeTime;
        item.timeKind = facts.timeKind;
        item.mode = facts.mode;
        item.attributes = facts.attributes;
        item.comesAgain = m_comesAgain[index];
        return item;
    }

    void write(const Stretch& stretch, std::string_view bytes) {
        if (bytes.size() == stretch.size) {  // no need to collect it
            for (const uint32_t index : stretch.files) whole(index, bytes);
            return;
        }
        // Empty means that this is the first part of the stretch, as take() clears the list after
        // the last one.
        if (m_begun.empty()) {
            for (const uint32_t index : stretch.files) {
                m_run.item(m_cabinet.files()[index].path);
                m_begun.emplace_back(m_sink, itemOf(index));
            }
        }
        for (EntrySink::File& file : m_begun) file.write(bytes);
    }

    void whole(uint32_t index, std::string_view contents) {
        const OutputItem item = itemOf(index);
        m_run.item(item.path);
        m_sink.whole(item, contents);
    }

    void refuse(uint32_t index, const std::string& reason) {
        // After a cancel the remaining files were not tried, so they are not reported as damaged.
        if (!m_run.cancelled()) m_sink.damaged(itemOf(index), reason, "error!   ", " (deleted)");
    }

    EngineRun& m_run;
    EntrySink& m_sink;
    const Cabinet& m_cabinet;
    const std::vector<bool>& m_comesAgain;
    std::vector<Stretch> m_stretches;
    size_t m_next = 0;
    uint64_t m_position = 0;
    std::list<EntrySink::File> m_begun;  // of one stretch
};

}  // namespace

std::string CabTroubleText(CabData trouble) {
    return GetText(trouble == CabData::Unsupported ? Str::FormatNotSupported : Str::ArchiveIsBroken);
}

std::vector<uint32_t> TakeMisplacedCabFiles(const Cabinet& cabinet, std::vector<uint32_t>& files) {
    const auto placeOf = [&](uint32_t index) {
        const CabFile& file = cabinet.files()[index];
        return std::pair(file.offset, file.size);
    };
    // At the same offset the shorter file comes first, and a longer one then counts as misplaced.
    std::ranges::stable_sort(files, {}, placeOf);
    std::vector<uint32_t> misplaced;
    std::pair<uint32_t, uint32_t> before;
    std::erase_if(files, [&](uint32_t index) {
        const auto place = placeOf(index);
        const auto [offset, size] = place;
        if (size == 0 || place == before) return false;
        // With 100 bytes at 0, 100 at 50 and 20 at 100, the second is misplaced, since 50 < 100.
        // It does not become `before`, so the third still fits.
        if (offset < uint64_t{before.first} + before.second) {
            misplaced.push_back(index);
            return true;
        }
        before = place;
        return false;
    });
    return misplaced;
}

void ExtractCabFolder(EngineRun& run, EntrySink& sink, const Cabinet& cabinet, size_t folder,
                      std::vector<uint32_t> files, const std::vector<bool>& comesAgain) {
    FolderOutput target(run, sink, cabinet, std::move(files), comesAgain);
    // Empty files have come out in the constructor, so no block needs to be read for them.
    if (target.length() == 0) return;
    const CabFolder& data = cabinet.folders()[folder];
    CabBlockReader blocks(cabinet, data);
    const CabData end = UnpackCabFolder(
        blocks, data, target.length(), [&](std::string_view piece) { return target.take(piece); },
        [&](size_t length) { target.lose(length); });
    if (end != CabData::Good) target.giveUp(CabTroubleText(end));
}
