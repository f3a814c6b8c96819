/*
 * Finds, makes and stores keys in the Secret Service through libsecret. Each public call opens its
 * own connection; find searches, unlocks the default collection if nothing turned up, and searches
 * again. The state of the answer steers what follows: ObtainKeyringKey makes a key on Absent
 * alone, so whatever hinders a search has to be reported as Locked or NoKeyring. Calls block while
 * the keyring asks its user.
 */
#include "common/secrets/keyring.h"

// libsecret counts the function that shows a keyring's question among its unstable ones.
#define SECRET_WITH_UNSTABLE
#define SECRET_API_SUBJECT_TO_CHANGE
#include <libsecret/secret.h>

#include <memory>

#include "common/base/language.h"
#include "common/base/places.h"
#include "common/secrets/cipher.h"
#include "common/secrets/private_file.h"

namespace {

// Lets unique_ptr give back GObject references; it is not called for a null pointer.
struct Unref {
    void operator()(void* object) const { g_object_unref(object); }
};
template <typename Object>
using Owned = std::unique_ptr<Object, Unref>;
using Attributes = std::unique_ptr<GHashTable, decltype([](GHashTable* table) { g_hash_table_unref(table); })>;

const SecretSchema* keySchema() {
    // Built once and kept, so the pointer stays valid. The attributes left at zero end the list.
    static const SecretSchema schema = [] {
        SecretSchema made{};
        made.name = "org.kavoro.Key";
        made.attributes[0] = {"purpose", SECRET_SCHEMA_ATTRIBUTE_STRING};
        return made;
    }();
    return &schema;
}

Attributes attributesFor(const std::string& purpose) {
    return Attributes(secret_attributes_build(keySchema(), "purpose", purpose.c_str(), nullptr));
}

// A connection of its own each time, so that a keyring that was restarted meanwhile is found.
Owned<SecretService> connect() {
    // The session is opened along with the connection, because secrets travel through it. Null
    // when there is no service.
    return Owned<SecretService>(
        secret_service_open_sync(SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_OPEN_SESSION, nullptr, nullptr));
}

using KeyTest = std::function<bool(const std::string& key)>;

bool isAny(const std::string& key) {
    return !key.empty();
}

// Empty when the item came without its secret, which search takes for a locked one.
std::string keyIn(SecretItem* item) {
    SecretValue* const value = secret_item_get_secret(item);
    if (!value) return {};
    gsize length = 0;
    const char* bytes = secret_value_get(value, &length);
    // The bytes belong to the value, so they are copied before it is released.
    std::string key(bytes, length);
    secret_value_unref(value);
    return key;
}

KeyringAnswer search(SecretService* service, const std::string& purpose, const KeyTest& fits) {
    GError* trouble = nullptr;
    const auto flags =
        static_cast<SecretSearchFlags>(SECRET_SEARCH_ALL | SECRET_SEARCH_UNLOCK | SECRET_SEARCH_LOAD_SECRETS);
    GList* items =
        secret_service_search_sync(service, keySchema(), attributesFor(purpose).get(), flags, nullptr, &trouble);
    // A search that failed proves nothing about the key. Absent here would let ObtainKeyringKey
    // make a second one.
    KeyringAnswer answer = {trouble ? KeyringAnswer::Locked : KeyringAnswer::Absent};
    // An unreadable item doesn't end the search, as a later one may fit. If none does, the answer
    // stays Locked even when other keys were read and refused: the unreadable one might have been
    // right.
    for (const GList* item = items; item && answer.state != KeyringAnswer::Found; item = item->next) {
        std::string key = keyIn(static_cast<SecretItem*>(item->data));
        if (key.empty())
            answer.state = KeyringAnswer::Locked;
        else if (fits(key))
            answer = {KeyringAnswer::Found, key};
        // The answer has its own copy by now, so this wipes just the local one.
        Cleanse(key);
    }
    g_list_free_full(items, g_object_unref);
    g_clear_error(&trouble);
    return answer;
}

Owned<SecretCollection> defaultCollection(SecretService* service) {
    return Owned<SecretCollection>(
        secret_collection_for_alias_sync(service, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, nullptr));
}

// Calls the service directly and shows the prompt itself. True when a default collection exists at
// the end, whoever made it.
bool makeDefaultCollection(SecretService* service) {
    if (defaultCollection(service)) return true;
    // G_MAXINT means no time limit.
    GVariant* const answer = g_dbus_proxy_call_sync(
        G_DBUS_PROXY(service), "CreateCollection",
        g_variant_new_parsed("({'org.freedesktop.Secret.Collection.Label': <'Default keyring'>}, 'default')"),
        G_DBUS_CALL_FLAGS_NONE, G_MAXINT, nullptr, nullptr);
    if (!answer) return false;
    const char *collection = nullptr, *prompt = nullptr;
    // "&o" lends pointers into the answer, which therefore must outlive the prompt.
    g_variant_get(answer, "(&o&o)", &collection, &prompt);
    // The path "/" stands for no prompt. What the prompt returns is not judged; the look for the
    // collection at the end decides, and a refusal leaves none.
    if (prompt != std::string("/")) {
        GVariant* const result = secret_service_prompt_at_dbus_path_sync(service, prompt, nullptr, nullptr, nullptr);
        if (result) g_variant_unref(result);
    }
    g_variant_unref(answer);
    return defaultCollection(service) != nullptr;
}

// False when it stays locked. A keyring that has no collection yet hides nothing.
bool unlockDefaultCollection(SecretService* service) {
    const Owned<SecretCollection> collection = defaultCollection(service);
    if (!collection || !secret_collection_get_locked(collection.get())) return true;
    // A list of one on the stack; the collection remains the property of the pointer above.
    GList one = {collection.get(), nullptr, nullptr};
    return secret_service_unlock_sync(service, &one, nullptr, nullptr, nullptr) > 0;
}

// Some keyrings find nothing at all while they are locked.
KeyringAnswer find(SecretService* service, const std::string& purpose, const KeyTest& fits) {
    if (!service) return {KeyringAnswer::NoKeyring};
    KeyringAnswer answer = search(service, purpose, fits);
    if (answer.state != KeyringAnswer::Absent) return answer;
    // Only this second search, after the unlocking, can prove that a key is absent.
    return unlockDefaultCollection(service) ? search(service, purpose, fits) : KeyringAnswer{KeyringAnswer::Locked};
}

}  // namespace

