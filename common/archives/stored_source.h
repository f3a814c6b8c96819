#pragma once

#include <atomic>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "common/archives/entry.h"

// What decides whether a file or folder may go because an archive has it. The disk is asked anew each time: it may have
// changed since the file was packed.

enum class StoredState {
    Stored,
    Missing,    // or different
    InUse,      // a program still writes: what follows would be lost with the file
    Undecided,  // the archive keeps no checksum that helps, so the entry's contents have to be compared
};
// `linkTarget` is that of the entry. Without `hasCrc32` the entry's checksum is of another kind.
StoredState CompareWithEntry(const std::filesystem::path& source, const ArcEntry& entry, std::string_view linkTarget,
                             bool hasCrc32, const std::atomic<bool>& cancel);

// What ZIP and tar archives may list a name as that is no UTF-8, or only looks like it: they do not tell how it is
// written, so each part is read in the usual page, or in EUC-JP where all names of the archive look like that. It keeps
// its bytes where the page lacks them.
std::vector<std::string> NamesAsListed(const std::filesystem::path& source);

// Puts the archive on its disk, with the volumes behind it. Before that nothing may go for its sake: a power cut could
// take both.
bool FlushArchive(const std::string& path, std::error_code& reason);

inline constexpr const char* NotStoredText = "書庫の中に確認できなかったため、元のファイルを残しました。";
inline constexpr const char* InUseText = "ほかのプログラムが編集用に開いているため、元のファイルを残しました。";
