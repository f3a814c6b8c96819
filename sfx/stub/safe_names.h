#pragma once

#include <optional>
#include <string>
#include <string_view>

// An entry's path as it is made below the destination: without empty and "." parts, so an absolute one becomes
// relative. Nothing for one that could lead out of it. What Windows forbids in a name, or takes for a drive, a stream
// or a device, gets "_" there. A name that is too long for Linux is cut. Empty for the destination itself.
std::optional<std::string> SafeRelativePath(std::string_view path, bool forWindows);
