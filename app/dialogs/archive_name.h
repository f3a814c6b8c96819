#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "common/archives/kinds.h"

struct CompressPlan;

// The items of the name menu; the numbers are also stored (ShellExt/ArcnameMenu).
enum class NameMenu {
    None = 0,
    UpperCase = 1,
    LowerCase = 2,
    UpperExtension = 3,
    LowerExtension = 4,
    Date = 5,
    NameAndDate = 7,
    ClearHistory = 9,
    Restore = 10,
    DateFormat = 20,
};

enum class LetterCase { AsIs, Upper, Lower };

// From what the name of a new archive is built.
struct ArchiveNaming {
    CompressFormat format = CompressFormat::Zip;
    bool longTar = false;            // ".tar.gz" and its kin in place of ".tgz"
    std::string folder;              // the name is free there; empty: whatever is there, it is the user's
    std::string base;                // the proposal without extension
    std::string oneFile;             // name of the only source when it is a file: gz and its kin pack it bare
    NameMenu mode = NameMenu::None;  // Date and NameAndDate put the date into it
    LetterCase name = LetterCase::AsIs, extension = LetterCase::AsIs;
    std::optional<std::string> sfxModule;  // of a self-extractor; else the settings name it
};

// The extension of the format, with its dot, in the wanted case.
std::string ArchiveExtension(const ArchiveNaming& naming);
// The whole name, free in its folder. `typed` takes the place of the proposal; an archive's extension gives way.
std::string ExpandArchiveNameDate(const ArchiveNaming& naming, const std::string& typed = {});
// Whether a typed name ends in one: "Report 2.1", "live 5.1ch", "1.15会議", "Dr. Jones" and ".config" do not.
bool HasExtension(const std::string& name);
// For CompressPlan::oneEach: the name of the archive for one source.
std::string SourceArchiveName(const CompressPlan& plan, const std::string& source);

// "yyyy", "MM", "mm", "dd" and the codes of strftime become the date; fit for a file name. Empty when it gets too long.
std::string FormatDateByPattern(std::string pattern, std::time_t time);
std::string DateForNames();  // now, by the user's pattern

// The extensions' case that the settings ask for; by default that of the name.
LetterCase ExtensionCase(const std::string& name);
