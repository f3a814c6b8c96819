#include <fstream>

#include "shell/testing/desktop_session.h"

using namespace std::chrono_literals;

namespace {

// Prints the windows that can be seen, menus among them.
constexpr char windows[] = "xdotool search --onlyvisible --maxdepth 1 --name '' | sort";

class FileManagers : public DesktopSession {
protected:
    void open(const std::string& program, const std::string& place = "~/files") {
        shell("echo inside >packed.txt; zip -qm 'files/a b.zip' packed.txt");
        start(program + " " + place);
        ASSERT_TRUE(waitFor("xdotool search --onlyvisible --name '" + title + "'"));
    }

    // Each step but the last opens a menu. A file manager does not tell when it is ready for input, so all steps are
    // taken again until they have their result.
    bool tryUntil(const std::vector<std::string>& steps, const std::string& result) const {
        const auto attempt = [&] {
            shell("xdotool key Escape Escape search --onlyvisible --name '" + title + "' windowactivate --sync");
            for (const std::string& step : steps) {
                shell(std::string(windows) + " >../windows; xdotool search --onlyvisible --name '" + title + "' " +
                      step);
                if (&step != &steps.back() && !waitFor(std::string(windows) + " | grep -qvxFf ../windows", 8s))
                    return false;
            }
            return waitFor(result, 15s);
        };
        return eventually([&] { return succeeds(result) || attempt(); }, 3min);
    }

    // From the archive in a window of Kavoro below the other one.
    bool dragEntryTo(const std::string& window, const std::string& result) {
        start(".local/lib/kavoro/kavoro 'files/a b.zip'");
        const std::string kavoro = "xdotool search --onlyvisible --name 'a b.zip.*Kavoro' ";
        if (!waitFor(kavoro + "windowsize 900 500 windowmove 50 650")) return false;
        const std::string from = "mousemove --window %1 350 180 ", step = "sleep 0.1 mousemove_relative -- 10 ";
        return eventually([&] {
            shell("xdotool search --onlyvisible --name '" + window + "' windowmove 0 0 windowactivate --sync; " +
                  kavoro + "windowactivate --sync " + from + "mousedown 1 " + step + "-10 " + step +
                  "-10 mousemove 500 350 " + step + "10 " + step + "10 sleep 0.5 mouseup 1");
            return waitFor(result, 8s);
        });
    }

    // As gedit does: the desktop starts it without the file's name, and it reads the file and lets go of it. The title
    // is made in Python from the file's `folder` and `name`.
    void expectKeptWhileShown(const std::string& title) {
        shell(
            "echo inside >packed.txt; zip -qm -P pass 'files/a b.zip' packed.txt; mkdir -p .local/share/applications");
        shell(
            "printf '#!/bin/sh\necho \"$1\" >../shown' >editor; chmod +x editor; "
            "printf '[Desktop Entry]\nType=Application\nName=Editor\nExec=\"%s/editor\" %%f\nMimeType=text/plain;\n' "
            "\"$HOME\" >.local/share/applications/editor.desktop; mkdir -p .config; "
            "printf '[Default Applications]\ntext/plain=editor.desktop\n' >.config/mimeapps.list");
        start(".local/lib/kavoro/kavoro 'files/a b.zip'");
        const std::string toKavoro = "xdotool search --onlyvisible --name 'a b.zip.*Kavoro' windowactivate --sync ";
        const std::string toQuestion = "xdotool search --onlyvisible --name 'パスワードの入力' windowactivate --sync ";
        ASSERT_TRUE(waitFor("test -s ../shown || " + toQuestion + key + "p a s s Return || " + toKavoro + key +
                            "Home space Return; sleep 1; test -s ../shown"));
        std::ofstream(root / "window.py") << R"(
import gi
gi.require_version('Gtk', '3.0')
from gi.repository import Gtk
folder, name = open('../shown').read().strip().rsplit('/', 1)
Gtk.Window(title=)" << title << R"( + ' - Editor').show()
Gtk.main()
)";
        start("python3 ../window.py");
        ASSERT_TRUE(waitFor("xdotool search --onlyvisible --name ' - Editor'"));
        shell(toKavoro + key + "alt+F4");
        EXPECT_TRUE(waitFor("xdotool key Return; sleep 1; ! pgrep -u $(id -u) -f \"$HOME/.local/lib/kavoro/kavoro\""));
        EXPECT_TRUE(succeeds("test -e \"$(cat ../shown)\""));
    }

