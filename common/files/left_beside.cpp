#include "common/files/left_beside.h"

#include <string_view>

#include "common/files/file_stamp.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/whole_file.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

// Locks, backups and half-saved files of editors, what file managers keep in folders, and what a disk without a place
// for deleted files calls one that a program still has open.
constexpr const char* leftBesideFiles =
    ".~lock.*;~$*;*~;#*#;.*.sw?;.*.kate-swp;.*.msc?,;.goutputstream-*;.directory;Thumbs.db;.DS_Store;.nfs*;"
    ".fuse_hidden*";

// GnuCash keeps the older states of a book beside it, as "a.gnucash.20270102124814.gnucash", and logs of its changes,
// as "a.gnucash.20270102124814.log". A log knows more than the book only until that is saved.
bool isLeftByGnuCash(const fs::path& file, const struct stat& status) {
    const bool isLog = file.extension() == ".log";
    if (!isLog && file.extension() != ".gnucash") return false;
    const fs::path book = file.parent_path() / file.stem().stem();
    const std::string time = file.stem().extension();
    constexpr size_t timeLength = std::string_view(".20270102124814").size();
    if (time.size() != timeLength || time.find_first_not_of("0123456789", 1) != time.npos) return false;
    struct stat itsStatus {};
    if (lstat(book.c_str(), &itsStatus) != 0) return false;
    if (!isLog || WriteTimeOf(itsStatus) >= WriteTimeOf(status)) return true;
    const std::string log = ReadWhatIsThere(file);  // the empty last row of each account is deleted, not committed
    return log.starts_with("mod\ttrans_guid\t") && log.find("\nC\t") == log.npos;
}

// FreeCAD keeps the older states of a part beside it, as "a.FCStd1" or, if the user wants so, with their time as
// "a.20270102-124814.FCBak".
bool isLeftByFreeCad(const fs::path& file) {
    constexpr std::string_view part = ".FCStd";
    const std::string ending = file.extension();
    const bool isNumbered = ending.size() > part.size() && ending.starts_with(part) &&
                            ending.find_first_not_of("0123456789", part.size()) == ending.npos;
    if (!isNumbered && ending != ".FCBak") return false;
    const std::string name = isNumbered ? file.stem() : file.stem().stem();
    return IsThere(file.parent_path() / (name + std::string(part)));
}

// ghostwriter copies a note to "a.md.backup" right before it saves it. A copy that the user has made there before he
// edits the note is older.
bool isLeftByGhostwriter(const fs::path& file, const struct stat& status) {
    constexpr FileTime longestSaving = 2'000'000'000;
    if (file.extension() != ".backup") return false;
    struct stat note {};
    if (lstat((file.parent_path() / file.stem()).c_str(), &note) != 0) return false;
    const FileTime between = WriteTimeOf(note) - WriteTimeOf(status);
    return between >= 0 && between < longestSaving;
}

// Jupyter copies what it saves into a folder beside it, "a.ipynb" as ".ipynb_checkpoints/a-checkpoint.ipynb".
bool isCheckpoint(const fs::path& file) {
    constexpr std::string_view ending = "-checkpoint";
    const fs::path folder = file.parent_path();
    std::string name = file.stem();
    if (folder.filename() != ".ipynb_checkpoints" || !name.ends_with(ending)) return false;
    name.resize(name.size() - ending.size());
    return IsThere(folder.parent_path() / (name + file.extension().native()));
}

}  // namespace

bool IsLeftByEditors(const std::string& name) {
    return MatchAnyPattern(name, leftBesideFiles);
}

bool IsLeftBeside(const fs::path& file, const struct stat& status) {
    return IsLeftByEditors(file.filename()) || isLeftByGnuCash(file, status) || isLeftByFreeCad(file) ||
           isLeftByGhostwriter(file, status) || isCheckpoint(file) || IsKeptByKrita(file);
}
