#pragma once

#include <optional>
#include <string>

#include "common/archives/kinds.h"

class QString;
class QWidget;

struct NewPassword {
    std::string text;
    std::string method = {};    // of ZIP archives: "ZipCrypto", "AES128", "AES256"
    bool encryptNames = false;  // of 7z and RAR archives
};

// For an archive that is about to be encrypted: typed twice, unless it can be read, or generated. `proposed` fills the
// fields; without a text in it, an unlocked password manager proposes a generated one. `others` is the number of
// further archives that get the same one. Nothing when the user cancelled.
std::optional<NewPassword> AskNewPassword(QWidget* owner, const std::string& archive, ArchiveTypeCode type,
                                          const NewPassword& proposed, size_t others = 0);

// The same for ZIP archives that are there and get a password now. `archives` are their names, for the question.
std::optional<NewPassword> AskZipConversionPassword(QWidget* owner, const std::string& archives,
                                                    const std::string& method);

// The same without a proposal or a choice of method: for an archive that must open without the password manager.
std::optional<std::string> AskOwnPassword(QWidget* owner, const std::string& archive);

// Onto the clipboard, marked so that programs which keep what was copied leave it out.
void CopySecret(const QString& text);

// Whether the clipboard holds a password that was generated and used here. It may be the only copy, and it goes when
// this program ends. Needs a display.
bool GeneratedPasswordIsOnClipboard();
