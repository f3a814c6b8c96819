/*
 * Turns a request made of option fields into one engine command and runs it. commandOf picks the
 * letter, the switches and the password, and for adding it looks the files up on disk, so its
 * result depends on the working folder and the disk at that moment. runZipRequest checks the date
 * first, then builds the command, makes its paths absolute, runs it and, for a move, removes the
 * sources only after complete success.
 */
#include "engine/api/zip_request.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "common/files/folders.h"
#include "common/files/times.h"
#include "engine/api/commands.h"
#include "engine/api/remove_sources.h"
#include "engine/api/text_run.h"
#include "engine/frontend/source_names.h"

namespace fs = std::filesystem;

namespace {

constexpr uint32_t encryptAll = 0x10000, decryptAll = 0x20000;

// The order decides when several options are set: repair wins over everything, and deleting wins
// over freshening. With none set, the command adds.
char letterOf(const CompZipOptions& options) {
    if (options.repair) return 'F';
    if (options.adjust) return 'J';
    if (options.encryption & encryptAll) return 'E';
    if (options.encryption & decryptAll || options.dollar) return 'D';
    if (options.deleteEntries) return 'd';
    if (options.freshen) return 'f';
    return options.junkPrefix ? 'j' : 'a';
}

// ".jpg:.png;" as patterns.
std::string patternsOf(std::string_view suffixes) {
    std::string patterns;
    while (!suffixes.empty()) {
        // ".jpg:.png;" becomes "*.jpg;*.png;". The last suffix may lack a separator, so the length
        // to remove is capped at what is left.
        const std::string_view suffix = suffixes.substr(0, suffixes.find_first_of(":;"));
        suffixes.remove_prefix(std::min(suffixes.size(), suffix.size() + 1));
        if (!suffix.empty() && suffix != " ") patterns.append("*").append(suffix).append(";");
    }
    return patterns;
}

std::vector<std::string> switchesOf(const ZipRequest& request) {
    const CompZipOptions& options = request.options;
    const bool office = options.levelLetter == 'M';
    std::vector<std::string> switches;
    const auto add = [&](bool wanted, std::string word) {
        if (wanted) switches.push_back(std::move(word));
    };
    constexpr const char* encryptions[] = {"", "ZipCrypto", "AES128", "AES256"};
    const uint32_t encryption = options.encryption & 0xFFFF;
    add(!options.systemFiles, "-g");
    add(options.junkPaths, "-j");
    add(options.latestTime && !office, "-stl");
    add(options.noExtraFields, "-mtc=off");
    add(options.method, "-mm=" + std::to_string(options.method));
    const bool isDigit = options.levelLetter >= '1' && options.levelLetter <= '9';
    add(options.levelLetter == '0', "-mx=0");
    add(office, "-mx=9");
    // A level other than 0 wins over the digit: letter '5' with level 7 gives -mx=7, with level 0
    // it gives -mx=5. The level counts only beside a digit from 1 to 9.
    add(isDigit, "-mx=" + std::to_string(options.level ? options.level : options.levelLetter - '0'));
    // The text is built even when the switch is not wanted, so the index is capped to stay inside
    // the table.
    add(encryption >= 1 && encryption <= 3, std::string("-mem=") + encryptions[std::min(encryption, 3u)]);
    if (request.storedSuffixes) {
        const std::string patterns = patternsOf(*request.storedSuffixes);
        // An empty list still gives a bare "-z=", while a list of nothing but separators gives no
        // switch.
        add(request.storedSuffixes->empty() || !patterns.empty(), "-z=" + patterns);
    }
    return switches;
}

FileTime dateOf(const char* text) {
    int year = 0, month = 0, day = 0;
    const bool known = text && (sscanf(text, "%4d-%2d-%2d", &year, &month, &day) == 3 ||
                                sscanf(text, "%2d%2d%4d", &month, &day, &year) == 3);
    if (!known || month < 1 || month > 12 || day < 1 || day > 31) return NoTime;
    // Packs the date into the upper half and leaves the time at midnight: 2024-05-06 is 44, 5 and
    // 6, which makes 0x58A60000. Years outside 1980 to 2107 move to the nearer end of that range.
    return FromDosTime(static_cast<uint32_t>(std::clamp(year - 1980, 0, 127) << 25 | month << 21 | day << 16));
}

// Letter 'M' switches the date filter off, so a bad date text does no harm there.
bool usesDate(const CompZipOptions& options) {
    return (options.beforeDate || options.afterDate) && options.levelLetter != 'M';
}

std::vector<ArcName> sourcesOf(const ZipRequest& request, const std::string& base) {
    const CompZipOptions& options = request.options;
    std::vector<ArcName> names;
    // Here the whole base folder is taken and the names in the request are ignored.
    if (options.recursion == 2) {
        names = findSources(base, {{"*", ArcName::Pattern}}, FolderLinksIn(ArchiveTypeCode::Zip));
    } else {
        for (const std::string& name : request.names) {
            std::vector<std::string> meant;
            if (IsPattern(name)) meant = MatchingSources(base, name);
            if (meant.empty()) meant = {name};  // whose absence is told later
            for (std::string& each : meant)
                names.push_back({std::move(each), options.recursion ? ArcName::Tree : ArcName::Entry});
        }
        if (options.recursion) names = findSources(base, names, FolderLinksIn(ArchiveTypeCode::Zip));
    }
    const FileTime date = usesDate(options) ? dateOf(options.dateText) : NoTime;
    // Without a date and with folders wanted there is nothing to filter, which saves a stat for
    // every name.
    if (date == NoTime && !options.noFolders) return names;
    std::erase_if(names, [&](const ArcName& name) {
        struct stat status {};
        if (stat((fs::path(base) / name.path).c_str(), &status) != 0) return false;  // its absence is told later
        // Folders are never judged by date, only by noFolders.
        if (S_ISDIR(status.st_mode)) return options.noFolders != 0;
        if (date == NoTime) return false;
        // A file written exactly at the date counts as not older: beforeDate drops it, afterDate
        // keeps it. When both are set, beforeDate decides.
        return options.beforeDate ? WriteTimeOf(status) >= date : WriteTimeOf(status) < date;
    });
    return names;
}

}  // namespace