    std::string title = "^files";  // of the file manager's window
    const std::string extracted = "grep -q inside 'files/a b/packed.txt'";
    // "--window 0" sends real key events, not made-up ones to the window that was found.
    const std::string key = "key --window 0 --delay 100 ";
};

TEST_F(FileManagers, ThunarExtractsAndRemovalLeavesNoTraceOfIt) {
    startBus();
    open("thunar");
    EXPECT_TRUE(tryUntil({key + "ctrl+a Menu", key + "k"}, extracted));
    shell("thunar --quit");  // the keys of a second attempt may still be on their way to it
    ASSERT_TRUE(waitFor("! ls -l /proc/*/exe 2>/dev/null | grep -qF \"$HOME\""));
    shell("printf 'y\\ny\\n' | DISPLAY= .local/lib/kavoro/install /d");
    EXPECT_EQ(shell("find . -iname '*kavoro*' -o -name '*-python'").output, "");
}

// With Shift held the menu's items delete the originals, but here it belongs to the keys that open the menu.
TEST_F(FileManagers, ThunarsMenuKeepsOriginalsWhenItOpensWithShiftAndF10) {
    startBus();
    shell("mkdir files/letters; echo kept >files/letters/first");
    open("thunar");
    EXPECT_TRUE(tryUntil({key + "ctrl+a shift+F10", key + "h"}, "test -e files/letters.zip"));
    EXPECT_TRUE(waitFor("! ls -l /proc/*/exe 2>/dev/null | grep -qF \"$HOME\""));
    EXPECT_TRUE(succeeds("test -e files/letters/first"));
}

TEST_F(FileManagers, ThunarExtractsWhereARightDragEnds) {
    startBus();
    shell("mkdir files/target");
    open("thunar");
    const auto to = [](int x) { return "mousemove --window %1 " + std::to_string(x) + " 110 "; };
    const std::string drag = to(285) + "mousedown 3 " + to(275) + to(260) + "sleep 0.3 " + to(230) + "sleep 0.3 " +
                             to(210) + "sleep 0.5 mouseup 3";
    EXPECT_TRUE(tryUntil({drag, key + "k"}, "grep -q inside 'files/target/a b/packed.txt'"));
}

TEST_F(FileManagers, NemoExtracts) {
    startBus();
    open("nemo");
    EXPECT_TRUE(tryUntil({key + "ctrl+a sleep 0.5 " + key + "Menu", key + "k"}, extracted));
}

// Only the file manager knows which file a recent one stands for.
TEST_F(FileManagers, NemoExtractsARecentFileBesideIt) {
    startBus();
    start("/usr/libexec/gvfsd");  // lists the recent files
    shell(
        "mkdir -p .local/share; echo \"<xbel version='1.0' "
        "xmlns:b='http://www.freedesktop.org/standards/desktop-bookmarks' "
        "xmlns:m='http://www.freedesktop.org/standards/shared-mime-info'>"
        "<bookmark href='file://${HOME// /%20}/files/a%20b.zip' added='2026-01-01T00:00:00Z' "
        "modified='2026-01-01T00:00:00Z' visited='2026-01-01T00:00:00Z'><info><metadata owner='http://freedesktop.org'>"
        "<m:mime-type type='application/zip'/><b:applications><b:application name='editor' exec='editor %u' "
        "modified='2026-01-01T00:00:00Z' count='1'/></b:applications></metadata></info></bookmark></xbel>\" "
        ">.local/share/recently-used.xbel");
    title = "^Recent";
    open("nemo", "recent:///");
    EXPECT_TRUE(tryUntil({key + "ctrl+a sleep 0.5 " + key + "Menu", key + "k"}, extracted));
}

