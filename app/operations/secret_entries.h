#pragma once

#include <optional>
#include <vector>

#include "app/archiver/arc.h"

class CKAVORODoc;
struct TabData;

// What happens to the secrecy of encrypted entries that go into another archive.

// The archive whose password keeps the entries secret: their own one, or an encrypted one around it. Nothing when they
// are readable, or when an encrypted one lies around the target, too.
std::optional<ArcFile> KeeperOf(const CKAVORODoc& document, const ArcFile& source, const ArcEntryMap& entries,
                                const std::vector<ArcName>& names, const ArcFile& target);

// Whether an encrypted archive lies around it, which may have been closed since.
bool IsInSecret(const TabData& tab);
bool IsInSecret(const CKAVORODoc& document, const ArcFile& archive);  // which may have no tab

// Whether some entries of the tab's archive need a password and others don't: new ones could be either.
bool IsEncryptedInPart(const TabData& tab);

// That of an archive as far as it can hold encrypted entries: a password would leave nothing of an Office document that
// its program can open.
ArchiveTypeCode TypeForPasswords(const ArcFile& target);
