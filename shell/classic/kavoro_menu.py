"""Shows Kavoro's items in the menus of Thunar, Nautilus, Nemo and Caja.

The installer links this file into their folders of Python extensions. Everything is decided by shkavoro.so, which lies
beside the real file; shkavoro.h describes its functions.
"""
import ctypes
import os
import re
import sys
from urllib.parse import unquote_to_bytes

import gi
from gi.repository import GLib, GObject

# The file manager has asked for its own module before it loads an extension.
HOST = next(name for name in ("Thunarx", "Nautilus", "Nemo", "Caja")
            if gi.get_required_version(name) or "gi.repository." + name in sys.modules)
host = getattr(__import__("gi.repository", fromlist=[HOST]), HOST)
if HOST == "Thunarx":  # in Nautilus these would load a second GTK, and its window would hang
    gi.require_version("Gdk", "3.0")
    gi.require_version("Gtk", "3.0")
    from gi.repository import Gdk, Gtk

KEY_CONTROL, KEY_SHIFT = 1, 2
GDK_SHIFT_MASK, GDK_CONTROL_MASK = 1, 4


class Item(ctypes.Structure):
    _fields_ = [("text", ctypes.c_char_p), ("help", ctypes.c_char_p), ("depth", ctypes.c_int),
                ("is_menu", ctypes.c_int), ("enabled", ctypes.c_int), ("checked", ctypes.c_int)]


def load_library():
    pointer, size, text, number = ctypes.c_void_p, ctypes.c_size_t, ctypes.c_char_p, ctypes.c_int
    loaded = ctypes.CDLL(os.path.join(os.path.dirname(os.path.realpath(__file__)), "shkavoro.so"))
    for name, result, arguments in (
            ("KavoroMenuPrepare", None, []),
            ("KavoroMenuOpen", pointer, [text, number, size, text, ctypes.c_uint]),
            ("KavoroMenuItemAt", number, [pointer, size, ctypes.POINTER(Item)]),
            ("KavoroMenuRun", number, [pointer, size, text, size, ctypes.c_uint]),
            ("KavoroMenuClose", None, [pointer]),
            ("KavoroHasSettingsPage", number, [text]),
            ("KavoroSettingsText", text, [size]),
            ("KavoroSettingsPress", number, [size])):
        function = getattr(loaded, name)
        function.restype, function.argtypes = result, arguments
    loaded.KavoroMenuPrepare()
    return loaded


library = load_library()


def held_keys():
    """Ctrl and Shift, asked of whichever GTK the file manager has loaded."""
    gdk = ctypes.CDLL(None)

    def call(name, *arguments):
        function = getattr(gdk, name)
        function.restype = ctypes.c_void_p
        return function(*map(ctypes.c_void_p, arguments)) or 0

    display = call("gdk_display_get_default")
    if hasattr(gdk, "gdk_device_get_modifier_state"):  # GTK 4
        keyboard = call("gdk_seat_get_keyboard", call("gdk_display_get_default_seat", display))
        state = keyboard and call("gdk_device_get_modifier_state", keyboard)
    else:
        state = call("gdk_keymap_get_modifier_state", call("gdk_keymap_get_for_display", display))
    return (KEY_CONTROL if state & GDK_CONTROL_MASK else 0) | (KEY_SHIFT if state & GDK_SHIFT_MASK else 0)


def keys_of_shortcut():
    """Shift when the menu was opened with Shift+F10: it says nothing about the items then."""
    event = Gtk.get_current_event()
    return KEY_SHIFT if event and event.get_keyval() == (True, Gdk.KEY_F10) else 0


def path_of_uri(uri):
    return unquote_to_bytes(uri[len("file://"):]) if uri.startswith("file:///") else None


def path_of(file):
    """The path as bytes, or None for what has none, like an item in the trash."""
    uri = file.get_uri()
    if uri.startswith("recent:") and HOST != "Thunarx":  # Thunar gives the file itself
        uri = file.get_activation_uri()
    if uri.startswith(("file:", "trash:", "recent:", "computer:", "network:", "x-")):
        return path_of_uri(uri)
    mounted = file.get_location().get_path()  # a share that gvfs shows as a folder
    return mounted and os.fsencode(mounted)


def label_of(text):
    """GTK marks the access key with an underscore."""
    return re.sub("&&|[&_]", lambda mark: {"&&": "&", "&": "_", "_": "__"}[mark[0]], text.decode(errors="replace"))


def menu_of(items):
    menu = Gtk.Menu()
    for item in items:
        shown = Gtk.MenuItem(label=item.get_property("label"), use_underline=True)
        inner = item.get_property("menu")
        if inner:
            shown.set_submenu(menu_of(inner.get_items()))
        else:
            shown.connect("activate", lambda _shown, item=item: item.activate())
        menu.append(shown)
    menu.show_all()
    return menu


def open_at_pointer(_item, submenu):
    """Xfce's desktop shows an item that has a menu as a plain one, which would do nothing."""
    open_at_pointer.menu = menu_of(submenu.get_items())  # nobody else keeps it
    open_at_pointer.menu.popup_at_pointer(None)


