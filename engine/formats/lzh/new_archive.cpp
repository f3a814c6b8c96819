/*
 * Writes a new archive from a list of members, some copied from the old archive and some packed
 * from files on disk. Packed pieces arrive in take(), which first has writeUpTo() bring in the
 * members in front, so that the archive keeps the list's order. m_next is the first member not
 * dealt with yet, and whoever finishes one moves it on. The new file is committed after its
 * closing zero byte; when nothing changed the old archive stays, and when no member is left it is
 * removed.
 */
#include "engine/formats/lzh/new_archive.h"

#include <fcntl.h>

#include <algorithm>

#include "common/archives/crc16.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/lzh/pack_files.h"
#include "engine/frontend/new_archive_file.h"

namespace {

std::string_view idOf(LzhMethod method) {
    switch (method) {
        case LzhMethod::Lh5:
            return "-lh5-";
        case LzhMethod::Lh6:
            return "-lh6-";
        case LzhMethod::Lh7:
            return "-lh7-";
        default:
            return "-lh0-";
    }
}

// The sender's program reads the names of the old members, and is to read the new ones, too. Those without a mark are
// its own.
int oldPageOf(const std::vector<LzhMember>& members) {
    int marked = 0;
    for (const LzhMember& member : members) {
        if (!member.old || !member.old->oldPage) continue;
        if (!member.old->unmarked.empty()) return member.old->oldPage;
        // A marked page counts only if no unmarked member has one; among several the last is
        // taken. Without either the result is 0, which means UTF-8.
        marked = member.old->oldPage;
    }
    return marked;
}

class Writer {
public:
    // A deleted member is simply missing from `members`, so nothing written later would show the
    // change. That is why d and n count as a change from the start, while added() and keep()
    // report the others.
    Writer(EngineRun& run, LzhArchive* old, const std::vector<LzhMember>& members)
        : m_run(run),
          m_old(old),
          m_members(members),
          m_file(run,
                 [old] {
                     if (old) old->close();
                 }),
          m_changes(run.command.letter == 'd' || run.command.letter == 'n') {
        // A method that is missing or unknown means lh5.
        const std::string method = run.value("-mm=").value_or("lh5");
        m_packing = method == "lh0"   ? LzhMethod::Stored
                    : method == "lh6" ? LzhMethod::Lh6
                    : method == "lh7" ? LzhMethod::Lh7
                                      : LzhMethod::Lh5;
        m_stored = StoredPatterns(run);
        m_oldPage = oldPageOf(members);
        // Level 2 unless told otherwise; -h=7 becomes 3.
        m_level = static_cast<uint8_t>(std::clamp<int64_t>(run.number("-h=", 2), 0, 3));
    }

    int all() {
        if (!m_file.open()) return ArcFailed;
        // What stands in front of the old archive, such as a program, goes into the new file first
        // and unchanged.
        if (m_old && m_old->begin() && !m_file.copy(m_old->file(), 0, m_old->begin())) return m_run.outcome();
        std::vector<LzhSource> sources;
        uint64_t bytes = 0;
        for (size_t i = 0; i < m_members.size(); ++i) {
            const NewItem* item = m_members[i].fresh;
            if (!item) bytes += m_members[i].old->end() - m_members[i].old->at;
            // Folders and items without a source have nothing to pack; writeUpTo() writes their
            // headers when their turn comes.
            if (!item || item->isFolder || item->source.empty()) continue;
            // Kept in step with `sources`, so that a piece's source number leads back to its
            // member.
            m_places.push_back(i);
            sources.push_back({item->source, item->size, item->writeTime, methodFor(*item)});
            bytes += item->size;
        }
        m_run.start(bytes, static_cast<uint32_t>(sources.size()));
        PackLzhFiles(m_run, sources, [&](LzhPiece&& piece) { return take(sources[piece.source], std::move(piece)); });
        // Brings in the members behind the last packed one.
        if (m_run.cancelled() || !writeUpTo(m_members.size())) {
            m_run.log("\naborted.");
            return m_run.outcome();
        }
        // Asked before m_changes, because an archive without members must not be written at all.
        if (m_kept == 0) return finishEmpty();
        if (!m_changes) return m_run.outcome();
        if (!m_file.write(std::string_view("\0", 1)) || !m_file.clearSignature()) return m_run.outcome();
        return m_file.commit(m_newest);
    }

private:
    LzhMethod methodFor(const NewItem& item) const {
        return MatchAnyPattern(LastPart(item.path), m_stored) ? LzhMethod::Stored : m_packing;
    }

