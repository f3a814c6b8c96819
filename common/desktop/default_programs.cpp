/*
 * Edits the text of mimeapps.list and asks GIO which launcher opens a type. The editing functions
 * split the text into lines, change single lines of the default group and join them again; they
 * read and write no file themselves. ReplacedDefaults carries what is needed for undoing from one
 * call to the next, so a caller has to hand in the same record along with the text that resulted.
 * The functions at the end leave that text aside and go by GIO's answers and the current desktop.
 */
#include "common/desktop/default_programs.h"

#include <gio/gdesktopappinfo.h>
#include <gio/gio.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "common/desktop/desktop_places.h"

namespace {

using Texts = std::vector<std::string>;

constexpr std::string_view defaultsHeader = "[Default Applications]";

// Gives one part more than there are separators, and so at least one. "a\n" becomes "a" and "",
// from which joinedLines makes "a\n" again; this keeps untouched text the same to the last byte.
Texts split(std::string_view text, char separator) {
    Texts parts(1);
    for (const char c : text) {
        if (c == separator)
            parts.emplace_back();
        else
            parts.back() += c;
    }
    return parts;
}

std::string joinedLines(const Texts& lines) {
    std::string text;
    for (const std::string& line : lines) text += line + '\n';
    if (!text.empty()) text.pop_back();
    return text;
}

// Counts \r as blank, so that lines of a file with \r\n compare equal too. The result points into
// the given text and must not outlive it.
std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r");
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

bool isOurs(std::string_view launcher) {
    return launcher == mainLauncher || launcher == extractLauncher;
}

// Empty for a comment, a header and a blank line.
std::string_view keyOf(std::string_view line) {
    const size_t sign = line.find('=');
    return sign == line.npos || trimmed(line).starts_with('#') ? "" : trimmed(line.substr(0, sign));
}

// Skips empty parts: "a/zip = x.desktop;y.desktop;" gives two programs, without the blank before
// the first.
Texts programsOf(std::string_view line) {
    Texts programs;
    if (keyOf(line).empty()) return programs;
    for (const std::string& part : split(line.substr(line.find('=') + 1), ';')) {
        if (!trimmed(part).empty()) programs.emplace_back(trimmed(part));
    }
    return programs;
}

Texts otherProgramsOf(std::string_view line) {
    Texts programs = programsOf(line);
    std::erase_if(programs, isOurs);
    return programs;
}

bool beginsWithOurs(std::string_view line) {
    const Texts programs = programsOf(line);
    return !programs.empty() && isOurs(programs.front());
}

std::string lineOf(std::string_view type, const Texts& programs) {
    std::string line = std::string(type) + '=';
    for (const std::string& program : programs) line += program + ';';
    return line;
}

// Finds the first such group, where new lines go, whereas findDefault takes the last matching line
// of all such groups.
Texts::iterator findHeader(Texts& lines) {
    return std::ranges::find(lines, defaultsHeader, trimmed);
}

// A group may stand in the file twice and a key too; the last one counts.
Texts::iterator findDefault(Texts& lines, std::string_view type) {
    auto found = lines.end();
    bool inGroup = false;
    for (auto line = lines.begin(); line != lines.end(); ++line) {
        // Each header switches the flag, so a line for the same type under "[Added Associations]"
        // does not count.
        if (trimmed(*line).starts_with('[')) inGroup = trimmed(*line) == defaultsHeader;
        if (inGroup && keyOf(*line) == type) found = line;
    }
    return found;
}

// The line of that type; an empty one is made where it has none.
Texts::iterator obtainDefault(Texts& lines, std::string_view type, ReplacedDefaults& replaced) {
    if (findHeader(lines) == lines.end()) {
        // The empty line lets the text end with a line break after the group. removeEmptyGroup
        // takes it away together with the header.
        lines.insert(lines.end(), {std::string(defaultsHeader), ""});
        replaced.madeGroup = true;
    }
    const auto line = findDefault(lines, type);
    // Inserting invalidates iterators into the lines, so the header is looked up afresh, and the
    // result holds only until the next insertion or removal.
    return line == lines.end() ? lines.insert(findHeader(lines) + 1, "") : line;
}

// Puts the launcher first and the other programs behind it: "a/zip=x.desktop" becomes
// "a/zip=kavoro.desktop;x.desktop;", and the old line goes into the record.
void take(Texts& lines, const std::string& type, std::string_view launcher, ReplacedDefaults& replaced) {
    const auto line = obtainDefault(lines, type, replaced);
    const auto kept = replaced.kept.find(type);
    const bool isKept = kept != replaced.kept.end() && *line == lineOf(type, {kept->second});
    // A line that we lead and have on record is our own work, so the record stays when only the
    // launcher changes. A line that WithKeptPrograms entered is recorded as none, because the type
    // had none before.
    if (!beginsWithOurs(*line) || !replaced.lines.contains(type)) replaced.lines[type] = isKept ? "" : *line;
    replaced.kept.erase(type);
    Texts programs = otherProgramsOf(*line);
    programs.emplace(programs.begin(), launcher);
    *line = lineOf(type, programs);
}

// Leaves the line alone if another program leads it by now. Otherwise the former line returns
// unchanged, unless our launchers led it, in which case they are left out. If it named nobody
// else, the line goes.
void giveBack(Texts& lines, const std::string& type, const std::string& former) {
    const auto line = findDefault(lines, type);
    if (line == lines.end() || !beginsWithOurs(*line)) return;
    if (otherProgramsOf(former).empty())
        lines.erase(line);
    else
        *line = beginsWithOurs(former) ? lineOf(type, otherProgramsOf(former)) : former;
}

using Program = std::unique_ptr<GAppInfo, decltype([](GAppInfo* program) { g_object_unref(program); })>;

std::string launcherOf(GAppInfo* program) {
    const char* launcher = g_app_info_get_id(program);
    return launcher ? launcher : "";
}

// Removes the group only if it was made here, nothing on record needs it and just blank lines
// stand below the header. If somebody else has entered a line meanwhile, the group stays and no
// longer counts as ours.
void removeEmptyGroup(Texts& lines, ReplacedDefaults& replaced) {
    if (!replaced.madeGroup || !replaced.lines.empty() || !replaced.kept.empty()) return;
    replaced.madeGroup = false;
    const auto header = findHeader(lines);
    if (header == lines.end()) return;
    const auto next = std::find_if(header + 1, lines.end(), [](const std::string& line) { return !line.empty(); });
    if (next == lines.end() || trimmed(*next).starts_with('[')) lines.erase(header, next);
}

}  // namespace

