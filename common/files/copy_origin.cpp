#include "common/files/copy_origin.h"

#include <fcntl.h>
#include <sys/xattr.h>

#include <climits>
#include <functional>

#include "common/base/descriptor.h"
#include "common/files/disk_names.h"
#include "common/files/file_attribute.h"
#include "common/files/laid_folder.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* archiveAttribute = "user.kavoro.opened-from";
constexpr const char* pathAttribute = "user.kavoro.archive";

// An attribute of the copy's folder, since many editors replace the file that they save. Its name may be no longer than
// that of a file, which would leave no room for a long one. It holds an EntryPlace: the path of the archive, if the
// entry has moved there, a zero byte, and that of the entry.
std::string entryAttribute(const fs::path& copy) {
    return "user.kavoro.entry." + std::to_string(std::hash<std::string>()(copy.filename()));
}

std::string attributeOf(const fs::path& folder, const std::string& attribute) {
    char value[PATH_MAX];
    const ssize_t length = getxattr(folder.c_str(), attribute.c_str(), value, sizeof value);
    return length > 0 ? std::string(value, static_cast<size_t>(length)) : std::string();
}

// Where the copy's entry is by now.
struct EntryPlace {
    fs::path archive;  // empty: not known
    fs::path entry;    // with the folders in which it lies there
};

// Both are empty unless NameEntryOf has told them.
EntryPlace toldPlaceOf(const fs::path& copy) {
    const std::string told = attributeOf(copy.parent_path(), entryAttribute(copy));
    const size_t end = told.find('\0');
    if (end == told.npos) return {};
    return {told.substr(0, end), told.substr(end + 1)};
}

EntryPlace placeOf(const fs::path& copy) {
    EntryPlace place = toldPlaceOf(copy);
    if (place.entry.empty()) {
        const fs::path laid = LaidFolder::around(copy).path;
        place.entry = laid.empty() ? copy.filename() : copy.lexically_relative(laid);
    }
    for (fs::path folder = copy.parent_path(); place.archive.empty() && folder.has_relative_path();
         folder = folder.parent_path())
        place.archive = NamedArchiveOf(folder);
    return place;
}

}  // namespace

void NameArchiveOf(const fs::path& folder, const std::string& archive, const std::string& path) {
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!opened) return;
    SetFileAttribute(opened.get(), archiveAttribute, fs::path(archive).filename().native());
    if (!path.empty()) SetFileAttribute(opened.get(), pathAttribute, path);
}

std::string NamedArchiveOf(const fs::path& folder) {
    return attributeOf(folder, archiveAttribute);
}

fs::path ArchivePathOf(const fs::path& folder) {
    return attributeOf(folder, pathAttribute);
}

void NameEntryOf(const fs::path& copy, const std::string& entry, const std::string& archive) {
    const fs::path folder = copy.parent_path();
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const std::string known = SanitizeExtractPath(entry, folder).value_or(copy.filename());
    const std::string place = archive.empty() ? ArchiveOfMoved(copy).string() : archive;
    if (opened) SetFileAttribute(opened.get(), entryAttribute(copy).c_str(), place + '\0' + known);
}

fs::path ArchiveOfMoved(const fs::path& copy) {
    return toldPlaceOf(copy).archive;
}

std::string EntryPathOf(const fs::path& copy) {
    return placeOf(copy).entry;
}

std::string RescuedName(const fs::path& copy) {
    const EntryPlace place = placeOf(copy);
    const fs::path entry = place.entry.filename();
    if (place.archive.empty()) return entry;
    std::string name = entry, folders;
    for (const fs::path& folder : place.entry.parent_path()) folders += " - " + folder.string();
    const std::string archive = place.archive.filename();
    std::string from = " (" + archive + folders + ")";
    if (name.size() + from.size() > NAME_MAX) from = " (" + archive + ")";
    if (name.size() + from.size() > NAME_MAX) return name;  // its own name tells more
    const std::string beforeLast = entry.stem().extension() == ".tar" ? ".tar" : "";
    return name.insert(name.size() - entry.extension().native().size() - beforeLast.size(), from);
}
