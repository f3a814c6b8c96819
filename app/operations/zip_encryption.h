#pragma once

#include "app/archiver/operation.h"
#include "common/archives/probe.h"

class CKAVORODoc;
class QWidget;

// Encrypts a ZIP archive that has no password yet.
ArcResult GiveZipPassword(const ArcFile& file, const std::string& password, const std::string& method,
                          ArcOperation& operation);

// Gives an encrypted ZIP archive another password in one pass and one rename, so that it is never on disk in the clear.
// Asks for the present password unless the operation or the memory has it. An empty method means that of the settings.
ArcResult ChangeZipPassword(const ArcFile& file, const std::string& password, const std::string& method,
                            ArcOperation& operation);

// Whether the archive has the password that it had before: whoever took the question for the new one for another one
// about the present believes that it was changed.
bool HasKeptPassword(const ArcResult& result, const std::string& password, const ArcOperation& operation);
constexpr const char* PasswordKeptText = "パスワードは、これまでと同じです。";

// The shown ZIP archive as a whole. Both ask for what they need and show the archive again; false: it is as it was.
bool EncryptZip(CKAVORODoc& document, QWidget* owner);
bool DecryptZip(CKAVORODoc& document, QWidget* owner);
