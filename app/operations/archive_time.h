#pragma once

class CKAVORODoc;
class QWidget;

// Gives the shown archive's file the write time of its newest entry, after a question.
void SetArchiveTimeToNewest(CKAVORODoc& document, QWidget* owner);
