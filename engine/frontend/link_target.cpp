/*
 * Judges a link by its text alone, weighing the leading ".." parts of the target against the
 * slashes in the link's path.
 */
#include "engine/frontend/link_target.h"

#include <algorithm>

bool staysInside(std::string_view path, std::string_view target) {
    if (target.empty() || target.starts_with('/') || target.find('\0') != std::string_view::npos) return false;
    auto depth = std::count(path.begin(), path.end(), '/');
    bool atBeginning = true;
    for (size_t start = 0; start <= target.size();) {
        const size_t end = std::min(target.find('/', start), target.size());
        const std::string_view part = target.substr(start, end - start);
        start = end + 1;
        if (part.empty() || part == ".") continue;
        // For "a/b/link", "../../x" takes depth from 2 to 0 and passes; "../../../x" fails, and so
        // does "x/../y".
        if (part != "..")
            atBeginning = false;
        else if (!atBeginning || --depth < 0)
            return false;
    }
    return true;
}
