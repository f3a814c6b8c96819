/*
 * Decides which files in a folder have been changed or added since the program put them there, by
 * comparing them with a record beside the folder. note writes the record anew; settle appends a
 * row, and the last row of a file counts, so old rows need not be found. statesIn reads the rows,
 * forEachFile walks the disk and isChanged compares the two. The two marks at the start are set in
 * place by setMark and survive disown. Nothing is kept in memory between calls: each method that
 * needs the record reads it afresh.
 */
#include "common/files/laid_folder.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <charconv>
#include <string_view>

#include "common/base/descriptor.h"
#include "common/base/last_error.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/left_beside.h"
#include "common/files/previews.h"
#include "common/files/safe_file.h"
#include "common/files/sqlite_files.h"
#include "common/files/whole_file.h"

namespace fs = std::filesystem;

namespace {

// A record begins with one character for each of these, '+' or '-', and a zero byte. Then come the files: the path
// below the folder and the state, each closed by a zero byte. A later state of a file replaces an earlier one.
enum Mark : off_t { Lent, Secret, MarkCount };

constexpr const char* recordEnding = ".laid";
constexpr char rescuedMark = 'r';  // at the end of a state

LaidState stateOf(const struct stat& status) {
    LaidState state = StampOf(status);
    state.changeTime = FromUnixTime(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
    return state;
}

// Four numbers, each with a blank behind it, then the checksum if there is one, then the mark.
// Inode 7, size 6, times 10 and 20 and checksum 99 of a rescued file give "7 6 10 20 99r"; without
// checksum and mark it is "7 6 10 20 ".
std::string toText(const LaidState& state) {
    std::string text;
    for (const uint64_t number :
         {state.inode, state.size, static_cast<uint64_t>(state.writeTime), static_cast<uint64_t>(state.changeTime)}) {
        text += std::to_string(number) + " ";
    }
    if (state.crc) text += std::to_string(*state.crc);
    return state.isRescued ? text + rescuedMark : text;
}

LaidState fromText(std::string_view text) {
    const auto next = [&] {
        uint64_t number = 0;
        const auto [end, trouble] = std::from_chars(text.data(), text.data() + text.size(), number);
        // Drops the number and the blank behind it. A checksum at the end has none, so the count
        // is held to what is left.
        text.remove_prefix(std::min<size_t>(end - text.data() + 1, text.size()));
        return number;
    };
    LaidState state;
    // The mark has to go first: in "7 6 10 20 r" it would be left after the fourth number and pass
    // for a checksum of 0.
    state.isRescued = text.ends_with(rescuedMark);
    if (state.isRescued) text.remove_suffix(1);
    state.inode = next();
    state.size = next();
    state.writeTime = static_cast<FileTime>(next());
    state.changeTime = static_cast<FileTime>(next());
    if (!text.empty()) state.crc = static_cast<uint32_t>(next());
    return state;
}

std::string row(const std::string& path, const LaidState& state) {
    return path + '\0' + toText(state) + '\0';
}

// What was not written to its end, as before a power cut, is not known.
LaidFolder::States statesIn(const std::string& record, const fs::path& folder) {
    LaidFolder::States states;
    std::string_view left = record;
    const auto next = [&]() -> std::optional<std::string_view> {
        const size_t end = left.find('\0');
        if (end == left.npos) return std::nullopt;
        const std::string_view text = left.substr(0, end);
        left.remove_prefix(end + 1);
        return text;
    };
    next();  // the marks
    for (auto path = next(), state = next(); path && state; path = next(), state = next()) {
        LaidState& known = states[folder / *path];
        // What a file held before its first rescue is carried on through later ones: rows with
        // checksums 5, 8 rescued and 9 rescued end with crcBefore 5. A file whose first row is a
        // rescued one has none.
        const std::optional<uint32_t> before = known.isRescued ? known.crcBefore : known.crc;
        known = fromText(*state);
        if (known.isRescued) known.crcBefore = before;
    }
    return states;
}

// All regular files; links are not followed. A folder that cannot be entered, as one that a program has just removed,
// keeps none of the others from being found. False: the disk did not tell all of them.
template <typename Use>
bool forEachFile(const fs::path& folder, const Use& use) {
    const auto hasTold = [](const std::error_code& reason) {
        return !reason || reason == std::errc::no_such_file_or_directory || reason == std::errc::permission_denied;
    };
    bool isAll = true;
    std::error_code reason;
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        struct stat status {};
        if (lstat(at->path().c_str(), &status) != 0) isAll &= hasTold(lastError());
        if (S_ISREG(status.st_mode)) use(at->path().native(), status);
        // The call stands before isAll, or && would skip the folder once something had failed.
        if (S_ISDIR(status.st_mode)) isAll = forEachFile(at->path(), use) && isAll;
    }
    return isAll && hasTold(reason);
}

// Overwrites one byte and leaves the rows alone. O_APPEND must not be added, as pwrite would then
// write at the end on Linux. Without O_CREAT a folder that has no record gets none.
void setMark(const fs::path& record, Mark mark) {
    const Descriptor file(open(record.c_str(), O_WRONLY | O_CLOEXEC));
    if (file) pwrite(file.get(), "+", 1, mark);
}

bool isMarked(const fs::path& record, Mark mark) {
    const Descriptor file(open(record.c_str(), O_RDONLY | O_CLOEXEC));
    char sign = '-';
    return file && pread(file.get(), &sign, 1, mark) == 1 && sign == '+';
}

// SQLite makes it anew for a journal that has none.
bool isIndexOfJournal(const std::string& file) {
    return file.ends_with("-shm") && !DatabaseBeside(file).empty();
}

// Another size or write time settles it at once. The same inode and st_ctim mean untouched.
// Between them, as when a chmod has moved st_ctim, the checksum decides, and a match puts the new
// inode and st_ctim into laid; the caller has to store it if it is to last.
bool isChanged(const fs::path& file, const struct stat& status, LaidState& laid) {
    const LaidState now = stateOf(status);
    if (now.size != laid.size || now.writeTime != laid.writeTime) return true;
    if (now.inode == laid.inode && (laid.changeTime == NoTime || now.changeTime == laid.changeTime)) return false;
    if (!laid.crc || Crc32Of(file) != laid.crc) return true;
    laid.inode = now.inode;
    laid.changeTime = now.changeTime;
    return false;
}

std::vector<fs::path> rescuedAmong(const LaidFolder::States& states, bool isSavedSince) {
    std::vector<fs::path> files;
    for (const auto& [file, state] : states) {
        LaidState laid = state;
        // IsThere is asked since IsChanged says no for a file that is gone, which would then count
        // as rescued and not saved. The copy takes what IsChanged writes.
        if (laid.isRescued && IsThere(file) && IsChanged(file, laid) == isSavedSince) files.emplace_back(file);
    }
    return files;
}

bool holdsContentsOf(const std::string& file, const LaidState& laid) {
    struct stat status {};
    if (!laid.crc || stat(file.c_str(), &status) != 0) return false;
    return static_cast<uint64_t>(status.st_size) == laid.size && Crc32Of(file) == laid.crc;
}

}  // namespace

