#pragma once

#include <memory>
#include <string>
#include <system_error>
#include <vector>

#include "common/archives/probe.h"
#include "common/settings/setting.h"

class CKAVORODoc;
struct TabData;

// Whether the archive lies in a work folder of ours, like one that was opened from inside another archive.
bool IsWorkCopy(const std::string& archive);

// Whether it is the copy of an entry that some window has opened, and whose changes that window will offer to put back.
bool IsOpenedCopy(const std::string& archive);

// Whether Plasma has fetched it from a network folder, for a program that cannot read there. Changes in such a copy are
// offered for uploading, but only until the user logs out. The copy stays, and later changes reach no original.
bool IsFetchedCopy(const std::string& archive);

// Another program gets the archive and may read it later, as a letter does when it is sent: such a copy stays for a day
// after it is closed here.
void LendArchive(const std::string& archive);

// Whether it lies where archives wait until somebody saves them.
bool IsUnsavedArchive(const std::string& archive);

// Whether what is put beside it goes with a tab, the program, or the one that handed the archive out. In the trash
// nobody sees it, and it goes when that is emptied.
bool HasNoOwnPlace(const std::string& archive);

// The folder for what a file manager's menu makes "here", of an item that lies in `here`. The lists of recent files
// also show copies, beside which nobody would find it: for these it is the `usual` one. Scripts mean what they say.
std::string FindablePlace(const std::string& here, const std::string& item, const Setting& usual);

// For an archive whose place is about to go: `bring` moves or copies it, with all its volumes, into a work folder of
// its own. What can be changed waits there to be saved, and any other one is but a copy. Empty: that failed.
using BringFile = bool(const std::string& from, const std::string& to, std::error_code& reason);
std::string BringToOwnPlace(const ArcFile& archive, BringFile* bring);

// Copies of a work copy and its other volumes, for a program that may move away what it gets. None: that failed.
std::vector<std::string> CopiesToGiveAway(const std::vector<std::string>& files);

// The path of an archive nobody has saved yet, alone in a work folder of its own.
std::string FillNewArchiveName(ArchiveTypeCode type, std::error_code& reason);

// The tab of the archive that this one was opened from; null when there is none in this window.
const TabData* ParentTab(const CKAVORODoc& document, const ArcFile& inner);
// Whether the archive stays where it is when the user goes on under another name. One from inside another does so while
// that has it and is open in some window, which will offer to put its changes back.
bool HasPlaceToStay(const CKAVORODoc& document, const ArcFile& archive);
// The archives that are open from inside this one.
std::vector<std::shared_ptr<TabData>> InnerTabs(const CKAVORODoc& document, const TabData& tab);

// Where the user knows the archive to be, which is never a work folder: "/data/outer.zip/docs/inner.zip" for one from
// inside another, and only its title for one that has no place yet.
std::string ShownPath(const CKAVORODoc& document, const TabData& tab);

// The same for an archive that was opened from inside another. Empty for any other one, and when one around it is not
// saved yet: the next one gets its title.
std::string PlaceInside(const CKAVORODoc& document, const TabData& tab);

// For logs: the same in place of each such path that stands in the text.
std::string WithShownPaths(const CKAVORODoc& document, std::string text);
