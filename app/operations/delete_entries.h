#pragma once

#include <QString>
#include <string>
#include <vector>

#include "common/archives/command.h"

class CKAVORODoc;
class QWidget;
struct TabData;

// Deletes entries after a question. `next` is selected afterwards; the empty text: nothing.
bool DeleteEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                   const std::string& next, const QString& question = "選択されたファイルを削除します。");
