/*
 * Decides which update to offer by comparing version lines from the site with what is installed.
 * FindUpdate asks a PageFetcher for one page after another and stops at the first newer program,
 * so the modules are looked at only when the program is up to date. The two fetchers differ in who
 * reports a failure: the one with a dialog leaves the reason empty, the quiet one hands it back
 * for the caller to show.
 */
#include "app/tools/update/find_update.h"

#include <algorithm>

#include "app/core/application.h"
#include "common/base/places.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/modules/version_info.h"
#include "common/settings/profile.h"

namespace {

struct OwnModule {
    const char *name, *file;  // in version lines, and in the program's folder
    UpdateOffer::Kind kind;
    const char *package, *japanesePackage, *englishPackage;  // its name, and where it lies
};
// The order of the version lines decides which module is offered first, not the order here. The
// three Stubs rows share one package, so an offer for one of them brings the same download.
constexpr OwnModule ownModules[] = {
    {"ZELBOR.DLL", "zelbor.so", UpdateOffer::Engine, "zelbor.so", "others/zelborarm64.exe",
     "others/zelborarm64_en.exe"},
    {"BUDLHA.EXE", "budlhaw.exe", UpdateOffer::Stubs, "bud*.exe", "others/budarc.exe", "others/budarc.exe"},
    {"BUDCAB.EXE", "budcabw.exe", UpdateOffer::Stubs, "bud*.exe", "others/budarc.exe", "others/budarc.exe"},
    {"BUDZIP.EXE", "budzipw.exe", UpdateOffer::Stubs, "bud*.exe", "others/budarc.exe", "others/budarc.exe"},
    {"KAVFTP.DLL", "kavftp.so", UpdateOffer::Ftp, "kav*ftp.so", "kavoro/kavftpdllarm64.exe",
     "kavoro/kavftpdll_en_arm64.exe"},
};

// A missing engine is offered too; the others only replace what is there.
std::optional<UpdateOffer> moduleOffer(const std::string& lines) {
    for (const VersionLine& line : ReadVersionLines(lines)) {
        const auto module =
            std::ranges::find_if(ownModules, [&](const OwnModule& one) { return line.names(one.name); });
        if (module == std::end(ownModules)) continue;
        const auto installed = GetFileVersionText(GetProgramFolder() / module->file);
        // An installed module is skipped when it is as new as the line or newer; one that isn't
        // installed is skipped unless it is the engine.
        if (installed ? CompareVersions(*installed, line.version) >= 0 : module->kind != UpdateOffer::Engine) continue;
        return UpdateOffer{module->kind,
                           WebFolder() + (GetUiLanguage() ? module->japanesePackage : module->englishPackage), line,
                           module->package};
    }
    return std::nullopt;
}

std::optional<VersionLine> newerProgram(const std::string& lines) {
    const std::vector<VersionLine> found = ReadVersionLines(lines);
    // Only the first line counts, and an equal version is not newer.
    if (found.empty() || CompareVersions(RunningVersion(), found.front().version) >= 0) return std::nullopt;
    return found.front();
}

UpdateFinding programOffer(UpdateOffer::Kind kind, const VersionLine& line) {
    // Without a file name or size there is nothing to download, so this is a failure and not an
    // "up to date".
    if (line.file.empty() || line.size == 0) return {.reason = GetText(Str::NoUpdateInfo)};
    return {true, UpdateOffer{kind, WebFolder() + (kind == UpdateOffer::Beta ? "kavoro/beta/" : "kavoro/") + line.file,
                              line, "kavoro"}};
}

// The buffer serves both ways: the page's name goes in, and the page or the reason of a failure
// comes back in its place. The rest is filled with zeros.
std::string bufferNaming(const char* page) {
    std::string buffer = page;
    buffer.resize(VersionPage::Room);
    return buffer;
}

}  // namespace

std::string RunningVersion() {
    return GetFileVersionText("/proc/self/exe").value_or(FromQString(CKAVOROApp::version()));
}

QString UpdateOffer::question() const {
    if (!isProgram())
        return Tr(kind == Engine ? Str::UpdateZelborQuestion
                  : kind == Ftp  ? Str::UpdateFtpModuleQuestion
                                 : Str::UpdateStubsQuestion);
    const char* mark = kind == Release ? "" : GetUiLanguage() ? "(BETA)" : "(BETA) ";
    // Only the text shows 10.00; the line in the offer keeps 9.99.
    return Tr(Str::NewVersionQuestion, mark, RunningVersion(), line.version == "9.99" ? "10.00" : line.version);
}

PageFetcher FetcherWithDialog(const UpdateModule& module, QWidget* owner) {
    return [module, owner](const char* page, std::string&) -> std::optional<std::string> {
        std::string buffer = bufferNaming(page);
        if (module.check(owner, buffer.data(), VersionPage::Room) != 1) return std::nullopt;
        return buffer.c_str();
    };
}

PageFetcher QuietFetcher(const UpdateModule& module, const std::atomic<bool>* stop) {
    // The pointer is kept, not the flag, so the flag must outlive the fetcher.
    return [module, stop](const char* page, std::string& reason) -> std::optional<std::string> {
        std::string buffer = bufferNaming(page);
        if (module.checkQuietly(buffer.data(), VersionPage::Room, stop) == 1) return buffer.c_str();
        reason = buffer.c_str();
        return std::nullopt;
    };
}

UpdateFinding FindUpdate(const PageFetcher& fetch) {
    UpdateFinding failure;
    // A page that isn't wanted gives an empty text, which counts as fetched; only a failed fetch
    // gives nothing and ends the search.
    const auto fetchIf = [&](bool wanted, const char* page) { return wanted ? fetch(page, failure.reason) : ""; };
    const auto release = fetchIf(true, VersionPage::Release);
    if (!release) return failure;
    if (ReadVersionLines(*release).empty()) return {.reason = GetText(Str::NoUpdateInfo)};
    const auto beta = fetchIf(GetProfileInt({"Freshkit", "CheckSubVersion"}) != 0, VersionPage::Beta);
    if (!beta) return failure;
    // A newer beta wins even when the release is newer still.
    if (const auto line = newerProgram(*beta)) return programOffer(UpdateOffer::Beta, *line);
    if (const auto line = newerProgram(*release)) return programOffer(UpdateOffer::Release, *line);

    const auto modules = fetchIf(true, VersionPage::Modules);
    // Without the modules page this stays empty too, so the one test of ftp below covers both
    // fetches.
    const auto ftp = modules ? fetchIf(FindArcLibrary("KAVFTP.DLL").has_value(), VersionPage::Ftp) : std::nullopt;
    return ftp ? UpdateFinding{true, moduleOffer(*modules + *ftp)} : failure;
}
