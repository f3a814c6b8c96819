/*
 * Takes the arguments of a request apart and answers what the request asks about them. The
 * constructor only sorts them into names, switches and list files; LoadFileList reads the lists
 * afterwards, because it must know how many names the request needs in front. Switches stay as
 * they were given and are searched anew by each call of value.
 */
#include "app/shellops/job.h"

#include <QCursor>
#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "app/core/desktop.h"
#include "app/shellops/reports.h"
#include "common/desktop/icon_place.h"
#include "common/files/folders.h"
#include "common/files/list_file.h"
#include "common/look/look.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

constexpr std::string_view pointSwitch = "/point:";

// "/to:" matches "/to:/tmp" and also a bare "/to:", while a name without the colon has to be the
// whole argument. Case counts.
bool matches(std::string_view argument, std::string_view name) {
    return name.ends_with(':') ? argument.starts_with(name) : argument == name;
}

bool isSwitch(std::string_view argument, std::string_view known) {
    for (size_t start = 0; start < known.size();) {
        const size_t end = std::min(known.find(' ', start), known.size());
        if (matches(argument, known.substr(start, end - start))) return true;
        start = end + 1;
    }
    return matches(argument, pointSwitch);
}

}  // namespace

CFromExt::CFromExt(std::string form, std::span<const std::string> arguments, std::string_view known)
    : form(std::move(form)) {
    const auto end = std::ranges::find(arguments, "--");
    std::optional<size_t> nameBefore;
    for (const std::string& argument : std::span(arguments.begin(), end)) {
        const bool isList = IsListArgument(argument);
        // Without "--" an existing path wins over a switch or list of the same name. With "--" the
        // caller has a place for such names, so in front of it they keep their special meaning. An
        // unknown switch ends up among the names.
        const bool isName = !(isList || isSwitch(argument, known)) || (end == arguments.end() && IsThere(argument));
        if (isName)
            names.push_back(argument);
        else if (isList)
            m_lists.push_back({argument, nameBefore});
        else
            m_switches.push_back(argument);
        nameBefore = isName ? std::optional(names.size() - 1) : std::nullopt;
    }
    if (end != arguments.end()) names.insert(names.end(), end + 1, arguments.end());
}

bool CFromExt::LoadFileList(size_t places) {
    std::error_code reason;
    const std::optional<size_t> before = hasList() ? m_lists.front().nameBefore : std::nullopt;
    // With one place, "out.zip docs @list" has 2 = 1 + 1 names, and docs stands directly before
    // the list: if it is a folder, it becomes the base and leaves the names. In "out.zip @list"
    // the count is 1, so out.zip stays the place.
    if (before && names.size() == places + 1 && std::filesystem::is_directory(names[*before], reason)) {
        baseFolder = names[*before];
        names.erase(names.begin() + static_cast<std::ptrdiff_t>(*before));
    }
    for (const List& list : m_lists) {
        const auto items = TakeSelectionListFile(list.argument.substr(1), baseFolder, reason);
        if (!items) {
            const bool isMalformed = reason == std::errc::illegal_byte_sequence;
            const std::string why = isMalformed ? "項目の一覧は UTF-16LE (BOM 付き) で書かれている必要があります。"
                                                : SystemErrorText(reason);
            RefuseRequest(list.argument, why + "\n一覧ではなくその名前の項目なら、-- の後に指定してください。");
            return false;
        }
        names.insert(names.end(), items->begin(), items->end());
    }
    return true;
}

std::optional<std::string> CFromExt::value(std::string_view name) const {
    // Searched from the back, so that the last of two wins. A switch without a value gives an
    // empty string, not nullopt, and has relies on that difference.
    for (auto given = m_switches.rbegin(); given != m_switches.rend(); ++given) {
        if (matches(*given, name)) return given->substr(name.size());
    }
    return std::nullopt;
}

void CFromExt::placeIcon(const std::string& item) const {
    int x = 0, y = 0;
    // Both numbers must be there and not 0: "/point:120:80" is used, "/point:0:80" falls back to
    // the pointer, for which a display is needed.
    const bool isGiven = std::sscanf(value(pointSwitch).value_or("").c_str(), "%d:%d", &x, &y) == 2 && x && y;
    if (!isGiven && !HasDisplay()) return;
    const QPoint point = isGiven ? QPoint(x, y) : QCursor::pos();
    PlaceDesktopIcon(item, point.x(), point.y());
}

bool ReadOverwriteRule(const CFromExt& job, std::optional<Overwrite>& rule) {
    constexpr std::pair<std::string_view, Overwrite> rules[] = {
        {"all", Overwrite::All}, {"newer", Overwrite::Newer}, {"skip", Overwrite::Skip}, {"rename", Overwrite::Rename}};
    const std::optional<std::string> word = job.value("/O:");
    // Without the switch the rule keeps what the caller had in it. A bare "/O:" is an empty word
    // and is refused below.
    if (!word) return true;
    const auto* found = std::ranges::find(rules, *word, &std::pair<std::string_view, Overwrite>::first);
    if (found == std::end(rules)) {
        RefuseRequest("/O:" + *word, "all、newer、skip、rename のどれかを指定してください。");
        return false;
    }
    rule = found->second;
    return true;
}

void PlayCompletionSound() {
    if (HasDisplay() && GetProfileInt({"ShellExt", "CompSound"}))
        PlaySound(GetProfileString({"Settings", "SoundAfterComp"}));
}
