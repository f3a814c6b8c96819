// The formats that the save dialogs offer.

#include "app/core/file_dialogs.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

namespace {

// One row for each way to compress a tar. Both extensions are the same where there is no short
// form, as for TAR and TAR-ZST.
struct TarFormat {
    const char *title, *shortExtension, *longExtension;
    TarArchiveKind kind;
};
constexpr TarFormat tarFormats[] = {
    {"TAR", "tar", "tar", TarArchiveKind::Tar},
    {"TAR-GZ", "tgz", "tar.gz", TarArchiveKind::TarGz},
    {"TAR-BZ2", "tbz", "tar.bz2", TarArchiveKind::TarBz2},
    {"TAR-LZMA", "tlz", "tar.lzma", TarArchiveKind::TarLzma},
    {"TAR-XZ", "txz", "tar.xz", TarArchiveKind::TarXz},
    {"TAR-ZST", "tar.zst", "tar.zst", TarArchiveKind::TarZst},
};

}  // namespace

// The current format comes first, then the others in a fixed order. A ZIP gets itself, three plain
// formats and six kinds of tar, so ten choices, or eleven with RAR.
std::vector<FormatChoice> ArchiveFormatChoices(ArchiveTypeCode current, TarArchiveKind kind, const QString& extension) {
    const bool isTar = current == ArchiveTypeCode::Tar;
    std::vector<FormatChoice> choices = {{"現在の形式", extension, KeepFormat}};
    const std::pair<ArchiveTypeCode, const char*> plain[] = {{ArchiveTypeCode::Lzh, "lzh"},
                                                             {ArchiveTypeCode::Zip, "zip"},
                                                             {ArchiveTypeCode::SevenZip, "7z"},
                                                             {ArchiveTypeCode::Cab, "cab"}};
    for (const auto& [type, ending] : plain) {
        // The first choice already stands for the current type.
        if (type != current) choices.push_back({QString(ending).toUpper(), ending, FormatValue(type)});
    }
    // Anything but 0 offers "tar.gz" where 0 offers "tgz".
    const bool longNames = GetProfileInt({"Tar32", "TarExt"}) != 0;
    for (const TarFormat& format : tarFormats) {
        // `kind` counts only for a tar; for other archives all six rows are offered.
        if (isTar && format.kind == kind) continue;
        choices.push_back({format.title, longNames ? format.longExtension : format.shortExtension,
                           FormatValue(ArchiveTypeCode::Tar, format.kind)});
    }
    // RAR depends on a program that may not be installed.
    if (current != ArchiveTypeCode::Rar && FindArcLibrary("RAR.EXE")) {
        choices.push_back({"RAR", "rar", FormatValue(ArchiveTypeCode::Rar)});
    }
    return choices;
}
