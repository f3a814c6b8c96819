/*
 * Turns the command's names into one fate for each entry, in the order of the archive's paths, and
 * leaves the writing to WriteZipAnew.
 */
#include "common/text/texts.h"
#include "engine/frontend/selection.h"
#include "engine/zip/change_entries.h"
#include "engine/zip/write_entries.h"

int DeleteZipEntries(EngineRun& run) {
    if (run.command.names.empty()) return ArcNothingToDo;
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    const std::vector<std::string> paths = ZipPathsOf(zip);
    Selection selection(run.command.names);
    // The selection gets all paths before the first one is judged.
    selection.settle({paths.begin(), paths.end()});
    std::vector<ZipFate> fates(paths.size());
    run.log("Deleting archive : " + run.command.archive + "\n");
    for (uint32_t index = 0; index < paths.size(); ++index) {
        fates[index].dropped = selection.wants(paths[index], index);
        if (!fates[index].dropped) continue;
        run.log("Deleting: " + paths[index]);
        run.count(paths[index].ends_with('/'), 0);
    }
    // A name that matches nothing is reported as failed, yet the entries found for the others are
    // still dropped.
    for (const std::string& name : selection.notFound()) run.failed(name, FormatText(Str::NamedItemNotFound, name));
    return WriteZipAnew(run, zip, fates);
}
