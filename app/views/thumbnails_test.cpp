/*
 * Runs the thumbnails against a real zip file that the zip program makes in a test folder. The
 * fixture holds plain, broken, encrypted and non-picture entries, and each test asks for pictures
 * by name and lets the event loop run until they come. Calling list again reads the archive into a
 * new listing, which starts with a fresh shelf: no failures, no password and no abort. The tests
 * cover reuse after a change of archive, odd and large files, the password question, stopping and
 * a change of size.
 */
#include "app/views/thumbnails.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <cstdlib>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "app/views/entry_grid.h"
#include "app/views/entry_list_model.h"
#include "common/base/places.h"
#include "common/look/message_box.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

class ThumbnailsOfZip : public FolderTest {
protected:
    void SetUp() override {
        fs::create_directories(folder / "絵");
        QImage picture(400, 200, QImage::Format_Mono);
        // Index 1 is red, and the fill below uses it, so a correct picture is red all over.
        picture.setColorTable({qRgb(0, 0, 255), qRgb(255, 0, 0)});
        picture.fill(1);
        for (const char* name : {"絵/a.png", "b.webp", "secret.png", "secret2.png"})
            ASSERT_TRUE(picture.save(QString::fromStdString(folder / name)));
        write(folder / "broken.png", "no picture");
        write(folder / "text.txt", "text");
        const std::string make = "cd '" + folder.string() +
                                 "' && zip -q x.zip 絵/a.png b.webp broken.png text.txt && zip -qP word x.zip secret*";
        ASSERT_EQ(std::system(make.c_str()), 0);
        archive.path = folder / "x.zip";
        thumbnails.setSize(100);
        QObject::connect(&thumbnails, &Thumbnails::statusChanged, [this](const QString& text) { status = text; });
        list();
    }
    void list() {
        ArcOperation listing;
        ASSERT_EQ(GetArc().ReadArchiveList(archive, listing, entries), ArcDone);
        thumbnails.setArchive(archive, entries);
    }
    QImage picture(const char* name) { return thumbnails.picture(entries->find(name)).toImage(); }
    // Each round asks anew, which also keeps this wish the newest.
    bool comes(const char* name) {
        return WaitFor([&] { return !picture(name).isNull(); });
    }

    ArcFile archive;
    std::shared_ptr<ArcEntryMap> entries;
    QString status;
    // Declared last and so destroyed first, while the status that its signal writes to still
    // exists.
    Thumbnails thumbnails;
};

}  // namespace

TEST_F(ThumbnailsOfZip, ComeFromTheArchiveAndOutliveAnotherTab) {
    for (const char* name : {"絵/a.png", "b.webp", "broken.png", "text.txt"})
        EXPECT_TRUE(picture(name).isNull()) << "nobody waits for a picture";
    // The three picture files fit in one batch, so b.webp has arrived and broken.png has failed by
    // the time this one is there.
    ASSERT_TRUE(comes("絵/a.png"));
    thumbnails.setArchive({}, std::make_shared<ArcEntryMap>());
    thumbnails.setArchive(archive, entries);
    for (const char* name : {"絵/a.png", "b.webp"}) {
        // 400 by 200 pixels fitted into 100 give 100 by 50.
        ASSERT_EQ(picture(name).size(), QSize(100, 50));
        const QColor colour = picture(name).pixelColor(70, 30);
        // A margin instead of pure red, since WebP may store colours with loss.
        EXPECT_TRUE(colour.red() > 240 && colour.green() < 16 && colour.blue() < 16) << name;
    }
    for (const char* name : {"broken.png", "text.txt"}) EXPECT_TRUE(picture(name).isNull()) << name;
    EXPECT_EQ(status, "");
}

