// GIO and Qt both use the word "signals", so this file does without Qt's.
#undef signals
#include <gio/gdesktopappinfo.h>
#include <gio/gio.h>
// GIO's headers have to stay above this line; the headers below may again declare Qt signals with
// the word.
#define signals Q_SIGNALS

#include <sys/stat.h>

#include <QFile>
#include <QMimeDatabase>
#include <QStandardPaths>
#include <QStringList>
#include <algorithm>
#include <filesystem>
#include <memory>
#include <mutex>

#include "app/core/desktop.h"
#include "common/base/places.h"
#include "common/desktop/default_programs.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/look/text.h"
#include "common/process/process.h"

namespace {

// For GObjects, which are counted: this gives back one reference, so an Owned may take only a
// pointer whose reference belongs to the caller.
struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};
// For memory and lists that have no reference count; the type of the pointer picks the matching
// GLib function.
struct Free {
    void operator()(gpointer memory) const { g_free(memory); }
    void operator()(GBookmarkFile* list) const { g_bookmark_file_free(list); }
    void operator()(GKeyFile* list) const { g_key_file_free(list); }
};
template <typename Object>
using Owned = std::unique_ptr<Object, Unref>;

// A text with exactly one slash, not at its start, is taken as a type: "image/png" comes back
// unchanged. "photo.png" and "/home/me/photo.png" are guessed from the name alone; with no data
// passed, the file is not opened.
std::string contentType(const std::string& nameOrType) {
    const size_t slash = nameOrType.find('/');
    const bool isType = slash != std::string::npos && slash > 0 && nameOrType.find('/', slash + 1) == std::string::npos;
    if (isType) return nameOrType;
    gchar* guessed = g_content_type_guess(nameOrType.c_str(), nullptr, 0, nullptr);
    std::string type = guessed ? guessed : "";
    g_free(guessed);
    return type;
}

// The GIcon stays the program's own and is not released here, while its text is a copy that must
// be freed. A text with a leading slash is an image file, another one a name in the icon theme.
QIcon iconOf(GAppInfo* program) {
    GIcon* icon = g_app_info_get_icon(program);
    if (!icon) return {};
    gchar* text = g_icon_to_string(icon);
    const QString name = QString::fromUtf8(text);
    g_free(text);
    return name.startsWith('/') ? QIcon(name) : QIcon::fromTheme(name);
}

// Whether the user or the desktop has chosen the program for that type, or for one that it is a kind of, in one of the
// lists that KDE reads.
bool isChosen(const std::string& program, const std::string& type) {
    const QString name = QString::fromStdString(type);
    // A choice made for a parent type counts too: for text/x-csrc, one made for text/plain is
    // enough.
    const QStringList types = QMimeDatabase().mimeTypeForName(name).allAncestors() << name;
    QStringList lists;
    for (const char* file : {"kde-mimeapps.list", "mimeapps.list"}) {
        lists += QStandardPaths::locateAll(QStandardPaths::GenericConfigLocation, file);
        lists += QStandardPaths::locateAll(QStandardPaths::ApplicationsLocation, file);
    }
    for (const QString& path : lists) {
        const std::unique_ptr<GKeyFile, Free> list(g_key_file_new());
        // The result is not checked: a list that cannot be opened stays empty, its lookups give
        // null, and the empty string made from that matches no program.
        g_key_file_load_from_file(list.get(), QFile::encodeName(path), G_KEY_FILE_NONE, nullptr);
        for (const char* group : {"Default Applications", "Added Associations"}) {
            for (const QString& one : types) {
                const std::unique_ptr<gchar, Free> chosen(
                    g_key_file_get_value(list.get(), group, one.toUtf8(), nullptr));
                // The value is a list such as "a.desktop;b.desktop;". Splitting it compares whole
                // ids, so that "a.desktop" is not found inside "extra.desktop".
                if (QString(chosen.get()).split(';').contains(QString::fromStdString(program))) return true;
            }
        }
    }
    return false;
}

// An id is either the name of an installed launcher or the absolute path of a desktop file. The
// result is null when GIO cannot load it, for instance because it has been removed since the id
// was stored, so callers must check.
Owned<GDesktopAppInfo> load(const std::string& id) {
    return Owned<GDesktopAppInfo>(id.starts_with('/') ? g_desktop_app_info_new_from_filename(id.c_str())
                                                      : g_desktop_app_info_new(id.c_str()));
}

