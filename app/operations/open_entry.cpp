#include "app/operations/open_entry.h"

#include <QMimeDatabase>
#include <filesystem>
#include <fstream>

#include "app/document/document.h"
#include "app/operations/run_guard.h"
#include "app/operations/work_copies.h"
#include "common/look/message_box.h"
#include "common/process/process.h"

namespace {

namespace fs = std::filesystem;

// By name and, where that says nothing, by the file's beginning.
std::string typeOf(const std::string& file) {
    std::string start(4096, '\0');
    std::ifstream stream(file, std::ios::binary);
    stream.read(start.data(), static_cast<std::streamsize>(start.size()));
    start.resize(static_cast<size_t>(stream.gcount()));
    const QString name = ToQString(fs::path(file).filename());
    return QMimeDatabase().mimeTypeForFileNameAndData(name, QByteArray::fromStdString(start)).name().toStdString();
}

void start(QWidget* owner, const std::string& file) {
    std::error_code trouble;
    fs::permissions(file, fs::perms::owner_exec, fs::perm_options::add, trouble);
    if (!trouble && StartProgram({file}, fs::path(file).parent_path(), trouble)) return;
    ShowSystemErrorBox(trouble, ToQString(file), owner);
}

// Programs in the machine's own code and scripts have nobody who opens them.
bool isStartedDirectly(const std::string& file, const std::string& type) {
    return RunsByItself(file) && type != "application/x-desktop" && type != "application/x-java-archive" &&
           type != "application/java-archive";
}

void openFile(QWidget* owner, const std::string& file) {
    const std::string type = typeOf(file);
    const bool directly = isStartedDirectly(file, type);
    const std::vector<AssociatedProgram> programs =
        directly ? std::vector<AssociatedProgram>() : FindAssociatedProgram(type);
    if (!directly && programs.empty()) {
        AppMessageBox("このファイルを開くプログラムが見つかりません。\n\n" + ToQString(fs::path(file).filename()),
                      Box::Warning, owner);
        return;
    }
    if (!MayRun(owner, file)) return;
    std::error_code trouble;
    if (directly) return start(owner, file);
    if (!programs.front().open({file}, trouble)) ShowSystemErrorBox(trouble, programs.front().name, owner);
}

// A folder link of another archive family, or one that leads out: the copy is a link without a target.
bool isThere(QWidget* owner, const std::string& file) {
    std::error_code trouble;
    if (fs::exists(file, trouble)) return true;
    AppMessageBox("Target path for the SymLink could not be obtained.", Box::Warning, owner);
    return false;
}

}  // namespace

uint32_t FollowLinks(const ArcEntryMap& entries, uint32_t entry) {
    constexpr int mostLinks = 40;
    for (int count = 0; count < mostLinks && entry != ArcEntryMap::None; ++count) {
        const std::string_view target = entries.linkTarget(entry);
        if (target.empty() || entries[entry].kind & EntryHardLink) return entry;
        const fs::path place = (fs::path(entries.path(entry)).parent_path() / target).lexically_normal();
        if (place.is_absolute()) return ArcEntryMap::None;
        std::string path = place;
        while (path.ends_with('/')) path.pop_back();
        entry = entries.find(path);
    }
    return ArcEntryMap::None;
}

void RunItem(CKAVORODoc& document, QWidget* owner, uint32_t entry, RunMode mode) {
    if (!MayTakeOut(owner, document.current().entries->path(entry))) return;
    const std::string file = mode == RunMode::Trial ? OpenedCopyAmongAll(document, entry) : OpenedCopy(document, entry);
    if (!file.empty() && isThere(owner, file)) openFile(owner, file);
}

void OpenWithProgram(CKAVORODoc& document, QWidget* owner, uint32_t entry, const AssociatedProgram& program) {
    const std::string file = OpenedCopy(document, entry);
    if (file.empty() || !isThere(owner, file)) return;
    std::error_code trouble;
    if (!program.open({file}, trouble)) ShowSystemErrorBox(trouble, program.name, owner);
}
