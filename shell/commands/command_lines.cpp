/*
 * Turns a menu choice into command lines for the main program and the link tool, and starts them.
 * RequestFor collects switches, target folders and items; RunKavoroCommand puts them in order and
 * moves the items to a list file where needed. StartLinkTool does the like for links. Functions
 * that start something return an empty text on success and otherwise the message to show.
 */
#include "shell/commands/command_lines.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <functional>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/list_file.h"
#include "common/modules/version_info.h"
#include "common/process/process.h"
#include "common/text/texts.h"
#include "shell/menu/selection_type.h"

namespace fs = std::filesystem;

namespace {

using Words = std::vector<std::string>;
using enum MenuCommand;

constexpr char leastMainVersion[] = "6.07";

void append(Words& words, const Words& more) {
    words.insert(words.end(), more.begin(), more.end());
}

// A point with a zero in either part counts as none. 300 and 200 give "/point:300:200".
void addPoint(Words& words, const MenuChoice& choice) {
    if (choice.point && choice.point->first && choice.point->second)
        words.push_back("/point:" + std::to_string(choice.point->first) + ':' + std::to_string(choice.point->second));
}

// Several items into one archive with Ctrl, encryption, format value 2 and deletion give: -a /h
// /ct /P /A:2 /del. CreateDefaultHere names no format and leaves it to the main program.
// RequestFor looks at the first word, so "-c-" must stay in front.
Words createWords(const MenuChoice& choice) {
    const bool control = choice.keys & Key::Control;
    Words words = choice.single ? Words{"-c-"} : Words{"-a", "/h"};
    if (control) words.push_back(choice.single ? "/ext" : "/ct");
    if (choice.command == CreateFormatHere) {
        if (choice.encrypt) words.push_back("/P");
        words.push_back("/A:" + std::to_string(static_cast<int>(choice.format)));
    }
    // Depends on deleteSources alone. The keys must not lead to a deletion here, as they may have
    // been pressed after the text was shown.
    if (choice.deleteSources) words.push_back("/del");
    return words;
}

// Chooses the switches and target folders; RequestFor adds the items. A command without a case of
// its own gives nothing, and so no request.
std::optional<MainRequest> requestWithoutItems(const MenuChoice& choice, const fs::path& here,
                                               const std::string& newFolder) {
    const bool control = choice.keys & Key::Control, shift = choice.keys & Key::Shift;
    const auto plain = [](Words words) { return MainRequest{std::move(words)}; };
    switch (choice.command) {
        case Open:
            // No words at all: the main program then gets just the items, without --window or a
            // point.
            return MainRequest{};
        case QuickExtract:
            return plain({"-e"});
        case ExtractHere:
            return MainRequest{{"-e"}, {here}};
        case ExtractIntoNewFolder:
            return MainRequest{{"-e", "/m"}, {here / newFolder}};
        // Only the first item is known to be an archive, and of a list the main program passes over the others.
        case ExtractEach:
            // `listed` sends the paths through a list file however few they are.
            return MainRequest{.words = {"-we"}, .listed = true};
        case ExtractEachHere:
            return MainRequest{.words = {"-weh", "/n"}, .places = {here}, .listed = true};
        case ExtractEachIntoFolders:
            return MainRequest{.words = {"-weh"}, .places = {here}, .listed = true};
        case CreateArchive:
            return plain({"-a", "/new"});
        case CreateFormatHere:
        case CreateDefaultHere:
            return MainRequest{createWords(choice), {here}};
        case Test:
            return plain({"-t"});
        case List:
            // Shift wins when both keys are held.
            return plain(shift ? Words{"-clp", "/d", "/v"} : control ? Words{"-clp"} : Words{"-clp", "/d"});
        case Repair:
            return plain({"-FF"});
        case ConvertZip:
            return plain({shift ? "-ED" : "-E"});
        case Office:
            return plain({"-M"});
        case Hash:
            return plain({shift || control ? "-crc16" : "-crc"});
        case Split:
            return plain({"-div"});
        case Decode:
            return plain({"-d"});
        case Expand:
            return plain({"-exp"});
        case Setup:
            return plain({"-s"});
        case Upload:
            return plain({"-u"});
        case Find:
            return plain({"-f"});
        default:
            return std::nullopt;
    }
}

bool isLong(const Words& paths) {
    size_t bytes = 0;
    // The extra byte is the zero that closes each argument: three paths of 9 bytes count as 30.
    // Switches and folders are not counted.
    for (const std::string& path : paths) bytes += path.size() + 1;
    return bytes > MostArgumentBytes;
}

// Starts the program with the arguments that `argumentsWith` makes around a list file of the paths.
template <typename Arguments>
StartTrouble startWithList(const char* program, const Words& paths, Arguments argumentsWith) {
    std::error_code reason;
    const fs::path list = WriteSelectionListFile(paths, reason);
    if (list.empty()) return "選択された項目の一覧を作成できませんでした。\n\n" + SystemErrorText(reason);
    const StartTrouble trouble = StartOwnProgram(program, argumentsWith(list.native()));
    // Only a failed start removes the list. After a successful one it must stay, because the
    // program may not have read it yet.
    if (!trouble.empty()) unlink(list.c_str());
    return trouble;
}

}  // namespace

