/*
 * Carries a selection of paths through a file of wide text, one quoted path a line, with a
 * wildcard after each folder. Writing builds the whole text before it creates the file, so an item
 * that is missing leaves no list behind. Reading checks who could have written the list before it
 * takes the bytes, then removes a list of our own and cuts the text into lines. Turning a line
 * into a path is a step of its own.
 */
#include "common/files/list_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "common/base/descriptor.h"
#include "common/base/last_error.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/whole_file.h"
#include "common/files/wide_text.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view listPrefix = "ARC_EX", listExtension = ".$$$";
constexpr std::u16string_view folderEnding = u"\\*.*", shortFolderEnding = u"\\*";
constexpr size_t mostListBytes = size_t(1) << 30;

// O_EXCL claims a name in one step, so two writers never share a list. Only a taken name leads to
// the next number: 7 gives "ARC_EX07.$$$", 100 gives "ARC_EX100.$$$". Any other failure returns an
// empty descriptor, and the caller reads its errno.
Descriptor createList(fs::path& list) {
    const fs::path folder = UserFolder(UserPlace::Runtime);
    for (int number = 0;; ++number) {
        const std::string digits = (number < 10 ? "0" : "") + std::to_string(number);
        list = folder / (std::string(listPrefix) + digits + std::string(listExtension));
        Descriptor file(open(list.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (file || errno != EEXIST) return file;
    }
}

// The name alone doesn't do, as another program's list may bear it in another folder.
bool isOwnList(const fs::path& list) {
    std::error_code ignored;
    const std::string name = list.filename();
    return name.starts_with(listPrefix) && name.ends_with(listExtension) &&
           fs::equivalent(FullPath(list).parent_path(), UserFolder(UserPlace::Runtime), ignored);
}

// A list says what is packed and then removed, so nobody else may have had a hand in it.
bool isTrusted(const fs::path& list, std::error_code& reason) {
    struct stat status {};
    // This follows links, so for /dev/fd/5 it tells the owner and rights of the open pipe.
    if (stat(list.c_str(), &status) != 0)
        reason = lastError();
    else if ((status.st_uid != geteuid() && status.st_uid != 0) || status.st_mode & S_IWOTH)
        reason = std::make_error_code(std::errc::permission_denied);
    return !reason;
}

// A list may come through a pipe, as from `find`. When its writer was ended midway, a shorter path may stand at the
// end, which would mean a whole folder.
std::optional<std::string> readPipe(const fs::path& pipe, std::error_code& reason) {
    // A line feed as two bytes, the low one first. The length is given because the text would
    // otherwise end before the zero.
    constexpr std::string_view lineEnd("\n\0", 2);
    std::string bytes = ReadWhatIsThere(pipe);
    // Bytes without the mark pass here, and TakeListLines refuses them with its own reason. The
    // mark alone is an empty list.
    if (!bytes.starts_with(WideTextMark) || bytes == WideTextMark || bytes.ends_with(lineEnd)) return bytes;
    reason = std::make_error_code(std::errc::io_error);
    return std::nullopt;
}

}  // namespace

std::string ListItemOf(std::u16string_view line, const fs::path& baseFolder) {
    if (line.starts_with(u'"')) line.remove_prefix(1);
    line = line.substr(0, line.find_first_of(std::u16string_view(u"\"\0", 2)));
    if (line.empty()) return {};
    const std::string whole = baseFolder / FromWideText(line);
    for (const std::u16string_view ending : {folderEnding, shortFolderEnding}) {
        if (!line.ends_with(ending)) continue;
        // The ending is ASCII, so its length in wide characters is also its length in bytes.
        const std::string folder = whole.substr(0, whole.size() - ending.size());
        std::error_code ignored;
        // A file may really be called "a\*". It keeps that name if it is there and no folder "a"
        // is.
        if (fs::is_directory(folder, ignored) || !IsThere(whole)) return folder;
    }
    return whole;
}

fs::path WriteSelectionListFile(const std::vector<std::string>& paths, std::error_code& reason) {
    std::u16string text;
    for (const std::string& path : paths) {
        // Links aren't followed: one that leads to a folder is listed without the folder's ending.
        const bool isFolder = fs::is_directory(fs::symlink_status(path, reason));
        if (reason) return {};
        // These characters have a meaning in a line. Unchanged, a file named "docs\*.*" would be
        // read as the folder "docs".
        text += u'"' + ToWideText(path, "\"\r\n\\");
        if (isFolder) text += folderEnding;
        text += u"\"\r\n";
    }
    fs::path list;
    const Descriptor file = createList(list);
    if (!file) {
        reason = lastError();
        return {};
    }
    if (WriteAll(file.get(), WideTextToBytes(text), reason)) return list;
    unlink(list.c_str());
    return {};
}

std::optional<std::vector<std::u16string>> TakeListLines(const fs::path& list, std::error_code& reason) {
    reason.clear();
    if (!isTrusted(list, reason)) return std::nullopt;
    std::error_code ignored;
    const std::optional<std::string> bytes =
        fs::is_fifo(list, ignored) ? readPipe(list, reason) : ReadWholeFile(list, mostListBytes, reason);
    // Also after a failed reading, since nobody else deletes it.
    if (isOwnList(list)) unlink(list.c_str());
    if (!bytes) return std::nullopt;
    if (!bytes->starts_with(WideTextMark)) {
        reason = std::make_error_code(std::errc::illegal_byte_sequence);
        return std::nullopt;
    }
    const std::u16string text = WideTextFromBytes(*bytes);
    std::vector<std::u16string> lines;
    for (size_t start = 0; start < text.size();) {
        // Either character ends a line, so "\r\n" leaves an empty piece, which is skipped. A last
        // line without an end reaches to the end of the text.
        const size_t end = std::min(text.find_first_of(u"\r\n", start), text.size());
        if (end > start) lines.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    return lines;
}

std::optional<std::vector<std::string>> TakeSelectionListFile(const fs::path& list, const fs::path& baseFolder,
                                                              std::error_code& reason) {
    const auto lines = TakeListLines(list, reason);
    if (!lines) return std::nullopt;
    std::vector<std::string> items;
    for (const std::u16string& line : *lines) {
        std::string item = ListItemOf(line, baseFolder);
        if (!item.empty()) items.push_back(std::move(item));
    }
    return items;
}
