#pragma once

#include <ctime>
#include <filesystem>
#include <optional>
#include <string>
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
    std::vector<std::string> files;  // files, folders and patterns; absolute or relative to the base folder

    std::string extension() const { return format == Zip ? ".zip" : ".lzh"; }
};

std::filesystem::path PresetIniPath();

// The file, which is empty when it is missing. Nothing when it cannot be read: the user has been told.
std::optional<IniFile> LoadPresetIni(QWidget* owner);
bool SavePresetIni(QWidget* owner, const IniFile& file);  // false: the user has been told
// Makes the file, or turns an 8-bit one into UTF-16, so that a text editor shows what will be read.
void EnsurePresetIniUtf16();
void OpenPresetIniInEditor(QWidget* owner);

// Jobs are numbered from 1. One that is not there has no arcName.
std::vector<std::string> ListPresetJobs(const IniFile& file);  // their archives' names
PresetJobOptions ReadPresetJob(const IniFile& file, int number);
void WritePresetJob(IniFile& file, int number, const PresetJobOptions& job);
void DeletePresetJobs(IniFile& file, const std::vector<int>& numbers);  // the others move up

bool HasNameMacros(const std::string& name);
std::string ExpandNameMacros(const std::string& name, std::time_t time);  // "%today%" and "%nowtime%"
// The folder of the path, as far as it holds no macros.
std::filesystem::path FixedFolderOf(const std::filesystem::path& archive);
