#pragma once

#include <string>

// Where this build gets its updates, and whom it trusts (docs/updates.md). It is defined in one source file, for which
// the tests link a twin; the product has no switch for any of it.
struct UpdateSite {
    std::string host;          // empty: nothing connects anywhere
    std::string key;           // the public Ed25519 key as 64 hexadecimal digits; empty: downloads are only saved
    std::string certificates;  // a file of trusted certificates; empty: the system's
};
UpdateSite GetUpdateSite();
