#include <algorithm>

#include "common/archives/carried_archives.h"
#include "common/archives/probe_parts.h"
#include "common/archives/sfx_settings.h"

namespace {

struct Program {
    bool isLibrary = false;
    uint64_t end = 0;
};

bool isElf(Bytes head) {
    return head.at(0) == 0x7F && head.has(1, "ELF");
}

// A reader for both byte orders and both widths of ELF.
class ElfHeader {
public:
    explicit ElfHeader(Bytes head) : m_head(head), m_wide(head.at(4) == 2), m_swapped(head.at(5) == 2) {}

    Program program() const {
        constexpr uint32_t SharedObject = 3, Interpreter = 3;
        Program found;
        bool interpreted = false;
        const uint64_t segments = address(m_wide ? 32 : 28), sections = address(m_wide ? 40 : 32);
        const size_t counts = m_wide ? 54 : 42;
        found.end = sections + value(counts + 4, 2) * value(counts + 6, 2);
        for (uint64_t i = 0; i < value(counts + 2, 2); ++i) {
            const uint64_t segment = segments + i * value(counts, 2);
            if (segments > m_head.size() || segment > m_head.size()) break;
            interpreted |= value(segment, 4) == Interpreter;
            const uint64_t end = address(segment + (m_wide ? 8 : 4)) + address(segment + (m_wide ? 32 : 16));
            found.end = std::max(found.end, end);
        }
        found.isLibrary = value(16, 2) == SharedObject && !interpreted;
        return found;
    }

private:
    uint64_t address(uint64_t offset) const { return value(offset, m_wide ? 8 : 4); }
    uint64_t value(uint64_t offset, size_t width) const {
        uint64_t number = 0;
        for (size_t i = 0; i < width; ++i) number = number << 8 | m_head.at(offset + (m_swapped ? i : width - 1 - i));
        return number;
    }

    Bytes m_head;
    bool m_wide, m_swapped;
};

std::optional<Program> programOf(Bytes head) {
    if (const auto info = peInfo(head)) return Program{info->isLibrary, info->end};
    if (isElf(head)) return ElfHeader(head).program();
    return {};
}

// Programs that Kavoro has built say what they carry.
std::optional<Finding> behindOwnStub(const ProbedFile& file, uint64_t end) {
    const std::string bytes = file.read(end, WideSfxBlockSize);
    const Bytes block(bytes);
    const auto settings = sfxBlock(block);
    if (!settings) return {};
    Finding found;
    found.offset = end + (settings->wide ? WideSfxBlockSize : SfxBlockSize);
    if (found.offset >= file.size()) return {};
    found.type = block.has(3, "LHA")   ? ArchiveTypeCode::Lzh
                 : block.has(3, "ZIP") ? ArchiveTypeCode::Zip
                                       : ArchiveTypeCode::CabSfx;
    return found;
}

// The setup programs that Windows itself makes have their cabinet within, as the resource "CABINET".
std::optional<Finding> cabinetAmongResources(const ProbedFile& file) {
    constexpr size_t namesLength = 16 * 1024;
    constexpr std::string_view name("\7\0C\0A\0B\0I\0N\0E\0T\0", 16);  // behind its length
    const auto info = peInfo(file.head());
    if (!info || !info->resources) return {};
    if (file.read(info->resources, namesLength).find(name) == std::string::npos) return {};
    std::optional<Finding> found = findArchiveMark(file, info->resources);
    return found && found->type == ArchiveTypeCode::Cab ? found : std::nullopt;
}

// Behind the last byte that DOS loads of a program.
uint64_t endOfDosProgram(Bytes head) {
    constexpr uint64_t page = 512;
    const uint64_t pages = head.u16(4), inLast = head.u16(2);
    return head.starts("MZ") && pages ? (pages - (inLast ? 1 : 0)) * page + inLast : 0;
}

// `behindProgram`: where a ZIP that lost its end, and with it its directory, still begins.
std::optional<Finding> carriedFrom(const ProbedFile& file, uint64_t begin, uint64_t behindProgram) {
    const std::optional<ZipPlace> zip = findZipFromEnd(file);
    if (!zip && behindProgram && file.read(behindProgram, 4) == "PK\3\4")
        return Finding{ArchiveTypeCode::Zip, TarArchiveKind::Unknown, SevenZipFormatId::None, behindProgram};
    const auto asFinding = [&zip] {
        return Finding{ArchiveTypeCode::Zip, TarArchiveKind::Unknown, SevenZipFormatId::None, zip->begin};
    };
    if (zip && zip->endsFile) return asFinding();
    // A ZIP somewhere before the end may be a file that another archive holds.
    std::optional<Finding> other = findArchiveMark(file, begin);
    if (zip && (!other || zip->begin < other->offset)) return asFinding();
    return other;
}

}  // namespace

std::optional<Finding> programItself(Bytes head) {
    const auto found = [](SevenZipFormatId format) {
        return Finding{ArchiveTypeCode::SevenZip, TarArchiveKind::Unknown, format};
    };
    if (peInfo(head)) return found(SevenZipFormatId::Pe);
    if (isElf(head)) return found(SevenZipFormatId::Elf);
    return {};
}

std::optional<Finding> archiveInProgram(const ProbedFile& file) {
    const std::optional<Program> program = programOf(file.head());
    if (!program || program->isLibrary) return {};
    if (auto own = behindOwnStub(file, program->end)) return own;
    // An AppImage has a whole file system there, of which an archive is only one file.
    if (file.read(program->end, 4) == "hsqs") return {};
    std::optional<Finding> found = carriedFrom(file, program->end, program->end);
    // Behind a program stands what somebody has put there; within it, a ZIP may be a file of the cabinet.
    if (!found || found->offset < program->end) {
        if (auto cabinet = cabinetAmongResources(file)) found = cabinet;
    }
    if (found && found->type == ArchiveTypeCode::Cab) found->type = ArchiveTypeCode::CabSfx;
    return found;
}

std::optional<Finding> archiveBehindSomething(const ProbedFile& file) {
    return carriedFrom(file, 0, endOfDosProgram(file.head()));
}
