#include "app/archiver/may_change.h"

#include <fcntl.h>
#include <unistd.h>

#include "app/archiver/arc.h"
#include "app/archiver/tab.h"
#include "app/core/file_jobs.h"
#include "common/archives/parts.h"
#include "common/archives/program_file.h"
#include "common/base/descriptor.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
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

bool isSigned(const ArcFile& file) {
    if (isCabinet(file) && readCabinet(file).isSigned) return true;
    if (file.container != ArcFile::SelfExtractor) return false;
    const Descriptor opened(open(file.path.c_str(), O_RDONLY | O_CLOEXEC));
    const std::optional<PeInfo> program = opened ? ReadPeInfo(opened.get()) : std::nullopt;
    return program && program->certificateSize != 0;
}

std::optional<std::string> reasonOfKind(const ArcFile& file) {
    if (isWritable(file.type) && file.container == ArcFile::SelfExtractor && !ReadSfxBlock(file))
        return GetText(Str::OnlyOwnSelfExtractorsEditable);
    if (!isWritable(file)) return "'" + file.path + "'\n\nこの形式の書庫は変更できません。";
    if (isCabinet(file) && readCabinet(file).isVolume) return GetText(Str::MultiVolumeCabinetNotEditable);
    if (hasMoreParts(file.path)) return "'" + file.path + "'\n\n分割された書庫は変更できません。";
    return std::nullopt;
}

std::string crcCheckedText(ArchiveTypeCode type) {
    const char* name = type == ArchiveTypeCode::Lzh ? "LHA" : type == ArchiveTypeCode::Zip ? "ZIP" : "CAB";
    return FormatText(Str::CrcCheckedSelfExtractorNotEditable, name[0], name[1], name[2]);
}

}  // namespace

std::optional<std::string> ReasonAgainstChange(const ArcFile& file) {
    if (file.type == ArchiveTypeCode::Ftp || !IsThere(file.path)) return std::nullopt;
    if (!file.isEmpty) {
        if (auto reason = reasonOfKind(file)) return reason;
    }
    std::error_code trouble;
    const Access access = CheckFileWritable(file.path, trouble);
    if (access == Access::ReadOnly) return GetText(Str::ArchiveIsReadOnly);
    if (access == Access::Unreadable) return file.path + "\n\n" + SystemErrorText(trouble);
    const std::optional<SfxBlock> own = file.container == ArcFile::SelfExtractor ? ReadSfxBlock(file) : std::nullopt;
    if (own && own->checksum != 0) return crcCheckedText(file.type);
    if (GetProfileInt({"Option", "NotEditDigSignedArc"}) != 0 && isSigned(file))
        return GetText(Str::SignedArchiveCannotBeChanged);
    return std::nullopt;
}

bool IsSplitArchive(const ArcFile& file) {
    return isCabinet(file) ? readCabinet(file).isVolume : hasMoreParts(file.path);
}

bool CArc::MayChange(const ArcFile& file, ArcOperation& operation) {
    operation.changesArchive = true;
    if (!CheckDll(file.type, &operation)) return false;
    if (const auto reason = ReasonAgainstChange(file)) {
        const bool takesNothing = operation.kind == OperationKind::Add && !isWritable(file.type);
        AppMessageBox(takesNothing ? Tr(Str::CannotAddToFormat) : ToQString(*reason), Box::Warning);
        return false;
    }
    const bool warned = operation.tab && operation.tab->officeWarned;
    if (file.container == ArcFile::Office && !warned) {
        if (AppMessageBox(Str::EditingOfficeFileQuestion, Box::YesNo | Box::Warning | Box::SecondDefault) !=
            Button::Yes)
            return false;
        if (operation.tab) operation.tab->officeWarned = true;
    }
    MakeBackupCopy(file);
    return true;
}
