#pragma once

#include <array>
#include <string>

#include "common/archives/sfx_settings.h"
#include "common/text/texts.h"

// The five version texts of a Windows program, in the order in which they are shown and checked.
struct VersionField {
    const char *key, *settingsKey;
    Str name;
    int edit;  // its control
};
constexpr std::array<VersionField, 5> VersionFields = {{
    {"FileVersion", "BudSfxVersion", Str::VersionNumberField, 1689},
    {"FileDescription", "BudSfxVerDesc", Str::FileDescriptionField, 1691},
    {"LegalCopyright", "BudSfxVerCopy", Str::CopyrightField, 1693},
    {"CompanyName", "BudSfxVerCompany", Str::CompanyField, 1009},
    {"Comments", "BudSfxVerComments", Str::CommentsField, 1010},
}};
using VersionTexts = std::array<std::string, VersionFields.size()>;

// All that the user decides about one self-extractor, and that is kept under a setting's name.
struct SfxOptions {
    SfxSettingsBlock block;  // a CRC other than 0 asks for the check
    bool autoInstall = false;

    // Only a Windows program has these.
    bool x64Install = false, administrator = false, signs = false;
    std::string iconFile;  // empty: the stub's own icon
    int iconIndex = 0;
    bool changesVersion = false;
    enum VersionSource { OfStub, Saved, OfFile };
    VersionSource versionSource = OfStub;
    std::string versionFile;
    VersionTexts versionTexts;
};

// The texts of a settings block, and how much of a text has room there.
std::string DecodeSfxText(std::string_view stored, bool wide);
std::string EncodeSfxText(std::string_view text, bool wide, size_t most);
std::string CutSfxText(std::string_view text, bool wide, size_t most);
