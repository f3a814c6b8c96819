#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <system_error>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "common/files/file_stamp.h"

// A file in the state in which the program laid it in a work folder, or in which the user gave it up.
struct LaidState {
    LaidState() = default;
    LaidState(const FileStamp& stamp) : inode(stamp.inode), size(stamp.size), writeTime(stamp.writeTime) {}

    uint64_t inode = 0, size = 0;
    FileTime writeTime = NoTime;
    FileTime changeTime = NoTime;  // st_ctim, which no program can set; NoTime: not known
    std::optional<uint32_t> crc;
    bool isRescued = false;             // it lies in Data/rescued, too, and its archive may still get it
    std::optional<uint32_t> crcBefore;  // of a rescued file: as it was laid or settled last
};

// The present state, with its checksum: reads the whole file.
LaidState StateNow(const std::string& file);
FileTime ChangeTimeOf(const std::string& file);  // NoTime when there is no such file

// Whether the file's contents are others than those noted; no for one that is gone. Size and write time tell it, and
// where both are the same but the inode or st_ctim is not, as after a chmod or the save of a tag editor, the contents
// do. What they told is put into the state, so that they are read once.
bool IsChanged(const std::string& file, LaidState& laid);

// A folder in a work folder into which the program lays files for other programs: entries that are opened, tried,
// dragged or copied. It answers whether something there may be deleted.
//
// Beside the folder lies a record of every file in the state in which the program laid it. A file that was changed
// since, or that the record does not know, is somebody's work: an edited entry, a document saved under another name or
// in another format, a neighbour that a program wrote. Work is offered to the user or put where he is told, and only
// what is none may go. A folder without a record was never given to anybody.
class LaidFolder {
public:
    explicit LaidFolder(std::filesystem::path folder) : path(std::move(folder)) {}
    // The one in which the file lies. Its path is empty when there is none.
    static LaidFolder around(const std::filesystem::path& file);

    // Notes all that lies there now. Has to be done before another program hears of it; without a record nobody may.
    // The caller may know the checksums of some files, by their full paths; the others are read. One without a checksum
    // is not, and counts as changed once its inode or st_ctim is another.
    // Gives the state of each file by its full path.
    enum class Contents { Plain, Secret };  // Secret: from an encrypted archive
    using Sums = std::unordered_map<std::string, std::optional<uint32_t>>;
    using States = std::unordered_map<std::string, LaidState>;
    States note(const Sums& sums, Contents contents, std::error_code& reason) const;
    // Without a record somebody else has made the folder: all that lies there is his work.
    void noteForeign() const;
    bool isNoted() const;
    States laid() const;  // all that was ever noted there, in the last state of each

    // That state of the file is no work any more: it has found its place, or the user gave it up. An empty one makes
    // work of whatever lies there.
    void settle(const std::string& file, const LaidState& state) const;
    // The originals of all that lay here are gone. What comes back, as when a file manager undoes its move, is work.
    void disown() const;
    // The same for the files that somebody has taken away from here, when originals are deleted later; not for `kept`.
    void disownTaken(const std::unordered_set<std::string>& kept) const;
    // What is somebody's work. Empty files, and what editors leave beside a file for themselves, are none. While the
    // disk does not tell, the whole folder may be.
    std::vector<std::filesystem::path> work() const;
    // The part of it that the program itself has laid there, without files that hold the same as before.
    std::vector<std::filesystem::path> edited() const;
    // What was work until it was rescued, and nobody has saved since.
    std::vector<std::filesystem::path> rescued() const;
    // The part of it that the program itself has laid there, without files that hold the same as before.
    std::vector<std::filesystem::path> rescuedEdits() const;
    // What was rescued in an earlier state than it has now.
    std::vector<std::filesystem::path> savedSinceRescue() const;

    // Another program has got something of it, and may use and save it at any time.
    void lend() const;
    bool isLent() const;
    FileTime lentAt() const;  // when that was done last, or something noted; NoTime for a folder without a record
    void makeSecret() const;  // its archive has got a password meanwhile
    bool isSecret() const;

    // What viewers keep of pictures from an encrypted archive: it would stay readable when these have gone.
    void removePreviews() const;
    void remove() const;        // with its record and, if it is secret, with its previews
    void removeUnused() const;  // the same, unless somebody's work lies there
    // The files alone, unless somebody's work lies there. An editor that has read one can still save it.
    void removeUnusedFiles() const;
    static bool isRecord(const std::filesystem::path& file);

    const std::filesystem::path path;

private:
    std::filesystem::path record() const;
};
