#pragma once

#include <cstddef>
#include <string>
#include <vector>

// The archives opened last, newest first.
class CMyRecent {
public:
    explicit CMyRecent(size_t most);

    const std::vector<std::string>& archives() const { return m_archives; }
    void add(const std::string& archive);
    void remove(const std::string& archive);
    void removeMissing();  // files that are gone; what lies on a network is not looked for
    void clear() { m_archives.clear(); }
    size_t most() const { return m_most; }
    void setMost(size_t most);  // the oldest ones drop out
    void save() const;

    // At most 48 characters: the first folder, "...", and the file's name.
    static std::string shortPath(const std::string& archive);

private:
    size_t m_most;
    std::vector<std::string> m_archives;
};
