// GIO and Qt both use the word "signals", so this file does without Qt's.
#undef signals
#include <gio/gio.h>
#define signals Q_SIGNALS

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <memory>

#include "app/core/file_urls.h"
#include "common/files/folders.h"

namespace {

template <auto Free>
struct FreeBy {
    void operator()(auto* thing) const { Free(thing); }
};
using Object = std::unique_ptr<void, FreeBy<g_object_unref>>;
using Text = std::unique_ptr<char, FreeBy<g_free>>;
using Answer = std::unique_ptr<GVariant, FreeBy<g_variant_unref>>;

// The desktop shows its trash, recent files and mounted shares under addresses of its own.
std::string pathOnDesktop(const QUrl& url) {
    GFile* const file = g_file_new_for_uri(url.toEncoded().constData());
    const Object ownFile(file);
    if (const Text path(g_file_get_path(file)); path) return path.get();
    if (url.scheme() != "trash" && url.scheme() != "recent") return {};
    constexpr auto leadsTo = G_FILE_ATTRIBUTE_STANDARD_TARGET_URI;
    GFileInfo* const facts = g_file_query_info(file, leadsTo, G_FILE_QUERY_INFO_NONE, nullptr, nullptr);
    const Object ownFacts(facts);
    const char* const target = facts ? g_file_info_get_attribute_string(facts, leadsTo) : nullptr;
    const Text path(target ? g_filename_from_uri(target, nullptr, nullptr) : nullptr);
    return path ? path.get() : "";
}

// Where the file with this number lies that the desktop shows to sandboxed programs. Empty: it doesn't say. When the
// portal doesn't answer, its files can't be read either, so this sets no time limit of its own.
std::string placeOfDocument(const std::string& number) {
    constexpr auto portal = "org.freedesktop.portal.Documents", place = "/org/freedesktop/portal/documents";
    GDBusConnection* const bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    const Object ownBus(bus);
    if (!bus || !g_utf8_validate(number.c_str(), -1, nullptr)) return {};
    const Answer answer(g_dbus_connection_call_sync(bus, portal, place, portal, "Info",
                                                    g_variant_new("(s)", number.c_str()), G_VARIANT_TYPE("(aya{sas})"),
                                                    G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
    if (!answer) return {};
    const Answer path(g_variant_get_child_value(answer.get(), 0));
    return g_variant_get_bytestring(path.get());
}

}  // namespace

QUrl FileUrl(const std::string& path) {
    return QUrl::fromEncoded("file://" + QByteArray::fromStdString(path).toPercentEncoding("/"));
}

std::string LocalPath(const QUrl& url) {
    if (!url.isLocalFile()) return url.isEmpty() ? std::string() : pathOnDesktop(url);
    return PathOutsideSandbox(QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1()).toStdString());
}

std::string PathOutsideSandbox(const std::string& path) {
    // GLib's own answer would make ~/.cache where no runtime folder is set, also as root in the home of a user.
    const char* const runtime = getenv("XDG_RUNTIME_DIR");
    if (!runtime || !*runtime) return path;
    const std::string documents = runtime + std::string("/doc/");
    if (!path.starts_with(documents)) return path;
    const size_t end = std::min(path.find('/', documents.size()), path.size());
    const std::filesystem::path document = placeOfDocument(path.substr(documents.size(), end - documents.size()));
    if (document.empty()) return path;
    std::string outside = document.parent_path() / path.substr(std::min(end + 1, path.size()));
    return IsThere(outside) ? outside : path;
}
