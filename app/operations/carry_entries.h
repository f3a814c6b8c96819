#pragma once

#include "common/archives/kinds.h"

class CKAVORODoc;
class QWidget;
struct ArcFile;
struct Transfer;

// Copies or moves the transfer's entries from their archive into another one, or as copies into the same; asks first
// when the caller wants it. False: not everything is there; the user has been told or has cancelled.
bool CarryEntries(CKAVORODoc& document, QWidget* owner, const Transfer& transfer, bool asks);

// That of an archive as far as it can hold encrypted entries: a password would leave nothing of an Office document that
// its program can open.
ArchiveTypeCode TypeForPasswords(const ArcFile& target);
