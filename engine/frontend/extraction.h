#pragma once

#include <sys/stat.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "common/archives/contents.h"
#include "common/archives/entry.h"
#include "common/base/descriptor.h"
#include "common/files/disk_names.h"
#include "common/files/file_stamp.h"
#include "common/files/times.h"
#include "common/files/unfinished.h"
#include "engine/codecs/task_queue.h"
#include "engine/frontend/origin_mark.h"
#include "engine/frontend/run.h"
#include "engine/frontend/written_files.h"

// What is known of an entry when it goes to disk.
struct OutputItem {
    std::string path;             // as the archive lists it
    std::string stored = {};      // the name's bytes, where others may be read as the same path
    uint32_t index = UINT32_MAX;  // place in the archive
    int64_t size = -1;
    FileTime writeTime = NoTime;
    uint32_t mode = 0;  // Unix mode with type bits, 0: none stored
    uint16_t attributes = 0;
    uint8_t timeKind = TimeUnix;  // how exact writeTime is
    bool comesAgain = false;      // an earlier entry goes to the same place: see Extraction::expect
    bool isCopy = false;          // where it would be a hard link: a file of its own with the other's contents
    bool isDatabase = false;      // of SQLite, as its contents tell while they are written
    const char* remark = "";      // for the log, behind the path
    std::string comment = {};     // set only when it shall go on into another archive

    const std::string& ownName() const { return stored.empty() ? path : stored; }
};

// With these a family's log begins its lines.
struct EntryWords {
    std::string_view extracted = "Extracted   ", tested = "Tested   ", skipped = "Skipped  ";
    std::string_view folder = extracted;
};

// A second name of a file that is not extracted itself.
struct HardLinkAlone {
    std::string path;
    uint32_t index;
    std::string file;  // as the archive lists it
};

// What has that name in the folder, when what replaces it stays with its owner. In a folder that is open to all, such
// as /tmp, anybody may have put it there, to get at what replaces it.
std::optional<struct stat> FormerOwner(int folder, const std::string& name);

// Whether `first` is later, told as exactly as an archive keeps `stored`, which is one of the two.
bool IsLater(FileTime first, FileTime second, FileTime stored, uint8_t timeKind);
// Whether both are one time, told as exactly as the archive keeps `stored`.
bool HasStoredTime(FileTime time, FileTime stored, uint8_t timeKind);
// Whether a program that keeps the time of what it changes may have given a file that one back: exiftool, jhead and
// dos2unix then cut it to whole seconds, and a floating-point number, as in many scripts, loses its last digits.
bool IsTimeGivenBack(FileTime time, FileTime stored);
// Whether a file of that time is newer than the entry with the time `stored`, though this may look the same or later:
// rounded times do, and local ones of a zone further east. But nothing in an archive is newer than its file.
bool IsSinceArchive(FileTime time, const ArcFile& archive, FileTime stored);

constexpr const char* SameNameText = "同じ名前の項目がほかにもあるため、そのうちの一つだけを残しました。";

// What two entries with one path are: others that want the same place, or two states of one file, of which the later
// one counts. Archives that grow at their end are updated that way.
enum class SamePath { Rivals, NewerState };

class Extraction;

// A file on its way to disk. Only keep() makes it stay; otherwise nothing is left of it.
class OutputFile {
public:
    OutputFile(OutputFile&&) = default;
    ~OutputFile();
    // False: the reason is for the caller to report. A full disk ends the run by itself.
    bool write(std::string_view bytes, std::error_code& reason);
    bool hole(uint64_t length, std::error_code& reason);  // so many zeros, which take no room on most disks
    bool keep(std::error_code& reason);                   // complete and its check is right; counts it

private:
    friend class Extraction;
    OutputFile() = default;
    Extraction* m_extraction = nullptr;
    std::shared_ptr<const Descriptor> m_folder;
    Descriptor m_file;
    mode_t m_mode = 0;                            // as its entry wants it, before the user's mask
    std::unique_ptr<ArcContentsReader> m_reader;  // in place of the file, when the run has a taker
    OutputItem m_item;
    std::string m_planned, m_path;           // place below the destination
    std::string m_name;                      // its last part, which the file gets when it is complete
    std::string m_partName;                  // hidden name until then; most need none, and go when the program dies
    std::unique_ptr<UnfinishedNote> m_note;  // of partName
    bool m_replaces = false;                 // an older file, with the user's consent
    std::string m_database;                  // of SQLite, whose journal this is, when that is there
    FileStamp m_replaced;                    // its state then
    uint64_t m_written = 0;
};