class NoTerminal : public std::error_category {
    const char* name() const noexcept override { return "terminal"; }
    std::string message(int) const override {
        return "このプログラムは端末で動きますが、端末エミュレータが見つかりません。";
    }
};

// Turns a failed launch into a reason to show. Too many files are checked first, because that can
// also happen to a program that needs a terminal and would then be blamed on the terminal.
std::error_code reasonOf(const GError* trouble, GDesktopAppInfo* program) {
    // An error_code keeps a mere pointer to its category, so this object must outlive the codes
    // made with it. Their value is 1 because 0 would mean success.
    static const NoTerminal noTerminal;
    if (g_error_matches(trouble, G_SPAWN_ERROR, G_SPAWN_ERROR_TOO_BIG))
        return std::make_error_code(std::errc::argument_list_too_long);
    // The program itself was there when its launcher was loaded.
    if (g_desktop_app_info_get_boolean(program, G_KEY_FILE_DESKTOP_KEY_TERMINAL)) return {1, noTerminal};
    return std::make_error_code(std::errc::no_such_file_or_directory);
}

// GIO knows the terminals of the large desktops, but not those that most users of small ones have. Debian's name stands
// for whichever is installed. Nothing when there is none, or the program needs no terminal.
Owned<GDesktopAppInfo> inAnyTerminal(GDesktopAppInfo* program) {
    if (!g_desktop_app_info_get_boolean(program, G_KEY_FILE_DESKTOP_KEY_TERMINAL)) return nullptr;
    // The launcher is changed in this copy in memory; its file on disk stays as it is.
    const std::unique_ptr<GKeyFile, Free> entry(g_key_file_new());
    const char* const file = g_desktop_app_info_get_filename(program);
    if (!file || !g_key_file_load_from_file(entry.get(), file, G_KEY_FILE_NONE, nullptr)) return nullptr;
    const char* const group = G_KEY_FILE_DESKTOP_GROUP;
    // The field codes stay in the command line: "vim %F" becomes "x-terminal-emulator -e vim %F",
    // and GIO still puts the files in at launch.
    const std::string command =
        std::string("x-terminal-emulator -e ") + g_app_info_get_commandline(G_APP_INFO(program));
    g_key_file_set_string(entry.get(), group, G_KEY_FILE_DESKTOP_KEY_EXEC, command.c_str());
    // Otherwise GIO would again look for a terminal of its own and fail as before.
    g_key_file_set_boolean(entry.get(), group, G_KEY_FILE_DESKTOP_KEY_TERMINAL, FALSE);
    return Owned<GDesktopAppInfo>(g_desktop_app_info_new_from_keyfile(entry.get()));
}

// What is started meanwhile begins in the home folder, as from the desktop. In this program's own, "/", users may write
// nothing: there Emacs ends when it has something to compile first.
class InHomeFolder {
public:
    // The working folder belongs to the whole process and is inherited by what it starts, so this
    // object should live no longer than the launch takes.
    InHomeFolder() : m_before(std::filesystem::current_path(m_ignored)) {
        std::filesystem::current_path(UserFolder(UserPlace::Home), m_ignored);
    }
    // The overload with an error code is needed here: an exception leaving a destructor would end
    // the program.
    ~InHomeFolder() { std::filesystem::current_path(m_before, m_ignored); }
    InHomeFolder(const InHomeFolder&) = delete;
    InHomeFolder& operator=(const InHomeFolder&) = delete;

private:
    // Must stay declared before m_before, whose initialiser already uses it.
    std::error_code m_ignored;
    const std::filesystem::path m_before;
};

}  // namespace

