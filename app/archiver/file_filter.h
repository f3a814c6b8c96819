#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "app/archiver/operation.h"
#include "common/files/times.h"

// The patterns of a stored set, "-jx*.swp -jxSystem Volume Information ": each stands behind a mark, so it may hold
// blanks.
std::vector<std::string> ExclusionPatterns(const std::string& stored);

// What stays out of archives: the patterns of an exclusion set, and files older than a set time.
class FileFilter {
public:
    explicit FileFilter(const ArcFilter& sets);

    // `path` is relative; patterns without "/" are compared with its last part, others with the end of the path.
    bool leavesOut(std::string_view path, bool isFolder) const;
    bool hasPatterns() const { return !m_patterns.empty(); }
    bool isTooOld(FileTime written) const { return m_newer != NoTime && written < m_newer; }

private:
    std::vector<std::string> m_patterns;
    FileTime m_newer = NoTime;
};
