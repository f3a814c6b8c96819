#include "app/views/thumbnails.h"

#include <gtest/gtest.h>

#include <QEventLoop>
#include <QTimer>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"

namespace fs = std::filesystem;

TEST(Thumbnails, ComeFromTheArchiveWithoutQuestions) {
    const fs::path folder = fs::temp_directory_path() / "thumbnails";
    fs::create_directories(folder / "絵");
    QImage picture(400, 200, QImage::Format_RGB32);
    picture.fill(Qt::red);
    for (const char* name : {"絵/a.png", "secret.png"})
        ASSERT_TRUE(picture.save(QString::fromStdString(folder / name)));
    std::ofstream(folder / "broken.png") << "no picture";
    std::ofstream(folder / "text.txt") << "text";
    const std::string in = "cd '" + folder.string() + "' && ";
    ASSERT_EQ(std::system((in + "zip -q x.zip 絵/a.png broken.png text.txt && zip -qP word x.zip secret.png").c_str()),
              0);

    ArcFile archive{.path = folder / "x.zip"};
    ArcOperation listing;
    std::shared_ptr<ArcEntryMap> entries;
    ASSERT_EQ(GetArc().ReadArchiveList(archive, listing, entries), ArcDone);

    ScriptedUser user;
    Thumbnails thumbnails;
    thumbnails.setArchive(archive, entries);
    thumbnails.setSize(100);
    QEventLoop loop;
    QObject::connect(&thumbnails, &Thumbnails::made, &loop, &QEventLoop::quit);
    QTimer::singleShot(20000, &loop, &QEventLoop::quit);
    for (const char* name : {"絵/a.png", "broken.png", "secret.png", "text.txt"}) {
        EXPECT_TRUE(thumbnails.picture(entries->find(name)).isNull()) << "nobody waits for a picture";
    }
    loop.exec();
    EXPECT_EQ(thumbnails.picture(entries->find("絵/a.png")).size(), QSize(100, 50));
    for (const char* name : {"broken.png", "secret.png", "text.txt"}) {
        EXPECT_TRUE(thumbnails.picture(entries->find(name)).isNull()) << name;
    }
    EXPECT_TRUE(user.said.empty());
}
