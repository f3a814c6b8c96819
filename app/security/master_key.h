#pragma once

#include <optional>
#include <string>

#include "app/security/password_file.h"

class QWidget;

// The user's side of the master key of ArcPasswords(). These belong to the window's thread, tell every failure, and let
// the other running programs know what came of it.

// True when the key is held afterwards. It comes from memory, from another running program, or from the user, by the
// master password or the identity gate; without a stored key or a display nobody is asked. With `authenticateOnly` the
// dialog shows the box of that name, and its state is given back when the dialog was answered with OK.
bool LoadMasterKey(QWidget* owner, bool* authenticateOnly = nullptr);

// The same for what may want the key several times: whoever has declined once is not asked again.
bool LoadMasterKeyOnce(QWidget* owner, bool& hasDeclined);

// With the key that the user gave. Settings that were restored may have an older one than the file. The one that opens
// the file is stored again; with the older one the file gets a new name, of which the user is to be told.
StoreResult UnlockPasswords(const std::string& key);

// Stores the first key, or another one in place of the one that is held, and enciphers password.dat with it.
bool ChangeMasterKey(QWidget* owner, const std::string& key, Authentication way);

// Asks, and after a Yes erases the key and all passwords. True when no key is stored afterwards.
bool ResetPasswordManager(QWidget* owner);

// At the program's end: writes what could not be written before. A generated password may exist nowhere else, so the
// user can make room on the disk and try again.
void SaveWaitingPasswords();

// The key that palmgate.so hands out once the user has proved who they are, by the password of their login.
std::optional<std::string> AuthenticateWithHello(QWidget* owner);
