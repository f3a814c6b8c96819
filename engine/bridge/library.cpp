/*
 * Loads the 7-Zip library by its logical name, checks its interface kind and version, and keeps
 * its CreateObject function for making objects later. Failure is no exception: the returned
 * Library is false and carries the reason as text.
 */
#include "engine/bridge/library.h"

#include <utility>

#include "common/modules/modules.h"
#include "common/text/texts.h"

namespace sz {

Library Library::find(std::string_view logicalName) {
    constexpr uint32_t interfaceKind = 0, version = 1;  // properties of the module
    // The major version stands in the upper 16 bits, so 24.09 is 0x180009 and a plain comparison
    // orders versions.
    constexpr uint32_t leastVersion = 24 << 16 | 9;     // 24.09
    // A library stays loaded, and some callers ask for it with every entry.
    thread_local std::pair<std::string, Library> lastFound;
    // Each thread remembers one name, so no lock is needed. A failed result is stored, too, but
    // tests false here.
    if (lastFound.second && lastFound.first == logicalName) return lastFound.second;
    Library library;
    ModuleTrouble trouble = ModuleTrouble::None;
    const auto module = LoadArcLibrary(logicalName, nullptr, 0, trouble);
    if (!module) {
        library.m_reason = FormatText(Str::NamedItemNotFound, "7-Zip (p7zip-full)");
        return library;
    }
    const auto property = module->function<Result(uint32_t, Value*)>("GetModuleProp");
    Value kind, number;
    const bool fits = property && property(interfaceKind, &kind) == Ok && kind.number == 0 &&
                      property(version, &number) == Ok && static_cast<uint32_t>(number.number) >= leastVersion;
    if (fits) library.m_create = module->function<Result(const Guid*, const Guid*, void**)>("CreateObject");
    if (!library.m_create) library.m_reason = FormatText(Str::MissingOrTooOld, "7-Zip (p7zip-full)");
    lastFound = {std::string(logicalName), library};
    return library;
}

}  // namespace sz