std::filesystem::path DefaultProgramsPath() {
    return ConfigHome() / "mimeapps.list";
}

std::string WithDefaultPrograms(std::string_view list, const std::set<std::string>& types, std::string_view launcher,
                                ReplacedDefaults& replaced) {
    Texts lines = split(list, '\n');
    // Giving back needs the former lines, so it comes before the record forgets them. With no
    // types at all, everything taken is given back.
    for (const auto& [type, former] : replaced.lines) {
        if (!types.contains(type)) giveBack(lines, type, former);
    }
    std::erase_if(replaced.lines, [&](const auto& line) { return !types.contains(line.first); });
    for (const std::string& type : types) take(lines, type, launcher, replaced);
    // Has to come last: it goes by what is left on record after giving back and taking.
    removeEmptyGroup(lines, replaced);
    return joinedLines(lines);
}

std::string WithKeptPrograms(std::string_view list, const std::map<std::string, std::string>& programs,
                             ReplacedDefaults& replaced) {
    Texts lines = split(list, '\n');
    // The condition also edits the text: it removes the line of a type no longer asked for, but
    // only if it still reads exactly as it was written. The type leaves the record either way.
    std::erase_if(replaced.kept, [&](const auto& kept) {
        if (programs.contains(kept.first)) return false;
        const auto line = findDefault(lines, kept.first);
        if (line != lines.end() && *line == lineOf(kept.first, {kept.second})) lines.erase(line);
        return true;
    });
    for (const auto& [type, program] : programs) {
        // Any existing line wins, even one from an earlier call, so the same call repeated changes
        // nothing.
        if (findDefault(lines, type) != lines.end()) continue;
        *obtainDefault(lines, type, replaced) = lineOf(type, {program});
        replaced.kept[type] = program;
    }
    removeEmptyGroup(lines, replaced);
    return joinedLines(lines);
}