// Where the entries of one command arrive: below the output folder whatever they are called, through no link, by the
// command's overwrite rule. What arrives is counted and logged here, what is refused is in the failures. Calls may come
// from several threads, but finish() comes last.
class Extraction {
public:
    explicit Extraction(EngineRun& run, const EntryWords& words = {}, SamePath meaning = SamePath::Rivals);
    ~Extraction();
    bool ready() const { return m_root || m_run.contentsTaker; }  // else the reason is in the result
    // The disk lists a folder in the order in which its files were made. Simple players and readers go by that.
    bool keepsOrder() const { return m_keepsOrder; }
    bool hasRoom(uint64_t bytes);  // on the disk; without it nothing begins, and the result says why

    // Called for each file and link in the archive's order. True when an earlier one has the same place. Such an entry
    // waits until all others have arrived, and is then judged by the overwrite rule like any other. Newer states do not
    // wait: what came before them must be on the disk, the hard links, too.
    bool expect(std::string_view entryPath);
    bool isExpected(std::string_view entryPath);
    void makeHardLinks();  // those that are known so far
    // For data that prove sound only at the archive's end: until `isSound` has said so, what would replace an older
    // file waits beside it under a hidden name. It is asked once, from any thread, and when it says no the older files
    // stay.
    void replaceWhenSound(std::function<bool()> isSound) { m_proof = std::move(isSound); }
    // Whether too much waits for that to go on with so many bytes more. Then it is time for placeWaiting().
    bool lacksRoomToWait(uint64_t bytes);
    void placeWaiting();
    // For folders, by families that know them before they begin: each is made with the mode that its entry has, also
    // when a file below it comes first. Of several entries for one folder the last counts.
    void expectFolder(std::string_view entryPath, uint32_t index, uint32_t mode);

    // Nothing when the entry is left out: skipped, refused or cancelled; the result says so already.
    std::optional<OutputFile> create(const OutputItem& item);
    // For contents that are in memory and checked.
    bool store(const OutputItem& item, std::string_view contents);
    void folder(const OutputItem& item);
    void link(const OutputItem& item, std::string target);          // made last
    void hardLink(const OutputItem& item, std::string otherEntry);  // made last
    // When all files have come: takes out the hard links that are missing on the disk, while the file that they are
    // names of was there and stayed with other contents. Their family can give the first one the archive's.
    std::vector<HardLinkAlone> takeLinksAlone();
    void finish();  // links, then modes and times of folders

private:
    friend class OutputFile;
    using Folder = std::shared_ptr<const Descriptor>;
    enum class Kind { Folder, Link, HardLink };
    struct Deferred {
        Kind kind;
        OutputItem item;
        std::string target;
    };
    // A complete file that waits for its turn under a hidden name.
    struct Waiting {
        OutputItem item;
        std::string planned, path, partName;
        bool replaces;
        FileStamp replaced;
        uint64_t written;
        std::unique_ptr<UnfinishedNote> note;
    };
    struct FolderMode {
        uint32_t index, mode;
        bool isWider = false;  // than that of an earlier entry, with which the folder may have been made
    };
    enum class Existing { Replace, Skip, OtherName };
    using FileId = std::pair<uint64_t, uint64_t>;  // device and inode

