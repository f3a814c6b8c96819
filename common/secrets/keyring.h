#pragma once

#include <functional>
#include <string>

// Random keys in the desktop's keyring (the Secret Service), one for each purpose. A locked keyring asks its user, and
// these calls wait for the answer: they are for workers.

struct KeyringAnswer {
    enum State { Found, Absent, Locked, NoKeyring };
    State state = NoKeyring;
    std::string key = {};
};

// There may be several keys for a purpose, when a keyring was replaced and has come back. Gives the first that fits;
// Absent also when none does.
KeyringAnswer FindKeyringKey(const std::string& purpose, const std::function<bool(const std::string& key)>& fits);

// Makes the key when a search of the unlocked keyring proves that there is none. A key that merely cannot be reached is
// never replaced, since everything enciphered with it would be lost.
KeyringAnswer ObtainKeyringKey(const std::string& purpose);

// To be called before anything else is stored: lets the user make a first collection where there is none. Found when
// there is one now. libsecret would ask by itself, but when the user of KWallet refuses, its call never ends: the
// answer has a type that it doesn't expect.
KeyringAnswer::State PrepareKeyring();

// Whether the session has a keyring. Unlocks nothing.
bool HasKeyring();

// Why there is no key, in the user's language.
std::string KeyringTroubleText(KeyringAnswer::State state);
