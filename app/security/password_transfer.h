#pragma once

#include <functional>
#include <string>

class QWidget;

// Makes a new ZIP archive with AES-256 that holds what `file` leads to, under the name of `file`. False: the user has
// been told why not.
using PackWithPassword =
    std::function<bool(const std::string& archive, const std::string& file, const std::string& password)>;

// Both need the master key to be held, ask for the file, and tell what came of it.

// All records as a text in an encrypted ZIP archive, whose password is the master password, or one that is asked for
// when there is none. The text is never on a disk in the clear. A dated copy of password.dat is kept too.
void ExportPasswords(QWidget* owner, const PackWithPassword& pack);

// From the text of an export or a copy of password.dat. Archives that are known keep their passwords.
void ImportPasswords(QWidget* owner);