// The order of the result matters: callers take the first entry as the program to open with. GIO's
// default comes first, then its other programs for the type, and on KDE the first place may change
// at the end.
std::vector<AssociatedProgram> FindAssociatedProgram(const std::string& nameOrType) {
    const std::string type = contentType(nameOrType);
    std::vector<AssociatedProgram> programs;
    const auto add = [&](GAppInfo* program) {
        const char* id = g_app_info_get_id(program);
        // Without an id, load() could not find the program again later.
        if (!id) return;
        // The default program usually turns up in the full list as well; its first entry, at the
        // front, is the one kept.
        for (const AssociatedProgram& known : programs) {
            if (known.id == id) return;
        }
        programs.push_back({QString::fromUtf8(g_app_info_get_display_name(program)), iconOf(program), id});
    };
    if (const Owned<GAppInfo> first{g_app_info_get_default_for_type(type.c_str(), FALSE)}) add(first.get());
    GList* all = g_app_info_get_all_for_type(type.c_str());
    for (GList* one = all; one; one = one->next) add(G_APP_INFO(one->data));
    // Frees the list together with its programs, which is possible because add() has copied what
    // it needs.
    g_list_free_full(all, g_object_unref);
    // KDE's own preference counts only where nobody has chosen GIO's first program; an explicit
    // choice stays in front.
    if (IsKde() && programs.size() > 1 && !isChosen(programs.front().id, type)) {
        const auto preferred = std::ranges::find(programs, PreferredByKde(type), &AssociatedProgram::id);
        // Moves the preferred program to the front and keeps the order of the others: a, b, c with
        // c preferred becomes c, a, b.
        if (preferred != programs.end()) std::rotate(programs.begin(), preferred, preferred + 1);
    }
    return programs;
}

std::vector<AssociatedProgram> InstalledPrograms() {
    std::vector<AssociatedProgram> programs;
    GList* all = g_app_info_get_all();
    for (GList* one = all; one; one = one->next) {
        GAppInfo* program = G_APP_INFO(one->data);
        const char* id = g_app_info_get_id(program);
        // A launcher may accept paths, URIs or both; either will do, as GIO converts the files
        // when it launches.
        const bool takesFiles = g_app_info_supports_files(program) || g_app_info_supports_uris(program);
        if (id && takesFiles && g_app_info_should_show(program))
            programs.push_back({QString::fromUtf8(g_app_info_get_display_name(program)), iconOf(program), id});
    }
    g_list_free_full(all, g_object_unref);
    return programs;
}

// The path itself becomes the id, and load() takes an id for a file only if it begins with a
// slash. The path must therefore be absolute.
std::optional<AssociatedProgram> ReadDesktopFile(const std::string& path) {
    const Owned<GDesktopAppInfo> file = load(path);
    if (!file) return std::nullopt;
    GAppInfo* program = G_APP_INFO(file.get());
    return AssociatedProgram{QString::fromUtf8(g_app_info_get_display_name(program)), iconOf(program), path};
}

bool AssociatedProgram::isOfCategory(const std::string& category) const {
    const Owned<GDesktopAppInfo> program = load(id);
    const char* categories = program ? g_desktop_app_info_get_categories(program.get()) : nullptr;
    // Categories are separated like "Utility;TextEditor;" and compared whole. A launcher that is
    // gone or names none gives false.
    return categories && QString(categories).split(';').contains(QString::fromStdString(category));
}

std::string AssociatedProgram::executable() const {
    const Owned<GDesktopAppInfo> program = load(id);
    const char* command = program ? g_app_info_get_commandline(G_APP_INFO(program.get())) : nullptr;
    // Splitting respects the command's arguments, and the first word is the program: "/usr/bin/foo
    // --new %U" gives "/usr/bin/foo". No command gives an empty string.
    const std::vector<std::string> words = SplitArguments(command ? command : "");
    return words.empty() ? "" : words.front();
}

bool AssociatedProgram::open(const std::vector<std::string>& files, std::error_code& reason) const {
    const Owned<GDesktopAppInfo> program = load(id);
    if (!program) {
        reason = std::make_error_code(std::errc::no_such_file_or_directory);
        return false;
    }
    GList* list = nullptr;
    // GIO makes a relative name absolute from the current folder at this point, so the files must
    // be built before inHomeFolder changes it.
    for (const std::string& file : files) list = g_list_append(list, g_file_new_for_path(file.c_str()));
    GError* trouble = nullptr;
    // Covers both attempts below; the former folder returns when the function ends.
    const InHomeFolder inHomeFolder;
    bool started = g_app_info_launch(G_APP_INFO(program.get()), list, nullptr, &trouble);
    // A second attempt is made only after a failure, and only for a program that wants a terminal.
    const Owned<GDesktopAppInfo> second = started ? nullptr : inAnyTerminal(program.get());
    // The error of this attempt is dropped: trouble may already hold the first one, which
    // reasonOf() reads, and GLib wants an empty place for a new one.
    if (second) started = g_app_info_launch(G_APP_INFO(second.get()), list, nullptr, nullptr);
    g_list_free_full(list, g_object_unref);
    // Has to come before trouble is cleared. On success the caller's reason stays untouched.
    if (!started) reason = reasonOf(trouble, program.get());
    g_clear_error(&trouble);
    return started;
}

