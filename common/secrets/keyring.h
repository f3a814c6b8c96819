#pragma once

#include <string>

// Random keys in the desktop's keyring (the Secret Service), one for each purpose. A locked keyring asks its user, and
// these calls wait for the answer: they are for workers.

struct KeyringAnswer {
    enum State { Found, Absent, Locked, NoKeyring };
    State state = NoKeyring;
    std::string key = {};
};

KeyringAnswer FindKeyringKey(const std::string& purpose);

// Makes the key when a search of the unlocked keyring proves that there is none. A key that merely cannot be reached is
// never replaced, since everything enciphered with it would be lost.
KeyringAnswer ObtainKeyringKey(const std::string& purpose);

// Whether the session has a keyring. Unlocks nothing.
bool HasKeyring();

// Why there is no key, in the user's language.
std::string KeyringTroubleText(KeyringAnswer::State state);
