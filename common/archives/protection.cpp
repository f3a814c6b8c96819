#include "common/archives/protection.h"

#include <fcntl.h>
#include <unistd.h>

#include "common/archives/program_file.h"
#include "common/base/descriptor.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

bool isCabinet(const ArcFile& file) {
    return file.type == ArchiveTypeCode::Cab || file.type == ArchiveTypeCode::CabSfx;
}

// What a cabinet's header tells: whether it continues another one or goes on there, and whether it is signed.
struct CabinetFacts {
    bool isVolume = false, isSigned = false;
};
CabinetFacts readCabinet(const ArcFile& file) {
    constexpr uint8_t previous = 1, next = 2, reserve = 4;
    const Descriptor opened(open(file.path.c_str(), O_RDONLY | O_CLOEXEC));
    uint8_t header[60] = {};
    if (!opened || pread(opened.get(), header, sizeof header, static_cast<off_t>(file.dataOffset)) != sizeof header)
        return {};
    // A signature's place and size stand in twenty reserved bytes.
    const bool hasPlace = header[30] & reserve && header[36] == 20 && header[37] == 0;
    const bool hasSize = header[48] || header[49] || header[50] || header[51];
    return {(header[30] & (previous | next)) != 0, hasPlace && hasSize};
}

std::string crcCheckedText(ArchiveTypeCode type) {
    const char* name = type == ArchiveTypeCode::Lzh ? "LHA" : type == ArchiveTypeCode::Zip ? "ZIP" : "CAB";
    return FormatText(Str::CrcCheckedSelfExtractorNotEditable, name[0], name[1], name[2]);
}

}  // namespace

bool HasSignature(const ArcFile& file) {
    if (isCabinet(file) && readCabinet(file).isSigned) return true;
    if (file.container != ArcFile::SelfExtractor && file.headerKind != SevenZipFormatId::Pe) return false;
    const Descriptor opened(open(file.path.c_str(), O_RDONLY | O_CLOEXEC));
    const std::optional<PeInfo> program = opened ? ReadPeInfo(opened.get()) : std::nullopt;
    return program && program->certificateSize != 0;
}

std::optional<std::string> ProtectionOf(const ArcFile& file) {
    const std::optional<SfxBlock> own = ReadSfxBlock(file);
    if (own && own->checksum != 0) return crcCheckedText(file.type);
    if (HasSignature(file) && GetProfileInt({"Option", "NotEditDigSignedArc"}) != 0)
        return GetText(Str::SignedArchiveCannotBeChanged);
    return std::nullopt;
}

bool IsCabinetVolume(const ArcFile& file) {
    return isCabinet(file) && readCabinet(file).isVolume;
}
