#pragma once

#include <QList>
#include <QUrl>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

class CKAVORODoc;
class QMimeData;
class QWidget;
struct TabData;

// Lets the user drag entries of the shown archive, which lie side by side in it; none of them means everything, as one
// folder named after the archive. Another program that takes them gets complete files; nothing is taken out before
// that. What it has moved away may be deleted from the archive. Returns when the mouse is released.
void DragEntries(CKAVORODoc& document, QWidget* source, const std::vector<uint32_t>& entries);

// The archive's file for another program that may copy it, followed by the other volumes of its set. None for one
// without a file of its own, or whose disk does not answer at once: when it does, the user is told to drag once more.
QList<QUrl> UrlsOfArchive(CKAVORODoc& document, TabData& tab);

// For DragRun::prepare, while `data` holds these files. Another program may move away what it gets, and an archive from
// inside another one has its latest changes nowhere else: of that one it gets a copy. Empty for any other archive, and
// under Wayland, where `data` has the copy at once.
std::function<bool()> GiveCopies(QMimeData* data, const std::string& archive);

// After the drag: `given` is what `data` held when it began. Copies that nobody took would fill the disk.
void RemoveUntakenCopies(const QList<QUrl>& given, const std::string& archive, Qt::DropAction taken);

// The same as a drag.
void DragArchiveFile(CKAVORODoc& document, QWidget* source, TabData& tab);
