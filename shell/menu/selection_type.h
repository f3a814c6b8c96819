#pragma once

#include <string>
#include <string_view>

// What the menu takes a file for, as the main program knows archives.
enum class SelectionType {
    Unreadable,  // also what is no file
    Archive,     // any other kind that the main program opens
    Zip,
    Office,
    MsExpand,  // one packed file, "setup.ex_"
    Tiny,      // shorter than four bytes
    Other,
};

// Other when the extension says nothing.
SelectionType TypeByExtension(const std::string& path);

// By the extension, else by the contents. It may wait for a slow disk, but never for a pipe.
SelectionType DetectArchiveType(const std::string& path);

// From the last "." of the name on, in small letters.
std::string ExtensionOf(std::string_view path);
