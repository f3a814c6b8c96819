#pragma once

class CKAVORODoc;
class QWidget;

// Asks for a file and copies the settings into it; the user's data folder goes into a ZIP archive beside it. Both hold
// secrets, so only the user can read them.
// The same dialog puts the settings of such a file in the place of the present ones.
void ExportSettings(CKAVORODoc& document, QWidget* owner);
