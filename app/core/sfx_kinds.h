#pragma once

#include <QString>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/kinds.h"

// One kind of self-extractor that can be made of an archive.
struct SfxKind {
    ArchiveTypeCode type = ArchiveTypeCode::Zip;
    int number = 0;  // as the settings store it: UseBudZip and its kin, or SfxModule
    QString name;
    std::filesystem::path module;  // the program that stands in front of the archive; empty for RAR, which has its own
    bool forWindows = false;
    bool wide = true;          // its settings block has texts in UTF-16
    bool isInstaller = false;  // of 7z: it wants a configuration text

    std::string moduleName() const { return module.filename(); }
    const char* ending() const { return forWindows ? ".exe" : ".run"; }
};

// Those whose module is installed.
std::vector<SfxKind> SfxKinds(ArchiveTypeCode type);
// The one with that module's name, else the one that the settings name, else the first. Nothing when there is none.
std::optional<SfxKind> ChosenSfxKind(ArchiveTypeCode type, const std::optional<std::string>& moduleName = {});
// The ending of a typed name decides the system, so that no Linux program is called ".exe". Nothing when there is no
// module for that system.
std::optional<SfxKind> SfxKindForName(const SfxKind& chosen, std::string_view fileName);
void RememberSfxKind(const SfxKind& kind);

bool IsSfxFormat(CompressFormat format);
// ".run" or ".exe".
std::string SfxEnding(CompressFormat format, const std::optional<std::string>& moduleName = {});
