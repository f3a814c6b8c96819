#pragma once

#include "app/security/master_password_form.h"

// Dialog 1147. It checks what was typed, and on OK stores the new master password or unlocks ArcPasswords(). Changing
// needs the present key to be held. `authenticateOnly` is as for LoadMasterKey.
void ShowMasterPasswordDialog(QWidget* owner, MasterPasswordMode mode, bool* authenticateOnly = nullptr);
