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
// that of a file, which would leave no room for a long one.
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
    std::string archive;  // its name; empty: not known
    fs::path entry;       // with the folders in which it lies there, unless it may have got others
};

EntryPlace placeOf(const fs::path& copy) {
    const fs::path known = attributeOf(copy.parent_path(), entryAttribute(copy));
    if (known.has_parent_path()) return {known.parent_path().filename(), known.filename()};
    const fs::path laid = LaidFolder::around(copy).path;
    const fs::path entry = !known.empty() ? known : laid.empty() ? copy.filename() : copy.lexically_relative(laid);
    for (fs::path folder = copy.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
        const std::string archive = NamedArchiveOf(folder);
        if (!archive.empty()) return {archive, entry};
    }
    return {"", entry};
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

void NameEntryOf(const fs::path& copy, const std::string& name, const std::string& archive) {
    const fs::path folder = copy.parent_path();
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const fs::path known = SanitizeExtractPath(name, folder).value_or(copy.filename());
    const fs::path place = (archive.empty() ? ArchiveOfMoved(copy) : fs::path(archive)) / known;
    if (opened) SetFileAttribute(opened.get(), entryAttribute(copy).c_str(), place.native());
}

fs::path ArchiveOfMoved(const fs::path& copy) {
    return fs::path(attributeOf(copy.parent_path(), entryAttribute(copy))).parent_path();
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
    std::string from = " (" + place.archive + folders + ")";
    if (name.size() + from.size() > NAME_MAX) from = " (" + place.archive + ")";
    if (name.size() + from.size() > NAME_MAX) return name;  // its own name tells more
    const std::string beforeLast = entry.stem().extension() == ".tar" ? ".tar" : "";
    return name.insert(name.size() - entry.extension().native().size() - beforeLast.size(), from);
}
