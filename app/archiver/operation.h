#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "common/archives/command.h"
#include "common/files/times.h"

struct TabData;

enum class OperationKind {
    List,
    Extract,
    ExtractAll,
    ToWorkFolder,
    Test,
    Add,
    Freshen,
    WriteBack,
    Delete,
    Rename,
    NewFolder,
    NewFile,
    Comment,
    Encrypt,
    Decrypt,
    Change,
    NamesToUtf8,
    Repair,
    Create,
    SfxMaterial,
    Thumbnails,
    Search,
    Other
};
struct ArcFilter {
    int exclusionSet = -1, newerSlot = -1;
};                   // -1: the settings, 0: none, 1 to 3
struct ArcChoices {  // a dialog's choices; what is not set, the settings decide
    std::optional<Overwrite> overwrite;
    std::optional<bool> withoutFolders, nextVolumes, attributes, newestTime;
    std::optional<bool> folderPerArchive, withoutNumber;  // "data_01.zip" into "data"
    std::optional<CompressFormat> format;
    std::optional<int> level, recoveryPercent;
    std::optional<std::string> method, encryptionMethod, sfxModule;
    std::optional<bool> encrypt, encryptNames, solid, compressHeader, sorted;
    std::optional<bool> zipBySevenZip;  // who writes a new ZIP archive
    std::optional<uint32_t> volumeKiB;
    bool volumePause = false, lock = false;  // RAR
    bool wholePaths = false;                 // names keep their path from "/" on
    // From one archive into another: links, folders and modes stay as they are, whatever the settings say.
    bool faithful = false;
    std::vector<std::string> replaced;  // files that give way to the new archive: not packed
    // Given links whose folders go in, also where links stay links: whoever typed "link/" means what it leads to.
    std::set<std::string> followed;
    ArcFilter filter;
};
struct ArcAmount {
    uint64_t bytes = 0;
    uint32_t items = 0;
};
struct LogCounts {  // what the commands did that a log tells of
    char letter = 0;
    uint32_t files = 0, folders = 0;
};
struct ArcOperation {  // one operation as the user sees it
    OperationKind kind = OperationKind::Other;
    bool changesArchive = false;
    TabData* tab = nullptr;  // none for a request without a window
    ArcChoices choices;
    std::optional<std::string> password;        // held for a batch, a preset, a conversion
    size_t archivesAhead = 0;                   // of a batch: a password that is typed for a new one goes to them, too
    std::vector<std::string> earlierPasswords;  // of a batch: others that may fit, the newest last
    bool passwordWasTyped = false;  // just now, for the next command: if it does not fit, the user is told so
    bool hasDeclinedKey = false;    // the user has not unlocked the password manager, and is not asked again
    // Archives that its commands have changed, as they left them. The backup is of the state before the first change.
    std::map<std::string, FileStamp> ownStates;
    ArcAmount total, done;
    std::string currentName, log;
    LogCounts counts;                    // goes with the log; nothing after a cancelled command
    std::string status;                  // what goes on beside the entries, empty for nothing special
    std::string comment;                 // the archive's own, met while it was opened
    bool mayCancel = true;               // false: Esc does not help now
    bool mayOpenWindow = true;           // for the progress; false: the status bar tells enough
    bool blocksWindow = true;            // while that is shown; false: the user may already go to where he needs it
    std::vector<ArcFailure> left;        // what CollectFiles could not take; the next command names it, too
    std::string missing;                 // the program or library that the user was told to be missing
    ArcResult result;                    // of the last command, without its log
    std::optional<int> overwriteAnswer;  // "all", "newer only", "rename all": holds for the whole batch
    FileTime receivesSince = NoTime;     // set when a batch has extracted its first archive: when that began
    bool replacesReceived = false;       // "all" was also said of a file that has come since then
    std::map<bool, int> folderAnswers;   // the same: whether to leave out a doubled folder, or one for a single item
    std::set<std::string> received;      // folders and single items that a batch's archives have brought
    std::function<void()> changed;       // called on the window's thread when one of these changed
    std::atomic<bool> cancel = false;    // the one field that workers read
};

// Whether an archive of the batch has brought that folder or item. Some disks take "A" and "a" for one.
bool HasReceived(const ArcOperation& operation, const std::string& place);
