#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/archiver/tab.h"

struct ArcOperation;

// Into other formats nothing is ever put back: the user is asked about saving elsewhere, lest he take the archive for
// one that has his edits.
bool TakesBack(const ArcFile& archive);

// Puts one edited copy back, after a Yes. False: it is not in the archive, and the user knows, unless he has stopped
// it.
bool PutBack(TabData& tab, OpenedItem& item, ArcOperation& operation);
// The list has been read again after that: the copies' entries may have other places now.
void FollowListing(TabData& tab);

// The archive's entries as they are now: its tab may not show yet what has just gone back. Null: it is unreadable.
std::shared_ptr<const ArcEntryMap> EntriesNow(const TabData& tab, ArcOperation& operation);

// For what a program has made beside these opened entries, and which mostly holds what they hold: none when all of them
// can be read without one. Nothing: that of the archive, if it has one.
std::optional<std::string> PasswordBeside(const TabData& tab, std::vector<OpenedItem> entries, ArcOperation& operation);

// The archive has got that state of the item's copy: its entry will be known again by this.
void NotePacked(const TabData& tab, OpenedItem& item, const LaidState& stored);