KeyringAnswer FindKeyringKey(const std::string& purpose, const KeyTest& fits) {
    // The temporary connection lasts until find has returned.
    return find(connect().get(), purpose, fits);
}

KeyringAnswer ObtainKeyringKey(const std::string& purpose) {
    // Two programs must not each make a key. Without the lock the worst that remains is that race.
    std::error_code ignored;
    // Held until the function returns, over search, making and storing. A second program that
    // waited here then finds the first one's key in its own search.
    const Descriptor lock = WaitForLockFile(UserFolder(UserPlace::Runtime) / "keyring.lock", ignored);
    const Owned<SecretService> service = connect();
    KeyringAnswer answer = find(service.get(), purpose, isAny);
    // Past this line the service is there, since without one the state is NoKeyring.
    if (answer.state != KeyringAnswer::Absent) return answer;
    if (!makeDefaultCollection(service.get())) return {KeyringAnswer::Locked};

    std::string key = MakeRandomKey();
    // Without random numbers nothing is stored, and the answer is still Absent.
    if (key.empty()) return answer;
    // With -1 the length is that of the C string; the key is hexadecimal digits, so no zero cuts
    // it short.
    SecretValue* value = secret_value_new(key.c_str(), -1, "text/plain");
    const bool stored =
        secret_service_store_sync(service.get(), keySchema(), attributesFor(purpose).get(), SECRET_COLLECTION_DEFAULT,
                                  ("Kavoro: " + purpose).c_str(), value, nullptr, nullptr);
    secret_value_unref(value);
    Cleanse(key);
    // Only what can be read back counts.
    return stored ? search(service.get(), purpose, isAny) : KeyringAnswer{KeyringAnswer::Locked};
}

KeyringAnswer::State PrepareKeyring() {
    const Owned<SecretService> service = connect();
    // Neither searches for a key nor unlocks a collection that exists: Found says merely that
    // there is one.
    if (!service) return KeyringAnswer::NoKeyring;
    return makeDefaultCollection(service.get()) ? KeyringAnswer::Found : KeyringAnswer::Locked;
}

bool HasKeyring() {
    return connect() != nullptr;
}

std::string KeyringTroubleText(KeyringAnswer::State state) {
    switch (state) {
        case KeyringAnswer::Found:
            return {};
        case KeyringAnswer::Absent:
            return "キーリングに Kavoro の鍵がありません。\n"
                   "別のキーリング (KWallet など) で作った鍵は、そのキーリングが動いているときに使えます。";
        case KeyringAnswer::Locked:
            return "キーリングがロックされています。";
        case KeyringAnswer::NoKeyring:
            break;
    }
    // NoKeyring ends up here.
    return "キーリング (Secret Service) が見つかりません。";
}
