/*
 * Decides whether a link target stays under an open folder by walking it part by part on disk and
 * following the links it meets. `here` is the folder reached so far, `way` the text being walked.
 */
#include "engine/frontend/link_targets.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <filesystem>
#include <system_error>

#include "common/text/path_words.h"
#include "engine/frontend/disk_places.h"

bool LinkStaysInside(int folder, const std::string& name, const std::string& place, std::string_view target) {
    if (target == "/dev/null") return true;
    if (target.empty() || target.find('\0') != target.npos) return false;
    std::error_code unknown;
    const std::string paths[] = {std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(folder), unknown),
                                 WithoutSlash(name)};
    if (paths[0] == "/") return true;                 // as for a restored /etc: nothing lies outside
    std::string here = FolderOf(place), way(target);  // `here` consists of real folders only
    const auto startsInside = [&] {
        if (!way.starts_with('/')) return true;
        // An absolute way has to begin with the folder's real path or its given name; that prefix
        // is cut and the walk restarts at the folder itself.
        for (const std::string& own : paths) {
            if (own.empty() || !IsWithin(way, own)) continue;
            way.erase(0, own.size());
            here.clear();
            return true;
        }
        return false;
    };
    if (!startsInside()) return false;
    int links = 0;
    for (size_t start = 0; start < way.size();) {
        const size_t end = std::min(way.find('/', start), way.size());
        const std::string part = way.substr(start, end - start);
        start = end + 1;
        if (part.empty() || part == ".") continue;
        if (part == "..") {
            // Empty `here` is the folder itself, so ".." would leave it.
            if (here.empty()) return false;
            here = FolderOf(here);
            continue;
        }
        std::string next = here.empty() ? part : here + "/" + part;
        struct stat status {};
        if (fstatat(folder, next.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISDIR(status.st_mode)) {
            here = std::move(next);
            continue;
        }
        char text[PATH_MAX];
        const ssize_t length = next == place ? -1 : readlinkat(folder, next.c_str(), text, sizeof text);
        // Nothing more can be resolved here: no readable link, `place` itself, or too many links.
        // A later ".." then refuses the target.
        if (length <= 0 || ++links > MostLinksInPath) return (way.substr(end) + "/").find("/../") == way.npos;
        // The link's text replaces the part just read: if x links to "../y", "x/z" becomes
        // "../y/z", still walked from the folder holding x.
        way = std::string(text, static_cast<size_t>(length)) + way.substr(end);
        if (!startsInside()) return false;
        start = 0;
    }
    return true;
}
