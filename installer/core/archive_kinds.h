#pragma once

#include <array>
#include <set>
#include <string>
#include <vector>

// A kind of archives that the user can have opened with Kavoro.
struct AssociationKind {
    std::string name;                // "zip": in the record and in the name of its icon
    std::vector<std::string> types;  // the MIME types of its extensions, the main one first
    int iconIndex;                   // its place among ownIcons
    const char* label;
    int box, radio;  // its control numbers on the wizard's page and in the dialog of icons
};
const std::vector<AssociationKind>& AssociationKinds();

// The kinds that a first installation proposes: all but discs, which most desktops mount.
std::set<std::string> UsualKinds();

// Every MIME type that "open with" offers Kavoro for, whatever the user has chosen for a double click. Documents,
// films and Windows programs are not among them: desktops prefer a user's own launchers, also to programs for these
// types that are installed later.
std::set<std::string> OpenedTypes();

// Kavoro's own icons, as the dialog of icons lists them.
inline constexpr std::array ownIcons = {"kavoro",          "kavoro-lzh",     "kavoro-zip",      "kavoro-cab",
                                        "kavoro-tar",      "kavoro-dgc",     "kavoro-rar",      "kavoro-7z",
                                        "kavoro-compress", "kavoro-extract", "kavoro-split",    "kavoro-arj",
                                        "kavoro-iso",      "kavoro-find",    "kavoro-on-light", "kavoro-on-dark"};

// What the system's MIME database lacks about that type, as lines of a MIME package.
std::string MissingMimeFacts(const std::string& type);

// The system's descriptions of that type in all languages, as lines of a MIME package. Qt reads only the first entry
// that it finds for a type, so ours must repeat them.
std::string SystemMimeComments(const std::string& type);
