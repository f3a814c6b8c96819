#pragma once

class CKAVORODoc;
class QWidget;

// Reads and checks everything in the shown archive and tells in words whether it is sound, with the log below.
void TestArchive(CKAVORODoc& document, QWidget* owner);