    std::optional<std::string> diskPath(std::string_view entryPath) const;
    std::optional<OutputFile> createForTaker(const OutputItem& item);
    bool isTrusted(const std::string& entryPath);
    bool isGenuine(OutputFile& output);
    // `index` is the place of the entry that needs it: a later one stays when it is no folder.
    Folder openFolder(const std::string& path, std::error_code& reason, uint32_t index = UINT32_MAX);
    bool removeEarlierFile(const Folder& above, const std::string& path, uint32_t index);
    bool isOwnFolder(const std::string& path);
    mode_t modeOf(const std::string& folder);
    mode_t usualMode(const Folder& folder);
    Existing judge(const OutputItem& item, const Folder& folder, std::string& path, std::string& name);
    Existing decide(const OutputItem& item, const Folder& folder, const struct stat& there, std::string& path,
                    std::string& name);
    bool isBeingRead(const struct stat& there) const;
    bool hasRoundedTime(const struct stat& there, const OutputItem& item) const;
    bool hasArrived(const std::string& path, uint32_t before = UINT32_MAX);
    bool hasLostRival(const OutputItem& item, const std::string& path, Existing decision);
    bool isEarlierState(const OutputItem& item, const std::string& path);
    std::optional<OutputFile> make(const OutputItem& item);
    bool open(OutputFile& output);
    bool canNameLater();
    std::string nextPartName();
    void takePartName(OutputFile& output);
    bool givePartName(OutputFile& output);
    bool close(OutputFile& output);
    bool moveIntoPlace(OutputFile& output, std::error_code& reason);
    void nowThere(const OutputItem& item, const std::string& path);
    static bool isAsJudged(const Descriptor& folder, const std::string& name, const FileStamp& then);
    bool hasToWait(const OutputFile& output);
    void wait(OutputFile& output);
    void placeNow(const Waiting& file);
    std::string databaseBeside(const Folder& folder, const std::string& path);
    void removeOldJournals(const Descriptor& folder, const std::string& database);
    bool followDatabase(const Folder& folder, const std::string& planned, std::string& path);
    std::string otherPath(const std::string& planned);
    bool mayReplace(const OutputItem& item, const std::string& path);
    int renameOver(const Folder& folder, const std::string& from, const std::string& to) const;
    int renameToFreeName(const Folder& folder, const std::string& from, const std::string& to) const;
    bool place(const OutputItem& item, const std::string& partName, const Folder& folder, std::string& path,
               bool replaces, std::error_code& reason);
    void arrived(const OutputItem& item, const std::string& planned, const std::string& path, uint64_t bytes);
    bool place(const Deferred& wanted, const Folder& folder, const std::string& name, std::error_code& reason);
    bool replace(const Deferred& wanted, const Folder& folder, const std::string& name, std::error_code& reason);
    void addLink(Deferred link);
    void sortLinks();
    void replaceNamesOfLinks();
    void dropEarlierStates();
    void makeSymbolicLinks();
    std::optional<std::string> makeLink(const Deferred& wanted);
    bool mayLeadOutside(const Deferred& link);  // false: refused, and the result says so
    void finishFolder(const Deferred& wanted);
    void removeEmptyFolders();  // those of this run
    void report(const std::string& path, const std::error_code& reason);

    EngineRun& m_run;
    const EntryWords m_words;
    const SamePath m_meaning;
    const OriginMark m_origin;
    Descriptor m_root;
    DiskRules m_rules = DiskRules::Unix;
    bool m_isInWebDav = false, m_isOnDesktopShare = false, m_keepsOrder = false, m_hasLongPartNames = false;
    const bool m_withoutFolders, m_plainAttributes;
    const bool m_passesOn;  // into another archive, which gets modes as they are, whatever the user's mask is
    const std::vector<std::string> m_guardedPrograms;
    const std::vector<FileId> m_archive;      // its files, and a link that leads to it
    std::atomic<Overwrite> m_overwrite;       // an answer for all changes it
    std::atomic<bool> m_hasNameless = false;  // the disk has files without a name, and gives them one later
    std::atomic<uint32_t> m_partNumber = 0;
    std::atomic<bool> m_warned = false;
    std::mutex m_proofLock;         // held while the proof is looked for
    std::function<bool()> m_proof;  // none when nothing has to be proved
    std::atomic<bool> m_isProved = false, m_isDamaged = false;
    std::mutex m_databaseTurn;  // so that who removes old journals knows those that this run has just put there
    std::mutex m_question;      // held while one is asked, so that its answer serves the others
    std::unordered_map<std::string, unsigned> m_lastNumbers;  // in new names for what has this one; under m_question
    std::mutex m_lock;                                        // for all below
    std::unordered_map<std::string, Folder> m_folders;
    std::unordered_set<std::string> m_ownFolders;               // made by this run
    std::unordered_map<std::string, FolderMode> m_folderModes;  // of those with an entry
    std::unordered_map<std::string, std::string> m_otherNames;  // of files that could not have their own
    WrittenFiles m_written;
    std::unordered_set<std::string> m_kept;  // files that were there, as they are in the archive
    std::unordered_set<std::string> m_left;  // files that were there and stayed, with other contents
    std::vector<Waiting> m_waiting;
    bool m_hasAll = false;                           // no further file comes
    std::vector<Deferred> m_folderEntries, m_links;  // for the end
    bool m_hasHardLinks = false;                     // that are not made yet
    std::optional<bool> m_linksOutside;              // the user's answer
    std::optional<TaskQueue> m_closing;              // where only one thread makes files
};
