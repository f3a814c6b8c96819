#pragma once

#include <filesystem>

// A file that was rescued out of an encrypted archive's work folder lies readable, which its user should hear. Not
// every disk keeps the note.
void NoteWasEncrypted(const std::filesystem::path& file);
bool WasEncrypted(const std::filesystem::path& file);
