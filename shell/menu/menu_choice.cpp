/*
 * Turns a menu choice into command-line words and reads such words back. The command word comes
 * first and the options follow, in any order when they are read. Both directions share the tables
 * of commands and flags, while the options with values are spelled out in the writer and in the
 * reader and have to match there. One unknown word makes the whole reading fail.
 */
#include "shell/menu/menu_choice.h"

#include <algorithm>
#include <cstdio>

namespace {

using enum MenuCommand;

struct CommandWord {
    MenuCommand command;
    std::string_view word;
};
// Every command needs a row: ChoiceArguments uses the row it finds without asking whether there
// was one.
constexpr CommandWord commandWords[] = {
    {QuickExtract, "extract"},
    {ExtractEach, "extract-each"},
    {ExtractHere, "extract-here"},
    {ExtractIntoNewFolder, "extract-into-folder"},
    {ExtractEachHere, "extract-each-here"},
    {ExtractEachIntoFolders, "extract-each-into-folders"},
    {CreateArchive, "create"},
    {CreateFormatHere, "create-format-here"},
    {CreateDefaultHere, "create-here"},
    {Open, "open"},
    {Test, "test"},
    {List, "list"},
    {Repair, "repair"},
    {ConvertZip, "convert-zip"},
    {Office, "office"},
    {Hash, "hash"},
    {Split, "split"},
    {Decode, "decode"},
    {Expand, "expand"},
    {Setup, "setup"},
    {Upload, "upload"},
    {Link, "link"},
    {Find, "find"},
    {CheckSingle, "check-single"},
    {CheckEncrypt, "check-encrypt"},
    {CheckMakeSfx, "check-sfx"},
    {CheckInputArcName, "check-ask-name"},
};

constexpr std::pair<std::string_view, bool MenuChoice::*> flags[] = {{"--encrypt", &MenuChoice::encrypt},
                                                                     {"--single", &MenuChoice::single},
                                                                     {"--delete", &MenuChoice::deleteSources},
                                                                     {"--check", &MenuChoice::check}};
constexpr std::string_view folderOption = "--folder=";

// Returns false for an option that it does not know. sscanf returns how many numbers it stored, so
// "--point=5" yields 1 instead of 2, falls through to the last test and is refused.
bool readOption(const std::string& option, MenuChoice& choice) {
    for (const auto& [name, flag] : flags) {
        // The assignment is itself the result, so a flag that matches is set and reported as read
        // at once.
        if (option == name) return choice.*flag = true;
    }
    int first = 0, second = 0;
    // Everything after the first "=" belongs to the folder, with any spaces or further "=" in it.
    if (option.starts_with(folderOption))
        choice.folder = option.substr(folderOption.size());
    else if (std::sscanf(option.c_str(), "--format=%d", &first) == 1)
        choice.format = static_cast<CompressFormat>(first);
    else if (std::sscanf(option.c_str(), "--point=%d:%d", &first, &second) == 2)
        choice.point = {first, second};
    else
        return std::sscanf(option.c_str(), "--keys=%u", &choice.keys) == 1;
    return true;
}

}  // namespace

std::vector<std::string> ChoiceArguments(const MenuChoice& choice) {
    std::vector<std::string> arguments;
    arguments.emplace_back(std::ranges::find(commandWords, choice.command, &CommandWord::command)->word);
    for (const auto& [name, flag] : flags) {
        if (choice.*flag) arguments.emplace_back(name);
    }
    // What still has its default is left out, because the reader starts from the same defaults.
    // ExtractHere with keys 2 becomes "extract-here", "--keys=2".
    if (choice.keys) arguments.push_back("--keys=" + std::to_string(choice.keys));
    if (choice.format != CompressFormat::None)
        arguments.push_back("--format=" + std::to_string(static_cast<int>(choice.format)));
    if (!choice.folder.empty()) arguments.push_back(std::string(folderOption) + choice.folder);
    // Asks whether there is a point, not for its value, so 0:0 is written too.
    if (choice.point)
        arguments.push_back("--point=" + std::to_string(choice.point->first) + ':' +
                            std::to_string(choice.point->second));
    return arguments;
}

std::optional<MenuChoice> ReadChoiceArguments(const std::vector<std::string>& arguments) {
    if (arguments.empty()) return std::nullopt;
    const CommandWord* known = std::ranges::find(commandWords, arguments.front(), &CommandWord::word);
    if (known == std::end(commandWords)) return std::nullopt;
    MenuChoice choice{known->command};
    // When an option with a value comes twice, the later one wins.
    for (size_t i = 1; i < arguments.size(); ++i) {
        if (!readOption(arguments[i], choice)) return std::nullopt;
    }
    return choice;
}