std::optional<MainRequest> RequestFor(const MenuChoice& choice, const Words& paths, const std::string& newFolder) {
    std::optional<MainRequest> request = requestWithoutItems(choice, TargetFolder(choice, paths), newFolder);
    if (!request) return std::nullopt;
    // Search results and lists with open folders let the user choose items from several places.
    const bool isForEach = !request->words.empty() && (request->words[0] == "-weh" || request->words[0] == "-c-");
    const auto placeOf = [](const std::string& path) { return fs::path(path).parent_path(); };
    // Comparing neighbours is enough: if no two differ, all lie in one folder. With /a/x, /a/y and
    // /b/z the second pair differs, so "/beside" takes the place of the common target. A folder
    // given by the choice itself is kept.
    if (isForEach && choice.folder.empty() &&
        std::ranges::adjacent_find(paths, std::not_equal_to(), placeOf) != paths.end()) {
        request->words.emplace_back("/beside");
        request->places.clear();
    }
    // A request without words must stay without them, as RunKavoroCommand tells by that whether
    // there are switches to pass.
    if (!request->words.empty()) addPoint(request->words, choice);
    request->items = paths;
    return request;
}

std::string TargetFolder(const MenuChoice& choice, const Words& paths) {
    // The choice's own folder comes first, then that of the first path. With neither the result is
    // empty.
    return choice.folder.empty() && !paths.empty() ? fs::path(paths.front()).parent_path().native() : choice.folder;
}

std::string NewFolderName(const std::string& archive, unsigned keys) {
    fs::path stem = fs::path(archive).stem();
    // For "a.tar.gz" the first stem is "a.tar", and the folder becomes "a".
    if (ExtensionOf(stem.native()) == ".tar") stem = stem.stem();
    std::string name = stem;
    const auto areDigits = [](char a, char b) { return a >= '0' && a <= '9' && b >= '0' && b <= '9'; };
    const auto digits = std::ranges::adjacent_find(name, areDigits);
    // Ctrl cuts the name at the first two digits in a row: "tool 12.zip" gives "tool " and, after
    // the next line, "tool". "v1.zip" keeps its single digit, and "2024.zip" stays whole because
    // nothing would be left.
    if (keys & Key::Control && digits != name.begin()) name.erase(digits, name.end());
    // For a name of spaces only, npos + 1 is 0 and everything goes; the empty name then becomes
    // "newarc" below.
    name.erase(name.find_last_not_of(' ') + 1);
    return name.find_first_not_of('.') == name.npos ? "newarc" : name;  // "...zip" must not lead to the folder above
}

StartTrouble StartOwnProgram(const char* name, Words arguments) {
    const fs::path program = GetProgramFolder() / name;
    if (!IsThere(program)) return FormatText(Str::NamedItemNotFound, program.native());
    // The program's path becomes the first argument, as programs expect.
    arguments.insert(arguments.begin(), program);
    std::error_code reason;
    return StartProgram(arguments, {}, reason) ? "" : program.native() + "\n\n" + SystemErrorText(reason);
}

StartTrouble RunKavoroCommand(const MainRequest& request) {
    // A version that cannot be read counts as too old. A missing program passes this check, and
    // StartOwnProgram reports it with a message that fits better.
    const auto version = GetFileVersionText(GetProgramFolder() / "kavoro", true);
    if (IsThere(GetProgramFolder() / "kavoro") && (!version || CompareVersions(*version, leastMainVersion) < 0))
        return FormatText(Str::MainProgramOlderThan, leastMainVersion);

    // With a list the order is: --window -weh ?list -- /target. Without one the items follow the
    // target folders. Both stand behind "--", so a name that begins with a dash is not taken for a
    // switch.
    const auto argumentsWith = [&](const std::string& list) {
        Words arguments;
        if (!request.words.empty()) arguments.push_back("--window");
        append(arguments, request.words);
        if (!list.empty()) arguments.push_back('?' + list);
        arguments.push_back("--");
        append(arguments, request.places);
        if (list.empty()) append(arguments, request.items);
        return arguments;
    };
    // A list without a request would mean "compress".
    if (request.listed || (!request.words.empty() && isLong(request.items)))
        return startWithList("kavoro", request.items, argumentsWith);
    return StartOwnProgram("kavoro", argumentsWith(""));
}

// Passes the place of the link first and its target second. One path /a/x dropped on /b gives:
// symtie -- /b/x /a/x.
StartTrouble StartLinkTool(const MenuChoice& choice, const Words& paths) {
    const fs::path folder = TargetFolder(choice, paths);
    Words switches;
    if (choice.keys & Key::Control) switches.push_back("/J");
    addPoint(switches, choice);
    const auto argumentsWith = [&](const std::string& link, const std::string& target) {
        Words arguments = switches;
        append(arguments, {"--", link, target});
        return arguments;
    };
    if (paths.size() == 1)
        return StartOwnProgram("symtie", argumentsWith(folder / fs::path(paths[0]).filename(), paths[0]));
    // For several paths the first argument is only the folder, and the list with "@" in front
    // stands for the targets.
    return startWithList("symtie", paths, [&](const std::string& list) { return argumentsWith(folder, '@' + list); });
}
