/*
 * Extracts and creates DGCA archives by letting the console program work in a private folder and
 * moving the outcome into place afterwards. Extraction lists the archive first, which finds the
 * key or password and tells the sizes, then runs the program and compares each file that came out
 * with the listing. Creation writes the names into a list file, has the archive made beside it,
 * and replaces an old archive only as its last step. Each command uses one DgcaTool for all its
 * calls, because that keeps what opened the archive.
 */
#include <algorithm>
#include <filesystem>
#include <map>

#include "common/files/folders.h"
#include "common/files/move_file.h"
#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/text/texts.h"
#include "engine/formats/dgca/dgca_handler.h"
#include "engine/formats/dgca/dgca_list.h"
#include "engine/formats/dgca/dgca_tool.h"
#include "engine/frontend/copy_contents.h"
#include "engine/frontend/disk_places.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* notExtractedText = "DGCA プログラムがこのファイルを完全に解凍できませんでした。";
constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    "};

// Notes the failure and gives the code for it, so that a caller can leave in one statement.
int refuse(EngineRun& run, const std::string& path, const std::string& reason) {
    run.failed(path, reason);
    return ArcFailed;
}

// The files of the listing that have not come out yet. The program also ends as usual when some could not be written.
class Awaited {
public:
    // Folders are left out, as they have no size to compare. A path that is listed twice counts
    // once, with its last size.
    explicit Awaited(const std::vector<DgcaEntry>& entries) {
        for (const DgcaEntry& entry : entries) {
            if (!(entry.facts.kind & EntryFolder)) m_sizes[entry.path] = entry.facts.size;
        }
    }
    // False when the listing tells another size.
    bool take(const std::string& path, int64_t size) {
        const auto listed = m_sizes.find(path);
        // A file under a name that the listing does not have cannot be compared. It is accepted
        // and counted, and missing() sets it against a listed one.
        if (listed == m_sizes.end()) return ++m_unlisted, true;
        const bool isWhole = listed->second == size;
        // Also a file of the wrong size is no longer awaited; the caller reports it as damaged,
        // and it must not be named a second time as missing.
        m_sizes.erase(listed);
        return isWhole;
    }
    // A disk may have given some other names than the listing does.
    std::vector<std::string> missing() const {
        std::vector<std::string> paths;
        // When one listed file is left and one unlisted file came out, they are taken for the same
        // file under two names. With two left and one unlisted, nobody can tell which is missing,
        // so both are named.
        if (m_sizes.size() <= m_unlisted) return paths;
        for (const auto& [path, size] : m_sizes) paths.push_back(path);
        return paths;
    }

private:
    std::map<std::string, int64_t> m_sizes;
    size_t m_unlisted = 0;
};

// What the program put into its private folder goes where the user wants it, by the same rules as everything else.
void moveIntoPlace(EngineRun& run, EntrySink& sink, const fs::path& from, Awaited awaited) {
    std::error_code reason;
    uint32_t index = 0;
    fs::recursive_directory_iterator place(from, reason);
    // With an error code in place of exceptions, a folder that cannot be read ends the walk, and
    // the reason is reported behind the loop.
    for (; !reason && place != fs::recursive_directory_iterator() && !run.cancelled(); place.increment(reason)) {
        struct stat status {};
        // A symbolic link is looked at itself and not followed. It is neither a folder nor a
        // regular file, so it is left behind below.
        if (lstat(place->path().c_str(), &status) != 0) continue;
        OutputItem item;
        // Relative to the private folder, the path has the same form as those in the listing,
        // which Awaited needs to find it.
        item.path = place->path().lexically_relative(from);
        item.index = index++;
        item.size = status.st_size;
        item.writeTime = WriteTimeOf(status);
        item.mode = status.st_mode;
        // The walk gives a folder before what is in it, so the sink hears of it before its files.
        if (S_ISDIR(status.st_mode))
            sink.folder(item);
        else if (!S_ISREG(status.st_mode))
            continue;
        else if (awaited.take(item.path, item.size))
            MoveExtracted(run, sink, place->path(), item);
        else
            sink.damaged(item, notExtractedText, words.skipped);
    }
    if (reason) run.failed(from.string(), SystemErrorText(reason));
    // After a cancelled walk the files that were not reached would all be named as missing.
    if (run.cancelled()) return;
    for (const std::string& path : awaited.missing()) run.refused({words.skipped, path}, notExtractedText);
}

// One name a line. Folders only when nothing else of them is named: the program takes them whole.
std::string nameList(EngineRun& run) {
    // These views point into the command's names, which must not change while they are in use.
    std::vector<std::string_view> paths;
    for (const ArcName& name : run.command.names) paths.push_back(name.path);
    std::sort(paths.begin(), paths.end());
    std::string list;
    for (const ArcName& name : run.command.names) {
        const std::string below = name.path + "/";
        // Looking at the next name in order would not do: "docs.txt" sorts between "docs" and
        // "docs/a", because "." comes before "/". The search for "docs/" goes straight to the
        // first name inside the folder.
        const auto next = std::lower_bound(paths.begin(), paths.end(), below);
        if (next != paths.end() && next->starts_with(below)) continue;
        // A line break would make two names out of one in the list. Such a name is reported, and
        // the others are still packed.
        if (name.path.find_first_of("\r\n") != name.path.npos)
            run.failed(name.path, "DGCA プログラムに渡せない文字が名前に含まれています。");
        else
            list += name.path + "\n";
    }
    return list;
}

