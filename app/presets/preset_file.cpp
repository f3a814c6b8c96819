/*
 * Stores preset jobs as numbered sections of one INI file and works out the names and paths that a
 * job stands for. Loading and saving go through ChangePresetIni: it holds a lock while it loads
 * the file, lets a callback edit it and saves when that answers true. ReadPresetJob and
 * WritePresetJob translate between a section and a job, so a key changed in one must change in the
 * other. A number is only a place in the list and shifts when jobs are deleted; FindPresetJobs
 * finds the present numbers of jobs read earlier. Macros stay in the stored names until they are
 * expanded for a given time.
 */
#include "app/presets/preset_file.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <fstream>
#include <set>
#include <tuple>

#include "app/dialogs/archive_name.h"
#include "app/dialogs/log_file.h"
#include "common/base/places.h"
#include "common/files/change_lock.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/ini_file.h"
#include "common/files/move_file.h"
#include "common/files/wide_text.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

constexpr std::string_view sectionPrefix = "Compress";
constexpr const char *todayMacro = "%today%", *timeMacro = "%nowtime%";

std::string sectionOf(int number) {
    return std::string(sectionPrefix) + std::to_string(number);
}

std::string entryKey(size_t number) {
    return "file" + std::to_string(number);
}

// A value that is missing, too short or has no digit there gives the fallback: index 2 of "lh7" is
// 7, while "lh" gives `otherwise`.
int digitAt(const std::string& value, size_t index, int otherwise) {
    return index < value.size() && value[index] >= '0' && value[index] <= '9' ? value[index] - '0' : otherwise;
}

// Crypt, pass and disk do not count. The level counts only for ZIP, since for LZH it is read from
// the general settings and may differ between two reads of the same job.
bool isSameJob(const PresetJobOptions& a, const PresetJobOptions& b) {
    const auto facts = [](const PresetJobOptions& job) {
        return std::tie(job.arcName, job.baseFolder, job.format, job.method, job.storesFolders, job.recurses,
                        job.files);
    };
    return facts(a) == facts(b) && (a.format == PresetJobOptions::Lzh || a.level == b.level);
}

// Also those behind a gap.
std::set<int> numbersInUse(const IniFile& file) {
    std::set<int> numbers;
    for (const std::string& name : file.sections()) {
        int number = 0;
        // For a name shorter than the prefix the start is its end, so from_chars finds nothing and
        // the number stays 0.
        const size_t start = std::min(sectionPrefix.size(), name.size());
        std::from_chars(name.data() + start, name.data() + name.size(), number);
        // Building the name again from the number rejects what from_chars lets through:
        // "Compress07" and "Compress7x" both give 7 but are not "Compress7".
        if (number > 0 && EqualNoCase(name, sectionOf(number))) numbers.insert(number);
    }
    return numbers;
}

}  // namespace

std::string PresetJobOptions::withExtension(const std::string& name) const {
    std::filesystem::path path = name;
    // For an LZH job "a.zip" becomes "a.lzh", "photos.2023" becomes "photos.2023.lzh", and "A.LZH"
    // keeps its spelling.
    const std::string present = path.extension();
    if (EqualNoCase(present, extension())) return name;
    const bool isOther = EqualNoCase(present, ".lzh") || EqualNoCase(present, ".zip");
    return isOther ? path.replace_extension(extension()).string() : name + extension();
}

std::string PresetJobOptions::archiveName() const {
    return std::filesystem::path(arcName).has_extension() ? withExtension(arcName) : arcName;
}

std::string PresetJobOptions::archivePath() const {
    // An absolute arcName replaces the base folder in this join; only a relative one lands below
    // it.
    return FullPath(std::filesystem::path(baseFolder) / archiveName());
}

std::string PresetJobOptions::itemPath(const std::string& entry) const {
    // An absolute entry replaces the base folder in the join. Without a base folder "/" stands in,
    // so that a relative entry does not depend on the current directory.
    const std::filesystem::path path = FullPath(std::filesystem::path(baseFolder.empty() ? "/" : baseFolder) / entry);
    return path.has_filename() ? path : path.parent_path();
}

std::string PresetJobOptions::nameInArchive(const std::string& path) const {
    // The item path of an empty entry is the base folder itself: below "/home/u" the path
    // "/home/u/a/b" gives "a/b".
    return std::filesystem::path(path).lexically_relative(itemPath(""));
}

bool PresetJobOptions::packs(const std::string& path) const {
    // Patterns are passed over, so what only a pattern would take in does not count here.
    return recurses && std::ranges::any_of(files, [&](const std::string& entry) {
               return !IsPatternEntry(entry) && IsWithin(path, itemPath(entry));
           });
}

bool IsPatternEntry(const std::string& entry) {
    return entry.find_first_of("*?", entry.rfind('/') + 1) != entry.npos;
}

