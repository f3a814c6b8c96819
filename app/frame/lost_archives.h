#pragma once

class CMainFrame;

// The user comes back: another program may have changed or removed the archive. Looks as soon as nobody is at work in
// the window.
void CheckShownArchive(CMainFrame& window);

// With a disk all its archives go, and are told of together.
void CloseLostArchives(CMainFrame& window);
