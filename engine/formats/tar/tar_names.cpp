#include "engine/formats/tar/tar_names.h"

#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/formats/tar/tar_archive.h"
#include "engine/formats/tar/tar_reader.h"
#include "engine/frontend/tidy_path.h"

TarNames::TarNames(EngineRun& run)
    : run(run),
      coding(static_cast<int>(GetProfileInt({"Tar32", "CodePage"}))),
      compose(GetProfileInt({"Option", "NfdToNfc"})),
      skipMac(GetProfileInt({"Option", "SkipMacRes"}) && !run.has("--all")) {}

// The names follow one another in a stream. So they are looked through only when the first ones do not tell.
void TarNames::judge(std::string_view first) {
    constexpr int utf8 = 65001;
    isJudged = true;
    coding.look(first);
    if (!coding.isSettled()) {
        TarArchive again(run);
        if (!again.open(false)) return;
        TarReader reader(again.stream());
        for (TarEntry entry; !coding.isSettled() && !run.cancelledLately() && reader.next(entry);)
            coding.look(entry.name);
    }
    if (coding.prefersPage() && coding.codePage() == utf8)
        coding.useCodePage(ChooseNameCodePage(&run, run.command.archive, coding));
}

std::string TarNames::text(std::string_view bytes) {
    if (IsAscii(bytes)) return std::string(bytes);
    if (!isJudged) judge(bytes);
    std::optional<std::string> name = coding.read(bytes);
    if (!name) {
        coding.look(bytes);
        coding.useCodePage(ChooseNameCodePage(&run, run.command.archive, coding));
        name = coding.read(bytes);
    }
    return compose ? NfdToNfcName(name.value_or(std::string(bytes)), true) : name.value_or(std::string(bytes));
}

std::string TarNames::path(std::string_view bytes) {
    const std::string path = TidyPath(text(bytes));
    return path == ".." ? "" : path;
}

bool TarNames::isLeftOut(const TarEntry& entry, std::string_view path) const {
    return skipMac && (entry.isMacCompanion || IsMacCompanion(path));
}
