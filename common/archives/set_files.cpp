// The files of which a set consists.

#include <algorithm>
#include <filesystem>

#include "common/archives/cabinet_header.h"
#include "common/archives/numbered_files.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

using Paths = std::vector<std::string>;

// Those that a counting name gives, from that number on, as long as they are there.
template <typename Name>
Paths counted(size_t first, Name name) {
    Paths paths;
    // Ends at the first gap: counted from 1, with 1, 2 and 4 on disk, the list holds two files.
    for (size_t number = first; IsThere(name(number)); ++number) paths.push_back(name(number));
    return paths;
}

// Goes back through CabinetsBefore and then forward by the name that each header gives for the
// next cabinet. A follower must have the same set and the next number, 3 after 2, so a name that
// leads back to an earlier cabinet ends the walk too.
Paths cabinets(const ArcFile& opened) {
    Paths paths = CabinetsBefore(opened.path);
    paths.push_back(opened.path);
    for (auto last = CabinetHeaderOf(opened); last && !last->next.empty();) {
        // The name is looked up beside the last accepted cabinet, so paths and last have to move
        // on together.
        const std::string path = VolumeBeside(paths.back(), last->next);
        const auto next = CabinetHeaderOf({.path = path, .type = ArchiveTypeCode::Cab});
        // Another file may have that name.
        if (!next || next->set != last->set || next->number != last->number + 1) break;
        paths.push_back(path);
        last = next;
    }
    return paths;
}

// "data1.hdr" tells what is in "data1.cab", "data2.cab" and so on.
Paths installShield(const std::string& opened) {
    std::string stem = fs::path(opened).replace_extension();
    // "data12" becomes "data". When there is nothing but digits, npos + 1 is 0 and the stem
    // becomes empty.
    stem.erase(stem.find_last_not_of("0123456789") + 1);
    Paths paths = counted(1, [&](size_t number) { return stem + std::to_string(number) + ".cab"; });
    if (const std::string table = stem + "1.hdr"; IsThere(table)) paths.push_back(table);
    return paths;
}

Paths spannedZip(const std::string& opened) {
    const std::string stem = fs::path(opened).replace_extension();
    // The first piece settles the case of the letter for the whole set.
    const std::string letter = IsThere(stem + ".Z01") ? ".Z" : ".z";
    Paths paths =
        counted(1, [&](size_t number) { return stem + letter + (number < 10 ? "0" : "") + std::to_string(number); });
    if (std::ranges::find(paths, opened) == paths.end()) paths.push_back(opened);  // "a.z01" without "a.zip"
    return paths;
}

// "a.swm", "a2.swm" and so on
Paths splitWim(const std::string& opened) {
    const fs::path path = opened;
    const std::string stem = fs::path(path).replace_extension(), extension = path.extension();
    Paths paths = {opened};
    for (size_t number = 2;; ++number) {
        const std::string next = stem + std::to_string(number) + extension;
        // The loop ends here and nowhere else, at the first name whose set does not begin with the
        // opened file. Paths are compared as text, so they must be spelled the same.
        if (BeginningOfSet(next) != opened) return paths;
        paths.push_back(next);
    }
}

// The names count on behind a volume that is damaged.
Paths arj(const std::string& opened) {
    Paths paths = {BeginningOfSet(opened)};
    // Without a clear answer the volume counts as followed, and the disk decides whether the next
    // one is there.
    while (IsFollowedArj(paths.back()).value_or(true)) {
        const std::string next = FollowingArjVolume(paths.back());
        if (!IsThere(next)) break;
        paths.push_back(next);
    }
    return paths;
}

Paths rar(const std::string& opened) {
    Paths paths;
    // A missing first volume gives an empty list, which FilesOfSet replaces by the opened file
    // alone.
    for (std::string volume = BeginningOfSet(opened); IsThere(volume); volume = FollowingVolume(volume))
        paths.push_back(volume);
    return paths;
}

}  // namespace

// Pieces of a split file are asked for first, whatever type the archive has, and ".swm" last, by
// name alone. A list that lacks the opened path is dropped entirely, not added to.
std::vector<std::string> FilesOfSet(const ArcFile& archive) {
    const std::string& opened = archive.path;
    Paths paths;
    if (isSplitPiece(opened))
        paths = PiecesOfFile(opened);
    else if (archive.type == ArchiveTypeCode::Cab || archive.type == ArchiveTypeCode::CabSfx)
        paths = cabinets(archive);
    else if (archive.type == ArchiveTypeCode::InstallShield)
        paths = installShield(opened);
    else if (archive.type == ArchiveTypeCode::Rar && !IsWholeRar(opened))
        paths = rar(opened);
    else if (archive.type == ArchiveTypeCode::Arj)
        paths = arj(opened);
    else if (archive.type == ArchiveTypeCode::Zip && hasMoreParts(opened))
        paths = spannedZip(opened);
    else if (EqualNoCase(fs::path(opened).extension().string(), ".swm"))
        paths = splitWim(opened);
    // Names that count otherwise must not leave out the archive itself.
    return std::ranges::find(paths, opened) == paths.end() ? Paths{opened} : paths;
}
