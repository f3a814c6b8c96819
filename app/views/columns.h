#pragma once

#include <QString>
#include <cstdint>
#include <vector>

#include "app/archiver/entries.h"
#include "common/archives/probe.h"

// The list's columns by their numbers, which settings and menus hold.
enum class Column { Name, Size, Type, Modified, PackedSize, Ratio, Method, Attributes, Crc, Created };
constexpr int columnCount = 10;

// ArcEntryMap::marks: what outlives a new listing and the switch to another tab.
constexpr uint8_t MarkFocused = 0x01, MarkSelected = 0x02, MarkCut = 0x04, MarkOpened = 0x20;

bool IsFolder(const ArcEntry& entry);
bool IsLink(const ArcEntry& entry);  // symbolic or a junction; 7z does not tell its target in the listing

// Some columns hold other things in some kinds of archives.
QString ColumnTitle(Column column, const ArcFile& archive = {});
QString ColumnText(const ArcEntryMap& entries, uint32_t entry, Column column, ArchiveTypeCode type = {});
// The first file of a solid block carries the packed size of all of them. No method makes a file grow that much.
bool IsSizeOfBlock(int64_t packedSize, int64_t size);
int64_t PackedRatio(const ArcEntry& entry);  // in thousandths; -1 where it means nothing
QString TimeText(FileTime time);             // "2026/12/28 23:59:59"

// Puts entries in the order of their names, folders first; the ground for every other order.
void SortByName(const ArcEntryMap& entries, std::vector<uint32_t>& rows);
// Orders rows that SortByName has ordered; equal ones keep the order of their names.
void SortByColumn(const ArcEntryMap& entries, std::vector<uint32_t>& rows, Column column, ArchiveTypeCode type);
