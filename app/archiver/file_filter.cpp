/*
 * Decides by name pattern and by age which files are left out of an archive. The constructor takes
 * the pattern set and the time from the caller's choice or the stored settings, and the checks
 * afterwards only read what it kept.
 */
#include "app/archiver/file_filter.h"

#include <algorithm>

#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

// Settings and choices count the same way: 0 none, 1 to 3.
int64_t setInForce(int chosen, SettingName setting) {
    // A negative choice means that the caller has none, so the setting counts; 0 switches the set
    // off.
    return chosen >= 0 ? chosen : GetProfileInt({"Option", setting});
}

}  // namespace

std::vector<std::string> ExclusionPatterns(const std::string& stored) {
    constexpr std::string_view mark = "-jx";
    std::vector<std::string> patterns;
    for (size_t at = stored.find(mark); at != stored.npos;) {
        const size_t next = stored.find(" -jx", at);
        // In "-jx*.o -jxa b" the next mark is found at 6, so 3 characters are taken from 3. The
        // search goes on at 7, past the blank, and the blank inside "a b" survives.
        std::string pattern = stored.substr(at + mark.size(), next == stored.npos ? next : next - at - mark.size());
        while (pattern.ends_with(' ')) pattern.pop_back();
        if (!pattern.empty()) patterns.push_back(std::move(pattern));
        at = next == stored.npos ? next : next + 1;
    }
    return patterns;
}

FileFilter::FileFilter(const ArcFilter& sets) {
    constexpr SettingName exclusions[] = {"ExceptFile", "ExceptFile2", "ExceptFile3"};
    constexpr SettingName times[] = {"NewerTime", "NewerTime2", "NewerTime3"};
    const int64_t exclusion = setInForce(sets.exclusionSet, "UseExcept"),
                  time = setInForce(sets.newerSlot, "NewerOnly");
    if (exclusion >= 1 && exclusion <= 3)
        m_patterns = ExclusionPatterns(GetProfileString({"Option", exclusions[exclusion - 1]}));
    for (std::string& pattern : m_patterns) std::replace(pattern.begin(), pattern.end(), '\\', '/');
    // Numbers outside 1 to 3 leave NoTime, and then no file is too old.
    if (time >= 1 && time <= 3) m_newer = FromUnixTime(GetProfileInt({"Option", times[time - 1]}));
}

bool FileFilter::leavesOut(std::string_view path, bool isFolder) const {
    if (m_patterns.empty()) return false;
    const std::string_view name = LastPart(path);
    const std::string whole = std::string(path) + (isFolder ? "/" : "");  // "src/cache/*" means the folder, too
    return std::any_of(m_patterns.begin(), m_patterns.end(), [&](const std::string& pattern) {
        if (pattern.find('/') == pattern.npos) return WildcardMatch(name, pattern);
        // For "a/b/c" this tries "a/b/c", "b/c" and "c". The break is needed: after the last part,
        // find() gives npos, and adding 1 would wrap to 0 and start over.
        for (size_t at = 0; at < path.size(); at = path.find('/', at) + 1) {
            if (WildcardMatch(path.substr(at), pattern)) return true;
            if (isFolder && WildcardMatch(std::string_view(whole).substr(at), pattern)) return true;
            if (path.find('/', at) == path.npos) break;
        }
        return false;
    });
}
