#pragma once

#include <optional>
#include <string>

class ArcEntryMap;
class QWidget;

// File: the one that a self-extractor runs. Folder: the one below which to search.
enum class EntryChoice { File, Folder };

// Lists the files or the folders of an archive and gives the path of the chosen one; nothing when cancelled.
std::optional<std::string> ChooseArchiveEntry(QWidget* owner, const ArcEntryMap& entries, EntryChoice choice);
