/*
 * Runs the program `unshield` and reads its answers line by line. Both list() and read() go
 * through call(), which reports when the program is missing or cannot run, and leaves the exit
 * code to them. Each path is kept decoded for the user and as tidied bytes, because the program's
 * messages and the files it writes are matched by bytes. read() notes the damaged names, and
 * isDamaged() compares files with them, so it must come after read().
 */
#include "engine/formats/installshield/unshield.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "common/archives/volumes.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/text/texts.h"
#include "engine/frontend/cancel_watch.h"
#include "engine/frontend/name_code_page.h"
#include "engine/frontend/tidy_path.h"

namespace {

// The lines are views into the text, which must outlive them. "a\n\nb" gives "a", "" and "b"; a
// line break at the very end adds no empty line.
std::vector<std::string_view> linesOf(std::string_view text) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        lines.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

// What stands between the two; nothing when the line is another one.
std::optional<std::string_view> between(std::string_view line, std::string_view before, std::string_view behind) {
    const size_t begin = line.find(before);
    if (begin == line.npos) return std::nullopt;
    line.remove_prefix(begin + before.size());
    // Searched from the end, so a name that itself contains "'." stays whole. An empty text is
    // found at the very end, which leaves the rest of the line: "2" for a missing volume.
    const size_t end = line.rfind(behind);
    return end == line.npos ? std::nullopt : std::optional(line.substr(0, end));
}

// "      18  App\docs\readme.txt"
bool parseLine(std::string_view line, int64_t& size, std::string_view& path) {
    // from_chars takes no leading spaces. An empty or blank line leaves nothing to parse and is
    // turned down below.
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    const auto [end, trouble] = std::from_chars(line.data(), line.data() + line.size(), size);
    path = line.substr(static_cast<size_t>(end - line.data()));
    // Two spaces must follow the number, so a line like "3 files" is no entry. Further spaces
    // belong to the path.
    if (trouble != std::errc() || !path.starts_with("  ")) return false;
    path.remove_prefix(2);
    return true;
}

// The program takes patterns for names without folders. Whatever could mean something in one is left open, and so is
// the half of a letter in front of the last "\\", which in the old Japanese code page may be its other half.
std::string patternFor(std::string_view storedPath) {
    // Without a slash npos + 1 is 0, and the whole path is the name.
    const size_t slash = storedPath.rfind('/');
    std::string pattern(storedPath.substr(slash + 1));
    std::ranges::replace_if(
        pattern, [](char letter) { return strchr("*?[]\\", letter); }, '?');
    // A byte from 0x80 up in front of the slash may be the first half of a letter. A path that
    // ends in the byte 95, a slash and " [1].txt" gives "* ?1?.txt".
    const bool mayCutLetter = slash != storedPath.npos && slash > 0 && storedPath[slash - 1] & 0x80;
    return mayCutLetter ? "*" + pattern : pattern;
}

// "data3.cab" of the set that "data1.cab" belongs to.
std::string volumePath(const std::filesystem::path& archive, std::string_view number) {
    std::string stem = archive.stem();
    // "data1" becomes "data". A stem of digits alone becomes empty, as npos + 1 is 0.
    stem.erase(stem.find_last_not_of("0123456789") + 1);
    return archive.parent_path() / (stem + std::string(number) + ".cab");
}

}  // namespace

std::string TidyInstallShieldPath(std::string path) {
    // In undecoded bytes this also hits the second half of some Japanese letters. Comparisons hold
    // as long as both sides went through here.
    std::ranges::replace(path, '\\', '/');
    return TidyPath(path);
}

