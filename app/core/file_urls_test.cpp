#include "app/core/file_urls.h"

#include <gtest/gtest.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusVirtualObject>
#include <QThread>
#include <filesystem>
#include <fstream>

#include "common/testing/own_session_bus.h"

namespace fs = std::filesystem;

namespace {

using Permissions = QMap<QString, QStringList>;

// The part of the desktop that knows where the files lie that sandboxed programs see. It has one.
class DocumentPortal : public QDBusVirtualObject {
public:
    explicit DocumentPortal(const fs::path& file) : m_file(file.c_str()) {}

    // Empty, as the calls here reach handleMessage without any introspection.
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        const Permissions permissions = {{"org.example.Mail", {"read", "write"}}};
        const bool isKnown = call.member() == "Info" && call.arguments() == QVariantList{"7b3429ea"};
        // The reply must have the type (aya{sas}) that the caller demands. The path goes as bytes
        // with a closing zero, without which GLib would read it as an empty string.
        return bus.send(isKnown ? call.createReply({m_file + '\0', QVariant::fromValue(permissions)})
                                : call.createErrorReply("org.freedesktop.portal.Error.NotFound", "Invalid ID"));
    }

private:
    const QByteArray m_file;
};

}  // namespace

TEST(FileUrls, FilesFromSandboxesLieWhereTheirUserKeepsThem) {
    const OwnSessionBus session;

    const fs::path folder = fs::temp_directory_path() / "書類 50%";
    fs::create_directory(folder);
    std::ofstream(folder / "添付.zip").put('P');
    // Qt can't put the map of permissions into a reply before its type is registered.
    qDBusRegisterMetaType<Permissions>();
    DocumentPortal portal(folder / "添付.zip");
    QThread thread;  // this one waits for the answers
    thread.start();
    portal.moveToThread(&thread);
    QDBusConnection bus = QDBusConnection::connectToBus(session.address, "portal");
    ASSERT_TRUE(bus.registerVirtualObject("/org/freedesktop/portal/documents", &portal));
    ASSERT_TRUE(bus.registerService("org.freedesktop.portal.Documents"));

    const std::string documents = qgetenv("XDG_RUNTIME_DIR").toStdString() + "/doc/";
    // In order: a known file, its folder alone, a name that isn't there outside, an unknown
    // number, a number that is no UTF-8 and so isn't asked for, and a path outside the documents
    // folder.
    const struct {
        std::string path, outside;
    } cases[] = {
        {documents + "7b3429ea/添付.zip", folder / "添付.zip"},
        {documents + "7b3429ea", folder / ""},
        {documents + "7b3429ea/hidden.zip", documents + "7b3429ea/hidden.zip"},
        {documents + "00000000/添付.zip", documents + "00000000/添付.zip"},
        {documents + "\x95\x5c/a.zip", documents + "\x95\x5c/a.zip"},
        {"/home/hana/添付.zip", "/home/hana/添付.zip"},
    };
    for (const auto& [path, outside] : cases) {
        EXPECT_EQ(PathOutsideSandbox(path), outside);
        // The way through the URL must give back the same bytes, also those that are no UTF-8.
        EXPECT_EQ(LocalPath(FileUrl(path)), outside);
    }
    // A QThread must not be destroyed while it runs.
    thread.quit();
    thread.wait();
}

TEST(FileUrls, WithoutARuntimeFolderNothingIsMadeForIt) {
    const fs::path cache = fs::temp_directory_path() / "cache";
    // GLib would fall back on this folder and create it, so the test puts it where it can look.
    setenv("XDG_CACHE_HOME", cache.c_str(), 1);
    unsetenv("XDG_RUNTIME_DIR");
    EXPECT_EQ(PathOutsideSandbox("/home/hana/添付.zip"), "/home/hana/添付.zip");
    EXPECT_FALSE(fs::exists(cache));
}
