/*
 * Gives a file manager the context menu as a flat list of rows over a tree of items. Opening a
 * menu asks QuickLook for the selection and the settings, builds the tree and flattens it; reading
 * and running then address the rows by index. A chosen item is not carried out here but passed to
 * kavshell together with the paths. Rows and texts belong to the menu and end with it.
 */
#include "shell/classic/shkavoro.h"

#include <sys/mman.h>

#include <memory>

#include "common/base/descriptor.h"
#include "common/base/guarded.h"
#include "common/base/places.h"
#include "common/files/safe_file.h"
#include "common/process/launch.h"
#include "common/text/texts.h"
#include "shell/classic/quick_look.h"
#include "shell/commands/command_lines.h"
#include "shell/commands/settings_page.h"

struct KavoroMenu {
    struct Row {
        // Points into `items` of the same menu, so that tree must not change once the rows are
        // made.
        const MenuItem* item;
        int depth;
    };
    MenuItems items;
    std::vector<Row> rows;  // all items, each followed by those of its submenu
};

namespace {

// Half of what a menu may take altogether.
constexpr std::chrono::milliseconds patience{25};

// Puts each item before its submenu: A, B with C and D inside, then E become A 0, B 0, C 1, D 1, E
// 0. The items are taken by reference because the rows keep their addresses.
void addRows(const MenuItems& items, int depth, std::vector<KavoroMenu::Row>& rows) {
    for (const MenuItem& item : items) {
        rows.push_back({&item, depth});
        addRows(item.items, depth + 1, rows);
    }
}

// The paths travel in a file in memory, which has room for any number and needs no disk.
bool startKavshell(const MenuChoice& choice, std::string_view paths) {
    // Closed on exec, so that programs which the file manager starts meanwhile do not inherit the
    // selection.
    const Descriptor input(memfd_create("selection", MFD_CLOEXEC));
    std::error_code reason;
    // Writing leaves the position at the end, and the child shares it; without the step back it
    // would read nothing.
    if (!input || !WriteAll(input.get(), paths, reason) || lseek(input.get(), 0, SEEK_SET) != 0) return false;
    Launch launch{.arguments = ChoiceArguments(choice), .input = input.get(), .forget = true};
    launch.arguments.insert(launch.arguments.begin(), {GetProgramFolder() / "kavshell", "command"});
    launch.arguments.push_back("--input");
    return StartProcess(launch, reason) > 0;
}

}  // namespace

void KavoroMenuPrepare() {
    guarded(false, [] { return PrepareQuickLook(), true; });
}

KavoroMenu* KavoroMenuOpen(const char* first, int isFolder, size_t count, const char* dropFolder, unsigned keys) {
    return guarded<KavoroMenu*>(nullptr, [&] {
        auto menu = std::make_unique<KavoroMenu>();
        // A missing or relative path gives a menu without rows, not null.
        if (!first || *first != '/') return menu.release();
        const Selection selection = {.first = first,
                                     .count = count,
                                     .isFolder = isFolder != 0,
                                     .dropFolder = dropFolder ? dropFolder : "",
                                     .keys = keys & (Key::Control | Key::Shift)};
        if (const auto look = QuickLook(selection, patience))
            menu->items = QueryContextMenu(look->selection, look->settings);
        addRows(menu->items, 0, menu->rows);
        return menu.release();
    });
}

int KavoroMenuItemAt(const KavoroMenu* menu, size_t index, KavoroMenuItem* item) {
    if (!menu || !item || index >= menu->rows.size()) return 0;
    const auto& [own, depth] = menu->rows[index];
    *item = {own->text.c_str(),   own->help.c_str(), depth,
             !own->items.empty(), own->enabled,      own->checked ? *own->checked : -1};
    return 1;
}

int KavoroMenuRun(const KavoroMenu* menu, size_t index, const char* paths, size_t size, unsigned keys) {
    if (!menu || !paths || size == 0 || index >= menu->rows.size()) return 0;
    const MenuItem& item = *menu->rows[index].item;
    // Separators, disabled items and the headings of submenus start nothing.
    if (item.text.empty() || !item.enabled || !item.items.empty()) return 0;
    return guarded(false, [&] {
        MenuChoice choice = item.choice;
        // Keys are added to those the item already has. Its deleteSources stays as it was when the
        // menu was built.
        choice.keys |= keys & (Key::Control | Key::Shift);
        return startKavshell(choice, {paths, size});
    });
}

void KavoroMenuClose(KavoroMenu* menu) {
    delete menu;
}

int KavoroHasSettingsPage(const char* path) {
    return guarded(false, [&] {
        const SelectionType type = path ? TypeByExtension(path) : SelectionType::Other;
        return type == SelectionType::Archive || type == SelectionType::Zip;
    });
}

const char* KavoroSettingsText(size_t index) {
    return guarded<const char*>(nullptr, [&]() -> const char* {
        // Static, because the caller gets a pointer into it that must outlive this call.
        static const std::string title = GetText(Str::KavoroSettings);
        const char* const texts[] = {title.c_str(), settingsPageText, settingsButtons[0].text, settingsButtons[1].text};
        return index < std::size(texts) ? texts[index] : nullptr;
    });
}

int KavoroSettingsPress(size_t button) {
    return guarded(false, [&] {
        // at() throws for a number behind the last button instead of reading past the end, so it
        // has to stay inside guarded.
        const SettingsButton& pressed = settingsButtons.at(button);
        return StartOwnProgram(pressed.program, {pressed.argument}).empty();
    });
}
