#pragma once

class CKAVORODoc;
class QWidget;
struct Transfer;

// Copies or moves the transfer's entries from their archive into another one, or as copies into the same; asks first
// when the caller wants it. False: not everything is there; the user has been told or has cancelled.
bool CarryEntries(CKAVORODoc& document, QWidget* owner, const Transfer& transfer, bool asks);
