#include "app/operations/rescued_work.h"

#include "app/operations/save_as.h"
#include "common/archives/probe.h"
#include "common/base/descriptor.h"
#include "common/files/disk_names.h"
#include "common/files/laid_folder.h"
#include "common/files/move_file.h"
#include "common/files/rescue.h"
#include "common/files/run_folders.h"
#include "common/files/times.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

fs::path withName(const fs::path& file) {
    std::error_code trouble;
    const ArcFile archive = probeArchive(file, ProbeDepth::Full, trouble);
    const std::string time = FormatDateTimeText(file, "%Y-%m-%d %H.%M").value_or("");
    const std::string name = "保存されていない書庫 " + time + UsualExtension(archive);
    const fs::path named = file.parent_path() / MakeUniqueName(file.parent_path(), name);
    return !trouble && MoveFile(file, named, false, trouble) ? named : file;
}

}  // namespace

std::vector<fs::path> RescueLeftWork(const Cleaning& cleaning, const std::set<fs::path>& closed) {
    const std::string placeholder = GetText(Str::NewArchivePlaceholder);
    std::vector<fs::path> files = CleanTempWorkFolders(cleaning);
    for (fs::path& file : files) {
        if (file.filename().native().starts_with(placeholder)) file = withName(file);
    }
    for (const fs::path& laid : closed) {
        const fs::path run = laid.parent_path().parent_path();
        Descriptor lock;
        if (!IsOwnRun(run) && IsRunOver(run, lock)) RescueAll(LaidFolder(laid).work(), files);
    }
    return files;
}