// The program does not tell how many files it has stored.
void countSources(EngineRun& run) {
    // Goes through all names of the command, also folders that nameList() left out because of
    // their contents. Names with line breaks were not stored and are not counted. A folder counts
    // with 0 bytes.
    for (const ArcName& name : run.command.names) {
        struct stat status {};
        const bool isStored = name.path.find_first_of("\r\n") == name.path.npos;
        if (isStored && stat((fs::path(run.command.baseFolder) / name.path).c_str(), &status) == 0)
            run.count(S_ISDIR(status.st_mode), S_ISREG(status.st_mode) ? static_cast<uint64_t>(status.st_size) : 0);
    }
}

}  // namespace

int ExtractDgca(EngineRun& run) {
    const std::string& archive = run.command.archive;
    // The program takes an archive only as a whole, so a choice of names is refused before
    // anything is started.
    if (!run.command.names.empty()) return refuse(run, archive, GetText(Str::DgcaNoSingleExtraction));
    DgcaTool tool(run);
    const std::optional<std::string> listing = tool.list();
    if (!listing) return tool.failure();
    const std::vector<DgcaEntry> entries = ParseDgcaListing(*listing);
    uint64_t bytes = 0;
    // Folders have the size -1, which would become a huge number without the lower limit of 0.
    for (const DgcaEntry& entry : entries) bytes += static_cast<uint64_t>(std::max<int64_t>(entry.facts.size, 0));
    // This takes the words for the log from the top of the file; further down a local list of
    // arguments hides them under the same name.
    EntrySink sink(run, words);
    if (!sink.begin() || !sink.hasRoom(bytes)) return ArcFailed;
    std::error_code reason;
    const NearbyFolder work(fs::path(run.command.outputFolder) / fs::path(archive).filename(), reason);
    if (reason) return refuse(run, run.command.outputFolder, SystemErrorText(reason));
    std::vector<std::string> words = {"e", archive, "-u"};
    // Only a key file is passed here. A password is given when the program asks for it, as
    // arguments can be read by others.
    words.insert(words.end(), tool.key().begin(), tool.key().end());
    words.push_back(work.path);
    const std::optional<std::string> said = tool.call(words, work.path);
    // Nothing has been moved yet, so a failed call leaves no files of the archive in the output
    // folder.
    if (!said) return tool.failure();
    run.log(ConsoleLogText(*said));
    moveIntoPlace(run, sink, work.path, Awaited(entries));
    sink.finish();
    // Files that came out short or not at all are noted in the run and do not change this code.
    return ArcDone;
}

int CreateDgca(EngineRun& run) {
    const ArcCommand& command = run.command;
    const fs::path archive = command.archive;
    if (!command.outputFolder.empty()) return ArcImpossible;
    // A free place needs no question. For a taken one the answer stands on No.
    const auto mayTake = [&](const std::string& place) {
        return !IsThere(place) ||
               run.confirm(FormatText(Str::ExistingArchiveOverwriteQuestion, place), EngineRun::StandsOn::No);
    };
    // Noted before the program runs, so that an archive which appears in the meantime is asked
    // about before it is replaced.
    const bool replaces = IsThere(archive);
    if (!mayTake(archive)) return ArcCancelled;
    std::error_code reason;
    // Works near the file that a link leads to, because that is the one to be replaced and the
    // link has to stay.
    const NearbyFolder work(BehindLinks(archive), reason);
    if (reason) return refuse(run, archive, SystemErrorText(reason));
    const fs::path names = work.path / "names", made = work.path / archive.filename();
    DgcaTool tool(run);
    std::string list = nameList(run);
    // Only the names are changed. The list's own path goes through forWine() as part of the "-o"
    // word.
    if (tool.isForWindows()) std::ranges::replace(list, '/', '\\');
    // Either no names were given or each was reported by nameList() already.
    if (list.empty()) return ArcFailed;
    if (!WriteFileOrFolder(names, list, reason)) return refuse(run, names, SystemErrorText(reason));

    std::vector<std::string> words = {"a"};
    for (const std::string& word : command.switches) {
        if (word == "-g" || word == "-j" || word == "-ol" || word == "-stl") continue;  // the engine's, not its own
        // "-kmy.key" becomes the two words "-k" and "my.key". As a word of its own a full path is
        // also turned into one for Wine, which only looks for "/" at the beginning or behind "-o".
        // A bare "-k" is passed on as it is.
        const bool isKey = word.starts_with("-k") && word.size() > 2;
        words.push_back(isKey ? "-k" : word);
        if (isKey) words.push_back(word.substr(2));
    }
    words.insert(words.end(), {made, "-u", "-o" + names.string()});
    // The names in the list count from the base folder, so the program has to run there.
    const std::optional<std::string> said = tool.call(words, command.baseFolder);
    if (!said) return tool.failure();
    run.log(ConsoleLogText(*said));

    // Whoever gave a password must not get an open archive.
    if (command.password && !command.password->empty() && !tool.isEncrypted())
        return refuse(run, archive,
                      "この DGCA プログラムにはパスワードを安全に渡せません。キーファイルを使用してください。");

    // With a recovery record the program gives the name an "r" more.
    const bool isLonger = !IsThere(made) && IsThere(made.string() + "r");
    const fs::path result = isLonger ? made.string() + "r" : made.string();
    std::error_code missing;
    // The program may end as usual without an archive or with an empty one, and that must not
    // replace a good one.
    if (const auto size = fs::file_size(result, missing); missing || size == 0)
        return refuse(run, archive, GetText(Str::CouldNotCompress));
    const std::string place = isLonger ? archive.string() + "r" : archive.string();
    if ((isLonger || !replaces) && !mayTake(place)) return ArcCancelled;  // the user has not been asked about this one
    // Everything that can fail comes before this, so until here an old archive is untouched.
    if (!MoveFile(result, BehindLinks(place), reason)) return refuse(run, archive, SystemErrorText(reason));
    countSources(run);
    return ArcDone;
}
