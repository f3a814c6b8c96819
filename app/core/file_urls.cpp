// GIO and Qt both use the word "signals", so this file does without Qt's.
#undef signals
#include <gio/gio.h>
#define signals Q_SIGNALS

#include <memory>

#include "app/core/file_urls.h"

namespace {

template <auto Free>
struct FreeBy {
    void operator()(auto* thing) const { Free(thing); }
};
using Object = std::unique_ptr<void, FreeBy<g_object_unref>>;
using Text = std::unique_ptr<char, FreeBy<g_free>>;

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

}  // namespace

QUrl FileUrl(const std::string& path) {
    return QUrl::fromEncoded("file://" + QByteArray::fromStdString(path).toPercentEncoding("/"));
}

std::string LocalPath(const QUrl& url) {
    if (!url.isLocalFile()) return url.isEmpty() ? std::string() : pathOnDesktop(url);
    return QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1()).toStdString();
}
