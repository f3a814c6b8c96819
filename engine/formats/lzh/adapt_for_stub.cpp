/*
 * Rewrites an LZH archive into a form that the stub can read, or leaves it alone when it already
 * has that form. All headers are read first; then each member is copied as it is, gets a new
 * header in front of the same packed data, or is unpacked and stored. commit() comes last, after
 * the members and the end mark are written.
 */
#include <algorithm>

#include "common/archives/crc16.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/lzh/decoder.h"
#include "engine/formats/lzh/extended.h"
#include "engine/formats/lzh/lzh_handler.h"
#include "engine/formats/lzh/mac_frame.h"
#include "engine/frontend/new_archive_file.h"

namespace {

class Adaptation {
public:
    Adaptation(EngineRun& run, LzhArchive& archive)
        : m_run(run), m_archive(archive), m_file(run, [&archive] { archive.close(); }) {}

    int all() {
        std::vector<LzhHeader> members;
        uint64_t end = m_archive.begin();
        // The step runs after push_back(), so back() exists. Without members the end stays at the
        // beginning of the archive.
        for (LzhHeader header; m_archive.next(header); end = members.back().end()) members.push_back(header);
        // Comes before the check for damage, so that cancelling is not taken for a broken archive.
        if (m_run.cancelled()) return m_run.outcome();
        if (const std::string damage = m_archive.endText(); !damage.empty()) {
            m_run.failed(m_run.command.archive, damage);
            return ArcFailed;
        }
        // Exactly one byte may follow the last member: if that ends at 500, the file must have
        // 501. Otherwise the archive is written anew.
        const bool endsWithMark = m_archive.end() == LzhArchive::End::Marked && end + 1 == m_archive.fileSize();
        if (endsWithMark && std::ranges::all_of(members, [&](const LzhHeader& header) { return isPlain(header); }))
            return ArcDone;
        m_run.start(end, static_cast<uint32_t>(members.size()));
        // Whatever stands in front of the first header is kept.
        if (!m_file.open() || !m_file.copy(m_archive.file(), 0, m_archive.begin())) return ArcFailed;
        const auto isWritten = [&](const LzhHeader& header) { return write(header); };
        // The length is given because "\0" alone would make an empty view, and the mark would be
        // lost.
        if (!std::ranges::all_of(members, isWritten) || !m_file.write(std::string_view("\0", 1)))
            return m_run.failure();
        return m_file.commit(NoTime);
    }

private:
    // Macs put the contents into a frame, and OS-9 has headers of its own.
    static bool isOfOldSystem(const LzhHeader& header) { return header.system == 'm' || header.system == 'K'; }
    // The stub reads UTF-8 and Japanese.
    static bool isInOtherPage(const LzhHeader& header) {
        return header.oldPage && header.oldPage != LzhExtended::Japanese;
    }
    bool isPlain(const LzhHeader& header) const {
        const bool isReadable = m_archive.hasJapaneseNames() && !isInOtherPage(header);
        // ASCII reads the same in either coding, so such a path needs no change whatever the page.
        return !isOfOldSystem(header) && (isReadable || IsAscii(header.path));
    }

    bool write(LzhHeader header) {
        if (isPlain(header)) return m_file.copy(m_archive.file(), header.at, header.end());
        if (isInOtherPage(header)) header.oldPage = 0;
        const bool hasContents = LzhMethodOf(header.method) != LzhMethod::Folder;
        // A missing CRC can be had only by unpacking. Folders have no contents, so a new header
        // does for them.
        if (hasContents && (isOfOldSystem(header) || !header.hasCrc)) return store(header);
        return m_file.write(MakeLzhHeader(header)) && m_file.copy(m_archive.file(), header.dataAt, header.end());
    }

    // As the user knows the file. Such archives are old and small, so it need not be packed again.
    bool store(const LzhHeader& old) {
        LzhHeader header = old;
        header.method = "-lh0-";
        header.system = 'M';
        if (old.system == 'K') header.further.clear();  // its modes have other bits
        header.crc = 0;
        header.size = 0;
        // The header is written twice, as size and CRC are known only after unpacking. The second
        // must be as long as the first, so whatever affects its length has to be settled before
        // this.
        const uint64_t headerAt = m_file.position();
        if (!m_file.write(MakeLzhHeader(header))) return false;
        MacFrame frame(old);
        const auto take = [&, left = old.size](std::string_view piece) mutable {
            // Cut to the old size before the frame is taken off, while header.size counts what the
            // frame lets through.
            piece = piece.substr(0, left);
            left -= piece.size();
            piece = frame.data(piece);
            header.crc = Crc16(header.crc, piece);
            header.size += piece.size();
            return m_file.write(piece) && !m_run.cancelledLately();
        };
        FilePart packed(m_archive.file(), old.dataAt, old.packedSize);
        uint16_t crc = 0;
        const LzhDataState state = m_decoder.run(LzhMethodOf(old.method), packed, old.size, take, crc);
        if (state == LzhDataState::Stopped) return false;
        // The old CRC is held against the decoder's sum; the new one, in header.crc, covers the
        // contents without the frame.
        if (state != LzhDataState::Good || (old.hasCrc && crc != old.crc)) {
            m_run.failed(old.path, GetText(Str::ArchiveIsBroken));
            return false;
        }
        // Stored contents take as much room as they have bytes.
        header.packedSize = header.size;
        return m_file.writeAt(headerAt, MakeLzhHeader(header));
    }

    EngineRun& m_run;
    LzhArchive& m_archive;
    NewArchiveFile m_file;
    LzhDecoder m_decoder;
};

}  // namespace

int AdaptLzhForStub(EngineRun& run) {
    LzhArchive archive;
    return OpenLzh(run, archive) ? Adaptation(run, archive).all() : ArcFailed;
}
