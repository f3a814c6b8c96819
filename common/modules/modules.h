#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Finds a library or program by its logical name ("Zelbor.dll", "7z.dll", "symtie.exe"), or
// by its file's own name. A full path is only tested.
std::optional<std::filesystem::path> FindArcLibrary(std::string_view logicalName);

// A loaded library; it stays loaded.
class Module {
public:
    explicit Module(void* handle) : m_handle(handle) {}
    template <typename Function>
    Function* function(const char* name) const {
        return reinterpret_cast<Function*>(symbol(name));
    }

private:
    void* symbol(const char* name) const;
    void* m_handle;
};

enum class ModuleTrouble { None, Missing, TooOld, NotLoadable };

// Loads by full path and asks the version function before anything else. `trouble` tells missing from too old.
std::optional<Module> LoadArcLibrary(std::string_view logicalName, const char* versionFunction, uint32_t leastVersion,
                                     ModuleTrouble& trouble);