class Menu:
    """One menu of the library. It lives as long as the file manager keeps one of its items."""

    def __init__(self, first, is_folder, count, all_paths, drop_folder=None):
        # Only Thunar asks as its menu opens. The others ask when the selection changes, where keys merely extend it.
        keys = held_keys() & ~keys_of_shortcut() if HOST == "Thunarx" else 0
        self.close = library.KavoroMenuClose
        self.handle = library.KavoroMenuOpen(first, is_folder, count, drop_folder, keys)
        self.all_paths = all_paths

    def __del__(self):
        self.close(self.handle)

    def run(self, _item, index):
        paths = b"".join(path + b"\0" for path in self.all_paths() if path)
        library.KavoroMenuRun(self.handle, index, paths, len(paths), 0 if HOST == "Thunarx" else held_keys())

    def host_item(self, index, item):
        # Nemo remembers the menu before by names, and leaves out an item whose name belonged to another kind there.
        kind = "menu" if item.is_menu else "item" if item.text else "separator"
        name = f"Kavoro::{kind}{index}"
        if not item.text:
            return host.MenuItem.new_separator(name) if HOST == "Nemo" else None
        if HOST == "Thunarx" and not item.enabled:
            return None  # Thunar would show it like the others, and a click would do nothing
        made = host.MenuItem(name=name, label=("✓ " if item.checked == 1 else "") + label_of(item.text))
        made.set_property("sensitive", bool(item.enabled))
        if HOST != "Nautilus":  # which shows neither
            made.set_property("tooltip" if HOST == "Thunarx" else "tip", item.help.decode())
            if item.depth == 0:
                made.set_property("icon", "kavoro")
        if not item.is_menu:
            made.connect("activate", self.run, index)
        return made

    def host_items(self):
        top = []
        appenders = [top.append]  # one for each depth
        item, index = Item(), 0
        while library.KavoroMenuItemAt(self.handle, index, item):
            made = self.host_item(index, item)
            index += 1
            if not made:
                continue
            appenders[item.depth](made)
            if item.is_menu:
                submenu = host.Menu()
                (made.set_menu if HOST == "Thunarx" else made.set_submenu)(submenu)
                appenders[item.depth + 1:] = [submenu.append_item]
                if GLib.get_prgname() == "xfdesktop":
                    made.connect("activate", open_at_pointer, submenu)
        return top


def items_for(files):
    first = path_of(files[0]) if files else None
    if not first:
        return []
    return Menu(first, files[0].is_directory(), len(files), lambda: map(path_of, files)).host_items()


def show_drag_items():
    """Thunar leaves the items of extensions hidden in the menu of a drag, which it builds before it is idle again.

    Each is shown as it enters the menu. Once the menu is open it would not grow for them.
    """
    def entered(widget, *_):
        if isinstance(widget, Gtk.MenuItem):
            widget.show_all()
        return True

    hook = GObject.add_emission_hook(Gtk.Widget, "parent-set", entered)
    GLib.idle_add(GObject.remove_emission_hook, Gtk.Widget, "parent-set", hook)


def drag_items_for(folder):
    # Thunar passes no files, but the drag still holds them.
    uris = Gtk.Clipboard.get(Gdk.Atom.intern("XdndSelection", False)).wait_for_uris() or []
    first, target = path_of_uri(uris[0]) if uris else None, path_of(folder)
    if not first or not target:
        return []
    show_drag_items()
    return Menu(first, False, len(uris), lambda: map(path_of_uri, uris), target).host_items()


def settings_page():
    texts = []
    while text := library.KavoroSettingsText(len(texts)):
        texts.append(label_of(text))
    title, explanation, *buttons = texts
    box = Gtk.Box(orientation=Gtk.Orientation.VERTICAL, spacing=12, margin=18)
    box.add(Gtk.Image(icon_name="kavoro", pixel_size=48))
    box.add(Gtk.Label(label=explanation, wrap=True, max_width_chars=30, xalign=0))
    for number, text in enumerate(buttons):
        button = Gtk.Button.new_with_mnemonic(text)
        button.connect("clicked", lambda _button, pressed: library.KavoroSettingsPress(pressed), number)
        box.add(button)
    page = host.PropertyPage(label=title)
    page.add(box)
    page.show_all()
    return page


if HOST == "Thunarx":
    class KavoroMenuProvider(GObject.GObject, host.MenuProvider, host.PropertyPageProvider):
        def get_file_menu_items(self, _window, files):
            return items_for(files)

        def get_dnd_menu_items(self, _window, folder, *_files):
            return drag_items_for(folder)

        def get_property_pages(self, files):
            return [settings_page()] if len(files) == 1 and library.KavoroHasSettingsPage(path_of(files[0])) else []
else:
    class KavoroMenuProvider(GObject.GObject, host.MenuProvider):
        def get_file_items(self, *arguments):  # all but Nautilus put their window first
            return items_for(arguments[-1])