// Goes through the lines of every group. A line without our launchers is kept as it is,
// "a/zip=y.desktop;kavoro.desktop;" becomes "a/zip=y.desktop;", and one that names only ours is
// dropped.
std::string WithoutOurLaunchers(std::string_view list) {
    Texts kept;
    for (const std::string& line : split(list, '\n')) {
        const Texts others = otherProgramsOf(line);
        if (others.size() == programsOf(line).size())
            kept.push_back(line);
        else if (!others.empty())
            kept.push_back(lineOf(keyOf(line), others));
    }
    return joinedLines(kept);
}

bool IsOurDefault(std::string_view list, std::string_view type) {
    Texts lines = split(list, '\n');
    const auto line = findDefault(lines, type);
    return line != lines.end() && beginsWithOurs(*line);
}

bool DesktopOpensWithKavoro(const std::string& type) {
    const Program program(g_app_info_get_default_for_type(type.c_str(), FALSE));
    return program && isOurs(launcherOf(program.get()));
}

bool IsKde() {
    // The variable may name several desktops, separated by colons; one of them has to be exactly
    // KDE.
    const char* desktops = std::getenv("XDG_CURRENT_DESKTOP");
    return desktops && std::ranges::count(split(desktops, ':'), "KDE") > 0;
}

std::string PreferredByKde(const std::string& type, Ours ours) {
    std::string preferred;
    // The second list also has the programs for types that this one is a kind of.
    for (const auto programsFor : {g_app_info_get_recommended_for_type, g_app_info_get_all_for_type}) {
        GList* const programs = programsFor(type.c_str());
        int highest = 0;
        for (const GList* one = programs; one; one = one->next) {
            gchar* const text = g_desktop_app_info_get_string(G_DESKTOP_APP_INFO(one->data), "InitialPreference");
            // A launcher without the entry counts as 1, and one with 0 or less is never chosen.
            const int preference = text ? std::atoi(text) : 1;
            g_free(text);
            const std::string launcher = launcherOf(G_APP_INFO(one->data));
            // Only a higher number replaces the choice, so among equals the first in GIO's order
            // stays: 1, 1, 7 gives the third, 1, 1 the first.
            if (preference <= highest || launcher.empty() || (ours == Ours::DoNotCount && isOurs(launcher))) continue;
            highest = preference;
            preferred = launcher;
        }
        g_list_free_full(programs, g_object_unref);
        if (!preferred.empty()) break;
    }
    return preferred;
}

// Outside KDE this is the first launcher in GIO's order that is not ours.
std::string ProgramBehindKavoro(const std::string& type) {
    if (!DesktopOpensWithKavoro(type)) return {};
    if (IsKde()) return PreferredByKde(type, Ours::DoNotCount);
    std::string other;
    GList* const programs = g_app_info_get_all_for_type(type.c_str());
    for (const GList* program = programs; program && other.empty(); program = program->next) {
        const std::string launcher = launcherOf(static_cast<GAppInfo*>(program->data));
        if (!isOurs(launcher)) other = launcher;
    }
    // Frees the list from its head, with the programs in it, which is why the loop moves a pointer
    // of its own.
    g_list_free_full(programs, g_object_unref);
    return other;
}
