#include "app/operations/create_archive.h"

#include <filesystem>

#include "app/dialogs/archive_name.h"
#include "app/document/document.h"
#include "app/operations/running.h"
#include "app/operations/store_files.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"

namespace fs = std::filesystem;

namespace {

// What lies in the given folders, and files that were given themselves.
std::vector<std::string> contentsOf(const std::vector<std::string>& sources) {
    std::vector<std::string> items;
    for (const std::string& source : sources) {
        std::error_code ignored;
        if (!fs::is_directory(source, ignored)) items.push_back(source);
        for (fs::directory_iterator at(source, ignored), end; !ignored && at != end; at.increment(ignored))
            items.push_back(at->path());
    }
    return items;
}

class Creation {
public:
    Creation(CKAVORODoc& document, QWidget* owner, const CompressPlan& plan, RunningOperation& running)
        : document(document), owner(owner), plan(plan), running(running), format(*plan.choices.format) {}

    bool make(const std::vector<std::string>& sources, const std::string& path) {
        const std::vector<std::string> items = plan.belowFolder ? contentsOf(sources) : sources;
        running.choices = plan.choices;
        const bool done =
            plan.existing == CompressPlan::Add && IsThere(path) ? addTo(path, items) : makeNew(path, items);
        if (TabData* open = document.findTab(path)) document.RefreshAfterChange(*open, running);
        return done;
    }

private:
    bool addTo(const std::string& path, const std::vector<std::string>& items) {
        std::error_code trouble;
        const ArcFile archive = GetArc().GetArcType(path, trouble);
        if (!GetArc().MayChange(archive, running)) return false;
        const StoredFiles stored = StoreFiles(archive, items, {}, running);
        return stored.done() && finish(archive, items, stored);
    }

    // Beside the old archive there is no free name for sure, so the new one grows in a private place.
    bool makeNew(const std::string& path, const std::vector<std::string>& items) {
        std::error_code trouble;
        const bool oneFile = items.size() == 1 && fs::is_regular_file(items.front(), trouble);
        ArcFile archive{.path = path, .type = archiveType(format), .tarKind = tarKind(format, oneFile)};
        const bool replaces = IsThere(path);
        if (replaces) archive.path = GetUniqueTempPath("new", fs::path(path).filename(), trouble);
        if (replaces && trouble) {
            ShowSystemErrorBox(trouble, ToQString(path), owner);
            return false;
        }
        const StoredFiles stored = StoreFiles(archive, items, {}, running);
        if (!stored.done()) return false;
        if (replaces && !MoveFile(archive.path, path, plan.existing == CompressPlan::Replace, trouble)) {
            ShowSystemErrorBox(trouble, ToQString(path), owner);
            return false;
        }
        archive.path = path;
        return finish(archive, items, stored);
    }

    bool finish(const ArcFile& archive, const std::vector<std::string>& items, const StoredFiles& stored) {
        const bool isSplit = plan.choices.volumeKiB.value_or(0) != 0;
        if (plan.test && !isSplit) {
            const ArcCommand test = GetArc().MakeCommand(OperationKind::Test, archive);
            if (GetArc().Command(test, running).code != ArcDone) return false;
        }
        if (plan.split && !isSplit) {
            AppMessageBox(
                "書庫の分割保存はまだできません。書庫は分割せずに作成しました。\n\n" + ToQString(archive.path),
                Box::Information, owner);
        }
        const SourcesGo how = plan.sourcesGo == CompressPlan::Delete ? SourcesGo::Deleted : SourcesGo::ToTrash;
        const bool gone = plan.sourcesGo == CompressPlan::Keep ||
                          RemoveStoredSources(owner, archive, items, stored, {}, how, running);
        if (plan.open && !isSplit) document.openWhenIdle(archive.path);
        return gone;
    }

    CKAVORODoc& document;
    QWidget* owner;
    const CompressPlan& plan;
    RunningOperation& running;
    const CompressFormat format;
};

bool isBuiltByTools(CompressFormat format) {
    using enum CompressFormat;
    return format == LzhSfx || format == ZipSfx || format == CabSfx;
}

}  // namespace

bool CreateArchives(CKAVORODoc& document, QWidget* owner, const CompressPlan& plan) {
    RunningOperation running(document, OperationKind::Create);
    if (!running) return false;
    if (!plan.choices.format || isBuiltByTools(*plan.choices.format)) {
        AppMessageBox(Tr(Str::ArchiveNotCreated, plan.name), Box::Warning, owner);
        return false;
    }
    std::error_code trouble;
    if (!plan.folder.empty() && !MakeFolderTree(plan.folder, trouble)) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), owner);
        return false;
    }
    Creation creation(document, owner, plan, running);
    bool done = true;
    if (!plan.oneEach) done = creation.make(plan.sources, plan.archive());
    for (const std::string& source : plan.oneEach ? plan.sources : std::vector<std::string>()) {
        if (running.cancel) return false;
        const fs::path folder = plan.folder.empty() ? fs::path(source).parent_path() : fs::path(plan.folder);
        if (!creation.make({source}, folder / SourceArchiveName(plan, source))) done = false;
    }
    running.finish();
    return done;
}
