/*
 * Decides whether a change to an archive would break a checksum or a signature, and what the user
 * is told. ProtectionOf asks first for the self-extractor's own CRC, which the setting does not
 * override, then for a signature, which counts only while the profile value is not 0. Cabinets are
 * judged by their header, programs by the certificate size in theirs.
 */
#include "common/archives/protection.h"

#include <fcntl.h>
#include <unistd.h>

#include "common/archives/cabinet_header.h"
#include "common/archives/program_file.h"
#include "common/base/descriptor.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

// Twenty reserved bytes hold a signature's place and size.
bool hasSignature(const CabinetHeader& header) {
    // A byte other than 0 among bytes 8 to 11 counts. With zeros up to the end the search gives
    // npos, which is far above 12.
    return header.reserved.size() == 20 && header.reserved.find_first_not_of('\0', 8) < 12;
}

std::string crcCheckedText(ArchiveTypeCode type) {
    const char* name = type == ArchiveTypeCode::Lzh ? "LHA" : type == ArchiveTypeCode::Zip ? "ZIP" : "CAB";
    return FormatText(Str::CrcCheckedSelfExtractorNotEditable, name[0], name[1], name[2]);
}

}  // namespace

bool HasSignature(const ArcFile& file) {
    const std::optional<CabinetHeader> cabinet = CabinetHeaderOf(file);
    if (cabinet && hasSignature(*cabinet)) return true;
    if (file.container != ArcFile::SelfExtractor && file.headerKind != SevenZipFormatId::Pe) return false;
    const Descriptor opened(open(file.path.c_str(), O_RDONLY | O_CLOEXEC));
    // A file that cannot be opened counts as unsigned.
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
    const std::optional<CabinetHeader> cabinet = CabinetHeaderOf(file);
    return cabinet && cabinet->isVolume;
}
