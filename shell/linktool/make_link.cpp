/*
 * Creates symbolic or hard links, either one named on the command line or one for each line of a
 * list file. readCall sorts the arguments, and LinkMaker takes makeOne or makeListed, which both
 * bring each link to make. There a taken name is asked about again, while other failures are only
 * collected. finish shows the collected failures in one message and gives the exit code, so one
 * bad line does not stop a list.
 */
#include "shell/linktool/make_link.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdio>
#include <filesystem>
#include <iostream>

#include "common/desktop/icon_place.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/links.h"
#include "common/files/list_file.h"
#include "common/files/open_below.h"
#include "common/files/wide_text.h"
#include "common/text/names.h"
#include "common/text/texts.h"
#include "shell/dialogs/late_windows.h"
#include "shell/dialogs/name_dialogs.h"

namespace fs = std::filesystem;

namespace {

constexpr int exitDone = 0, exitFailed = 1, exitWrongCall = 2;
constexpr size_t mostFailuresShown = 10;

struct Call {
    std::string kind;  // "/h", "/j", "/d" or empty
    std::optional<std::pair<int, int>> point;
    std::vector<std::string> names;
};

// A path begins with "/" too, so only the known switches are switches.
Call readCall(const std::vector<std::string>& arguments) {
    Call call;
    bool switchesEnded = false;
    for (const std::string& argument : arguments) {
        // After "--" the word is empty and matches no switch, so even "/h" can be a name. Folding
        // the case makes "/H" and "/h" equal.
        const std::string word = switchesEnded ? "" : FoldCase(argument);
        int x = 0, y = 0;
        if (word == "--") {
            switchesEnded = true;
        } else if (word == "/h" || word == "/j" || word == "/d") {
            // The first of the kinds wins; later ones are ignored.
            if (call.kind.empty()) call.kind = word;
        } else if (std::sscanf(word.c_str(), "/point:%d:%d", &x, &y) == 2) {
            call.point = {x, y};
        } else {
            // The name is kept as typed; only the comparison uses the folded word.
            call.names.push_back(argument);
        }
    }
    return call;
}

struct Link {
    std::string name;  // below the destination folder
    fs::path target;
};

// A line is either `"name" target` or just a target. For `"b" /x/a.txt` the closing quote is at 2
// and the rest begins at 4, which gives the name b and the target /x/a.txt. When nothing follows
// the closing quote, the whole line is the target and the link takes its file name.
Link linkOfLine(std::u16string_view line) {
    const size_t quote = line.starts_with(u'"') ? line.find(u'"', 1) : line.npos;
    const size_t rest = quote == line.npos ? line.npos : line.find_first_not_of(u' ', quote + 1);
    if (rest != line.npos) return {FromWideText(line.substr(1, quote - 1)), ListItemOf(line.substr(rest), {})};
    const fs::path target = ListItemOf(line, {});
    return {target.filename(), target};
}

bool isFolder(const fs::path& path) {
    // An error, such as a missing path, counts as no folder instead of throwing.
    std::error_code ignored;
    return fs::is_directory(path, ignored);
}

class LinkMaker {
public:
    explicit LinkMaker(Call call) : m_call(std::move(call)) {}
    int makeOne(const fs::path& link, const fs::path& target);
    int makeListed(const fs::path& folder, const fs::path& list);

private:
    // False when the user cancels; a failure is noted.
    bool make(const fs::path& folder, const Link& link, bool hard);
    void note(const fs::path& path, const std::string& why) { m_failures.push_back(path.native() + "\n" + why); }
    int finish(bool cancelled);

