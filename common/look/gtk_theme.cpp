/*
 * Asks GTK 3 about its theme and its display without linking to it: functions are looked up by
 * name in the library that the process has already loaded. Where the library or a needed function
 * is missing, nothing is done or known. The two ways of noticing a lost display, one through GTK's
 * log and one through Xlib, share the callback that WhenGtkLosesDisplay sets.
 */
#include "common/look/gtk_theme.h"

#include <dlfcn.h>
#include <sys/types.h>

#include <cstring>
#include <initializer_list>
#include <span>
#include <string_view>
#include <utility>

namespace {

// What is needed of GTK and its libraries, as their headers declare it.
struct Colour {
    // GTK writes through a pointer to this, so the order and type of the members must stay as in
    // GdkRGBA.
    double red, green, blue, alpha;
};
using Settings = void*();
using NewWindow = void*(int type);
using StyleOf = void*(void* widget);
using TextColour = void(void* style, unsigned state, Colour* colour);
using Destroy = void(void* widget);
using Connect = unsigned long(void* sender, const char* signal, void (*receiver)(), void* data, void* destroy,
                              int flags);
// The layout must stay that of GLib's GLogField, because GLib passes an array of them.
struct LogField {
    const char* key;
    const char* value;
    ssize_t length;  // below zero: it ends with a zero
};
using WriteLog = int(int level, const LogField* fields, size_t count, void* data);
using SetLogWriter = void(WriteLog* write, void* data, void* destroy);
using DisplayError = int(void* display);  // of Xlib
using SetDisplayError = DisplayError*(DisplayError* act);

void (*displayLost)();
DisplayError* endByGtk;  // under X11

void* loadedGtk() {
    // RTLD_NOLOAD only finds a library that is already there and otherwise gives null; it never
    // loads GTK.
    return dlopen("libgtk-3.so.0", RTLD_LAZY | RTLD_NOLOAD);
}

template <typename Function>
Function* find(void* library, const char* name) {
    // dlsym also searches what the library depends on, so functions of GLib and Xlib are found
    // through GTK's handle.
    return library ? reinterpret_cast<Function*>(dlsym(library, name)) : nullptr;
}

// Null also where GTK has found no display.
void* settingsOf(void* gtk) {
    auto* const settings = find<Settings>(gtk, "gtk_settings_get_default");
    return settings ? settings() : nullptr;
}

std::string_view valueOf(const LogField& field) {
    return {field.value, field.length < 0 ? strlen(field.value) : static_cast<size_t>(field.length)};
}

// Under Wayland GTK only logs that it ends the program.
int lookForLoss(int level, const LogField* fields, size_t count, void* data) {
    std::string_view domain, text;
    // The fields may come in any order, so both are collected before they are judged.
    for (const LogField& field : std::span(fields, count)) {
        if (std::string_view(field.key) == "GLIB_DOMAIN") domain = valueOf(field);
        if (std::string_view(field.key) == "MESSAGE") text = valueOf(field);
    }
    // "Error 32 reading from display" counts, "Error 32 reading file" doesn't.
    const bool isError = text.starts_with("Error ") && text.find("display") != text.npos;
    if (domain == "Gdk" && (isError || text.starts_with("Lost connection to "))) displayLost();
    // This writer has replaced the default one, so every message is handed on to it, or the log
    // would fall silent.
    auto* const write = find<WriteLog>(loadedGtk(), "g_log_writer_default");
    return write ? write(level, fields, count, data) : 0;
}

}  // namespace

std::optional<bool> IsGtkThemeDark() {
    void* const gtk = loadedGtk();
    auto* const newWindow = find<NewWindow>(gtk, "gtk_window_new");
    auto* const styleOf = find<StyleOf>(gtk, "gtk_widget_get_style_context");
    auto* const textColour = find<TextColour>(gtk, "gtk_style_context_get_color");
    auto* const destroy = find<Destroy>(gtk, "gtk_widget_destroy");
    // The settings are asked for before a window is made, because GTK can't make one without a
    // display.
    if (!newWindow || !styleOf || !textColour || !destroy || !settingsOf(gtk)) return std::nullopt;

    // Themes name their colours as they like, but all of them have light texts on a dark ground.
    void* const window = newWindow(0);  // is never shown
    Colour text{};
    textColour(styleOf(window), 0, &text);
    destroy(window);
    // The sum goes from 0 to 3, and 1.5 is its middle. White text gives 3 and means a dark theme;
    // a dark grey of 0.2 each gives 0.6 and a light one.
    return text.red + text.green + text.blue > 1.5;
}

void WhenGtkThemeChanges(void (*changed)()) {
    void* const gtk = loadedGtk();
    void* const settings = settingsOf(gtk);
    auto* const connect = find<Connect>(gtk, "g_signal_connect_data");
    if (!settings || !connect) return;
    for (const char* signal : {"notify::gtk-theme-name", "notify::gtk-application-prefer-dark-theme"})
        connect(settings, signal, changed, nullptr, nullptr, 0);
}

void WhenGtkLosesDisplay(void (*lost)()) {
    void* const gtk = loadedGtk();
    auto* const setLogWriter = find<SetLogWriter>(gtk, "g_log_set_writer_func");
    auto* const setDisplayError = find<SetDisplayError>(gtk, "XSetIOErrorHandler");
    // The exchange comes last, so the callback is set only when both functions exist. A second
    // call replaces the callback but installs nothing again: GLib accepts a log writer only once,
    // and endByGtk would become our own handler and call itself forever.
    if (!setLogWriter || !setDisplayError || std::exchange(displayLost, lost)) return;
    setLogWriter(lookForLoss, nullptr, nullptr);
    endByGtk = setDisplayError([](void* display) {
        // Comes first, because the handler that was there before ends the program.
        displayLost();
        return endByGtk(display);
    });
}