std::optional<std::string> Unshield::call(std::vector<std::string> words, int& exitCode) {
    const std::string& archive = m_run.command.archive;
    const auto program = FindArcLibrary("unshield");
    if (!program) {
        m_run.failed(archive, FormatText(Str::NamedItemNotFound, "unshield"));
        return std::nullopt;
    }
    words.insert(words.begin(), *program);
    CancelWatch watch(m_run);
    std::error_code reason;
    // The C locale keeps the messages in the words that between() looks for. The tool is given the
    // address of the watch's flag, so the watch must last as long as the call.
    const ConsoleResult ended =
        RunConsoleTool(words, {.cancel = &watch.cancelled, .environment = {{"LC_ALL", "C"}}}, reason);
    exitCode = ended.exitCode;
    // Asked before the reason is looked at, so that a cancelled run is not reported as a failure.
    if (m_run.cancelled()) return std::nullopt;
    const bool hasCrashed = reason == std::errc::interrupted;  // which damaged headers can do to it
    if (reason) m_run.failed(archive, hasCrashed ? GetText(Str::ArchiveIsBroken) : SystemErrorText(reason));
    return reason ? std::nullopt : std::optional(ended.output);
}

std::optional<std::vector<InstallShieldFile>> Unshield::list() {
    int exitCode = 0;
    const std::optional<std::string> said = call({"l", m_run.command.archive}, exitCode);
    if (!said) return std::nullopt;
    if (exitCode != 0) {
        m_run.failed(m_run.command.archive, GetText(Str::ArchiveIsBroken));
        return std::nullopt;
    }
    // The paths are views into the program's output, so that must stay until the end.
    std::vector<std::pair<std::string_view, int64_t>> stored;
    for (const std::string_view line : linesOf(*said)) {
        int64_t size = 0;
        std::string_view path;
        if (parseLine(line, size, path)) stored.emplace_back(path, size);
    }
    // All names are shown before the first is decoded, so that one judgement serves the whole
    // archive.
    const NameCoding names = JudgeNames(m_run.command.archive, &m_run, [&](const auto& look) {
        for (const auto& [path, size] : stored) look(path);
    });
    std::vector<InstallShieldFile> files;
    for (const auto& [path, size] : stored) {
        files.push_back({.path = TidyInstallShieldPath(names.text(path)),
                         .size = size,
                         .storedPath = TidyInstallShieldPath(std::string(path))});
    }
    return files;
}

bool Unshield::read(const std::vector<InstallShieldFile>& files, const std::filesystem::path& folder) {
    constexpr size_t mostPatterns = 1000;  // beyond that everything is read
    constexpr int someFailed = 1;
    // Level 1 still lets through the errors that are read below, and -R leaves names unconverted,
    // so that files on disk can be found by storedPath.
    std::vector<std::string> words = {"-D", "1", "-R"};
    if (folder.empty())
        words.insert(words.end(), {"t", m_run.command.archive});
    else
        words.insert(words.end(), {"-d", folder, "x", m_run.command.archive});
    // Without patterns the program reads everything: what is wanted when the command names
    // nothing, and merely more work for a long choice.
    if (!m_run.command.names.empty() && files.size() <= mostPatterns) {
        for (const InstallShieldFile& file : files) words.push_back(patternFor(file.storedPath));
    }
    int exitCode = 0;
    const std::optional<std::string> said = call(words, exitCode);
    if (!said) return false;
    // From here on isDamaged() speaks of this call; a call that did not work leaves the former
    // names.
    m_damaged.clear();
    std::string missing;
    for (const std::string_view line : linesOf(*said)) {
        if (const auto name = between(line, "Failed to extract file '", "'."))
            m_damaged.push_back(TidyInstallShieldPath(std::string(*name)));
        // Kept until the loop is over, so a message that comes repeatedly makes one report. Of
        // several volumes the last is named.
        if (const auto volume = between(line, "Failed to open input cabinet file ", ""))
            missing = volumePath(m_run.command.archive, *volume);
    }
    if (!missing.empty()) m_run.failed(missing, VolumeMissingText);
    // Code 1 together with names means that single files failed, which the caller reports. Code 1
    // without a name is a failure of the whole.
    if (exitCode == 0 || (exitCode == someFailed && !m_damaged.empty())) return true;
    m_run.failed(m_run.command.archive, GetText(Str::ArchiveIsBroken));
    return false;
}

bool Unshield::isDamaged(const InstallShieldFile& file) const {
    // With a slash in front of both, "a.txt" fits "a.txt" and "docs/a.txt" but not "data.txt".
    const std::string path = "/" + file.storedPath;
    return std::ranges::any_of(m_damaged, [&](const std::string& name) { return path.ends_with("/" + name); });
}
