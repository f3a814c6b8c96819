#pragma once

class CKAVORODoc;
class QWidget;

// Stores all names of the shown ZIP or CAB archive as composed UTF-8, and gives its file a composed name too.
void OnConvertToUtf8Names(CKAVORODoc& document, QWidget* owner);
