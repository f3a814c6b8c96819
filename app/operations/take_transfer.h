#pragma once

#include "app/operations/transfer.h"

class CKAVORODoc;
class QWidget;

// Names what was dropped or pasted and cannot be read. Comes before anything else is done with the rest.
void TellUnreached(QWidget* owner, const Transfer& transfer);

// The one way into an archive for what is dropped on it, pasted or added by command: asks what has to be asked, stores,
// moves or copies, removes the originals of a move when the target is seen to hold them whole, and shows the result
// with the new entries selected. `transfer.target` says where; a tab without an archive gets a new one. False: not
// everything is there; the user has been told or has cancelled.
bool TakeTransfer(CKAVORODoc& document, QWidget* owner, const Transfer& transfer);
