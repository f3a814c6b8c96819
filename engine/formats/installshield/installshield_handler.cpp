/*
 * Lists, tests and extracts by way of Unshield, which runs an outside program and turns its words
 * into a table of files. run() fetches that table, narrows it to the command's names and tells the
 * total size before any contents are read. For extraction the program writes into a work folder,
 * from which the results go through an EntrySink one by one. A file's place in the full table is
 * its index, so choose() carries it along.
 */
#include "engine/formats/installshield/installshield_handler.h"

#include <sys/stat.h>

#include <algorithm>
#include <unordered_map>

#include "common/files/nearby_folder.h"
#include "common/files/private_folder.h"
#include "common/text/texts.h"
#include "engine/formats/installshield/unshield.h"
#include "engine/frontend/copy_contents.h"
#include "engine/frontend/list_text.h"
#include "engine/frontend/selection.h"

namespace fs = std::filesystem;

namespace {

using Files = std::vector<InstallShieldFile>;
constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    "};

int list(EngineRun& run, EntryBatch& batch) {
    const std::optional<Files> files = Unshield(run).list();
    if (!files) return ArcFailed;
    for (uint32_t index = 0; index < files->size(); ++index) {
        ArcEntry facts{};
        facts.size = (*files)[index].size;
        // The listing gives a size and a path and nothing more, so packed size, times and system
        // get these values instead.
        facts.packedSize = -1;
        facts.writeTime = facts.createTime = NoTime;
        // The same numbering as in choose(), since both count through the table from
        // Unshield::list().
        facts.archiveIndex = index;
        facts.osType = UINT8_MAX;
        if (!batch.add((*files)[index].path, "InstallShield", {}, facts)) return ArcCancelled;
    }
    return ArcDone;
}

// The command's files, with their places in the archive.
std::pair<Files, std::vector<uint32_t>> choose(EngineRun& run, Files files) {
    Selection selection(run.command.names, [](uint32_t) { return true; });
    std::vector<std::string_view> paths;
    for (const InstallShieldFile& file : files) paths.push_back(file.path);
    selection.settle(paths);
    // Two lists in step: when the files at 1 and 3 are wanted, the second one is {1, 3}.
    std::pair<Files, std::vector<uint32_t>> chosen;
    for (uint32_t index = 0; index < files.size(); ++index) {
        if (!selection.wants(files[index].path, index)) continue;
        // Copied, not moved, because the views in paths still point into these strings.
        chosen.first.push_back(files[index]);
        chosen.second.push_back(index);
    }
    ReportNotFound(run, selection.notFound());
    return chosen;
}

// The program makes folders for such paths before it refuses them.
bool leadsOut(const InstallShieldFile& file) {
    // The added slashes let one search find ".." at either end too: "../a" becomes "/../a/". A
    // name like "a..b" passes.
    return ("/" + file.storedPath + "/").find("/../") != std::string::npos;
}

// Finds files by their stored bytes, as the program wrote them, and hands them on under their
// readable path.
void moveIntoPlace(EngineRun& run, EntrySink& sink, const Files& files, const std::vector<uint32_t>& places,
                   const fs::path& from) {
    std::unordered_map<std::string, fs::path> extracted;
    std::error_code reason;
    // An error ends the walk, and files not reached by then count as damaged below.
    for (fs::recursive_directory_iterator at(from, reason), end; !reason && at != end; at.increment(reason)) {
        if (at->is_regular_file(reason))
            extracted.emplace(TidyInstallShieldPath(at->path().lexically_relative(from)), at->path());
    }
    for (size_t i = 0; i < files.size() && !run.cancelled(); ++i) {
        OutputItem item{.path = files[i].path, .index = places[i]};
        item.comesAgain = sink.expect(item.path);
        run.item(item.path);
        // isDamaged() is not asked here: a file counts as damaged when it is not there.
        const auto found = extracted.find(files[i].storedPath);
        struct stat status {};
        if (found == extracted.end() || lstat(found->second.c_str(), &status) != 0) {
            sink.damaged(item, GetText(Str::ArchiveIsBroken), words.extracted, "\t\tError");
            continue;
        }
        item.size = status.st_size;
        MoveExtracted(run, sink, found->second, item);
    }
    sink.finish();
}

int extract(EngineRun& run, Unshield& program, const Files& files, const std::vector<uint32_t>& places) {
    EntrySink sink(run, words);
    if (!sink.begin()) return ArcFailed;
    // What goes to disk grows where there must be room for it.
    std::optional<NearbyFolder> beside;
    // Both stand outside the branch so that the folder made there lasts until moveIntoPlace() is
    // through.
    std::optional<PrivateFolder> apart;
    std::error_code reason;
    if (run.contentsTaker)
        reason = apart.emplace("installshield").reason;
    else
        beside.emplace(fs::path(run.command.outputFolder) / fs::path(run.command.archive).filename(), reason);
    if (reason) {
        run.failed(run.command.outputFolder, SystemErrorText(reason));
        return ArcFailed;
    }
    const fs::path work = beside ? beside->path : apart->path;
    // The program may write more than was chosen. The surplus stays in the work folder, as
    // moveIntoPlace() looks up the chosen files alone.
    if (!program.read(files, work)) return ArcFailed;
    moveIntoPlace(run, sink, files, places, work);
    return ArcDone;
}

// Without a folder read() checks the files and writes none; its false ends the command before
// single files are judged.
int test(EngineRun& run, Unshield& program, const Files& files) {
    if (!program.read(files)) return ArcFailed;
    for (const InstallShieldFile& file : files) {
        if (program.isDamaged(file))
            run.refused({words.tested, file.path, "\t\tError"}, GetText(Str::ArchiveIsBroken));
        else
            run.done({words.tested, file.path}, EngineRun::Kind::File, static_cast<uint64_t>(file.size));
    }
    return ArcDone;
}

int run(EngineRun& run) {
    const char letter = run.command.letter;
    if (letter == 'l') return ListAsText(run, list);
    if (letter != 'x' && letter != 't') return ArcImpossible;
    // One object for the whole command, because it keeps what read() found damaged for
    // isDamaged().
    Unshield program(run);
    std::optional<Files> all = program.list();
    if (!all) return ArcFailed;
    // The whole table is checked, not the choice: patterns leave out folders, so asking for
    // "a.txt" could bring "../a.txt" along.
    if (letter == 'x' && std::ranges::any_of(*all, leadsOut)) {
        run.failed(run.command.archive, GetText(Str::InvalidPathName));
        return ArcFailed;
    }
    const auto [files, places] = choose(run, std::move(*all));
    // An empty choice must not reach read(), which would then pass no patterns and have the whole
    // archive read.
    if (files.empty()) return ArcDone;
    uint64_t bytes = 0;
    for (const InstallShieldFile& file : files) bytes += static_cast<uint64_t>(file.size);
    run.start(bytes, static_cast<uint32_t>(files.size()));
    return letter == 'x' ? extract(run, program, files, places) : test(run, program, files);
}

int check(const ArcFile&, uint16_t&) {
    return ArcHandler::CannotBeChecked;
}

}  // namespace

const ArcHandler installShieldHandler = {list, run, check};
