#pragma once

#include <optional>
#include <string>

#include "common/archives/kinds.h"

class QWidget;

struct NewPassword {
    std::string text;
    std::string method = {};    // of ZIP archives: "ZipCrypto", "AES128", "AES256"
    bool encryptNames = false;  // of 7z and RAR archives
};

// For an archive that is about to be encrypted: typed twice, unless it can be read, or generated. `proposed` fills the
// fields. Nothing when the user cancelled.
std::optional<NewPassword> AskNewPassword(QWidget* owner, const std::string& archive, ArchiveTypeCode type,
                                          const NewPassword& proposed);
