#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/archiver/entries.h"
#include "common/archives/probe.h"
#include "common/base/descriptor.h"
#include "common/files/laid_folder.h"

struct OlderCopy;

// An entry that other programs may have changed: where its copy lies on disk, and the state that is no work of theirs.
// Writing it back renews that and the archive's stamp.
struct OpenedItem {
    std::string entry, file;
    mutable LaidState stamp;
    FileStamp archive = {};     // the archive's, of which this is a copy
    FileTime offered = NoTime;  // st_ctim of the last state that the user was asked about
    ArcEntry packed = {};       // the entry when this was made of it, or put back
    enum Way : uint8_t {
        Opened,  // also what was lent, once an edit of it has gone back
        Lent,    // dragged or copied out, to be used by anybody, or laid around a page or a text that was tried
        Beside   // a neighbour of a program that was tried, which may write there at any time
    } way = Opened;
    bool isRefused = false;       // the user did not want its last edit in the archive
    bool isKnownMissing = false;  // he was told that the archive does not take what he was asked about
    // Of the archives that were saved under another name since, the last one and the first one.
    std::vector<std::shared_ptr<OlderCopy>> older;
    ArcName name() const;  // by which an archive that others may have changed is asked for the entry
    bool isEdited() const { return IsChanged(file, stamp); }
    // That edit is saved in a folder of the user's, since the archive did not take it.
    bool liesElsewhere() const { return isRefused && isKnownMissing; }
    // An older archive has it, which was saved under another name since.
    bool isInOlder() const;
    // That state has found its place, or the user gave it up.
    void settle(const LaidState& state) {
        stamp = state;
        LaidFolder::around(file).settle(file, state);
    }
};

// The archive that was saved under another name, and the copy as one of its entry.
struct OlderCopy {
    ArcFile archive;
    OpenedItem item;
};

// A large copy leaves hundreds of thousands of them, and they are looked at whenever the window is activated: on all
// processors that stops it for a moment only.
std::vector<OpenedItem*> EditedItems(std::vector<OpenedItem>& items);

// One archive in the window. It is an ArcFile with more fields, so a tab goes wherever an ArcFile is wanted. Owned by
// the document and changed on the window's thread. Whoever means it later keeps a weak_from_this().
struct TabData : ArcFile, std::enable_shared_from_this<TabData> {
    // archive
    std::string title;         // its file name, or "無題 (1)" while there is none
    bool isNew = false;        // made here and not saved yet
    std::string sourceFolder;  // of a new one: where the files lay that it got first
    // The archive that this one was opened from, when that closed and had it as it was. Empty: nobody has it.
    struct Outer {
        std::string path;
        FileStamp stamp, inner;  // of both files then
    } outer;
    bool isFromSecret = false;  // it was opened from inside an encrypted archive that has closed
    // Of an automatic backup, which stays as it is while it is shown.
    std::shared_ptr<const Descriptor> keptBackup;
    // listing: arrives whole
    std::shared_ptr<ArcEntryMap> entries = std::make_shared<ArcEntryMap>();
    ListTotals totals{};
    int listResult = 0;  // of the last attempt: ArcDone, or the list may lack entries
    // place
    std::string currentFolder;  // "/"-separated, empty at the top
    // Shown when the user last went to another program. Another one now: he has opened that since.
    std::optional<std::string> folderLeft;
    ArcName selectAfterLoad;
    std::vector<std::string> selectNext;  // paths in the shown folder: selected once the list shows them
    bool keysMeanNext = false;            // they or what they hold have just arrived, and F2 or Delete is for them
    std::vector<OpenedItem> openedItems;  // in the LaidFolders of workFolder, and of one that came with a moved tab
    // What lay beside them when the user was asked about it. After a No with the st_ctim that it had then, else NoTime.
    std::map<std::string, FileTime> toldBeside;
    std::string workFolder;     // what other programs get; CloseOpenedFolder ends it
    bool officeWarned = false;  // the user knows that a changed document may stop being one
    // What the user said when he last brought readable entries into this archive, which is encrypted in part.
    std::optional<bool> newStayReadable;
    // The disk is being asked about the archive's file, which a dead network folder never answers.
    enum class FileLook { None, Running, RunningAndWantedAgain } fileLook = FileLook::None;

    bool isFree() const { return path.empty() && !isNew; }
    bool isSite() const { return type == ArchiveTypeCode::Ftp; }
    // When it was looked at last. For menus and the like, which must not wait for a disk that may be dead.
    bool hadFile() const { return !isSite() && stamp != FileStamp{}; }
    uint32_t shownFolder() const { return entries->findFolder(currentFolder); }  // None: the top, or gone
};
