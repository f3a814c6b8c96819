/*
 * Finds and deletes the small pictures of given files in the user's cache. A file's path becomes
 * an address in up to three spellings, and the MD5 of each is a name to look for. Each size has
 * its own folder, which is listed for numbered copies only when a picture was deleted there.
 */
#include "common/files/previews.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string_view>
#include <unordered_set>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/hash.h"

namespace fs = std::filesystem;

namespace {

// The name is made from the address, so every character counts. `escaped`: of the visible ones in ASCII.
std::string addressOf(const std::string& file, std::string_view escaped, bool escapesOthers) {
    std::string address = "file://";
    for (const char letter : file) {
        // Unsigned, or the bytes of UTF-8 would be negative and count as control characters. "é"
        // becomes "%C3%A9" with `escapesOthers`, and stays as it is without.
        const auto code = static_cast<unsigned char>(letter);
        const bool isOther = code == ' ' || code > '~';
        char text[4];
        snprintf(text, sizeof text, "%%%02X", code);
        const bool isEscaped = code < ' ' || (isOther ? escapesOthers : escaped.find(letter) != escaped.npos);
        address += isEscaped ? text : std::string(1, letter);
    }
    return address;
}

// Thunar's helper often leaves the picture a second time, with a number behind its name.
void removeSecondOnes(const fs::path& folder, const std::unordered_set<std::string>& names) {
    std::error_code reason;
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        const std::string name = at->path().filename();
        // "abc-1.png" is compared as "abc". A name without "-" keeps its ".png" and so matches
        // none.
        if (names.contains(name.substr(0, name.find('-')))) unlink(at->path().c_str());
    }
}

}  // namespace

std::vector<std::string> PreviewNamesOf(const std::string& file) {
    std::vector<std::string> names = {Md5Text(addressOf(file, R"("#%;<>?[\]^`{|})", true)),
                                      Md5Text(addressOf(file, R"("#%<>?\^`{|})", true)),
                                      Md5Text(addressOf(file, R"("#%<>?\^`{|})", false))};
    // Equal names are always neighbours here: when the first equals the third, the second does,
    // too. A plain path leaves one.
    names.erase(std::unique(names.begin(), names.end()), names.end());
    return names;
}

void RemovePreviewsOf(const std::vector<std::string>& files) {
    const fs::path all = UserFolder(UserPlace::Cache).parent_path() / "thumbnails";
    for (const char* size : {"normal", "large", "x-large", "xx-large"}) {
        const Descriptor folder(open((all / size).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!folder) continue;
        std::unordered_set<std::string> removed;
        for (const std::string& file : files) {
            for (const std::string& name : PreviewNamesOf(file)) {
                if (unlinkat(folder.get(), (name + ".png").c_str(), 0) == 0) removed.insert(name);
            }
        }
        if (!removed.empty()) removeSecondOnes(all / size, removed);
    }
}