    Call m_call;
    std::vector<std::string> m_failures;
    LateWindows m_windows{"Kavoro"};
};

bool LinkMaker::make(const fs::path& folder, const Link& link, bool hard) {
    const fs::path relative = link.name, place = folder / relative.parent_path();
    std::error_code reason;
    // The destination folder must exist; only folders below it are made. The link is then created
    // relative to the opened descriptor, so renaming a folder on the way does not redirect it.
    const Descriptor outer(open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!outer) reason.assign(errno, std::generic_category());
    const Descriptor inner =
        outer ? OpenFolderBelow(outer.get(), relative.parent_path().native(), MissingFolders::Make, reason)
              : Descriptor();

    std::optional<std::string> name = relative.filename();
    // When a folder could not be opened, the loop is skipped and the reason from above is noted.
    // Otherwise each round tries one name.
    while (inner) {
        if (m_call.point && !hard) PlaceDesktopIcon(place / *name, m_call.point->first, m_call.point->second);
        if (!hard) {
            if (MakeLinkAt(inner.get(), *name, link.target, reason)) return true;
        } else {
            // AT_SYMLINK_FOLLOW links to the file that a symbolic link leads to, not to the
            // symbolic link itself.
            if (linkat(AT_FDCWD, link.target.c_str(), inner.get(), name->c_str(), AT_SYMLINK_FOLLOW) == 0) return true;
            // errno is saved at once, before another call can change it.
            reason.assign(errno, std::generic_category());
        }
        // Only a taken name can be cured by asking, and only with a display; all else becomes a
        // noted failure.
        if (reason != std::errc::file_exists || !m_windows.start()) break;
        name = AskLinkName(place, *name);
        if (!name) return false;
    }
    note(place / *name, SystemErrorText(reason));
    // True here means "go on", not "made": the failure is already in the list.
    return true;
}

int LinkMaker::finish(bool cancelled) {
    // A cancelled run fails even when nothing went wrong. With failures, their message is shown
    // whether or not the user cancelled.
    if (m_failures.empty()) return cancelled ? exitFailed : exitDone;
    std::string text = "リンクを作成できませんでした。";
    // Of 12 failures the first 10 are listed, and "..." stands for the others.
    for (size_t i = 0; i < std::min(m_failures.size(), mostFailuresShown); ++i) text += "\n\n" + m_failures[i];
    m_windows.tellError(m_failures.size() > mostFailuresShown ? text + "\n\n..." : text);
    return exitFailed;
}

int LinkMaker::makeOne(const fs::path& link, const fs::path& target) {
    if (!IsThere(target)) {
        note(target, SystemErrorText(std::make_error_code(std::errc::no_such_file_or_directory)));
        return finish(false);
    }
    if (m_call.kind == "/j" && !isFolder(target)) {
        m_windows.tellError(GetText(Str::OnlyFolderJunctions));
        return exitFailed;
    }
    // Folders cannot be hard linked, so "/h" gives a symbolic link for them. make returns false on
    // cancelling, which is turned round for finish.
    return finish(!make(link.parent_path(), {link.filename(), target}, m_call.kind == "/h" && !isFolder(target)));
}

int LinkMaker::makeListed(const fs::path& folder, const fs::path& list) {
    std::error_code reason;
    const auto lines = TakeListLines(list, reason);
    // An unreadable list is noted as a failure, and the loop then runs over no lines.
    if (!lines) note(list, SystemErrorText(reason));
    for (const std::u16string& line : lines.value_or(std::vector<std::u16string>())) {
        const Link link = linkOfLine(line);
        // The name may contain folders, which make creates, but it has to stay acceptable below
        // the destination. Without a result the line is noted and skipped.
        const auto name = SanitizeExtractPath(link.name, folder);
        if (m_call.kind == "/j" && !isFolder(link.target))
            note(link.target, GetText(Str::OnlyFolderJunctions));
        else if (!name)
            note(link.target, GetText(Str::LinkNameHasForbiddenCharacters));
        else if (!make(folder, {*name, link.target}, false))
            return finish(true);
    }
    return finish(false);
}

}  // namespace

int MakeLinkMain(const std::vector<std::string>& arguments) {
    constexpr const char* usage =
        "使い方: symtie [/H | /J] リンク リンク先\n        symtie [/J] フォルダ @リストファイル\n";
    if (arguments == std::vector<std::string>{"--help"}) return std::cout << usage, exitDone;
    const Call call = readCall(arguments);
    if (call.names.size() < 2) return std::cerr << usage, exitWrongCall;
    LinkMaker maker(call);
    const std::string& second = call.names[1];
    if (second.starts_with('@')) return maker.makeListed(FullPath(call.names[0]), second.substr(1));
    // The target is made absolute because a relative one in a symbolic link would be read from the
    // link's folder, not from the current one.
    return maker.makeOne(FullPath(call.names[0]), FullPath(second));
}