// Its menus have no access keys. From their end: properties, five tools, formats, create, into a new folder.
TEST_F(FileManagers, NautilusExtracts) {
    startBus();
    open("nautilus");
    EXPECT_TRUE(tryUntil({"mousemove --window %1 340 120 click 1 sleep 0.5 click 3",
                          "mousemove 0 0 sleep 0.5 " + key + "Up Up Up Up Up Up Up Up Up Return"},
                         extracted));
}

// Where the portal for documents runs, as on every GNOME desktop, GTK first asks for a format that Kavoro does not
// have.
TEST_F(FileManagers, NautilusTakesAnEntryThatIsDragged) {
    startBus();
    start(
        "python3 -c \"from gi.repository import Gio, GLib; "
        "Gio.bus_own_name(Gio.BusType.SESSION, 'org.freedesktop.portal.Documents', 0, None, None, None); "
        "GLib.MainLoop().run()\"");
    open("nautilus");
    EXPECT_TRUE(dragEntryTo("^files", "grep -q inside files/packed.txt"));
}

// Firefox looks at a file when the mouse enters its window, and at its drop no more. So does this.
TEST_F(FileManagers, AWebPageGetsAnEntryThatIsDragged) {
    shell("echo inside >packed.txt; zip -qm 'files/a b.zip' packed.txt");
    std::ofstream(root / "browser.py") << R"(
import gi, os, shutil
gi.require_version('Gtk', '3.0')
gi.require_version('Gdk', '3.0')
from gi.repository import Gdk, GLib, Gtk
GLib.set_prgname('Navigator')
window = Gtk.Window(title='page', default_width=600, default_height=500)
window.drag_dest_set(0, None, Gdk.DragAction.COPY)
seen = []

def move(widget, drag, x, y, time):
    Gdk.drag_status(drag, Gdk.DragAction.COPY, time)
    if not seen:
        seen.append(None)
        widget.drag_get_data(drag, Gdk.Atom.intern('text/uri-list', False), time)
    return True

def look(widget, drag, x, y, data, info, time):
    path = GLib.filename_from_uri(data.get_uris()[0])[0]
    if seen and os.path.exists(path): seen[0] = path

def drop(widget, drag, x, y, time):
    if seen and seen[0]: shutil.copy(seen[0], 'files/uploaded')
    Gtk.drag_finish(drag, True, False, time)
    return True

window.connect('drag-motion', move)
window.connect('drag-data-received', look)
window.connect('drag-leave', lambda *ignored: GLib.idle_add(seen.clear) and None)
window.connect('drag-drop', drop)
window.show_all()
Gtk.main()
)";
    start("python3 ../browser.py");
    ASSERT_TRUE(waitFor("xdotool search --onlyvisible --name '^page'"));
    EXPECT_TRUE(dragEntryTo("^page", "grep -q inside files/uploaded"));
}

// Under Wayland, the window manager gets the files for programs that are none of X11's. It first asks for the formats,
// with a time and from a window that Qt cannot place. So does this, which stands for both.
TEST_F(FileManagers, AWaylandProgramGetsAnEntryThatIsDragged) {
    shell("echo inside >packed.txt; zip -qm 'files/a b.zip' packed.txt");
    std::ofstream(root / "manager.py") << R"(
import ctypes, gi, shutil
gi.require_version('Gtk', '3.0')
gi.require_version('Gdk', '3.0')
gi.require_version('GdkX11', '3.0')
from gi.repository import Gdk, GdkX11, GLib, Gtk
window = Gtk.Window(title='page', default_width=600, default_height=500)
window.drag_dest_set(0, None, Gdk.DragAction.COPY)
asking = Gtk.Invisible()
asking.realize()
earlier = 1
dragged, formats, files = [Gdk.Atom.intern(name, False) for name in ('XdndSelection', 'TARGETS', 'text/uri-list')]

x11 = ctypes.CDLL('libX11.so.6')
x11.XOpenDisplay.restype = ctypes.c_void_p
display = ctypes.c_void_p(x11.XOpenDisplay(None))
check, typeOfWindows = x11.XInternAtom(display, b'_NET_SUPPORTING_WM_CHECK', False), 33
own = ctypes.c_ulong(asking.get_window().get_xid())
x11.XChangeProperty(display, x11.XDefaultRootWindow(display), check, typeOfWindows, 32, 0, ctypes.byref(own), 1)
x11.XFlush(display)

def move(widget, drag, x, y, time):
    Gdk.drag_status(drag, Gdk.DragAction.COPY, time)
    return True

def drop(widget, drag, x, y, time):
    window.drag = drag
    Gtk.selection_convert(asking, dragged, formats, earlier)
    return True

def receive(widget, data, time):
    if data.get_target() == formats and files in (data.get_targets()[1] or []):
        return Gtk.selection_convert(asking, dragged, files, earlier)
    if data.get_uris():
        shutil.copy(GLib.filename_from_uri(data.get_uris()[0])[0], 'files/taken')
    Gtk.drag_finish(window.drag, True, False, earlier)

window.connect('drag-motion', move)
window.connect('drag-drop', drop)
asking.connect('selection-received', receive)
window.show_all()
Gtk.main()
)";
    start("python3 ../manager.py");
    ASSERT_TRUE(waitFor("xdotool search --onlyvisible --name '^page'"));
    EXPECT_TRUE(dragEntryTo("^page", "grep -q inside files/taken"));
}