ArcCommand commandOf(const ZipRequest& request) {
    const CompZipOptions& options = request.options;
    ArcCommand command;
    command.type = ArchiveTypeCode::Zip;
    command.letter = letterOf(options);
    command.switches = switchesOf(request);
    command.archive = request.archive;
    // "backup" becomes "backup.zip" unless a file "backup" exists already; "backup.old" stays as
    // it is. Only the last part of the path is searched for a dot.
    const bool isNamed = fs::path(request.archive).filename().string().find('.') != std::string::npos;
    if (!isNamed && !options.adjust && !IsThere(request.archive)) command.archive += ".zip";
    if (options.baseFolder) command.baseFolder = options.baseFolder;
    if (options.useWorkFolder && options.workFolder) command.workFolder = options.workFolder;
    const bool adds = command.letter == 'a' || command.letter == 'f';
    const bool isSecret = !adds || (options.encryption & 0xFFFF);  // a password alone asks for no encryption
    if (isSecret && !request.password.empty()) command.password = request.password;
    // Freshening takes only newer files even when update asks for a question.
    command.overwrite = options.update == 1 || options.freshen ? Overwrite::Newer
                        : options.update == 2                  ? Overwrite::Ask
                                                               : Overwrite::All;
    if (adds) {
        command.names = sourcesOf(request, command.baseFolder);
    } else if (command.letter == 'd') {
        // These names are sorted by their form alone, without a look at the disk: "*.txt" is a
        // pattern, "docs/" a tree, "a.txt" a single entry.
        for (const std::string& name : request.names) {
            command.names.push_back({name, IsPattern(name)       ? ArcName::Pattern
                                           : name.ends_with('/') ? ArcName::Tree
                                                                 : ArcName::Entry});
        }
    }
    return command;
}

int runZipRequest(const ZipRequest& request, const ZelborHost* host, ArcResult& result) {
    constexpr int badArgument = 16;
    const CompZipOptions& options = request.options;
    // Must come before commandOf, where an unreadable date means no filter and every file would be
    // added.
    if (usesDate(options) && dateOf(options.dateText) == NoTime) {
        result.failures.push_back({options.dateText ? options.dateText : "", "invalid date"});
        return result.code = badArgument;
    }
    ArcCommand command = commandOf(request);
    // The host may change its working folder meanwhile, also in a callback.
    command.archive = FullPath(command.archive);
    command.workFolder = FullPath(command.workFolder);
    command.baseFolder = FullPath(command.baseFolder.empty() ? "." : command.baseFolder);
    // Both 0 and -1 mean not quiet.
    const bool quiet = request.options.quiet != 0 && request.options.quiet != -1;
    const ZelborHost told = quieterHost(host, quiet, quiet);
    const int code = runCommand(command, &told, result);
    if (command.letter == 'F' && code == ArcNothingToDo) return result.code = ArcFailed;  // as hosts know it
    // What was left out in favour of an older entry must not go.
    if (code == ArcDone && result.skipped == 0 && request.options.move && command.letter == 'a') {
        // With noFolders the command's names lack the folders. The sources are listed a second
        // time with them, so that RemoveSources is told of the folders, too. Freshening never gets
        // here, since its letter is 'f'.
        ZipRequest withFolders = request;
        withFolders.options.noFolders = 0;
        const std::vector<ArcName> found = options.noFolders ? commandOf(withFolders).names : command.names;
        RemoveSources(command, found, &told, result);
    }
    return result.code;
}
