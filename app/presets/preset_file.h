#pragma once

#include <ctime>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class IniFile;
class QWidget;

// Preset jobs are compressions that the user sets up once and runs again and again. All stand in one INI file, each in
// a section "Compress1", "Compress2" ... A gap in the numbers ends the list.

struct PresetJobOptions {
    enum Format { Lzh = 1, Zip = 2 };
    enum Crypt { NoCrypt, AsSettings, ZipCrypto, Aes128, Aes256 };

    std::string arcName;     // full path, with its macros
    std::string baseFolder;  // names are stored relative to it; empty: with their whole path
    Format format = Lzh;
    int method = 5;  // of LZH: the digit of "lh5"
    int level = 6;   // of ZIP
    bool storesFolders = true, recurses = true;
    Crypt crypt = NoCrypt;
    std::string pass;                // enciphered; empty until the job has run with a password
    std::string disk;                // where the archive's stick or share was mounted; empty: it is on the user's own
    std::vector<std::string> files;  // files, folders and patterns; absolute or relative to the base folder

    std::string extension() const { return format == Zip ? ".zip" : ".lzh"; }
    // In place of the other format's. Whatever else stands behind a dot belongs to the name: without it photos.2023 and
    // photos.2024 would share one archive, and so would all days of home.%today%.
    std::string withExtension(const std::string& name) const;
    std::string archiveName() const;  // arcName with that extension, unless it has none at all

    // Full paths; that of the archive still has its macros, and that of a folder has no "/" at its end.
    std::string archivePath() const;
    std::string itemPath(const std::string& entry) const;
    std::string nameInArchive(const std::string& path) const;  // where the names keep their folders
    bool packs(const std::string& path) const;                 // with a folder that it names, or as one
};

// Whether the last part of an entry holds "*" or "?".
bool IsPatternEntry(const std::string& entry);

std::filesystem::path PresetIniPath();

// Other programs wait while the file is read, changed and stored, and nothing of what they did is lost. It is empty
// when it is missing. One that is no text of this kind is set aside, and the user told.
std::optional<IniFile> LoadPresetIni(QWidget* owner);  // nothing when it cannot be read: the user has been told
// Stores the file when `edit` answers true. False: it cannot be read or written, and the user has been told.
bool ChangePresetIni(QWidget* owner, const std::function<bool(IniFile&)>& edit);
// Makes the file, or turns an 8-bit one into UTF-16, so that a text editor shows what will be read.
void EnsurePresetIniUtf16(QWidget* owner);
void OpenPresetIniInEditor(QWidget* owner);

// Jobs are numbered from 1. One that is not there has no arcName.
std::vector<PresetJobOptions> ListPresetJobs(const IniFile& file);
PresetJobOptions ReadPresetJob(const IniFile& file, int number);
// The numbers under which the file has these jobs now, since others may have deleted some before them. A password that
// a job got in a run makes no other job of it. Empty when one of them is gone or was changed.
std::vector<int> FindPresetJobs(const IniFile& file, const std::vector<PresetJobOptions>& jobs);
void WritePresetJob(IniFile& file, int number, const PresetJobOptions& job);
void DeletePresetJobs(IniFile& file, const std::vector<int>& numbers);  // the others move up

bool HasNameMacros(const std::string& name);
std::string ExpandNameMacros(const std::string& name, std::time_t time);  // "%today%" and "%nowtime%"
// Whether the name, with its macros, became this one at some time.
bool IsNameOfSomeDay(std::string name, std::string_view expanded);
// The folder of the path, as far as it holds no macros.
std::filesystem::path FixedFolderOf(const std::filesystem::path& archive);
