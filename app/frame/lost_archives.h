#pragma once

#include <cstdint>
#include <vector>

class CMainFrame;
struct TabData;

// The user comes back: another program may have changed or removed the archive. Looks as soon as nobody is at work in
// the window.
void CheckShownArchive(CMainFrame& window);

// The first step of a command that works with the archive: it may have been chosen with the very click that brought the
// user back from an editor. False: he cancelled, or has gone on meanwhile to what the command was not meant for.
bool PutBackBeforeWork(CMainFrame& window);

// The same before entries are taken out, or everything without any: also edits that the user has put off are missing
// there.
bool PutBackBeforeTaking(CMainFrame& window, const std::vector<uint32_t>& entries);

// The same before they leave by mouse, or the tab with everything: then also what was saved beside entries is missing.
// False: the user is asked as soon as he has released the mouse.
bool MayDrag(CMainFrame& window, TabData& tab, const std::vector<uint32_t>& entries = {});

// With a disk all its archives go, and are told of together. What is back when the user has read it stays open.
void CloseLostArchives(CMainFrame& window);
