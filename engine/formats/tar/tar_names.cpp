#include "engine/formats/tar/tar_names.h"

#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/formats/tar/known_tars.h"
#include "engine/frontend/tidy_path.h"

namespace {

constexpr int utf8Page = 65001;

}  // namespace

TarNames::TarNames(EngineRun& run)
    : run(run),
      codePage(static_cast<int>(GetProfileInt({"Tar32", "CodePage"}))),
      compose(GetProfileInt({"Option", "NfdToNfc"})),
      skipMac(GetProfileInt({"Option", "SkipMacRes"})) {}

std::string TarNames::text(std::string_view bytes) {
    if (IsValidUtf8(bytes)) return compose ? NfdToNfcName(bytes, true) : std::string(bytes);
    bool lossy = codePage == utf8Page;
    std::string decoded = lossy ? "" : DecodeText(bytes, codePage, &lossy);
    if (lossy && !asked) {
        asked = true;
        KnownTar known = FindKnownTar(run.file());
        if (known.codePage < 0) {
            known.codePage = run.codePage(bytes);
            RememberTar(run.file(), known);
        }
        if (known.codePage > 0 && known.codePage != utf8Page) {
            codePage = known.codePage;
            decoded = DecodeText(bytes, codePage, &lossy);
        }
    }
    return lossy ? std::string(bytes) : decoded;  // what no page explains keeps its bytes
}

std::string TarNames::path(std::string_view bytes) {
    const std::string path = TidyPath(text(bytes));
    return path == ".." ? "" : path;
}

bool TarNames::isLeftOut(std::string_view path) const {
    return skipMac && path.ends_with(".DS_Store");
}

bool TarNames::isCompanion(std::string_view path) const {
    return skipMac && path.substr(path.rfind('/') + 1).starts_with("._");
}
