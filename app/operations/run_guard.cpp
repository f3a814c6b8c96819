/*
 * Decides whether files may be unpacked or started, asking the user where needed. Before
 * unpacking, MayTakeOut goes by names alone and looks for programs whose ending is hidden. Before
 * starting, MayRun looks at the file itself: its ending, its first bytes and, for Windows
 * programs, its signature. Both tell the user what they refuse, and the caller goes on only with
 * what they return.
 */
#include "app/operations/run_guard.h"

#include <algorithm>
#include <fstream>

#include "app/core/confirm_dialog.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/process/signature.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

// So many blanks before the ending push it out of sight in a narrow column.
constexpr size_t oddBlanks = 8;

constexpr std::string_view windowsPrograms[] = {".bat", ".exe", ".msi", ".msix", ".appx", ".appxbundle", ".scr",
                                                ".pif", ".cmd", ".reg", ".hta",  ".js",   ".wsf",        ".cpl",
                                                ".jse", ".vbs", ".vbe", ".vbx",  ".wsh",  ".msc",        ".url"};
constexpr std::string_view ownPrograms[] = {".desktop", ".appimage", ".run", ".jar"};
// What Wine runs when the desktop hands it over. Desktops open the others, such as ".js", in an editor or a browser.
constexpr std::string_view startedByWine[] = {".exe", ".com", ".scr", ".pif", ".msi", ".bat", ".cmd",
                                              ".cpl", ".lnk", ".vbs", ".vbe", ".jse", ".wsf", ".hta"};

// Includes the dot, as the lists do: "a.tar.gz" gives ".gz". A name without a dot gives an empty
// text, which is in none of them.
std::string_view extensionOf(std::string_view name) {
    const size_t dot = name.rfind('.');
    return dot == std::string_view::npos ? std::string_view() : name.substr(dot);
}

template <typename List>
bool isOneOf(std::string_view extension, const List& list) {
    return std::any_of(std::begin(list), std::end(list),
                       [&](std::string_view known) { return EqualNoCase(extension, known); });
}

// Shorter files give fewer bytes, and one that cannot be read gives none, so it matches no known
// beginning.
std::string beginningOf(const std::string& file) {
    char start[4] = {};
    std::ifstream stream(file, std::ios::binary);
    stream.read(start, sizeof start);
    return {start, static_cast<size_t>(stream.gcount())};
}

// Desktops know a Windows program by its beginning too, whatever its name.
bool isForWindows(const std::string& file) {
    return isOneOf(extensionOf(LastPart(file)), startedByWine) || beginningOf(file).starts_with("MZ");
}

}  // namespace

bool IsExecutableName(std::string_view name) {
    const std::string_view extension = extensionOf(LastPart(name));
    return isOneOf(extension, windowsPrograms) || isOneOf(extension, ownPrograms);
}

Disguise DisguiseOf(std::string_view path) {
    if (!IsExecutableName(path)) return Disguise::None;
    // Looks at the whole path, as a folder's name can turn the text around too. Blanks count only
    // in the last part.
    if (ContainsRtlOverride(path)) return Disguise::RightToLeft;
    const std::string_view name = LastPart(path), stem = name.substr(0, name.rfind('.'));
    // For "a.txt", eight blanks and ".exe" the stem has 13 characters and the last other one is at
    // 4: 13 - 4 - 1 = 8, just enough. A stem of nothing but blanks counts in full.
    const size_t last = stem.find_last_not_of(' ');
    const size_t blanks = last == std::string_view::npos ? stem.size() : stem.size() - last - 1;
    return blanks >= oddBlanks ? Disguise::Blanks : Disguise::None;
}

bool RunsByItself(const std::string& file) {
    if (isOneOf(extensionOf(LastPart(file)), ownPrograms)) return true;
    const std::string bytes = beginningOf(file);
    // The text is split because "\x7FE" would be read as one longer hex number.
    return bytes.starts_with(
               "\x7F"
               "ELF") ||
           bytes.starts_with("#!");
}

bool IsProgram(const std::string& file) {
    return isForWindows(file) || RunsByItself(file);
}

std::vector<std::string> MayTakeOut(QWidget* owner, std::vector<std::string> entryPaths) {
    constexpr size_t mostNames = 10;
    size_t count = 0;
    QString names;
    // Names that run backwards are dropped without a choice and told in one box, which lists the
    // first ten. The condition is called once for each path, so the count is right.
    std::erase_if(entryPaths, [&](const std::string& path) {
        if (DisguiseOf(path) != Disguise::RightToLeft) return false;
        if (++count <= mostNames) names += "\n" + ToQString(path);
        return true;
    });
    if (count > mostNames) names += "\n...";
    if (count > 0) AppMessageBox(Tr(Str::DisguisedExtension) + "\n" + names, Box::Error, owner);
    // Asked one by one, and anything but Yes, such as closing the box, drops the entry.
    std::erase_if(entryPaths, [&](const std::string& path) {
        constexpr int flags = Box::YesNo | Box::Warning | Box::SecondDefault;
        return DisguiseOf(path) == Disguise::Blanks &&
               AppMessageBox(Tr(Str::OddFileNameQuestion) + "\n\n" + ToQString(path), flags, owner) != Button::Yes;
    });
    return entryPaths;
}

bool MayRun(QWidget* owner, const std::string& file, RunWish wish) {
    if (isForWindows(file)) {
        const Signature signature = RunOnWorker([&] { return CheckSignature(file); });
        // A valid signature spares the question. A broken one refuses even when the wish is to
        // run; any other result goes on to the question below.
        if (signature == Signature::Valid) return true;
        if (signature == Signature::Broken) {
            const QString text = "デジタル署名の後で内容が変更されています。このプログラムは実行しません。\n\n";
            AppMessageBox(text + ToQString(std::string(LastPart(file))), Box::Error, owner);
            return false;
        }
    } else if (!RunsByItself(file)) {
        return true;
    }
    // The dialog comes last, so it is not shown when the wish or the setting has already answered.
    return wish == RunWish::Run || GetProfileInt({"Option", "ExecuteMsg"}) ||
           ConfirmDlgProc(owner, std::string(LastPart(file))) == Button::Ok;
}