LaidState StateNow(const std::string& file) {
    struct stat status {};
    if (stat(file.c_str(), &status) != 0) return {};
    LaidState state = stateOf(status);
    state.crc = Crc32Of(file);
    // Written meanwhile: the checksum may belong to either state.
    if (ChangeTimeOf(file) != state.changeTime) state.crc.reset();
    return state;
}

FileTime ChangeTimeOf(const std::string& file) {
    struct stat status {};
    return stat(file.c_str(), &status) == 0 ? stateOf(status).changeTime : NoTime;
}

bool IsChanged(const std::string& file, LaidState& laid) {
    struct stat status {};
    return stat(file.c_str(), &status) == 0 && isChanged(file, status, laid);
}

// Beside the folder, not in it, so that walks through the folder do not meet it: "/w/item" has
// "/w/item.laid". An empty path would give a bare ".laid", so lend, makeSecret and settle test for
// one.
fs::path LaidFolder::record() const {
    return path.string() + recordEnding;
}

bool LaidFolder::isRecord(const fs::path& file) {
    return file.extension() == recordEnding;
}

LaidFolder LaidFolder::around(const fs::path& file) {
    for (fs::path folder = file.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
        if (LaidFolder laid(folder); laid.isNoted()) return laid;
    }
    return LaidFolder({});
}

