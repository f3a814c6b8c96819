#include "engine/formats/lzh/archive.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/bytes.h"
#include "common/archives/program_file.h"
#include "common/archives/volumes.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/frontend/run.h"

using namespace std::string_view_literals;

namespace {

constexpr size_t smallBlock = 4096, largeBlock = 64 * 1024;
constexpr size_t shortestHeader = 21, longestHeader = 1024 * 1024;

bool looksLikeHeader(std::string_view head) {
    return head.size() >= shortestHeader && head[2] == '-' && head[6] == '-' && static_cast<uint8_t>(head[20]) <= 3;
}

// The last bytes of a file that ends within a header, as far as they tell its method.
bool looksLikeCutHeader(std::string_view rest) {
    return rest.size() > 2 && rest[2] == '-' && (rest.size() <= 6 || rest[6] == '-');
}

}  // namespace

bool LzhArchive::open(const std::string& path, std::error_code& reason) {
    m_archive.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!m_archive || fstat(m_archive.get(), &status) != 0) {
        reason = {errno, std::generic_category()};
        return false;
    }
    m_length = static_cast<uint64_t>(status.st_size);
    m_written = WriteTimeOf(status);
    m_path = path;
    return true;
}

bool LzhArchive::start(uint64_t begin) {
    m_first = m_at = m_searchFrom = begin;
    if (const auto program = begin ? ReadPeInfo(m_archive.get()) : std::nullopt; program) {
        if (program->certificateOffset > begin) m_length = std::min<uint64_t>(m_length, program->certificateOffset);
    }
    LzhHeader header;
    if (looksLikeHeader(bytesAt(begin, shortestHeader)) || (begin == 0 && m_length <= 1)) return true;
    const bool isFound = findNext(header);
    m_at = m_searchFrom = begin;
    return isFound;
}

void LzhArchive::judgeNames(EngineRun& run) {
    m_names.unmarked = [this, &run, isJudged = false](std::string_view) mutable {
        if (!std::exchange(isJudged, true)) m_names.coding = judgedNames(run);
    };
}

// By a walk of its own, which only archives with such names need.
NameCoding LzhArchive::judgedNames(EngineRun& run) const {
    return JudgeNames(run.command.archive, &run, [&](const auto& look) {
        LzhArchive again;
        std::error_code reason;
        if (!again.open(run.command.archive, reason) || !again.start(m_first)) return;
        again.m_names.unmarked = look;
        for (LzhHeader header; again.next(header) && !run.cancelledLately();) continue;
    });
}

// Neighbouring headers are read together; behind large members one small read is enough. A bad sector takes a disk
// seconds each time, so what stands in front of it is kept.
std::string_view LzhArchive::bytesAt(uint64_t place, size_t wanted) {
    if (place >= m_length) return {};
    wanted = static_cast<size_t>(std::min<uint64_t>(wanted, m_length - place));
    if (place < m_blockAt || place + wanted > m_blockAt + m_block.size()) {
        const bool isNear = place >= m_blockAt && place - m_blockAt <= 2 * largeBlock;
        const size_t size = std::min<uint64_t>(std::max(wanted, isNear ? largeBlock : smallBlock), m_length - place);
        m_block.resize(size);
        m_blockAt = place;
        size_t got = ReadUpTo(m_archive.get(), place, m_block.data(), size);
        if (got == 0 && size > wanted) got = ReadUpTo(m_archive.get(), place, m_block.data(), wanted);
        m_block.resize(got);
        if (got < wanted) return {};
    }
    return std::string_view(m_block).substr(static_cast<size_t>(place - m_blockAt), wanted);
}

size_t LzhArchive::headerLength(uint64_t place) {
    const std::string_view head = bytesAt(place, 32);
    if (head.size() < shortestHeader) return 0;  // the rest is unreadable
    const uint8_t level = static_cast<uint8_t>(head[20]);
    size_t size = ByteReader(head).u16();
    if (level == 3) {
        if (size != 4) return 0;
        size = ByteReader(head.substr(std::min<size_t>(24, head.size()))).u32();
    } else if (level < 2) {
        size = static_cast<uint8_t>(head[0]) + size_t{2};
    }
    if (level == 2 && head.size() > 23 && head[23] == 'K') {  // OS-9's archiver forgot the size's own two bytes
        const std::string_view last = bytesAt(place + size - 2, 4);
        if (last.size() == 4 && last.substr(0, 2) != "\0\0"sv && last.substr(2) == "\0\0"sv) return size + 2;
    }
    if (level != 1) return size;
    while (size <= longestHeader) {  // each extended header ends with the size of the next
        const uint16_t next = ByteReader(bytesAt(place + size - 2, 2)).u16();
        if (next <= 2) break;
        size += next;
    }
    return size;
}

std::optional<LzhArchive::End> LzhArchive::endAt(uint64_t place) {
    if (place > m_length) return End::Cut;
    if (place == m_length) return End::Unmarked;
    if (looksLikeHeader(bytesAt(place, shortestHeader))) return std::nullopt;  // what follows may be unreadable
    std::string_view rest = bytesAt(place, largeBlock);
    if (rest.empty()) return End::Damaged;
    const bool isMarked = rest[0] == 0;
    const End end = isMarked ? End::Marked : End::Unmarked;
    if (m_length - place <= shortestHeader) return looksLikeCutHeader(rest) ? End::Cut : end;
    const char filler = rest[isMarked];
    const uint64_t zeros = place;
    for (place += isMarked; place < m_length; place += rest.size()) {
        rest = bytesAt(place, largeBlock);
        if (rest.empty()) return End::Damaged;
        if (rest.find_first_not_of(filler) == rest.npos) continue;
        const bool mayBeLost = filler == 0 && !beginsWithinSector(zeros);  // zeros may have taken a header's place
        return isMarked && !mayBeLost ? End::Followed : End::Damaged;
    }
    return end;
}

