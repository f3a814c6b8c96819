#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/entry.h"
#include "common/archives/kinds.h"
#include "common/files/file_stamp.h"

// One command to an engine and what came of it. Names travel as names: no list files, no quotes, no escapes.

struct ArcName {
    enum Kind : uint8_t { Entry, Tree, Pattern, NewFile, NewFolder };
    std::string path;  // parts joined by '/'
    Kind kind = Entry;
    uint32_t index = UINT32_MAX;  // archive index: tells entries with the same path apart
    // Places hold for one state of an archive. In a later one the entry is known by what else was listed of it.
    FileStamp listed = {};  // that state; all zero: whichever is met
    int64_t size = -1;
    FileTime writeTime = NoTime;
    uint32_t crc = 0;
};
struct EntryChange {                     // command A; what is not set stays
    std::optional<uint32_t> attributes;  // 0x01 read-only, 0x02 hidden, 0x04 system, 0x20 archive
    std::optional<FileTime> writeTime, createTime;
    uint32_t meantAttributes = UINT32_MAX;  // the others stay as each entry has them

    uint32_t attributesFor(uint32_t old) const {
        return attributes ? (old & ~meantAttributes) | (*attributes & meantAttributes) : old;
    }
};
// "Newer" and "Changed" look at the times. Where files are added, "Changed" also replaces an entry by an older file.
enum class Overwrite : uint8_t { Ask, All, Newer, Skip, Rename, Changed };

constexpr uint32_t ArcCommandLayout = 9;  // raise it when a field changes

struct ArcCommand {
    uint32_t layout = ArcCommandLayout;
    ArchiveTypeCode type = ArchiveTypeCode::Unknown;
    TarArchiveKind tarKind = TarArchiveKind::Unknown;  // tar family only
    char letter = 'l';
    std::vector<std::string> switches;    // "-mx=5", one text each, no quotes, no blanks around
    std::string archive;                  // full path
    std::string baseFolder;               // where the names come from
    std::string outputFolder;             // where they go to
    std::string workFolder;               // for intermediates only; empty: the engine's own
    std::vector<ArcName> names;           // empty: everything
    std::vector<std::string> targets;     // n: new path of the name at the same place; a: the same, or empty
    std::optional<std::string> password;  // empty text: none for new entries, and nobody is asked for one
    Overwrite overwrite = Overwrite::Ask;
    std::optional<EntryChange> change;
    std::optional<std::string> newPassword;  // E: takes the place of `password`, which the archive has now
};
struct ArcFailure {
    std::string path, reason;
};
// A file that went in or came out under another path than its own: an entry had that, or the disk refuses it.
struct ArcRenamed {
    std::string source, path;
};
// New fields come last: an older engine clears what it knows before it refuses the layout.
struct ArcResult {
    int code = -1;
    std::string log;  // UTF-8, one line an entry
    std::vector<ArcFailure> failures;
    std::vector<ArcRenamed> renamed;
    uint32_t files = 0, folders = 0, skipped = 0;
    uint32_t notNewer = 0;  // of the skipped: files that differ from their entries, which stay by the rule
    uint64_t bytes = 0;
    bool archiveGone = false;       // the last entry was deleted and the file with it
    bool severalPasswords = false;  // no single one has opened all encrypted items
    bool headersDamaged = false;    // of a ZIP whose entries are whole
    bool diskFull = false;          // something is missing for want of room; another try may bring it
    std::string missing;            // a library that some items needed, by its logical name
    std::string firstNotNewer;      // the path of one of `notNewer`
    bool filesUnsure = false;       // damaged data may stand in files that came out as whole ones
};

// ArcResult::code. Success is 0 and nothing else.
constexpr int ArcDone = 0, ArcFailed = -1, ArcCancelled = 0x8020, ArcSomeFailed = 18, ArcPasswordWrong = 24;
constexpr int ArcNothingToDo = 12, ArcEndMarkMissing = 1, ArcNoSuchFile = 80, ArcImpossible = 0x8009;
constexpr int ArcDataError = 0x800C, ArcTableError = 0x8014, ArcHeaderError = 0x8016, ArcDamaged = 0x8017;
constexpr int ArcCrcErrors = ArcHeaderError;  // what hosts know damaged data in a ZIP archive by
constexpr int ArcDgcaError = 0x8048;

// A listing comes in batches; texts are valid during the call. The sink answers -1 to stop.
struct ArcListItem {
    std::string_view path, method, linkTarget;
    ArcEntry facts;
};
using ArcListSink = int (*)(void* owner, const ArcListItem* items, uint32_t count);  // -1: stop
