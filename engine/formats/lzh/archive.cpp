#include "engine/formats/lzh/archive.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/bytes.h"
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

}  // namespace

bool LzhArchive::open(const std::string& path, std::error_code& reason) {
    archive.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!archive || fstat(archive.get(), &status) != 0) {
        reason = {errno, std::generic_category()};
        return false;
    }
    length = static_cast<uint64_t>(status.st_size);
    written = WriteTimeOf(status);
    return true;
}

bool LzhArchive::start(uint64_t begin) {
    first = at = begin;
    return looksLikeHeader(bytesAt(begin, shortestHeader)) || (begin == 0 && length <= 1);
}

void LzhArchive::judgeNames(EngineRun& run) {
    names.unmarked = [this, &run, isJudged = false](std::string_view) mutable {
        if (!std::exchange(isJudged, true)) names.coding = judgedNames(run);
    };
}

// By a walk of its own, which only archives with such names need.
NameCoding LzhArchive::judgedNames(EngineRun& run) const {
    return JudgeNames(run.command.archive, &run, [&](const auto& look) {
        LzhArchive again;
        std::error_code reason;
        if (!again.open(run.command.archive, reason) || !again.start(first)) return;
        again.names.unmarked = look;
        for (LzhHeader header; again.next(header) && !run.cancelledLately();) continue;
    });
}

// Neighbouring headers are read together; behind large members one small read is enough.
std::string_view LzhArchive::bytesAt(uint64_t place, size_t wanted) {
    if (place >= length) return {};
    wanted = static_cast<size_t>(std::min<uint64_t>(wanted, length - place));
    if (place < blockAt || place + wanted > blockAt + block.size()) {
        const bool isNear = place >= blockAt && place - blockAt <= 2 * largeBlock;
        const size_t size = std::max(wanted, isNear ? largeBlock : smallBlock);
        block.resize(static_cast<size_t>(std::min<uint64_t>(size, length - place)));
        blockAt = place;
        if (!ReadAt(archive.get(), place, block.data(), block.size())) {
            block.clear();
            return {};
        }
    }
    return std::string_view(block).substr(static_cast<size_t>(place - blockAt), wanted);
}

size_t LzhArchive::headerLength() {
    const std::string_view head = bytesAt(at, 32);
    const uint8_t level = static_cast<uint8_t>(head[20]);
    size_t size = ByteReader(head).u16();
    if (level == 3) {
        if (size != 4) return 0;
        size = ByteReader(head.substr(std::min<size_t>(24, head.size()))).u32();
    } else if (level < 2) {
        size = static_cast<uint8_t>(head[0]) + size_t{2};
    }
    if (level == 2 && head.size() > 23 && head[23] == 'K') {  // OS-9's archiver forgot the size's own two bytes
        const std::string_view last = bytesAt(at + size - 2, 4);
        if (last.size() == 4 && last.substr(0, 2) != "\0\0"sv && last.substr(2) == "\0\0"sv) return size + 2;
    }
    if (level != 1) return size;
    while (size <= longestHeader) {  // each extended header ends with the size of the next
        const uint16_t next = ByteReader(bytesAt(at + size - 2, 2)).u16();
        if (next <= 2) break;
        size += next;
    }
    return size;
}

bool LzhArchive::finish(End how) {
    ending = how;
    return false;
}

bool LzhArchive::next(LzhHeader& header) {
    if (at > length) return finish(End::Cut);
    const std::string_view head = bytesAt(at, shortestHeader);
    if (head.empty() || head[0] == 0) return finish(at < length && head.empty() ? End::Damaged : End::Marked);
    if (!looksLikeHeader(head)) return finish(at == first ? End::Damaged : End::Unmarked);
    const size_t size = headerLength();
    if (size > longestHeader) return finish(End::Damaged);
    const std::string_view bytes = bytesAt(at, size);
    if (bytes.size() < size) return finish(End::Cut);
    switch (ParseLzhHeader(bytes, names, header)) {
        case LzhHeaderState::Damaged:
            return finish(End::Damaged);
        case LzhHeaderState::Unsupported:
            return finish(End::Unsupported);
        case LzhHeaderState::Suspicious:
            return finish(End::Suspicious);
        case LzhHeaderState::Good:
            break;
    }
    header.at = at;
    header.dataAt = at + size;
    if (header.packedSize > INT64_MAX - header.dataAt) return finish(End::Damaged);
    at = header.end();
    return true;
}

std::string LzhArchive::endText() const {
    switch (ending) {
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
