#pragma once

#include <functional>
#include <optional>
#include <string>

class QWidget;

// What an export needs of the engine.
struct ExportArchives {
    // Makes a new ZIP archive with AES-256 that holds what `file` leads to, under the name of `file`. False: the user
    // has been told why not.
    std::function<bool(const std::string& archive, const std::string& file, const std::string& password)> pack;
    // The contents of the archive's first file; empty when there is none. Nothing when the password is wrong.
    std::function<std::optional<std::string>(const std::string& archive, const std::string& password)> read;
};

// Both need the master key to be held, ask for the file, and tell what came of it.

// All records as a text in an encrypted ZIP archive, whose password is the master password, or one that is asked for
// when there is none. The text is never on a disk in the clear. A dated copy of password.dat with the same password is
// kept too.
void ExportPasswords(QWidget* owner, const ExportArchives& archives);

// From an export, its text or a copy of password.dat. Archives that are known keep their passwords.
void ImportPasswords(QWidget* owner, const ExportArchives& archives);