TEST_F(ThumbnailsOfZip, ComeOfAnimatedCursorsAndLargeFiles) {
    QImage red(32, 32, QImage::Format_ARGB32);
    red.fill(Qt::red);
    ASSERT_TRUE(red.save(QString::fromStdString(folder / "frame.ico")));
    // A RIFF chunk: a name of four letters, the length in four bytes, the data, and a zero byte
    // after data of odd length. The text "odd" below has length 3 and gets that byte; a reader
    // that does not skip it misses the frames behind it.
    const auto chunk = [](const std::string& name, const std::string& data) {
        const auto length = static_cast<uint32_t>(data.size());
        return name + std::string(reinterpret_cast<const char*>(&length), 4) + data + std::string(length % 2, 0);
    };
    const std::string frames = chunk("LIST", "fram" + chunk("icon", read(folder / "frame.ico")));
    write(folder / "busy.ani", chunk("RIFF", "ACON" + chunk("LIST", "INFO" + chunk("INAM", "odd")) + frames));
    // One megabyte more than a batch may hold, so this entry must be taken alone; the PNG data at
    // the start stays whole.
    fs::resize_file(folder / "絵/a.png", 65 << 20);
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && zip -q1 x.zip busy.ani 絵/a.png").c_str()), 0);
    // Only the path is kept, because the other facts belong to the file before zip changed it.
    archive = {.path = archive.path};
    list();
    ASSERT_TRUE(comes("busy.ani"));
    EXPECT_EQ(picture("busy.ani").pixelColor(5, 5), QColor(Qt::red));
    EXPECT_TRUE(comes("絵/a.png"));
}

TEST_F(ThumbnailsOfZip, AskForThePasswordOnce) {
    {
        ScriptedUser refusing;
        picture("secret.png");
        // Wished after the encrypted one and therefore made first; the question comes with the
        // next batch.
        ASSERT_TRUE(comes("b.webp"));
        ASSERT_TRUE(WaitFor([&] { return !refusing.said.empty(); }));
        // The refusal holds for the whole listing, so this wish must not lead to a second
        // question.
        picture("secret2.png");
        ASSERT_TRUE(comes("絵/a.png"));
        EXPECT_EQ(refusing.said.size(), 1u);
    }
    list();
    const QString keyFile(1368, 'k');  // whose text may be a password, too
    ScriptedUser user({{Button::Ok, keyFile}, {Button::Ok, "word"}});
    // The first answer is wrong and the second right. The shelf then keeps the password, and the
    // second picture needs no question.
    EXPECT_TRUE(comes("secret.png") && comes("secret2.png"));
    EXPECT_EQ(user.said.size(), 2u);
    std::error_code none;
    const fs::directory_iterator kept(UserFolder(UserPlace::Cache) / "thumbnails", none);
    // Of the entries wished for here, only the two plain ones may be kept on disk.
    EXPECT_LE(std::distance(kept, {}), 2) << "nothing of encrypted entries is kept";
}

TEST_F(ThumbnailsOfZip, StopUntilTheNextListing) {
    EXPECT_FALSE(thumbnails.abort());
    bool isAborted = false;
    // Aborts once, at the first arrival. That picture is already in the cache by then, so the wait
    // below still succeeds.
    QObject::connect(&thumbnails, &Thumbnails::made, [&] { isAborted = isAborted || thumbnails.abort(); });
    ASSERT_TRUE(comes("b.webp"));
    EXPECT_EQ(status, Tr(Str::ThumbnailsStopped));
    picture("絵/a.png");
    // Gives a batch that was wrongly scheduled the chance to start and change the status.
    QCoreApplication::processEvents();
    EXPECT_EQ(status, Tr(Str::ThumbnailsStopped));
    list();
    EXPECT_TRUE(comes("絵/a.png"));
}

TEST_F(ThumbnailsOfZip, AreMadeAnewForAScreenWithOtherPixels) {
    EntryListModel rows;
    rows.show(entries, ArcEntryMap::None);
    GridPainter grid(rows, nullptr);
    grid.setLook({.form = GridLook::IconAbove, .icon = 50, .pictures = &thumbnails});
    ASSERT_TRUE(comes("b.webp"));

    // An ordinary pixmap has one pixel for each unit, so the icon of 50 needs pictures of 50
    // pixels, not the 100 set in SetUp.
    QPixmap screen(100, 100);
    QPainter painter(&screen);
    QStyleOptionViewItem cell;
    cell.rect = screen.rect();
    grid.paint(&painter, cell, rows.index(rows.rowOf(entries->find("b.webp")), 0));
    // The test sets no size itself; painting must have done so, and the picture is made again at
    // 50 by 25.
    ASSERT_TRUE(comes("b.webp"));
    EXPECT_EQ(picture("b.webp").size(), QSize(50, 25));
}