    // Members that need no packing, up to this one.
    bool writeUpTo(size_t end) {
        for (; m_next < end; ++m_next) {
            const LzhMember& member = m_members[m_next];
            bool written;
            if (member.fresh) {
                written = m_file.write(MakeLzhHeader(headerOf(member, LzhMethod::Stored)));
                added(*member.fresh, 0);
            } else {
                written = keep(member);
            }
            if (!written) return false;
        }
        return true;
    }

    bool keep(const LzhMember& member) {
        const LzhHeader& header = *member.old;
        ++m_kept;
        m_newest = std::max(m_newest, member.changed ? member.changed->writeTime : header.writeTime);
        // An unchanged member is copied with its header, byte for byte. A changed one gets a new
        // header in front of its old packed data, so nothing is unpacked.
        if (!member.changed) return m_file.copy(m_old->file(), header.at, header.end());
        m_changes = true;
        LzhHeader changed = *member.changed;
        changed.oldPage = m_oldPage;  // the old name may have been in ASCII
        return m_file.write(MakeLzhHeader(changed)) && m_file.copy(m_old->file(), header.dataAt, header.end());
    }

    LzhHeader headerOf(const LzhMember& member, LzhMethod method) const {
        constexpr uint32_t hasUnixMode = 0x8000;
        const NewItem& item = *member.fresh;
        LzhHeader header;
        header.method = item.isFolder ? "-lhd-" : idOf(method);
        header.path = item.path + (item.isFolder ? "/" : "");
        header.size = item.isFolder ? 0 : item.size;
        header.level = m_level;
        header.oldPage = m_oldPage;
        header.attributes = item.attributes & 0x37;
        // With the flag set, the upper 16 bits are the Unix mode: 0x81ED8000 gives 0x81ED, which
        // is 100755 in octal.
        header.mode = item.attributes & hasUnixMode ? item.attributes >> 16 : 0;
        header.writeTime = item.writeTime;
        header.createTime = item.createTime == NoTime ? item.writeTime : item.createTime;
        header.readTime = item.writeTime;
        // The user's words on it, not on its old contents.
        if (!item.comment.empty() && item.comment.size() <= LongestLzhComment)
            header.comment = item.comment;
        else if (member.old)
            header.comment = member.old->comment;
        return header;
    }

    void added(const NewItem& item, uint64_t packed) {
        ++m_kept;
        m_changes = true;
        m_newest = std::max(m_newest, item.writeTime);
        // 250 bytes from 1000 show as 25%. An empty file shows 0, and the limit of 100 keeps the
        // number within the three places that the padding below counts on.
        const double share = item.size ? static_cast<double>(packed) * 100 / static_cast<double>(item.size) : 0;
        const std::string percent = std::to_string(static_cast<int>(std::min(share, 100.0)));
        m_run.done({"Frozen  => " + std::string(3 - percent.size(), ' ') + percent + "%  ", item.path,
                    item.isFolder ? "/" : ""},
                   item.isFolder ? EngineRun::Kind::Folder : EngineRun::Kind::File, item.size);
    }

    bool take(const LzhSource& source, LzhPiece&& piece) {
        const size_t place = m_places[piece.source];
        const NewItem& item = *m_members[place].fresh;
        if (piece.isFirst) {
            // Everything in front must be in the file before m_headerAt is noted, or the header
            // would land in the wrong place.
            if (!writeUpTo(place)) return false;
            m_run.item(item.path);
            m_header = headerOf(m_members[place], source.method);
            m_headerAt = m_file.position();
            m_failed = false;
            m_bits = {};
        }
        // giveUp() has already moved past this member, so its remaining pieces are dropped.
        if (m_failed) return true;
        if (piece.trouble) return giveUp(place, source.path, piece.trouble);
        if (piece.isChanged) m_run.failed(source.path, SourceChangedText);
        m_isTold = piece.isChanged;
        // The pieces have checksums of their own, which are joined in order by means of their
        // lengths.
        m_header.crc = JoinCrc16(m_header.crc, piece.crc, piece.length);
        // A file in one piece is packed before its header is written, so the header is right at
        // once. A larger one gets a provisional header that finishLarge() writes again.
        if (piece.isFirst && piece.isLast) return writeWhole(place, std::move(piece));
        if (piece.isFirst && !m_file.write(MakeLzhHeader(m_header))) return false;
        if (piece.isFirst) m_dataAt = m_file.position();
        if (source.method == LzhMethod::Stored) {
            if (!m_file.write(piece.plain)) return false;
        } else {
            // A piece's bits need not end with a whole byte. What is left over waits in m_bits for
            // the next piece, and finish() gives out the last of it.
            m_bits.append(piece.bits);
            if (!m_file.write(piece.isLast ? m_bits.finish() : m_bits.takeBytes())) return false;
        }
        return !piece.isLast || finishLarge(place, source);
    }

