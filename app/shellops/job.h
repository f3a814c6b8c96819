#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/command.h"

constexpr int exitDone = 0, exitFailed = 1, exitWrongCall = 2;

// One request of the command line, taken apart as docs/requests.md describes.
class CFromExt {
public:
    // `known` lists the request's switches, separated by blanks; one that ends in ":" takes a value. Reads no list yet.
    CFromExt(std::string form, std::span<const std::string> arguments, std::string_view known);

    // Adds the items of the list files to the names. `places` is the number of names that the request needs in front of
    // its items. False: a list cannot be read, and the user has been told.
    bool LoadFileList(size_t places);

    bool has(std::string_view name) const { return value(name).has_value(); }
    std::optional<std::string> value(std::string_view name) const;  // what stands behind "/A:"; of two the last
    bool hasList() const { return !m_lists.empty(); }

    // To be called before the item is made. One on the desktop then appears where the user dropped or clicked.
    void placeIcon(const std::string& item) const;

    std::string form;                 // as it was given, with "-" in front
    std::vector<std::string> names;   // as they were given: paths may be relative
    std::string baseFolder;           // of the list's items; empty: none was given
    std::vector<std::string> toOpen;  // set by the request: archives that the main window shows afterwards

private:
    struct List {
        std::string argument;              // the path behind its sign
        std::optional<size_t> nameBefore;  // the index of the name that stood directly in front of it
    };
    std::vector<std::string> m_switches;
    std::vector<List> m_lists;
};

// Whether the argument names a list file, provided that no file is called so.
inline bool IsListArgument(std::string_view argument) {
    return argument.size() > 1 && (argument.front() == '?' || argument.front() == '@');
}

// What "/O:" says about the things that are there already. False, and a message, for a word that it does not know.
bool ReadOverwriteRule(const CFromExt& job, std::optional<Overwrite>& rule);

// Ends a compression, when the settings ask for it and there is a desktop to hear it.
void PlayCompletionSound();
