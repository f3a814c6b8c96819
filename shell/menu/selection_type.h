#pragma once

#include <string>
#include <string_view>

// What the menu takes a file for. It is a quick guess from the name and the first bytes; the main program decides.
enum class SelectionType {
    Unreadable = 0,
    Archive = 1,  // any other kind that the main program opens, programs included
    Zip = 2,
    Arj = 3,
    Tar = 5,  // also single compressed streams and packages
    Rar = 6,
    Tiny = 10,  // shorter than four bytes
    Office = 12,
    MsExpand = 20,
    Other = 100,
};

bool IsArchiveType(SelectionType type);  // Office documents are not counted

// Other when the extension says nothing.
SelectionType TypeByExtension(const std::string& path);

// By the extension, else by the contents. It may wait for a slow disk, but never for a pipe or a device.
SelectionType DetectArchiveType(const std::string& path);

// From the last "." of the name on, in small letters.
std::string ExtensionOf(std::string_view path);