namespace {

// Entries are written and later recognised by this name; if the two differed, removeOldest() would
// find none of them.
constexpr const char* ownName = "Kavoro";

// The desktop never shortens the list, and it is written whole each time. Entries that other programs know, too, stay.
void removeOldest(GBookmarkFile* list) {
    constexpr size_t mostOwn = 200;
    // The time stands first in the pair, so that sorting puts the oldest entry in front.
    std::vector<std::pair<gint64, std::string>> own;
    gchar** const all = g_bookmark_file_get_uris(list, nullptr);
    for (gchar** uri = all; *uri; ++uri) {
        gsize programs = 0;
        // Just the number of programs is wanted. An entry with one program, registered under
        // ownName, belongs to nobody else and may go.
        g_strfreev(g_bookmark_file_get_applications(list, *uri, &programs, nullptr));
        GDateTime* used = nullptr;
        if (programs == 1 &&
            g_bookmark_file_get_application_info(list, *uri, ownName, nullptr, nullptr, &used, nullptr))
            own.emplace_back(g_date_time_to_unix(used), *uri);
    }
    g_strfreev(all);
    // Also keeps the subtraction below from wrapping around, as sizes are unsigned.
    if (own.size() <= mostOwn) return;
    std::ranges::sort(own);
    // What remains in the vector is what gets removed from the list: of 203 entries the 3 oldest
    // stay here, and the 200 newest survive in the file.
    own.resize(own.size() - mostOwn);
    for (const auto& [time, uri] : own) g_bookmark_file_remove_item(list, uri.c_str(), nullptr);
}

}  // namespace

// Reads the desktop's whole list, adds or renews one entry, trims the own ones and writes
// everything back. Failures are silent, since opening the archive does not depend on this.
void AddToRecentDocuments(const std::string& path) {
    static std::mutex oneAtATime;  // several archives opened at once would overwrite each other's line
    const std::lock_guard lock(oneAtATime);
    const std::filesystem::path place = UserFolder(UserPlace::Data).parent_path() / "recently-used.xbel";
    const std::unique_ptr<GBookmarkFile, Free> list(g_bookmark_file_new());
    // One that cannot be read is the user's all the same: it stays as it is.
    if (IsThere(place) && !g_bookmark_file_load_from_file(list.get(), place.c_str(), nullptr)) return;
    // Gives null for a path that is not absolute, and then nothing is recorded.
    const std::unique_ptr<gchar, Free> uri(g_filename_to_uri(path.c_str(), nullptr, nullptr));
    if (!uri) return;
    // Creates the entry if the list has none for this URI. Passing the bare file name keeps a
    // folder's slash from being taken for that of a type.
    g_bookmark_file_set_mime_type(list.get(), uri.get(), contentType(std::filesystem::path(path).filename()).c_str());
    // An archive opened again gets a new time rather than a second entry. This must precede
    // removeOldest(), which goes by that time.
    g_bookmark_file_add_application(list.get(), uri.get(), ownName, "kavoro %u");
    removeOldest(list.get());
    gsize length = 0;
    const std::unique_ptr<gchar, Free> text(
        reinterpret_cast<gchar*>(g_bookmark_file_to_data(list.get(), &length, nullptr)));
    std::error_code ignored;  // then the archive is only missing in that list
    SafeFile file(place, ignored);
    if (!text || !file || !file.write({text.get(), length}, ignored)) return;
    fchmod(file.descriptor(), 0600);  // a new one; that of a user stays his when root has his home, as after "sudo -E"
    // Reached only when the text could be made and its writing was reported as successful.
    file.commit(ignored, SafeFile::Replace, SafeFile::Later);
}