TEST_F(FileManagers, ADecryptedFileStaysWhileOnlyTheTitleOfAnEditorTellsOfIt) {
    expectKeptWhileShown("folder + '/' + name");
}

TEST_F(FileManagers, ADecryptedFileStaysWhileATitleHasItsPathWithoutTheMiddle) {
    expectKeptWhileShown("name + ' (' + folder[:25] + '…' + folder[-10:] + ')'");
}

TEST_F(FileManagers, PcManFmShowsTheMenuAsAPopUp) {
    startBus();
    shell(".local/lib/kavoro/install /commands:0");
    open("pcmanfm");
    EXPECT_TRUE(tryUntil({key + "ctrl+a Menu", key + "Up Up Return", key + "k"}, extracted));
}

TEST_F(FileManagers, ADoubleClickOpensKavoroAndAnUpdateBringsItsArchiveBack) {
    startBus();
    open("thunar");
    const std::string window = "xdotool search --onlyvisible --name 'a b.zip.*Kavoro|Kavoro.*a b.zip'";
    ASSERT_TRUE(tryUntil({"mousemove --window %1 210 110 click --repeat 2 --delay 80 1"}, window));
    const std::string before = shell(window + " getwindowpid").output;

    EXPECT_TRUE(
        succeeds("mv ../gone ../~kavo1; echo new >../~kavo1/kavoro.txt; ../~kavo1/install /silent; "
                 "grep -qx new .local/lib/kavoro/kavoro.txt"));
    ASSERT_TRUE(waitFor(window));
    EXPECT_NE(shell(window + " getwindowpid").output, before);
}

// Nemo writes back the cell of its grid that it chose.
TEST_F(FileManagers, ALinkOnTheDesktopAppearsAtThePoint) {
    startBus(true);
    shell(
        "mkdir -p Desktop .config/nemo; echo 'XDG_DESKTOP_DIR=\"$HOME/Desktop\"' >.config/user-dirs.dirs; "
        "printf '[desktop-monitor-0]\\nnemo-icon-view-auto-layout=false\\n' >.config/nemo/desktop-metadata");
    start("nemo-desktop");
    const auto placeOf = [](const std::string& item) {
        return "gio info -n -a 'metadata::*' Desktop/" + item + " | grep 'nemo-icon-position: '";
    };
    ASSERT_TRUE(waitFor("touch Desktop/first; " + placeOf("first")));  // now it watches the folder
    ASSERT_TRUE(succeeds(".local/lib/kavoro/symtie /point:601:503 Desktop/link files"));
    int x = 0, y = 0;
    EXPECT_TRUE(eventually([&] {
        const std::string place = shell(placeOf("link")).output;
        return std::sscanf(place.c_str(), " metadata::nemo-icon-position: %d,%d", &x, &y) == 2 &&
               (x != 601 || y != 503);
    }));
    EXPECT_NEAR(x, 601, 150);
    EXPECT_NEAR(y, 503, 150);
}

}  // namespace
