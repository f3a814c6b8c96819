#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <system_error>
#include <vector>

#include "app/tools/sfx/sfx_options.h"

class IniFile;

// The options of self-extractors as the user keeps them under names: budsfxW.ini in the user's data folder, and the
// block that was saved last in budsfxW.cfg. For the stubs of the old code page the files have no "W".
class SfxNamedSettings {
public:
    explicit SfxNamedSettings(bool wide);

    std::string lastUsed() const;
    std::vector<std::string> names() const;

    // What a setting does not say stays as `options` has it. Without `choices` only icon and version texts are read.
    // With `mayUseBlock` the block that was saved last stands in for a missing file.
    void load(const std::string& name, SfxOptions& options, bool choices, bool mayUseBlock) const;

    // These answer why the file could not be written.
    std::error_code save(const std::string& name, const SfxOptions& options) const;
    std::error_code add(const std::string& name) const;
    std::error_code rename(const std::string& name, const std::string& newName) const;
    std::error_code remove(const std::string& name) const;

private:
    IniFile read() const;
    std::error_code change(const std::function<void(IniFile&)>& edit) const;

    const bool m_wide;
    const std::string m_mainSection;
    const std::filesystem::path m_file, m_blockFile;
};
