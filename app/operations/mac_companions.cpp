/*
 * Takes the companion entries of moved files from one archive to another by way of a stage folder
 * on disk. The source is listed with its hidden entries, the companions found there are extracted,
 * and they are stored in the target under names derived from where their files ended up. Both
 * steps share one operation, whose password has to fit the archive being worked on.
 */
#include "app/operations/mac_companions.h"

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "app/archiver/arc.h"
#include "app/archiver/entries.h"
#include "app/core/stage_folder.h"
#include "app/operations/show_stored.h"
#include "app/operations/store_files.h"
#include "common/archives/mac_companion.h"
#include "common/files/disk_names.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

namespace {

// Elsewhere they would be seen.
bool hidesThem(const ArcFile& archive) {
    return archive.type == ArchiveTypeCode::Zip || archive.type == ArchiveTypeCode::SevenZip;
}

}  // namespace

bool CarryMacCompanions(const ArcFile& source, const CarriedFiles::Arrived& moved, const ArcFile& target,
                        const std::string& folder, const StoredFiles& stored, ArcOperation& operation) {
    if (!hidesThem(source) || !hidesThem(target) || !GetProfileInt({"Option", "SkipMacRes"})) return true;
    // The target's password is set aside while the source is listed and extracted, and comes back
    // just before storing.
    const std::optional<std::string> ofTarget = std::exchange(operation.password, std::nullopt);
    const std::string all = "--all";  // also what no list shows
    ArcFile from = source;
    std::shared_ptr<ArcEntryMap> entries;
    GetArc().ReadArchiveList(from, operation, entries, {all});
    if (!entries) return false;

    ArcChoices choices;
    choices.overwrite = Overwrite::All;
    choices.faithful = true;
    ArcCommand command = GetArc().MakeCommand(OperationKind::Extract, from, choices);
    command.switches.push_back(all);
    ArcSources sources;
    RunOnWorker([&] {
        std::vector<std::string> files;
        for (size_t at = 0; at < moved.entries.size(); ++at) {
            const uint32_t companion = entries->find(PathBesideMacFile(moved.entries[at].path));
            if (companion == ArcEntryMap::None || entries->isFolder(companion)) continue;
            command.names.push_back(entries->nameOf(companion));
            // Grows in step with command.names, so that each target place below belongs to the
            // companion of the same index.
            files.push_back(moved.files[at]);
        }
        for (const std::string& place : PlacesOf(files, stored, folder))
            sources.targets.push_back(PathBesideMacFile(place));
    });
    if (command.names.empty()) return true;
    const StageFolder stage("stage");
    if (stage.reason) {
        ShowSystemErrorBox(stage.reason, Tr(Str::CannotCreateFolder));
        return false;
    }
    command.outputFolder = sources.baseFolder = stage.path;
    // Anything but a full success ends here, so a partial extraction is not stored.
    if (GetArc().Command(command, operation).code != ArcDone) return false;

    const DiskRules rules = DiskRulesOf(stage.path);
    for (const ArcName& name : command.names)
        sources.names.push_back({SanitizeExtractPath(name.path, rules).value_or("")});
    ArcFile now = target;  // it has just got the files themselves
    now.isEmpty = now.isPlain = false;
    now.stamp = {};
    operation.password = ofTarget;
    // A companion that the target already has under that name gives way to the new one.
    operation.choices.overwrite = Overwrite::All;
    return StoreSources(now, std::move(sources), {}, operation).done();
}
