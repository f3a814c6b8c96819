/*
 * Keeps one password for each settings section in the desktop's secret service, where the
 * attribute "format" finds it again. Loading, storing and forgetting run their libsecret calls
 * inside RunOnWorker and return its result. Storing goes through PrepareKeyring first, while
 * loading and forgetting call libsecret directly and drop its error text.
 */
#include "app/security/default_password.h"

#include <libsecret/secret.h>

#include "common/look/worker.h"
#include "common/secrets/keyring.h"

namespace {

SecretSchema makeSchema() {
    SecretSchema schema{};
    // The rest of the attribute array stays zeroed, and its first null name ends the list after
    // "format".
    schema.name = "org.kavoro.DefaultPassword";
    schema.attributes[0] = {"format", SECRET_SCHEMA_ATTRIBUTE_STRING};
    return schema;
}
const SecretSchema schema = makeSchema();

// Copies the message before the error is freed; a null error gives an empty text. The caller's own
// pointer is not reset, so it must not be used afterwards.
std::string taken(GError* trouble) {
    const std::string reason = trouble ? trouble->message : "";
    g_clear_error(&trouble);
    return reason;
}

}  // namespace

std::optional<std::string> LoadDefaultPassword(const std::string& section) {
    return RunOnWorker([&]() -> std::optional<std::string> {
        GError* trouble = nullptr;
        char* found = secret_password_lookup_sync(&schema, nullptr, &trouble, "format", section.c_str(), nullptr);
        taken(trouble);
        if (!found) return std::nullopt;
        // Copied first, because the found text belongs to libsecret and has to go back through its
        // own function.
        std::string password = found;
        secret_password_free(found);
        return password;
    });
}

bool StoreDefaultPassword(const std::string& section, const std::string& password, std::string& reason) {
    return RunOnWorker([&] {
        GError* trouble = nullptr;
        if (password.empty()) {
            secret_password_clear_sync(&schema, nullptr, &trouble, "format", section.c_str(), nullptr);
            taken(trouble);
            return true;  // what cannot be reached is not used either
        }
        if (const auto state = PrepareKeyring(); state != KeyringAnswer::Found) {
            reason = KeyringTroubleText(state);
            return false;
        }
        const std::string label = "Kavoro: " + section;
        const bool stored =
            secret_password_store_sync(&schema, SECRET_COLLECTION_DEFAULT, label.c_str(), password.c_str(), nullptr,
                                       &trouble, "format", section.c_str(), nullptr);
        reason = taken(trouble);
        return stored;
    });
}
