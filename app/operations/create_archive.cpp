#include "app/operations/create_archive.h"

#include <filesystem>
#include <optional>

#include "app/dialogs/archive_name.h"
#include "app/operations/store_files.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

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
    Creation(QWidget* owner, const CompressPlan& plan, ArcOperation& running, CreatedArchives& created)
        : owner(owner),
          plan(plan),
          running(running),
          created(created),
          format(*plan.choices.format),
          isSet(plan.hasVolumes()) {}

    bool make(const std::vector<std::string>& sources, const std::string& path) {
        const std::vector<std::string> items = plan.belowFolder ? contentsOf(sources) : sources;
        running.choices = plan.choices;
        return plan.existing == CompressPlan::Add && IsThere(path) ? addTo(path, items) : makeNew(path, items);
    }

private:
    bool addTo(const std::string& path, const std::vector<std::string>& items) {
        std::error_code trouble;
        const ArcFile archive = GetArc().GetArcType(path, trouble);
        if (!GetArc().MayChange(archive, running)) return false;
        const StoredFiles stored = StoreFiles(archive, items, {}, running);
        return isStored(stored) && finish(archive, items, stored);
    }

    // Beside the old archive there is no free name for sure, so the new one grows in a private place.
    bool makeNew(const std::string& path, const std::vector<std::string>& items) {
        std::error_code trouble, ignored;
        const bool oneFile = items.size() == 1 && fs::is_regular_file(items.front(), ignored);
        ArcFile archive{.path = path, .type = archiveType(format), .tarKind = tarKind(format, oneFile)};
        const auto refuse = [&] { return ShowSystemErrorBox(trouble, ToQString(path), owner), false; };
        std::optional<NearbyFolder> privately;
        if (IsThere(path) || IsThere(plan.firstFile(path))) {
            privately.emplace(path, trouble);
            if (trouble) return refuse();
            archive.path = privately->path / fs::path(path).filename();
        }
        const StoredFiles stored = StoreFiles(archive, items, {}, running);
        if (!isStored(stored)) return false;
        if (privately && !moveIntoPlace(plan.firstFile(archive.path), fs::path(path).parent_path(), trouble))
            return refuse();
        archive.path = plan.firstFile(path);
        return finish(archive, items, stored);
    }

    // With all volumes of a set. Those that an older one had more would be taken for its end.
    bool moveIntoPlace(std::string made, const fs::path& folder, std::error_code& trouble) const {
        const bool replace = plan.existing == CompressPlan::Replace;
        std::vector<std::pair<std::string, std::string>> moves;
        std::string place = folder / fs::path(made).filename();
        do {
            moves.emplace_back(made, place);
            if (!replace && IsThere(place)) trouble = std::make_error_code(std::errc::file_exists);
            made = FollowingVolume(made);
            place = FollowingVolume(place);
        } while (isSet && IsThere(made));
        for (const auto& [from, to] : moves) {
            if (trouble || !MoveFile(from, to, replace, trouble)) return false;
        }
        for (; isSet && replace && IsThere(place); place = FollowingVolume(place)) {
            if (!fs::remove(place, trouble)) return false;
        }
        return true;
    }

    bool isStored(const StoredFiles& stored) {
        created.needsPassword = stored.result.code == ArcPasswordWrong && stored.result.failures.empty();
        return stored.done();
    }

    bool finish(const ArcFile& archive, const std::vector<std::string>& items, const StoredFiles& stored) {
        created.made.push_back(archive.path);
        if (plan.test && !isSet) {
            const ArcCommand test = GetArc().MakeCommand(OperationKind::Test, archive);
            if (GetArc().Command(test, running).code != ArcDone) return false;
        }
        if (plan.split && !isSet) {
            AppMessageBox(
                "書庫の分割保存はまだできません。書庫は分割せずに作成しました。\n\n" + ToQString(archive.path),
                Box::Information, owner);
        }
        const SourcesGo how = plan.sourcesGo == CompressPlan::Delete ? SourcesGo::Deleted : SourcesGo::ToTrash;
        const bool gone = plan.sourcesGo == CompressPlan::Keep ||
                          RemoveStoredSources(owner, archive, items, stored, {}, how, running);
        if (plan.open && !isSet) created.toOpen.push_back(archive.path);
        return gone;
    }

    QWidget* owner;
    const CompressPlan& plan;
    ArcOperation& running;
    CreatedArchives& created;
    const CompressFormat format;
    const bool isSet;
};

bool isBuiltByTools(CompressFormat format) {
    using enum CompressFormat;
    return format == LzhSfx || format == ZipSfx || format == CabSfx;
}

}  // namespace

CompressPlan ProposeArchive(const std::vector<std::string>& sources) {
    CompressPlan plan;
    plan.sources = sources;
    // Without a folder the archive lies beside its sources.
    if (GetProfileInt("Folders", "SAddress") != 1) plan.folder = GetProfileString("Folders", "SaveDir");
    return plan;
}

CreatedArchives CreateArchives(QWidget* owner, const CompressPlan& plan, ArcOperation& operation) {
    CreatedArchives created;
    if (!plan.choices.format || isBuiltByTools(*plan.choices.format)) {
        AppMessageBox(Tr(Str::ArchiveNotCreated, plan.name), Box::Warning, owner);
        return created;
    }
    std::error_code trouble;
    if (!plan.folder.empty() && !MakeFolderTree(plan.folder, trouble)) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), owner);
        return created;
    }
    Creation creation(owner, plan, operation, created);
    created.done = plan.oneEach || creation.make(plan.sources, plan.archive());
    for (const std::string& source : plan.oneEach ? plan.sources : std::vector<std::string>()) {
        const fs::path folder = plan.folder.empty() ? fs::path(source).parent_path() : fs::path(plan.folder);
        if (operation.cancel || !creation.make({source}, folder / SourceArchiveName(plan, source)))
            created.done = false;
        if (operation.cancel) break;
    }
    return created;
}

CreatedArchives CreateByDialog(QWidget* owner, CompressPlan plan, ArcOperation& operation) {
    while (AskCompressPlan(owner, plan)) {
        const CreatedArchives created = CreateArchives(owner, plan, operation);
        const bool again = created.needsPassword && AppMessageBox(Str::EncryptedCreationStoppedGoBackQuestion,
                                                                  Box::YesNo | Box::Question, owner) == Button::Yes;
        if (!again) return created;
        operation.cancel = false;
    }
    return {};
}
