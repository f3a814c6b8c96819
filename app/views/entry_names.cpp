/*
 * Decides whether a typed name may be used for an entry, a folder or an archive, and turns
 * selected entry numbers into what a command needs. ValidateEntryName lets check find the first
 * reason to refuse, shows it in a message box unless the refusal has no icon, and returns the
 * verdict. check asks isReserved about device names and the entry table about names already taken.
 * Nothing here keeps state between calls.
 */
#include "app/views/entry_names.h"

#include <algorithm>

#include "common/look/message_box.h"
#include "common/text/names.h"

namespace {

constexpr size_t tooLong = 1024;  // characters

enum class Reserved { No, Begins, Yes };  // "CONFIG" only begins like "CON"

// Compares the first three letters without regard to case, then looks at what follows. "Con.txt"
// has a dot at place 3, so it is Yes; "COM10" has its digit at place 3 but '0' at place 4, where a
// dot or the end is needed, so it is Begins.
Reserved isReserved(std::string_view name) {
    if (name.size() < 3) return Reserved::No;
    const std::string start = FoldCase(name.substr(0, 3));
    const auto endsAt = [&](size_t place) { return name.size() == place || name[place] == '.'; };
    for (const char* word : {"con", "prn", "aux", "nul"}) {
        if (start == word) return endsAt(3) ? Reserved::Yes : Reserved::Begins;
    }
    if (start != "lpt" && start != "com") return Reserved::No;
    const bool hasNumber = name.size() > 3 && name[3] >= '0' && name[3] <= '9';
    return hasNumber && endsAt(4) ? Reserved::Yes : Reserved::Begins;
}

struct Refusal {
    bool refused = false;
    Str why{};
    int icon = 0;  // 0: said without words
};

// The first rule that fails picks the message, so the order counts: the empty name must be gone
// before front() and back() are called.
Refusal check(std::string_view name, NameUse use, const ArcEntryMap& entries, uint32_t folder, uint32_t itself) {
    if (ToQString(name).size() >= static_cast<qsizetype>(tooLong)) return {true, Str::PathTooLong, Box::Warning};
    if (name.empty()) return {true, Str::EnterFileName, Box::Error};
    if (name.find_first_of("\\/:*?\"<>|") != std::string_view::npos)
        return {true, Str::NameForbiddenCharacters, Box::Error};
    const Reserved reserved = isReserved(name);
    if (reserved == Reserved::Yes) return {true, Str::NameForbiddenCharacters, Box::Error};
    if (reserved == Reserved::No && (name.front() == ' ' || name.back() == ' ')) return {true};
    if (use == NameUse::Folder && name.back() == '.') return {true, Str::EnterFileName, Box::Error};
    if (name.find_first_not_of('.') == std::string_view::npos) return {true, Str::EnterFileName, Box::Error};
    if (use == NameUse::Archive || entries.size() == 0) return {};
    const auto siblings = entries.children(folder);
    // The renamed entry does not collide with itself, so "b.txt" may become "B.txt".
    const bool isTaken = std::any_of(siblings.begin(), siblings.end(), [&](uint32_t entry) {
        return entry != itself && EqualNoCase(entries.name(entry), name);
    });
    return isTaken ? Refusal{true, Str::CannotRenameNameExists, Box::Error} : Refusal{};
}

}  // namespace

bool ValidateEntryName(std::string_view name, NameUse use, const ArcEntryMap& entries, uint32_t folder, uint32_t itself,
                       QWidget* owner, const QString& about) {
    const Refusal refusal = check(name, use, entries, folder, itself);
    if (refusal.icon) AppMessageBox(about + Tr(refusal.why), refusal.icon, owner);
    return !refusal.refused;
}

std::vector<ArcName> SelectedNames(const ArcEntryMap& entries, const std::vector<uint32_t>& selected) {
    std::vector<ArcName> names;
    names.reserve(selected.size());
    for (uint32_t entry : selected) names.push_back(entries.nameOf(entry));
    return names;
}

EncryptState SelectionEncryption(const ArcEntryMap& entries, const std::vector<uint32_t>& selected) {
    if (entries.size() == 0) return EncryptState::None;
    std::vector<uint32_t> open = selected;
    if (open.empty()) {
        const auto top = entries.children(ArcEntryMap::None);
        open.assign(top.begin(), top.end());
    }
    // Goes down with its own stack instead of recursion and stops at the first entry that is
    // encrypted. Which one that is depends on the stack, as the last one pushed is looked at
    // first.
    while (!open.empty()) {
        const uint32_t entry = open.back();
        open.pop_back();
        if (entries[entry].encryption != EncryptState::None) return entries[entry].encryption;
        if (!entries.isFolder(entry)) continue;
        const auto children = entries.children(entry);
        open.insert(open.end(), children.begin(), children.end());
    }
    return EncryptState::None;
}
