#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

// The list file, in which a selection that is too long for a command line travels from a file manager's menu to one of
// our programs. docs/requests.md describes its format.

// Above so many bytes of paths a selection is sent as a list file.
constexpr size_t MostArgumentBytes = 100 * 1024;

// Makes "ARC_EX00.$$$", or the next free name, in the user's private runtime folder. The receiver deletes it; the
// writer does so only when the receiver could not be started. Empty, and the reason, when an item is not there or the
// file cannot be written.
std::filesystem::path WriteSelectionListFile(const std::vector<std::string>& paths, std::error_code& reason);

// The items in their order; relative names are joined to `baseFolder` when one is given. A list that
// WriteSelectionListFile made is deleted, any other stays. Refuses a file without the byte-order mark
// (illegal_byte_sequence) and one that another user could have written (permission_denied). It may be a pipe; there the
// last line needs its end, too.
std::optional<std::vector<std::string>> TakeSelectionListFile(const std::filesystem::path& list,
                                                              const std::filesystem::path& baseFolder,
                                                              std::error_code& reason);

// The two halves of that, for a reader whose lines may hold more than a path. The item is empty for a line without one.
std::optional<std::vector<std::u16string>> TakeListLines(const std::filesystem::path& list, std::error_code& reason);
std::string ListItemOf(std::u16string_view line, const std::filesystem::path& baseFolder);
