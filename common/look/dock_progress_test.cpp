/*
 * Listens on a private session bus as a dock would, and checks that repeated or nearly equal
 * progress sends no further signal.
 */
#include "common/look/dock_progress.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>

#include "common/testing/own_session_bus.h"
#include "common/testing/window_tests.h"

namespace {

class Dock : public QObject {
    Q_OBJECT

public:
    QString program;
    QList<QVariantMap> news;

public slots:
    void update(const QDBusMessage& signal) {
        program = signal.arguments().at(0).toString();
        news << qdbus_cast<QVariantMap>(signal.arguments().at(1));
    }
};

}  // namespace

TEST(DockProgress, EachChangeIsToldOnce) {
    const OwnSessionBus session;
    QApplication::setDesktopFileName("kavoro");
    Dock dock;
    QDBusConnection bus = QDBusConnection::connectToBus(session.address, "dock");
    // The empty service and path accept the signal from every sender and object.
    ASSERT_TRUE(bus.connect({}, {}, "com.canonical.Unity.LauncherEntry", "Update", &dock, SLOT(update(QDBusMessage))));

    // 0.25 is told as 25 percent, 0.251 is the same percentage and stays silent, and 1.0 is told.
    // The first empty value hides the bar and the second changes nothing, which makes three
    // signals.
    for (const double part : {0.25, 0.251, 1.0}) ShowDockProgress(part);
    ShowDockProgress({});
    ShowDockProgress({});
    EXPECT_TRUE(WaitFor([&] { return dock.news.size() == 3; }));
    // Stops here if signals are missing, since the indexes below need all three.
    ASSERT_EQ(dock.news.size(), 3);
    EXPECT_EQ(dock.program, "application://kavoro.desktop");
    EXPECT_EQ(dock.news[0], (QVariantMap{{"progress", 0.25}, {"progress-visible", true}}));
    EXPECT_FALSE(dock.news[2]["progress-visible"].toBool());
}

#include "dock_progress_test.moc"
