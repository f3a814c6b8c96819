/*
 * Finds the known path that a differently spelled one means. Adding a path files it under its
 * composed name if it is stored decomposed. The lookup settles the folder first, by recursion,
 * then tries the name as given, composed, as filed, and with its twin signs.
 */
#include "common/text/spellings.h"

#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/twin_signs.h"

void Spellings::add(std::string_view path) {
    if (IsAscii(path)) return;
    const size_t name = path.rfind('/') + 1;
    const std::string_view folder = path.substr(0, name ? name - 1 : 0);
    if (folder != m_lastFolder) {
        add(folder);
        m_lastFolder = folder;
    }
    // The folder part of the key keeps its known bytes, which is why a lookup must settle the
    // folder before the name.
    if (!IsComposed(path.substr(name)))
        m_decomposed.try_emplace(std::string(path.substr(0, name)) + NfdToNfcName(path.substr(name), true), path);
}

std::string Spellings::of(std::string_view path, const std::function<bool(std::string_view)>& isKnown) const {
    if (IsAscii(path) || isKnown(path)) return std::string(path);
    const size_t name = path.rfind('/') + 1;
    const std::string folder = name ? of(path.substr(0, name - 1), isKnown) + "/" : "";
    std::string same = folder + std::string(path.substr(name)),
                composed = folder + NfdToNfcName(path.substr(name), true);
    if (isKnown(same)) return same;
    if (isKnown(composed)) return composed;
    const auto other = m_decomposed.find(composed);
    if (other != m_decomposed.end()) return other->second;
    for (const std::string& twin : SpellingsOf(composed.substr(folder.size()))) {
        if (isKnown(folder + twin)) return folder + twin;
    }
    return same;
}
