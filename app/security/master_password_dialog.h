#pragma once

class QWidget;

enum class MasterPasswordMode { Set, Change, Unlock };

// Dialog 1147. It checks what was typed, and on OK stores the new master password or unlocks ArcPasswords(). Changing
// needs the present key to be held. `authenticateOnly` is as for LoadMasterKey.
void ShowMasterPasswordDialog(QWidget* owner, MasterPasswordMode mode, bool* authenticateOnly = nullptr);

namespace MasterPasswordControl {
constexpr int Current = 1006, Confirmation = 1007, Password = 1081, Help = 1936, Readable = 1938,
              AuthenticateOnly = 1939;
}
