#pragma once

#include <cstdint>

#include "common/modules/modules.h"
#include "engine/api/zelbor.h"

// The engine's exports as the program uses them. Loaded at the first need; a missing engine is looked for again the
// next time.
struct Engine {
    decltype(&RunArcCommand) run;
    decltype(&ListArcEntries) list;
    decltype(&ReadArcContents) readContents;
    decltype(&ForgetArchive) forget;
    decltype(&CheckArchive) check;
    decltype(&IsArcEncrypted) encrypted;
    decltype(&GetErrType) headerError;
};
const Engine* LoadEngine(ModuleTrouble& trouble);
inline const Engine* LoadEngine() {
    ModuleTrouble ignored;
    return LoadEngine(ignored);
}
