/*
 * Loads the engine library once, collects its exports into an Engine and hands out the same
 * pointer from then on. A lock lets several threads ask at once, and only a complete engine is
 * kept.
 */
#include "app/archiver/engine.h"

#include <mutex>
#include <optional>

constexpr uint32_t LeastEngineVersion = 486;

const Engine* LoadEngine(ModuleTrouble& trouble) {
    static std::mutex lock;
    static std::optional<Engine> engine;
    const std::lock_guard guard(lock);
    trouble = ModuleTrouble::None;
    if (engine) return &*engine;
    const std::optional<Module> module = LoadArcLibrary("Zelbor.dll", "ZelborGetVersion", LeastEngineVersion, trouble);
    if (!module) return nullptr;
    const auto layout = module->function<decltype(ZelborGetLayout)>("ZelborGetLayout");
    // The command structure crosses the library border, so both sides must agree on its layout; a
    // version number alone doesn't show that. A missing export counts as TooOld just like a
    // differing layout.
    const bool isOfThisBuild = layout && layout() == ArcCommandLayout;
    const Engine found = {
        module->function<decltype(RunArcCommand)>("RunArcCommand"),
        module->function<decltype(ListArcEntries)>("ListArcEntries"),
        module->function<decltype(ReadArcContents)>("ReadArcContents"),
        module->function<decltype(ForgetArchive)>("ForgetArchive"),
        module->function<decltype(CheckArchive)>("CheckArchive"),
        module->function<decltype(IsArcEncrypted)>("IsArcEncrypted"),
        module->function<decltype(GetErrType)>("GetErrType"),
    };
    if (!isOfThisBuild || !found.run || !found.list || !found.readContents || !found.forget || !found.check ||
        !found.encrypted || !found.headerError) {
        trouble = ModuleTrouble::TooOld;
        return nullptr;
    }
    return &engine.emplace(found);
}
