/*
 * Finds the PKCS #11 libraries registered with p11-kit and asks one of them for its tokens.
 * TokenProviders reads the .module files of three folders and returns the libraries sorted and
 * without duplicates. TokenLabels loads one library, initializes it, lists its tokens through
 * labelsOf and finalizes it before closing. Whatever fails on the way makes the list shorter or
 * empty and is not reported.
 */
#include "app/security/key_tokens.h"

#include <dlfcn.h>
#include <p11-kit-1/p11-kit/pkcs11.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "common/base/places.h"
#include "common/files/folders.h"

namespace fs = std::filesystem;

namespace {

// Of a line "module: opensc-pkcs11.so"; a bare name lies in the system's folder for them. Empty for a library that
// only holds the trusted authorities.
fs::path libraryOf(const fs::path& configuration) {
    std::string name;
    std::ifstream file(configuration);
    for (std::string key, value; file >> key && std::getline(file, value);) {
        // The blank after the colon is still in the value: " opensc-pkcs11.so" becomes
        // "opensc-pkcs11.so".
        value.erase(0, value.find_first_not_of(" \t"));
        if (key == "module:") name = value;
        if (key == "trust-policy:" && value.starts_with("yes")) return {};
    }
    for (const char* folder :
         {"/usr/lib/x86_64-linux-gnu/pkcs11", "/usr/lib/aarch64-linux-gnu/pkcs11", "/usr/lib/pkcs11"}) {
        // Joining with an absolute path gives that path alone, so a module named in full is found
        // as well.
        if (!name.empty() && IsThere(fs::path(folder) / name)) return fs::path(folder) / name;
    }
    return {};
}

std::vector<std::string> labelsOf(const CK_FUNCTION_LIST& functions) {
    constexpr CK_ULONG mostSlots = 256;
    std::vector<CK_SLOT_ID> places(mostSlots);
    // Goes in as the room and comes back as the number of slots. With more than 256 the call fails
    // and no token is listed.
    CK_ULONG count = mostSlots;
    places.resize(functions.C_GetSlotList(CK_TRUE, places.data(), &count) == CKR_OK ? count : 0);
    std::vector<std::string> labels;
    for (const CK_SLOT_ID slot : places) {
        CK_TOKEN_INFO token{};
        if (functions.C_GetTokenInfo(slot, &token) != CKR_OK || !(token.flags & CKF_TOKEN_INITIALIZED)) continue;
        // The label is a field of fixed width, padded with blanks and without a closing zero, so
        // it is copied by its bounds and then trimmed.
        std::string& label = labels.emplace_back(std::begin(token.label), std::end(token.label));
        label.erase(label.find_last_not_of(' ') + 1);
    }
    return labels;
}

}  // namespace

std::vector<std::string> TokenProviders() {
    std::set<std::string> libraries;
    const fs::path own = UserFolder(UserPlace::Config).parent_path() / "pkcs11/modules";
    for (const fs::path& folder : {fs::path("/usr/share/p11-kit/modules"), fs::path("/etc/pkcs11/modules"), own}) {
        std::error_code ignored;
        // With an error code, a folder that is missing gives an empty range instead of an
        // exception.
        for (const fs::directory_entry& entry : fs::directory_iterator(folder, ignored)) {
            if (entry.path().extension() == ".module") libraries.insert(libraryOf(entry.path()));
        }
    }
    // Each configuration without a usable library has added the same empty path, so one removal is
    // enough.
    libraries.erase("");
    return {libraries.begin(), libraries.end()};
}

std::vector<std::string> TokenLabels(const std::string& provider) {
    // Only a full path is loaded, so dlopen does not search the system for a bare name.
    // RTLD_NODELETE keeps the code mapped after dlclose, for threads or exit handlers that the
    // library may have left behind.
    void* const library = provider.starts_with('/') ? dlopen(provider.c_str(), RTLD_NOW | RTLD_NODELETE) : nullptr;
    if (!library) return {};
    const auto getFunctions = reinterpret_cast<CK_C_GetFunctionList>(dlsym(library, "C_GetFunctionList"));
    CK_FUNCTION_LIST* functions = nullptr;
    std::vector<std::string> labels;
    // A library that is already initialized in this process answers with an error, so it is not
    // finalized here under its other user.
    if (getFunctions && getFunctions(&functions) == CKR_OK && functions->C_Initialize(nullptr) == CKR_OK) {
        labels = labelsOf(*functions);
        functions->C_Finalize(nullptr);
    }
    dlclose(library);
    return labels;
}
