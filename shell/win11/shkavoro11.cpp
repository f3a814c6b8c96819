/*
 * Turns a menu letter and the chosen paths into a start of the main program, and hands failures
 * back as text, so that no std::exception leaves the C interface.
 */
#include "shell/win11/shkavoro11.h"

#include "shell/commands/command_lines.h"

namespace {

std::optional<MenuCommand> commandOf(char letter, size_t count) {
    switch (letter) {
        case 'Q':
            // One path gives QuickExtract, two or more give ExtractEach; an empty list is turned
            // away by InvokeFixedCommand.
            return count == 1 ? MenuCommand::QuickExtract : MenuCommand::ExtractEach;
        case 'C':
            return MenuCommand::CreateArchive;
        case 'S':
            return MenuCommand::Hash;
        case 'T':
            return MenuCommand::Test;
        case 'K':
            return MenuCommand::Open;
        default:
            return std::nullopt;
    }
}

}  // namespace

bool InvokeFixedCommand(char letter, const std::vector<std::string>& paths, std::string& trouble) {
    try {
        const auto command = commandOf(letter, paths.size());
        if (!command || paths.empty()) return false;
        trouble = RunKavoroCommand(*RequestFor({*command}, paths));
        // An empty text from RunKavoroCommand means that the start worked.
        return trouble.empty();
    } catch (const std::exception& failure) {
        trouble = failure.what();
        return false;
    }
}
