#pragma once

#include "app/dialogs/compress_plan.h"

class CKAVORODoc;

// Makes the archive that the creation dialog has settled, or one for each source, and does what is wanted afterwards. An
// archive that is to be replaced stays until the new one is whole. False: something is missing; the user has been told or
// has cancelled.
bool CreateArchives(CKAVORODoc& document, QWidget* owner, const CompressPlan& plan);
