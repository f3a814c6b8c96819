/*
 * Finds the self-extractor modules that are installed for an archive type and picks one of them.
 * SfxKinds builds the list anew at each call. ChosenSfxKind searches it by module name, then by
 * the number in the settings, and else takes the first, so the order of the lists decides the
 * default. RememberSfxKind writes the number that storedNumber reads back.
 */
#include "app/core/sfx_kinds.h"

#include <QStringList>
#include <algorithm>
#include <fstream>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

// These numbers are stored in the settings, and storedNumber takes ansiStub to arm64Stub as one
// unbroken range for LZH.
constexpr int ansiStub = 1, linuxStub = 2, x64Stub = 3, arm64Stub = 4;
// The Linux stub, 2, is thus 6 in SfxMode.
constexpr int lzhLibraryKinds = 4;  // SfxMode counts them before ours

// A file that cannot be read leaves the two zero bytes in place and so counts as no Windows
// program.
bool isWindowsProgram(const std::filesystem::path& module) {
    std::string head(2, '\0');
    std::ifstream(module, std::ios::binary).read(head.data(), 2);
    return head == "MZ";
}

// The module's name is the family and the ending, as in "budzip64w.exe". The first stub that is
// there becomes the default, so the order of the table matters.
std::vector<SfxKind> ownKinds(ArchiveTypeCode type, const std::string& family) {
    constexpr struct {
        int number;
        const char *ending, *name;
    } stubs[] = {{linuxStub, "w.exe", "Linux"},
                 {x64Stub, "64w.exe", "Windows x64"},
                 {arm64Stub, "arm64w.exe", "ARM64"},
                 {ansiStub, ".exe", "ANSI"}};
    std::vector<SfxKind> kinds;
    for (const auto& stub : stubs) {
        const std::filesystem::path module = GetProgramFolder() / (family + stub.ending);
        if (!IsThere(module)) continue;
        const bool forWindows = isWindowsProgram(module);
        // The "w.exe" module may be a program for either system; its first bytes decide, not its
        // name.
        const QString system = forWindows && stub.number == linuxStub ? "UNICODE" : stub.name;
        kinds.push_back({type, stub.number, ToQString(family).toUpper() + "-SFX [" + system + "]", module, forWindows,
                         stub.number != ansiStub});
    }
    return kinds;
}

// The number is the place in both the table and the translated list, so a module that is not
// installed does not shift the others.
std::vector<SfxKind> sevenZipKinds() {
    constexpr const char* modules[] = {"7zCon.sfx", "7z.sfx", "7zS2.sfx", "7zSD.sfx"};
    constexpr int firstInstaller = 2;
    const QStringList names = Tr(Str::SevenZipSelfExtractorList).split(';');
    std::vector<SfxKind> kinds;
    for (int number = 0; number < std::ssize(modules); ++number) {
        const auto module = FindArcLibrary(modules[number]);
        if (!module) continue;
        const bool forWindows = isWindowsProgram(*module);
        kinds.push_back({ArchiveTypeCode::SevenZip, number, names.value(number) + (forWindows ? "" : " [Linux]"),
                         *module, forWindows, true, number >= firstInstaller});
    }
    return kinds;
}

Setting settingOf(ArchiveTypeCode type) {
    if (type == ArchiveTypeCode::Lzh) return {"Option", "UseBudLha"};
    if (type == ArchiveTypeCode::Zip) return {"Option", "UseBudZip"};
    return type == ArchiveTypeCode::Cab ? Setting("Option", "UseBudCab") : Setting("7-Zip", "SfxModule");
}

// For LZH a number outside 1 to 4 gives way to SfxMode: 7 there means 3, the x64 stub. A result
// that fits no kind leaves ChosenSfxKind with the first.
int64_t storedNumber(ArchiveTypeCode type) {
    const int64_t number = GetProfileInt(settingOf(type));
    const bool saysNothing = type == ArchiveTypeCode::Lzh && (number < ansiStub || number > arm64Stub);
    return saysNothing ? GetProfileInt({"Option", "SfxMode"}) - lzhLibraryKinds : number;
}

}  // namespace

std::vector<SfxKind> SfxKinds(ArchiveTypeCode type) {
    using enum ArchiveTypeCode;
    if (type == Lzh) return ownKinds(Lzh, "budlha");
    if (type == Zip || type == ZipWrite) return ownKinds(Zip, "budzip");
    if (type == Cab || type == CabSfx) return ownKinds(Cab, "budcab");
    if (type == SevenZip) return sevenZipKinds();
    if (type == Rar && FindArcLibrary("RAR.EXE")) return {{.type = Rar, .name = "RAR-SFX [Linux]"}};
    return {};
}

std::optional<SfxKind> ChosenSfxKind(ArchiveTypeCode type, const std::optional<std::string>& moduleName) {
    const std::vector<SfxKind> kinds = SfxKinds(type);
    if (kinds.empty()) return std::nullopt;
    auto found = moduleName ? std::ranges::find(kinds, *moduleName, &SfxKind::moduleName) : kinds.end();
    // The type comes from the list, not from the caller: ZipWrite and CabSfx have become Zip and
    // Cab there, which settingOf knows.
    if (found == kinds.end()) found = std::ranges::find(kinds, storedNumber(kinds[0].type), &SfxKind::number);
    return found == kinds.end() ? kinds.front() : *found;
}

std::optional<SfxKind> SfxKindForName(const SfxKind& chosen, std::string_view fileName) {
    const std::string name = FoldCase(fileName);
    const bool forWindows = name.ends_with(".exe");
    // Only ".exe" and ".run" can change the system. With a Windows kind chosen, "a.run" goes on to
    // look for a Linux one, while "a" or "a.zip" keeps the choice.
    if (chosen.forWindows == forWindows || (!forWindows && !name.ends_with(".run"))) return chosen;
    const std::vector<SfxKind> kinds = SfxKinds(chosen.type);
    const auto other = std::ranges::find(kinds, forWindows, &SfxKind::forWindows);
    return other == kinds.end() ? std::nullopt : std::optional(*other);
}

void RememberSfxKind(const SfxKind& kind) {
    // RAR has no setting of its own; settingOf would return that of 7-Zip, which would be
    // overwritten.
    if (kind.type != ArchiveTypeCode::Rar) WriteProfileInt(settingOf(kind.type), kind.number);
    if (kind.type == ArchiveTypeCode::Lzh) WriteProfileInt({"Option", "SfxMode"}, kind.number + lzhLibraryKinds);
}

bool IsSfxFormat(CompressFormat format) {
    return archiveExtension(format, false) == ".exe";
}

std::string SfxEnding(CompressFormat format, const std::optional<std::string>& moduleName) {
    const std::optional<SfxKind> kind = ChosenSfxKind(archiveType(format), moduleName);
    // Without a module there is no kind to ask, so the format's own extension is used.
    return kind ? kind->ending() : archiveExtension(format, false);
}
