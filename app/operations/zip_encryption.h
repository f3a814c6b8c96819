#pragma once

class CKAVORODoc;
class QWidget;

// The shown ZIP archive as a whole. Both ask for what they need and show the archive again; false: it is as it was.
bool EncryptZip(CKAVORODoc& document, QWidget* owner);
bool DecryptZip(CKAVORODoc& document, QWidget* owner);