LaidFolder::States LaidFolder::note(const Sums& sums, Contents contents, std::error_code& reason) const {
    States states;
    reason.clear();
    std::string text(MarkCount, '-');
    if (contents == Contents::Secret) text[Secret] = '+';
    text += '\0';
    forEachFile(path, [&](const std::string& file, const struct stat& status) {
        LaidState state = stateOf(status);
        const auto known = sums.find(file);
        state.crc = known != sums.end() ? known->second : Crc32Of(file);
        // Cuts off the folder and the slash: with "/w/item" the file "/w/item/sub/a" becomes
        // "sub/a". The path must not end with a slash itself, or a letter would be lost.
        text += row(file.substr(path.native().size() + 1), state);
        states.emplace(file, state);
    });
    const Descriptor file(open(record().c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    if (!file) reason = lastError();
    if (file) WriteAll(file.get(), text, reason);
    return states;
}

void LaidFolder::noteForeign() const {
    // O_EXCL keeps a record that is there already. The new one has marks and no rows, so the files
    // are unknown to it.
    const Descriptor file(open(record().c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    std::error_code ignored;  // then it is tried again the next time
    if (file) WriteAll(file.get(), std::string(MarkCount, '-') + '\0', ignored);
}

bool LaidFolder::isNoted() const {
    return !path.empty() && IsThere(record());
}

LaidFolder::States LaidFolder::laid() const {
    return statesIn(ReadWhatIsThere(record()), path);
}

void LaidFolder::settle(const std::string& file, const LaidState& state) const {
    // Without O_CREAT: a folder that was never noted must not get a record by this, since its
    // other files would then count as work.
    const Descriptor opened(path.empty() ? -1 : open(record().c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
    std::error_code ignored;  // then it is offered or rescued once more
    if (opened) WriteAll(opened.get(), row(fs::path(file).lexically_relative(path), state), ignored);
}

void LaidFolder::disown() const {
    constexpr uintmax_t marksOnly = MarkCount + 1;
    std::error_code ignored;
    if (isNoted()) fs::resize_file(record(), marksOnly, ignored);
}

void LaidFolder::disownTaken(const std::unordered_set<std::string>& kept) const {
    for (const auto& [file, state] : statesIn(ReadWhatIsThere(record()), path)) {
        if (!kept.contains(file) && !IsThere(file)) settle(file, {});
    }
}

std::vector<fs::path> LaidFolder::work() const {
    std::vector<fs::path> work;
    struct stat ignored {};
    // Just ENOENT proves that there is no record; after another error the walk goes on, rather
    // than call the folder free of work.
    if (path.empty() || (lstat(record().c_str(), &ignored) != 0 && errno == ENOENT)) return work;
    States states = statesIn(ReadWhatIsThere(record()), path);
    const bool isAll = forEachFile(path, [&](const std::string& file, const struct stat& status) {
        const auto laid = states.find(file);
        bool isWork = laid == states.end() && !IsLeftBeside(file, status);
        if (laid != states.end()) {
            const FileTime before = laid->second.changeTime;
            isWork = isChanged(file, status, laid->second);
            // isChanged has read the contents and found them equal; the refreshed state is stored,
            // or the next call would read them again.
            if (!isWork && laid->second.changeTime != before) settle(file, laid->second);  // it may be large
        }
        if (isWork && status.st_size > 0 && !isIndexOfJournal(file)) work.push_back(file);
    });
    if (!isAll) work.push_back(path);
    return work;
}

// Many editors write a file that nobody has changed, too.
std::vector<fs::path> LaidFolder::edited() const {
    std::vector<fs::path> files;
    for (const auto& [file, state] : statesIn(ReadWhatIsThere(record()), path)) {
        if (LaidState laid = state; IsChanged(file, laid) && !holdsContentsOf(file, state)) files.push_back(file);
    }
    return files;
}

std::vector<fs::path> LaidFolder::rescued() const {
    return rescuedAmong(statesIn(ReadWhatIsThere(record()), path), false);
}

std::vector<fs::path> LaidFolder::rescuedEdits() const {
    States states = statesIn(ReadWhatIsThere(record()), path);
    // Without crcBefore the program did not lay the file or had no checksum of it; with an equal
    // one the rescue brought nothing new. Laid as 5 and rescued as 8 stays, rescued as 5 goes.
    std::erase_if(states, [](const auto& one) {
        const LaidState& state = one.second;
        return !state.crcBefore || state.crc == state.crcBefore;
    });
    return rescuedAmong(states, false);
}

std::vector<fs::path> LaidFolder::savedSinceRescue() const {
    return rescuedAmong(statesIn(ReadWhatIsThere(record()), path), true);
}

void LaidFolder::lend() const {
    if (!path.empty()) setMark(record(), Lent);
}

bool LaidFolder::isLent() const {
    return isMarked(record(), Lent);
}

FileTime LaidFolder::lentAt() const {
    struct stat status {};
    // The write time of the record: setMark writes its byte even when it is '+' already, so
    // lending again renews it.
    return lstat(record().c_str(), &status) == 0 ? WriteTimeOf(status) : NoTime;
}

void LaidFolder::makeSecret() const {
    if (!path.empty()) setMark(record(), Secret);
}

bool LaidFolder::isSecret() const {
    return isMarked(record(), Secret);
}

void LaidFolder::removeUnused() const {
    if (work().empty()) remove();
}

void LaidFolder::removeUnusedFiles() const {
    if (!work().empty()) return;
    removePreviews();
    forEachFile(path, [](const std::string& file, const struct stat&) { unlink(file.c_str()); });
}

void LaidFolder::removePreviews() const {
    if (!isSecret()) return;
    std::vector<std::string> files;
    forEachFile(path, [&](const std::string& file, const struct stat&) { files.push_back(file); });
    RemovePreviewsOf(files);
}

void LaidFolder::remove() const {
    // Needs both the record, for the mark, and the files, for their names, so it runs before
    // either is deleted.
    removePreviews();
    // The record first: once the folder is gone, another one may get its name.
    unlink(record().c_str());
    std::error_code ignored;  // what is left goes with the folder around it
    RemoveFolderTree(path, ignored);
}
