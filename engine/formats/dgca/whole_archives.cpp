#include <algorithm>
#include <filesystem>

#include "common/files/folders.h"
#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/text/texts.h"
#include "engine/formats/dgca/dgca_handler.h"
#include "engine/formats/dgca/dgca_tool.h"
#include "engine/frontend/copy_contents.h"
#include "engine/frontend/disk_places.h"

namespace fs = std::filesystem;

namespace {

constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    "};

int refuse(EngineRun& run, const std::string& path, const std::string& reason) {
    run.failed(path, reason);
    return ArcFailed;
}

// What the program put into its private folder goes where the user wants it, by the same rules as everything else.
void moveIntoPlace(EngineRun& run, EntrySink& sink, const fs::path& from) {
    std::error_code reason;
    uint32_t index = 0;
    fs::recursive_directory_iterator place(from, reason);
    for (; !reason && place != fs::recursive_directory_iterator() && !run.cancelled(); place.increment(reason)) {
        struct stat status {};
        if (lstat(place->path().c_str(), &status) != 0) continue;
        OutputItem item;
        item.path = place->path().lexically_relative(from);
        item.index = index++;
        item.size = status.st_size;
        item.writeTime = WriteTimeOf(status);
        item.mode = status.st_mode;
        if (S_ISDIR(status.st_mode))
            sink.folder(item);
        else if (S_ISREG(status.st_mode))
            MoveExtracted(run, sink, place->path(), item);
    }
    if (reason) run.failed(from.string(), SystemErrorText(reason));
}

// One name a line. Folders only when nothing else of them is named: the program takes them whole.
std::string nameList(EngineRun& run) {
    std::vector<std::string_view> paths;
    for (const ArcName& name : run.command.names) paths.push_back(name.path);
    std::sort(paths.begin(), paths.end());
    std::string list;
    for (const ArcName& name : run.command.names) {
        const std::string below = name.path + "/";
        const auto next = std::lower_bound(paths.begin(), paths.end(), below);
        if (next != paths.end() && next->starts_with(below)) continue;
        if (name.path.find_first_of("\r\n") != name.path.npos)
            run.failed(name.path, "DGCA プログラムに渡せない文字が名前に含まれています。");
        else
            list += name.path + "\n";
    }
    return list;
}

// The program does not tell how many files it has stored.
void countSources(EngineRun& run) {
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
    if (!run.command.names.empty()) return refuse(run, archive, GetText(Str::DgcaNoSingleExtraction));
    DgcaTool tool(run);
    if (!tool.list()) return tool.failure();
    EntrySink sink(run, words);
    if (!sink.begin()) return ArcFailed;
    std::error_code reason;
    const NearbyFolder work(fs::path(run.command.outputFolder) / fs::path(archive).filename(), reason);
    if (reason) return refuse(run, run.command.outputFolder, SystemErrorText(reason));
    std::vector<std::string> words = {"e", archive, "-u"};
    words.insert(words.end(), tool.key().begin(), tool.key().end());
    words.push_back(work.path);
    const std::optional<std::string> said = tool.call(words, work.path);
    if (!said) return tool.failure();
    run.log(ConsoleLogText(*said));
    moveIntoPlace(run, sink, work.path);
    sink.finish();
    return ArcDone;
}

int CreateDgca(EngineRun& run) {
    const ArcCommand& command = run.command;
    const fs::path archive = command.archive;
    if (!command.outputFolder.empty()) return ArcImpossible;
    const auto mayTake = [&](const std::string& place) {
        return !IsThere(place) ||
               run.confirm(FormatText(Str::ExistingArchiveOverwriteQuestion, place), EngineRun::StandsOn::No);
    };
    const bool replaces = IsThere(archive);
    if (!mayTake(archive)) return ArcCancelled;
    std::error_code reason;
    const NearbyFolder work(BehindLinks(archive), reason);
    if (reason) return refuse(run, archive, SystemErrorText(reason));
    const fs::path names = work.path / "names", made = work.path / archive.filename();
    DgcaTool tool(run);
    std::string list = nameList(run);
    if (tool.isForWindows()) std::ranges::replace(list, '/', '\\');
    if (list.empty()) return ArcFailed;
    if (!WriteFileOrFolder(names, list, reason)) return refuse(run, names, SystemErrorText(reason));

    std::vector<std::string> words = {"a"};
    for (const std::string& word : command.switches) {
        if (word == "-g" || word == "-j" || word == "-ol" || word == "-stl") continue;  // the engine's, not its own
        const bool isKey = word.starts_with("-k") && word.size() > 2;
        words.push_back(isKey ? "-k" : word);
        if (isKey) words.push_back(word.substr(2));
    }
    words.insert(words.end(), {made, "-u", "-o" + names.string()});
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
    if (const auto size = fs::file_size(result, missing); missing || size == 0)
        return refuse(run, archive, GetText(Str::CouldNotCompress));
    const std::string place = isLonger ? archive.string() + "r" : archive.string();
    if ((isLonger || !replaces) && !mayTake(place)) return ArcCancelled;  // the user has not been asked about this one
    if (!MoveFile(result, BehindLinks(place), reason)) return refuse(run, archive, SystemErrorText(reason));
    countSources(run);
    return ArcDone;
}
