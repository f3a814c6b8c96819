// The formats that the save dialogs offer.

#include "app/core/file_dialogs.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

namespace {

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
    {"TAR-ZST", "tar.zst", "tar.zst", TarArchiveKind::Zst},
};

constexpr int sfxValue(int method, int mode) {
    return method | (mode << 16);
}

// "BUDZIP-SFX [ANSI]" and its kin: a module beside the program for each kind of Windows.
void addBudSfx(SfxChoiceList& list, const QString& name, int firstMode) {
    const std::pair<const char*, const char*> kinds[] = {
        {"ANSI", ".exe"}, {"UNICODE", "w.exe"}, {"x64", "64w.exe"}, {"ARM64", "arm64w.exe"}};
    for (int i = 0; i < 4; ++i) {
        const auto& [kind, ending] = kinds[i];
        if (!IsThere(GetProgramFolder() / FromQString(name.toLower() + ending))) continue;
        list.choices.push_back({name + "-SFX [" + kind + "]", "exe", sfxValue(i, i + firstMode)});
    }
}

constexpr const char* sevenZipModules[] = {"7zCon.sfx", "7z.sfx", "7zS2.sfx", "7zSD.sfx"};

void addSevenZipSfx(SfxChoiceList& list) {
    const QStringList names = Tr(Str::SevenZipSelfExtractorList).split(';', Qt::SkipEmptyParts);
    const int64_t wanted = GetProfileInt({"7-Zip", "SfxModule"});
    for (int i = 0; i < 4; ++i) {
        if (!FindArcLibrary(sevenZipModules[i])) continue;
        if (i == wanted) list.preselected = static_cast<int>(list.choices.size());
        list.choices.push_back({names.value(i), "exe", sfxValue(0, i + 1)});
    }
}

}  // namespace

std::vector<FormatChoice> ArchiveFormatChoices(ArchiveTypeCode current, TarArchiveKind kind, const QString& extension) {
    const bool isTar = current == ArchiveTypeCode::Tar;
    std::vector<FormatChoice> choices = {{"現在の形式", extension, KeepFormat}};
    const std::pair<ArchiveTypeCode, const char*> plain[] = {{ArchiveTypeCode::Lzh, "lzh"},
                                                             {ArchiveTypeCode::Zip, "zip"},
                                                             {ArchiveTypeCode::SevenZip, "7z"},
                                                             {ArchiveTypeCode::Cab, "cab"}};
    for (const auto& [type, ending] : plain) {
        if (type != current) choices.push_back({QString(ending).toUpper(), ending, FormatValue(type)});
    }
    const bool longNames = GetProfileInt({"Tar32", "TarExt"}) != 0;
    for (const TarFormat& format : tarFormats) {
        const bool same =
            isTar && (format.kind == kind || (format.kind == TarArchiveKind::Zst && kind == TarArchiveKind::TarZst));
        if (same) continue;
        choices.push_back({format.title, longNames ? format.longExtension : format.shortExtension,
                           FormatValue(ArchiveTypeCode::Tar, format.kind)});
    }
    if (current != ArchiveTypeCode::Rar && FindArcLibrary("RAR.EXE")) {
        choices.push_back({"RAR", "rar", FormatValue(ArchiveTypeCode::Rar)});
    }
    return choices;
}

SfxChoiceList SfxChoices(ArchiveTypeCode type) {
    SfxChoiceList list;
    if (type == ArchiveTypeCode::Lzh) addBudSfx(list, "BUDLHA", 5);
    if (type == ArchiveTypeCode::Zip) addBudSfx(list, "BUDZIP", 0);
    if (type == ArchiveTypeCode::Cab) addBudSfx(list, "BUDCAB", 1);
    if (type == ArchiveTypeCode::SevenZip) addSevenZipSfx(list);
    if (type == ArchiveTypeCode::Rar && FindArcLibrary("RAR.EXE"))
        list.choices.push_back({"WinRAR-SFX", "exe", sfxValue(0, 0)});
    return list;
}

std::string SevenZipSfxModule(int mode) {
    return sevenZipModules[mode >= 1 && mode <= 4 ? mode - 1 : 0];
}
