#pragma once

#include <cstddef>

// What the identity gate, palmgate.so, exports.

#define PALMGATE_EXPORT extern "C" __attribute__((visibility("default")))

constexpr size_t IdentityTextRoom = 128;  // with the zero at the end

// Lets the user prove who they are, as a screen locker does, and then writes a random secret from the keyring into the
// buffer: the same one every time. Otherwise the buffer is left as it was, and the user has been told why unless they
// cancelled. The result is always 0. For the window's thread, whose event loop lives on meanwhile.
PALMGATE_EXPORT int Authenticate(char* buffer);

// 1 when the five fixed commands are installed in this user's file managers, else 0.
PALMGATE_EXPORT int IsWin11ShellExtInstalled();
