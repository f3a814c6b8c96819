#include "engine/formats/tar/tar_names.h"

#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/frontend/tidy_path.h"

TarNames::TarNames(EngineRun& run)
    : decoder(run, static_cast<int>(GetProfileInt({"Tar32", "CodePage"}))),
      compose(GetProfileInt({"Option", "NfdToNfc"})),
      skipMac(GetProfileInt({"Option", "SkipMacRes"})) {}

std::string TarNames::text(std::string_view bytes) {
    return compose && IsValidUtf8(bytes) ? NfdToNfcName(bytes, true) : decoder.text(bytes);
}

std::string TarNames::path(std::string_view bytes) {
    const std::string path = TidyPath(text(bytes));
    return path == ".." ? "" : path;
}

bool TarNames::isLeftOut(std::string_view path) const {
    return skipMac && IsMacCompanion(path);
}