    bool writeWhole(size_t place, LzhPiece&& piece) {
        std::string data = piece.bits.finish();
        // No bits means that the file was to be stored or is empty. Equal size counts as no gain:
        // 100 bytes packed into 100 are stored.
        if (data.empty() || data.size() >= piece.length) {  // packing does not pay
            data = std::move(piece.plain);
            m_header.method = idOf(LzhMethod::Stored);
        }
        m_header.packedSize = data.size();
        ++m_next;
        added(*m_members[place].fresh, data.size());
        return m_file.write(MakeLzhHeader(m_header) + data);
    }

    bool finishLarge(size_t place, const LzhSource& source) {
        m_header.packedSize = m_file.position() - m_dataAt;
        if (m_header.packedSize >= m_header.size && source.method != LzhMethod::Stored) {
            std::error_code reason;
            // A reason means that the source could not be read, which costs this file alone.
            // Without one, writing failed or the user cancelled, and the whole job ends.
            if (!store(source, reason)) return reason ? giveUp(place, source.path, reason) : false;
        }
        ++m_next;
        added(*m_members[place].fresh, m_header.packedSize);
        // Written over the provisional header, so it must have the same length, or it would run
        // into the data or leave a gap.
        return m_file.writeAt(m_headerAt, MakeLzhHeader(m_header));
    }

    // Packing did not pay: the file goes in as it is.
    bool store(const LzhSource& source, std::error_code& reason) {
        // Drops the packed data but keeps the header's place. The checksum starts again from 0,
        // because the file is read anew and may differ from what was packed.
        if (!m_file.rewind(m_dataAt)) return false;
        const Descriptor plain(open(source.path.c_str(), O_RDONLY | O_CLOEXEC));
        std::string room(1 << 20, '\0');
        m_header.crc = 0;
        for (uint64_t at = 0; at < m_header.size; at += room.size()) {
            // The buffer only ever shrinks, at the last turn: 2.5 MiB are read as 1, 1 and 0.5.
            room.resize(std::min<uint64_t>(room.size(), m_header.size - at));
            if (!plain || !ReadAt(plain.get(), at, room.data(), room.size())) {
                reason = std::make_error_code(std::errc::io_error);
                return false;
            }
            m_header.crc = Crc16(m_header.crc, room);
            if (m_run.cancelledLately() || !m_file.write(room)) return false;
        }
        // m_isTold keeps the same file from being reported twice.
        if (!m_isTold && IsChanged(plain.get(), source.size, source.writeTime))
            m_run.failed(source.path, SourceChangedText);
        m_header.method = idOf(LzhMethod::Stored);
        m_header.packedSize = m_header.size;
        return true;
    }

    // Nothing of the file stays, and what it was to replace does.
    bool giveUp(size_t place, const std::string& source, const std::error_code& reason) {
        m_run.failed(source, SystemErrorText(reason));
        m_failed = true;
        ++m_next;
        // When the trouble came with the first piece nothing has been written yet, and there is
        // nothing to take back.
        if (m_file.position() != m_headerAt && !m_file.rewind(m_headerAt)) return false;
        const LzhMember& member = m_members[place];
        // The old member returns to its place, followed by the other old ones that the new file
        // would have replaced along with it.
        return (!member.old || keep(member)) &&
               std::ranges::all_of(member.namesakes, [&](const LzhHeader* old) { return keep({.old = old}); });
    }

    int finishEmpty() {
        // Without an old archive nothing is to be deleted.
        if (!m_old) return m_run.outcome();  // no source could be read
        m_run.log("\nDeleted '" + m_run.command.archive + "'");
        return m_file.removeOld();
    }

    EngineRun& m_run;
    const LzhArchive* const m_old;
    const std::vector<LzhMember>& m_members;
    NewArchiveFile m_file;
    LzhMethod m_packing;
    std::string m_stored;  // patterns of names
    uint8_t m_level;
    int m_oldPage;                 // 0: UTF-8
    std::vector<size_t> m_places;  // of the sources in `members`
    // m_kept counts the members in the new file, old and new; 0 at the end means that the archive
    // goes.
    size_t m_next = 0, m_kept = 0;
    bool m_changes;  // else the old archive stays
    FileTime m_newest = NoTime;

    // The member that is being packed.
    LzhHeader m_header;
    LzhBitString m_bits;
    // Where the current member's header and data begin in the new file, for going back to them.
    uint64_t m_headerAt = 0, m_dataAt = 0;
    bool m_failed = false;
    bool m_isTold = false;  // that it was written to meanwhile
};

}  // namespace

int WriteLzh(EngineRun& run, LzhArchive* old, const std::vector<LzhMember>& members) {
    return Writer(run, old, members).all();
}
