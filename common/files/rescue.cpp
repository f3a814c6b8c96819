#include "common/files/rescue.h"

#include <sys/stat.h>

#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "common/base/places.h"
#include "common/files/copy_origin.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/move_file.h"
#include "common/files/sqlite_files.h"
#include "common/files/times.h"
#include "common/files/was_encrypted.h"

namespace fs = std::filesystem;

namespace {

// What is added to the file's name for all that is rescued with it. The last changes of an SQLite database lie in its
// journal for long, and neither is worth anything without the other.
std::vector<std::string> endingsOfParts(const fs::path& file) {
    std::vector<std::string> endings = {""};
    for (const std::string_view ending : SqliteChangesEndings) {
        const std::string journal = file.native() + std::string(ending);
        if (IsThere(journal) && DatabaseBeside(journal) == file) endings.emplace_back(ending);
    }
    return endings;
}

// A database must not get the place beside an older journal: SQLite would put foreign changes into it.
fs::path freePlaceFor(const fs::path& file, const fs::path& folder) {
    return folder / MakeUniqueName(RescuedName(file), [&](const std::string& name) {
               const auto isThere = [&](std::string_view ending) {
                   return IsThere(folder / (name + std::string(ending)));
               };
               return isThere("") || std::ranges::any_of(SqliteJournalEndings, isThere);
           });
}

// Gives where the file is safe now, or nothing. What another program has may be saved once more, so it stays there,
// too.
std::optional<fs::path> rescue(const fs::path& file) {
    std::error_code reason;
    const fs::path folder = UserFolder(UserPlace::Data) / "rescued";
    if (!MakeFolderTree(folder, reason)) return std::nullopt;
    const fs::path target = freePlaceFor(file, folder);
    const LaidFolder laid = LaidFolder::around(file);
    const bool isLaid = laid.isNoted();
    for (const std::string& ending : endingsOfParts(file)) {
        const fs::path from = file.native() + ending, to = target.native() + ending;
        LaidState state = isLaid ? StateNow(from) : LaidState();
        state.isRescued = true;
        if (!(isLaid ? CopyFile(from, to, false, reason) : MoveFile(from, to, false, reason))) return std::nullopt;
        if (isLaid) laid.settle(from, state);
        if (laid.isSecret()) NoteWasEncrypted(to);
    }
    return target;
}

// A part of it would be no rescue. LibreOffice keeps a document open for writing as long as it shows it: what it has
// saved is whole after a moment, and the copy leaves the document where it is.
bool isBeingSaved(const fs::path& file) {
    constexpr FileTime moment = 2'000'000'000;
    if (!IsBeingWritten(file)) return false;
    struct stat status = {};
    const bool rests = lstat(file.c_str(), &status) == 0 && Now() - WriteTimeOf(status) > moment;
    return !rests || !LaidFolder::around(file).isNoted();
}

}  // namespace

bool RescueAll(const std::vector<fs::path>& files, std::vector<fs::path>& rescued) {
    bool isSafe = true;
    std::set<fs::path> known;
    for (const fs::path& work : files) {
        const fs::path database = DatabaseBeside(work), file = database.empty() ? work : database;
        if (!known.insert(file).second) continue;
        if (isBeingSaved(work) || isBeingSaved(file)) {
            isSafe = false;
            continue;
        }
        const std::optional<fs::path> place = rescue(file);
        rescued.push_back(place.value_or(file));
        isSafe &= place.has_value();
    }
    return isSafe;
}
