#pragma once

#include <QString>
#include <vector>

#include "app/archiver/entries.h"

class CKAVORODoc;
class QWidget;
struct TabData;

constexpr const char* DeleteQuestion = "選択されたファイルを削除します。";

// Deletes entries after a question. Then `next`, one of the tab's other entries, is selected.
bool DeleteEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                   uint32_t next = ArcEntryMap::None, const QString& question = DeleteQuestion);
