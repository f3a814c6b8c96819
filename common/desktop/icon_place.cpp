#include "common/desktop/icon_place.h"

#include <gio/gio.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

bool storePlace(const std::string& path, const std::string& point) {
    g_autoptr(GFile) file = g_file_new_for_path(path.c_str());
    g_autoptr(GFileInfo) info = g_file_info_new();
    for (const char* key :
         {"metadata::nemo-icon-position", "metadata::caja-icon-position", "metadata::nautilus-drop-position"}) {
        g_file_info_set_attribute_string(info, key, point.c_str());
    }
    g_file_info_set_attribute_string(info, "metadata::monitor", "0");
    return g_file_set_attributes_from_info(file, info, G_FILE_QUERY_INFO_NONE, nullptr, nullptr);
}

}  // namespace

bool CanPlaceDesktopIcon(const fs::path& item) {
    std::error_code ignored;
    return GetProfileInt({"ShellExt", "FDragDrop"}) == 1 && !IsThere(item) &&
           fs::equivalent(item.parent_path(), UserFolder(UserPlace::Desktop), ignored);
}

// Only a file that exists can be given a place. So a hidden one gets it, and gvfs is told that it was renamed.
void PlaceDesktopIcon(const fs::path& item, int x, int y) {
    if (!CanPlaceDesktopIcon(item)) return;
    std::string probe = item.parent_path() / ".kavoro-place-XXXXXX";
    if (!Descriptor(mkstemp(probe.data()))) return;
    GVfs* vfs = g_vfs_get_default();
    const auto tellMoved = G_VFS_GET_CLASS(vfs)->local_file_moved;
    if (tellMoved && storePlace(probe, std::to_string(x) + "," + std::to_string(y))) {
        tellMoved(vfs, probe.c_str(), item.c_str());
        // It only queues a message, which would be lost when the program ends now.
        g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        if (bus) g_dbus_connection_flush_sync(bus, nullptr, nullptr);
    }
    unlink(probe.c_str());
}