// Whether zeros from there on are no lost sector, which would also have taken the data in front of them. What was
// recovered from a disk goes on with the rest of a cluster and the next file.
bool LzhArchive::beginsWithinSector(uint64_t zeros) {
    constexpr uint64_t sector = 512;
    return zeros % sector != 0 && bytesAt(zeros - 1, 1) != "\0"sv;
}

std::optional<LzhArchive::End> LzhArchive::read(uint64_t place, LzhHeader& header) {
    const size_t size = headerLength(place);
    if (size > longestHeader) return End::Damaged;
    const std::string_view bytes = bytesAt(place, size);
    if (bytes.size() < size) return End::Cut;
    switch (ParseLzhHeader(bytes, m_names, header)) {
        case LzhHeaderState::Damaged:
            return End::Damaged;
        case LzhHeaderState::Unsupported:
            return End::Unsupported;
        case LzhHeaderState::Suspicious:
            return End::Suspicious;
        case LzhHeaderState::Good:
            break;
    }
    header.at = place;
    header.dataAt = place + size;
    if (header.packedSize > INT64_MAX - header.dataAt) return End::Damaged;
    return std::nullopt;
}

// Looks for a sound header with its member behind it. One in the data of a stored member, which may be an archive, too,
// counts only when it goes on beyond that.
bool LzhArchive::findNext(LzhHeader& header) {
    constexpr size_t methodAt = 2, longestUsual = 4096;
    const uint64_t end = m_at;
    std::string piece;
    uint64_t from = m_searchFrom;
    uint64_t unreadable = 0;  // bytes that were given up since the last readable ones: a dead disk is soon passed
    while (from + shortestHeader <= m_length) {
        piece = bytesAt(from, largeBlock);
        const size_t inSector = smallBlock - from % smallBlock;
        if (piece.empty()) piece = m_block;  // up to a bad sector
        if (piece.empty()) piece = bytesAt(from, inSector < shortestHeader ? inSector + smallBlock : inSector);
        if (piece.size() < shortestHeader) {
            const uint64_t next = from + inSector + unreadable / smallBlock * smallBlock;
            unreadable += next - from;
            from = next;
            continue;
        }
        unreadable = 0;
        for (size_t dash = piece.find('-', methodAt); dash != piece.npos; dash = piece.find('-', dash + 1)) {
            const std::string_view start = std::string_view(piece).substr(dash - methodAt);
            if (!looksLikeHeader(start) || LzhMethodOf(start.substr(methodAt, 5)) == LzhMethod::Unknown) continue;
            const uint64_t place = from + dash - methodAt;
            if (headerLength(place) > longestUsual || read(place, header)) continue;
            if (header.end() <= m_length && (!m_mayHoldHeaders || header.end() > end)) return true;
        }
        from += piece.size() - shortestHeader + 1;
    }
    return false;
}

// A stored archive whose own header is lost ends just in front of the next member, with a zero byte. Its members are
// none of this archive: here they would take the place of newer files with their names.
void LzhArchive::leaveInnerArchive(LzhHeader& header) {
    LzhHeader last = header, following;
    const auto follows = [&](uint64_t place) {
        return looksLikeHeader(bytesAt(place, shortestHeader)) && !read(place, following);
    };
    while (follows(last.end())) last = following;
    const bool isMarked = bytesAt(last.end(), 1) == "\0"sv;
    if (isMarked && follows(last.end() + 1) && following.end() <= m_length) header = following;
}

bool LzhArchive::next(LzhHeader& header) {
    std::optional<End> trouble = endAt(m_at);
    const bool isOver = trouble == End::Marked || trouble == End::Unmarked;
    if (!trouble) trouble = read(m_at, header);
    if (trouble && !isOver) {
        const bool isFound = findNext(header);
        if (isFound && trouble != End::Followed) leaveInnerArchive(header);
        if (trouble == End::Followed && isFound) trouble = End::Damaged;
        if (!m_damage) m_damage = trouble;
        if (isFound) trouble.reset();
    }
    if (trouble) {
        // A large one may have been cut into pieces just between two members.
        if (trouble == End::Unmarked && IsCutIntoPieces(m_path)) trouble = End::Cut;
        m_ending = m_damage.value_or(*trouble);
        return false;
    }
    m_at = header.end();
    m_searchFrom = header.dataAt;
    m_mayHoldHeaders = LzhMethodOf(header.method) == LzhMethod::Stored;
    return true;
}

std::string LzhArchive::endText() const {
    switch (m_ending) {
        case End::Damaged:
            return GetText(Str::HeaderBroken);
        case End::Cut:
            return GetText(Str::ArchiveIsBroken);
        case End::Unsupported:
            return GetText(Str::FormatNotSupported);
        case End::Suspicious:
            return GetText(Str::SuspiciousHeader);
        default:
            return {};
    }
}
