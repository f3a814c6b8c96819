#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "app/core/desktop.h"

class ArcEntryMap;
class CKAVORODoc;
class QWidget;

// The one way on which entries of the shown archive reach other programs. It warns of disguised names, takes the
// entries out, notes the copies for putting back, and asks before a program among them is handed to something that
// might run it. Gives the path of each copy. What cannot be taken out is missing, and the user has been told; nothing
// comes back when the user declined.
enum class OpenFor {
    Running,  // the desktop's programs for a type, Send To: they may run what they get
    Trial,    // the same for one entry, with the whole archive around it
    Showing,  // the viewer and the editor, which only show it
};
std::vector<std::string> TakeOutForOpening(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
                                           OpenFor purpose = OpenFor::Running);

// Before files get a program each: many of them can bring a computer to a standstill, since a viewer takes 150 MB for
// one photo. Then the user is asked.
bool MayOpenEach(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& files);

// Opens a file of the shown archive in the program that the desktop knows for it, or runs it when it is a program and
// the user agrees. Where it knows none, an archive is opened here and for any other file the user chooses one. A trial
// run takes the whole archive out, so that the program finds its neighbours. What fails is told.
enum class RunMode { Entry, Trial };
void RunItem(CKAVORODoc& document, QWidget* owner, uint32_t entry, RunMode mode = RunMode::Entry);

// Several files are taken out together; then each is opened like that from its copy.
void RunItems(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries);

// The same with a program that the user has chosen.
void OpenWithProgram(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
                     const AssociatedProgram& program);

// Where a link leads inside the archive; the entry itself when it is no link, None when it leads out or nowhere.
uint32_t FollowLinks(const ArcEntryMap& entries, uint32_t entry);

// Those that are files, and for a link the file that it leads to.
std::vector<uint32_t> FilesAmong(const ArcEntryMap& table, const std::vector<uint32_t>& entries);
