#pragma once

#include <cstddef>
#include <string>
#include <vector>

// The archives opened last, newest first. The list lives in the settings, so all windows of the user share it.
class CMyRecent {
public:
    std::vector<std::string> archives() const;
    void add(const std::string& archive);
    void remove(const std::string& archive);
    void removeMissing();  // files that are gone; what lies on a network or does not answer at once stays
    void clear();
    size_t most() const;

    // At most 48 characters: the first folder, "...", and the file's name. What lies below the folder `here` is
    // named from there on.
    static std::string shortPath(std::string archive, const std::string& here = {});
};