std::filesystem::path PresetIniPath() {
    return UserFolder(UserPlace::Data) / "kavoro.ini";
}

// Messages come when nobody waits for the file any more.
bool ChangePresetIni(QWidget* owner, const std::function<bool(IniFile&)>& edit) {
    constexpr std::chrono::seconds longestWait(3);  // nobody holds it so long who does not hang
    const std::filesystem::path path = PresetIniPath(), folder = path.parent_path();
    std::filesystem::path aside;
    std::error_code reason;
    {
        ChangeLock turn;
        // The deadline is fixed once and on the steady clock, so a change of the system time does
        // not stretch the wait.
        const auto last = std::chrono::steady_clock::now() + longestWait;
        turn.take(path, [&] { return std::chrono::steady_clock::now() < last; });
        std::optional<IniFile> file = IniFile::load(path, reason);
        if (reason == std::errc::illegal_byte_sequence) {
            // Unreadable content is moved away, not overwritten. Only when the move succeeds does
            // an empty file take its place; otherwise `file` stays without a value and nothing is
            // edited or saved.
            aside = folder / MakeUniqueName(folder, path.filename().string() + ".damaged");
            reason.clear();
            if (MoveFile(path, aside, false, reason)) file.emplace();
        }
        // The callback runs under the lock and only after a successful load. When it answers false
        // nothing is saved, and that is no error: the function still returns true.
        if (file && edit(*file)) file->save(path, reason);
    }
    if (!reason && !aside.empty()) {
        AppMessageBox(
            "定型圧縮の設定ファイルを読み取れないので、空の一覧から始めます。元のファイルは残してあります。\n\n" +
                ToQString(aside),
            Box::Warning, owner);
    }
    ShowSystemErrorBox(reason, ToQString(path), owner);
    return !reason;
}

std::optional<IniFile> LoadPresetIni(QWidget* owner) {
    std::optional<IniFile> read;
    const bool isRead = ChangePresetIni(owner, [&](IniFile& file) {
        // The content may be moved out because the answer false keeps the emptied file from being
        // saved.
        read = std::move(file);
        return false;
    });
    return isRead ? read : std::nullopt;
}

void EnsurePresetIniUtf16(QWidget* owner) {
    std::ifstream stream(PresetIniPath(), std::ios::binary);
    char mark[2] = {};
    stream.read(mark, sizeof mark);
    const std::string_view start(mark, sizeof mark);
    // A file that is missing or shorter than two bytes leaves zeros in the buffer, which match
    // neither byte order mark, so it is written as well. Answering true without a change is enough
    // to have it stored anew.
    if (start != WideTextMark && start != "\xFE\xFF") ChangePresetIni(owner, [](IniFile&) { return true; });
}

void OpenPresetIniInEditor(QWidget* owner) {
    if (IsThere(PresetIniPath()))
        OpenTextFile(owner, PresetIniPath());
    else
        AppMessageBox(Tr(Str::NamedItemNotFound, "Kavoro.ini"), Box::Warning, owner);
}

std::vector<PresetJobOptions> ListPresetJobs(const IniFile& file) {
    std::vector<PresetJobOptions> jobs;
    while (true) {
        PresetJobOptions job = ReadPresetJob(file, static_cast<int>(jobs.size()) + 1);
        // A section without an ArcName ends the list just as a missing one does. The job at index
        // 0 has number 1.
        if (job.arcName.empty()) return jobs;
        jobs.push_back(std::move(job));
    }
}

std::vector<int> FindPresetJobs(const IniFile& file, const std::vector<PresetJobOptions>& jobs) {
    const std::vector<PresetJobOptions> stored = ListPresetJobs(file);
    std::vector<int> numbers;
    for (const PresetJobOptions& job : jobs) {
        const auto isIt = [&](size_t at) {
            // A number is given out once, so two equal jobs find two sections: with equal ones at
            // 2 and 4 the first gets 2, the second 4.
            return isSameJob(stored[at], job) && !std::ranges::count(numbers, static_cast<int>(at) + 1);
        };
        size_t at = 0;
        while (at < stored.size() && !isIt(at)) ++at;
        // One job without a match discards all numbers, so that a caller does not go on with a
        // part of them.
        if (at == stored.size()) return {};
        numbers.push_back(static_cast<int>(at) + 1);
    }
    return numbers;
}

