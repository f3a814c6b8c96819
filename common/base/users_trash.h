#pragma once

// For root with a user's home, as after "sudo -E": GLib would make the trash that is missing there, and the folders
// around it, for root alone. The user could then neither throw anything away nor, without ~/.local, use his desktop.
void MakeUsersTrash();
// Afterwards: GLib notes for root alone where each thing was, and the user could not bring it back.
void GiveTrashNotesToUser();
