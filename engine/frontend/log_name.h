#pragma once

#include <algorithm>
#include <string>
#include <string_view>

inline bool IsLineEnd(char letter) {
    return letter == '\n' || letter == '\r';
}

// An entry's path as a log shows it. A log is read line by line, so a name must not begin another one.
inline std::string LogName(std::string_view path) {
    std::string name(path);
    std::ranges::replace_if(name, IsLineEnd, '_');
    return name;
}
