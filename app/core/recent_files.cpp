#include "app/core/recent_files.h"

#include <algorithm>
#include <filesystem>

#include "common/settings/history.h"
#include "common/text/names.h"

namespace {

constexpr Setting storedList("Recent File List", "File%d");

constexpr size_t longest = 48;  // characters of a menu's item

bool startsCharacter(char c) {
    return (c & 0xC0) != 0x80;
}

size_t characters(const std::string& text) {
    return static_cast<size_t>(std::count_if(text.begin(), text.end(), startsCharacter));
}

std::string firstCharacters(const std::string& text, size_t wanted) {
    const auto end =
        std::find_if(text.begin(), text.end(), [&](char c) { return startsCharacter(c) && wanted-- == 0; });
    return {text.begin(), end};
}

}  // namespace

CMyRecent::CMyRecent(size_t most) : m_most(most), m_archives(ReadHistory(storedList)) {
    if (m_archives.size() > m_most) m_archives.resize(m_most);
}

void CMyRecent::setMost(size_t most) {
    m_most = most;
    if (m_archives.size() > m_most) m_archives.resize(m_most);
}

void CMyRecent::add(const std::string& archive) {
    remove(archive);
    m_archives.insert(m_archives.begin(), archive);
    if (m_archives.size() > m_most) m_archives.resize(m_most);
}

void CMyRecent::remove(const std::string& archive) {
    std::erase(m_archives, archive);
}

void CMyRecent::removeMissing() {
    std::erase_if(m_archives, [](const std::string& archive) {
        std::error_code ignored;
        return !archive.starts_with("//") && !IsFtpUrl(archive) && !std::filesystem::is_regular_file(archive, ignored);
    });
}

void CMyRecent::save() const {
    WriteHistory(storedList, m_archives, m_most);
}

std::string CMyRecent::shortPath(const std::string& archive) {
    const size_t firstEnd = archive.find('/', 1), nameStart = archive.rfind('/');
    if (characters(archive) <= longest) return archive;
    const bool hasMiddle = firstEnd != std::string::npos && nameStart > firstEnd;
    const std::string text = hasMiddle ? archive.substr(0, firstEnd + 1) + "..." + archive.substr(nameStart) : archive;
    return characters(text) <= longest ? text : firstCharacters(text, longest - 3) + "...";
}
