#pragma once

#include <filesystem>
#include <string>
#include <vector>

class ArcEntryMap;
struct OpenedItem;
struct TabData;

// What must not be deleted unseen in the folders in which other programs have the archive's entries. Those of an entry
// that came from another archive lie in the work folder of that.
std::vector<std::filesystem::path> WorkOf(const TabData& tab);

// The copies of entries that came from other archives lie in the work folders of these. What is edited there goes into
// this archive, and is rescued under its name.
void NameMovedCopies(const std::vector<OpenedItem>& items, const std::string& workFolder, const std::string& archive);

// Whether closing the archive now would lose something.
bool HoldsUnsavedWork(TabData& tab);

// Read with another code page, the same archive has other names. Where an editor still has an entry, its next save goes
// to that.
void FollowNames(std::vector<OpenedItem>& items, const ArcEntryMap& entries);
