/*
 * Lists the product's files in one folder and brings them into another, keeping the install record
 * in step. The list of names drives everything: the check for files of others, the record, the
 * copies and the removal of what is obsolete. The record is saved before the first copy is made,
 * so that an interrupted run still leaves a note of what it may have put there.
 */
#include "installer/core/product_files.h"

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>

#include <algorithm>
#include <deque>

#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// Everything that the build puts into bin/. A folder stands for the files in it. Only the main program must be there.
constexpr const char* productNames[] = {
    // documents and pictures
    "kavoro.txt", "license.txt", "history.txt", "help", "icons",
    // libraries
    "zelbor.so", "freshkit.so", "glyphswap.so", "palmgate.so", "kavftp.so", "kavsftp.so",
    // file managers
    "shkavoro.so", "shkavoro11.so", "kavoro_menu.py", "kavshell", "symtie",
    // self-extractors and the joining program
    "budzipw.exe", "budlhaw.exe", "budcabw.exe", "budzip64w.exe", "budlha64w.exe", "budcab64w.exe", "7zS2.sfx",
    "7zSD.sfx", "restore.dat",
    // programs
    "renewer", "setup", "install", "kavoro"};

bool fillCopy(SafeFile& copy, const fs::path& source, std::error_code& reason) {
    // Linux moves a little under 2 GiB at most in one sendfile call, so larger files need the loop
    // anyway. A file of 2.5 GiB takes at least three calls, and one more that returns 0 at its
    // end.
    constexpr size_t step = 1 << 30;
    const Descriptor from(open(source.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat facts {};
    // The 1 only gets the loop started. With -1 it is skipped, and the test below fails.
    ssize_t copied = from && fstat(from.get(), &facts) == 0 ? 1 : -1;
    while (copied > 0) copied = sendfile(copy.descriptor(), from.get(), nullptr, step);
    const bool isProgram = facts.st_mode & S_IXUSR;
    copy.keepAttributes();
    // The mode is set after keepAttributes, so this one prevails. Only the owner's execute bit of
    // the source counts: 0744 becomes 0755, and 0640 becomes 0644. Programs are also flushed to
    // the disk before they can be renamed into place.
    if (copied == 0 && fchmod(copy.descriptor(), isProgram ? 0755 : 0644) == 0 &&
        (!isProgram || fdatasync(copy.descriptor()) == 0))
        return true;
    reason.assign(errno, std::generic_category());
    return false;
}

Outcome copyAll(const fs::path& source, const fs::path& target, const std::vector<fs::path>& names) {
    std::error_code reason;
    const auto failed = [&](const fs::path& name) {
        return Trouble{GetText(Str::CannotCopyMainProgram), target / name, reason};
    };
    // Holds all copies open until the second loop. A deque does not move its elements as it grows,
    // so the reference taken below stays valid.
    std::deque<SafeFile> copies;
    for (const fs::path& name : names) {
        const fs::path folder = (target / name).parent_path();
        if (!MakeFolderTree(folder, reason)) return Trouble{GetText(Str::FolderNotCreated), folder, reason};
        SafeFile& copy = copies.emplace_back(target / name, reason);
        if (!copy || !fillCopy(copy, source / name, reason)) return failed(name);
    }
    // Follows the order of the names, in which the main program is last: it is replaced only when
    // all the others are in place.
    for (size_t i = 0; i < names.size(); ++i) {
        if (!copies[i].commit(reason, SafeFile::Replace, SafeFile::Later)) return failed(names[i]);
    }
    return std::nullopt;
}

// In a folder like ~/bin, "install" may be the name of another program.
Outcome findForeignFile(const fs::path& target, const std::vector<fs::path>& names, const InstallRecord& record) {
    // This library marks a folder that already holds the product, even if the record knows nothing
    // of it.
    if (IsThere(target / "zelbor.so")) return std::nullopt;
    for (const fs::path& name : names) {
        if (IsThere(target / name) && !record.productFiles.contains(target / name)) {
            return Trouble{"このフォルダには同じ名前の別のファイルがあります。ほかのフォルダを指定してください。",
                           target / name};
        }
    }
    return std::nullopt;
}

}  // namespace

std::vector<fs::path> ProductFilesIn(const fs::path& folder) {
    std::vector<fs::path> names;
    std::error_code ignored;
    for (const fs::path name : productNames) {
        if (fs::is_regular_file(folder / name, ignored)) names.push_back(name);
        // Each name is tried as a file and as a folder. For a plain file the iterator fails and
        // the loop is empty. Folders are read one level deep.
        for (const fs::directory_entry& entry : fs::directory_iterator(folder / name, ignored)) {
            if (entry.is_regular_file(ignored) && !IsPartFile(entry.path().native()))
                names.push_back(name / entry.path().filename());
        }
    }
    return names;
}

Outcome InstallProductFiles(const fs::path& source, const fs::path& target, InstallRecord& record) {
    std::error_code ignored;
    if (!fs::is_regular_file(source / "kavoro", ignored)) return Trouble{GetText(Str::SourceFilesMissing)};
    const std::vector<fs::path> names = ProductFilesIn(source);
    // A target that does not exist yet is not equivalent either, so a first installation goes this
    // way too.
    if (!fs::equivalent(source, target, ignored)) {
        // Has to come before the names enter the record, or no file would look foreign any more.
        if (Outcome trouble = findForeignFile(target, names, record)) return trouble;
        for (const fs::path& name : names) {
            // Must run before copyAll makes the folders, while it still shows which ones were
            // missing.
            NoteMissingFolders((target / name).parent_path(), record);
            record.productFiles.insert(target / name);
        }
        if (Outcome trouble = SaveRecord(record)) return trouble;
        if (Outcome trouble = copyAll(source, target, names)) return trouble;
    }
    // By identity, since the former folder may be this one under another name.
    std::erase_if(record.productFiles, [&](const fs::path& file) {
        const auto isThis = [&](const fs::path& name) {
            // The names are compared as well, because two hard links to one file are equivalent
            // too.
            return name.filename() == file.filename() && fs::equivalent(target / name, file, ignored);
        };
        // An entry goes only if its file is obsolete and could be removed. After a failure it
        // stays in the record, so that a later run tries again.
        return std::ranges::none_of(names, isThis) && !RemoveInstalledFile(file);
    });
    // The shortened list is not saved here; both callers save the record afterwards.
    return std::nullopt;
}