PresetJobOptions ReadPresetJob(const IniFile& file, int number) {
    const auto get = [&](const std::string& key) { return file.get(sectionOf(number), key); };
    // A switch that is missing or empty counts as on, like the defaults of the struct.
    const auto isOn = [&](const char* key) { return get(key).empty() || get(key).front() == '1'; };
    PresetJobOptions job;
    job.arcName = get("ArcName");
    job.baseFolder = get("defaultdir");
    job.disk = get("Disk");
    job.method = digitAt(get("Mode"), 2, job.method);
    job.storesFolders = isOn("UseXOption");
    job.recurses = isOn("UseROption");
    job.level = static_cast<int>(GetProfileInt({"Zip32", "ZipCompressLevel"}));
    // Any other value means LZH; level, crypt and pass then keep their defaults, whatever the
    // section holds.
    if (get("ArcFormat").starts_with('2')) {
        job.format = PresetJobOptions::Zip;
        job.level = digitAt(get("CompLevel"), 0, job.level);
        const int crypt = digitAt(get("Crypt"), 0, PresetJobOptions::NoCrypt);
        // Digits beyond the last kind are cut down to it, so 9 becomes Aes256 (4) and the cast
        // stays within the enum.
        job.crypt = static_cast<PresetJobOptions::Crypt>(std::min<int>(crypt, PresetJobOptions::Aes256));
        job.pass = get("Pass");
    }
    // Reading stops at the first missing or empty key, so the entries must be numbered from 1
    // without gaps.
    for (std::string entry; !(entry = get(entryKey(job.files.size() + 1))).empty();) job.files.push_back(entry);
    return job;
}

void WritePresetJob(IniFile& file, int number, const PresetJobOptions& job) {
    const std::string section = sectionOf(number);
    file.set(section, "ArcName", job.arcName);
    file.set(section, "ArcFormat", std::to_string(job.format));
    file.set(section, "defaultdir", job.baseFolder);
    file.set(section, "Mode", "lh" + std::to_string(job.method));
    file.set(section, "CompLevel", std::to_string(job.level));
    file.set(section, "UseXOption", job.storesFolders ? "1" : "0");
    file.set(section, "UseROption", job.recurses ? "1" : "0");
    file.set(section, "Crypt", std::to_string(job.crypt));
    // The count runs on from the loop into the removal of keys left by a longer list: writing 2
    // entries over 4 removes file3 and file4 and stops at file5. Otherwise the old entries would
    // be read as part of the job.
    size_t entry = 0;
    for (const std::string& name : job.files) file.set(section, entryKey(++entry), name);
    while (file.remove(section, entryKey(++entry))) continue;
    // A password does not stay in the file once the job no longer encrypts.
    if (job.crypt == PresetJobOptions::NoCrypt || job.pass.empty())
        file.remove(section, "Pass");
    else
        file.set(section, "Pass", job.pass);
    if (job.disk.empty())
        file.remove(section, "Disk");
    else
        file.set(section, "Disk", job.disk);
}

void DeletePresetJobs(IniFile& file, const std::vector<int>& numbers) {
    for (const int number : numbers) file.removeSection(sectionOf(number));
    // The numbers come in ascending order, so a section moves only to a number that is already
    // free: when 2 is deleted from 1 to 4, 3 becomes 2 and then 4 becomes 3. Older gaps close too,
    // which brings jobs behind them back into the list.
    int next = 0;
    for (const int number : numbersInUse(file)) file.renameSection(sectionOf(number), sectionOf(++next));
}

bool HasNameMacros(const std::string& name) {
    return name.find(todayMacro) != name.npos || name.find(timeMacro) != name.npos;
}

std::string ExpandNameMacros(const std::string& name, std::time_t time) {
    QString text = ToQString(name);
    // Both orders give eight digits: 9 March 2024 is 20240309 with the year first and 09032024
    // with the day first. IsNameOfSomeDay relies on that length, not on the order.
    text.replace(todayMacro, ToQString(FormatDateByPattern(GetUiLanguage() ? "%Y%m%d" : "%d%m%Y", time)));
    text.replace(timeMacro, ToQString(FormatDateByPattern("%H%M%S", time)));
    return FromQString(text);
}

bool IsNameOfSomeDay(std::string name, std::string_view expanded) {
    // A zero byte cannot occur in a file name, so it can stand for a digit. The counts below must
    // match the lengths that ExpandNameMacros produces.
    constexpr char anyDigit = '\0';
    constexpr std::pair<std::string_view, size_t> digits[] = {{todayMacro, 8}, {timeMacro, 6}};
    for (const auto& [macro, count] : digits) {
        for (size_t at = name.find(macro); at != name.npos; at = name.find(macro, at))
            name.replace(at, macro.size(), count, anyDigit);
    }
    // The lengths must agree as well: "home.%today%.zip" fits "home.20240309.zip" but not
    // "home.2024.zip".
    return std::ranges::equal(name, expanded, [](char wanted, char letter) {
        return wanted == anyDigit ? letter >= '0' && letter <= '9' : letter == wanted;
    });
}

std::filesystem::path FixedFolderOf(const std::filesystem::path& archive) {
    // Macros in the file name itself do not matter. "/b/%today%/x/a.zip" climbs from
    // "/b/%today%/x" to "/b", the first folder whose whole path is free of macros.
    std::filesystem::path folder = archive.parent_path();
    while (HasNameMacros(folder)) folder = folder.parent_path();
    return folder;
}
