/*
 * Brings the files on disk in line with a plan while a record tracks which files are the
 * installer's own. A sync compares digests, saves the record, removes recorded files that are no
 * longer planned and then writes the rest. The record saved beforehand holds an empty digest for
 * each file about to be written, so a run killed halfway still knows these as its own. The final
 * digests are entered in memory only; saving them is left to the caller.
 */
#include "installer/core/recorded_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <sstream>

#include "common/desktop/desktop_places.h"
#include "common/desktop/launchers.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/safe_file.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// Empty for a missing file.
std::string digestOf(const fs::path& path) {
    // read_symlink fails for anything but a link, which selects the contents. A link is hashed by
    // its target text, as PlannedFile::bytes holds it.
    std::error_code notALink;
    const fs::path target = fs::read_symlink(path, notALink);
    return !IsThere(path) ? "" : Xxh64Text(notALink ? ContentsOf(path) : target.native());
}

bool writeFile(const PlannedFile& file, std::error_code& reason) {
    if (!MakeFolderTree(file.path.parent_path(), reason)) return false;
    if (file.kind == PlannedFile::Link) {
        // create_symlink fails on an existing name, so the old entry goes first; removing a
        // missing one leaves reason clear.
        fs::remove(file.path, reason);
        if (!reason) fs::create_symlink(file.bytes, file.path, reason);
        return !reason;
    }
    SafeFile made(file.path, reason);
    if (!made || !made.write(file.bytes, reason)) return false;
    made.keepAttributes();
    fchmod(made.descriptor(), file.kind == PlannedFile::Executable ? 0755 : 0644);
    if (!made.commit(reason, SafeFile::Replace, SafeFile::Later)) return false;
    if (file.path.parent_path() == DesktopFolder()) TrustLauncher(file.path, file.bytes);
    return true;
}

// Enters into the record what is about to be written.
std::vector<const PlannedFile*> filesToWrite(const std::vector<PlannedFile>& plan, InstallRecord& record) {
    std::vector<const PlannedFile*> files;
    for (const PlannedFile& file : plan) {
        const std::string present = digestOf(file.path), wanted = Xxh64Text(file.bytes);
        const auto known = record.desktopFiles.find(file.path);
        // A file is ours if a write to it was begun (empty digest) or if it is unchanged since:
        // recorded h1, found h1, planned h2 is written, but found h3 is left alone.
        const bool ours = known != record.desktopFiles.end() && (known->second.empty() || known->second == present);
        if (present == wanted) {
            record.desktopFiles[file.path] = wanted;
        } else if (present.empty() || ours) {
            record.desktopFiles[file.path].clear();
            // Must run before writeFile, which makes the folders and so hides which were missing.
            NoteMissingFolders(file.path.parent_path(), record);
            files.push_back(&file);
        }
    }
    return files;
}

}  // namespace

Outcome SyncDesktopFiles(const std::vector<PlannedFile>& plan, InstallRecord& record) {
    const std::vector<const PlannedFile*> files = filesToWrite(plan, record);
    if (Outcome trouble = SaveRecord(record)) return trouble;

    Outcome first;
    std::erase_if(record.desktopFiles, [&](const auto& known) {
        if (std::ranges::find(plan, known.first, &PlannedFile::path) != plan.end()) return false;
        const Outcome trouble = RemoveInstalledFile(known.first);
        if (!first) first = trouble;
        // An entry whose file could not be removed stays, so the next sync tries again.
        return !trouble;
    });
    for (const PlannedFile* file : files) {
        std::error_code reason;
        if (writeFile(*file, reason))
            record.desktopFiles[file->path] = Xxh64Text(file->bytes);
        else if (!first)
            first = Trouble{"ファイルを作成できませんでした。", file->path, reason};
    }
    return first;
}

Outcome SaveRecord(const InstallRecord& record) {
    std::error_code reason;
    if (WriteInstallRecord(record, reason)) return std::nullopt;
    return Trouble{GetText(Str::UninstallInfoNotRegistered), InstallRecordPath(), reason};
}

void NoteMissingFolders(const fs::path& folder, InstallRecord& record) {
    // With only /home/u there, /home/u/a/b enters b, then a, and stops. The root has no relative
    // path and ends the walk too.
    for (fs::path above = folder; above.has_relative_path() && !IsThere(above); above = above.parent_path())
        record.madeFolders.insert(above);
}

void RemoveEmptyFolders(InstallRecord& record) {
    // A parent path sorts before its children, so going backwards removes the inner folders first.
    // The copy is needed because the loop erases from the set.
    const std::vector<fs::path> innerFirst(record.madeFolders.rbegin(), record.madeFolders.rend());
    for (const fs::path& folder : innerFirst) {
        if (rmdir(folder.c_str()) == 0 || errno == ENOENT) record.madeFolders.erase(folder);
    }
}

Outcome RemoveInstalledFile(const fs::path& path) {
    unlink(PartPath(path).c_str());
    if (unlink(path.c_str()) == 0 || errno == ENOENT || errno == ENOTDIR) return std::nullopt;
    const std::error_code reason(errno, std::generic_category());
    return Trouble{"ファイルを削除できませんでした。", path, reason};
}

std::string ContentsOf(const fs::path& file) {
    std::ostringstream bytes;
    bytes << std::ifstream(file, std::ios::binary).rdbuf();
    return bytes.str();
}
