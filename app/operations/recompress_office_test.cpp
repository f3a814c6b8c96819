/*
 * Runs real documents through RecompressDocument and checks the copies with other software: one
 * Python script makes the documents in the test's folder, another opens the copies and prints what
 * it finds. This needs /usr/bin/python3 with docx, openpyxl and PIL. The last two tests do without
 * documents and try the search for shown sizes and the conversion of a single picture on their
 * own.
 */
#include "app/operations/recompress_office.h"

#include <sys/stat.h>

#include <QImage>

#include "app/archiver/operation.h"
#include "app/core/scripted_user.h"
#include "app/tools/office/convert_picture.h"
#include "app/tools/office/shown_sizes.h"
#include "common/files/nearby_folder.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

namespace {

// The document's first picture becomes a JPEG while another has the name that it would get.
constexpr const char* makeDocuments = R"(
import docx, openpyxl, openpyxl.drawing.image, zipfile
from PIL import Image
def noise(): return Image.merge('RGB', [Image.effect_noise((400, 200), 60) for _ in range(3)])
noise().save('photo.png'); noise().save('plain.bmp')
exif = Image.Exif(); exif[0x0112] = 6
noise().save('turned.jpg', quality=98, exif=exif)
clear = noise(); clear.putalpha(100); clear.save('clear.png')
document = docx.Document()
for name in ('photo.png', 'turned.jpg', 'clear.png', 'plain.bmp'): document.add_picture(name, width=docx.shared.Inches(1))
document.add_picture('plain.bmp', width=docx.shared.Inches(2))
document.save('made.docx')
with zipfile.ZipFile('made.docx') as old, zipfile.ZipFile('a.docx', 'w') as new:
    for name in old.namelist():
        new.writestr(name.replace('image2.jpg', 'image1.jpg'), old.read(name).replace(b'image2.jpg', b'image1.jpg'))
book = openpyxl.Workbook()
picture = openpyxl.drawing.image.Image('photo.png'); picture.width, picture.height = 100, 50
book.active.add_image(picture, 'B2')
book.save('b.xlsx')
)";

// Prints a line for each picture in the order of the document, not of the package: format, stored
// width, EXIF orientation (1 where there is none) and, for the Word file, the content type, which
// has to follow a change of format.
constexpr const char* describeCopies = R"(
import docx, io, openpyxl, zipfile
from PIL import Image
def tell(data, *more):
    picture = Image.open(io.BytesIO(data))
    print(picture.format, picture.width, picture.getexif().get(0x0112, 1), *more)
document = docx.Document('[recomp] a.docx')
for shape in document.inline_shapes:
    part = document.part.related_parts[shape._inline.graphic.graphicData.pic.blipFill.blip.embed]
    tell(part.blob, part.content_type)
tell(openpyxl.load_workbook('[recomp] b.xlsx').active._images[0]._data())
print(zipfile.ZipFile('[recomp] b.xlsx').namelist()[0])
)";

class OfficeDocuments : public FolderTest {
protected:
    // The error code is not passed on; callers compare the output instead. makeDocuments prints
    // nothing when it succeeds, hence the "" that they expect.
    std::string python(const char* script) const {
        std::error_code trouble;
        return RunConsoleTool({"/usr/bin/python3", "-c", script}, {.folder = folder}, trouble).output;
    }
    // Each call has a fresh operation, so no cancel flag, password or choice is carried from one
    // run into the next.
    std::string recompress(const char* name) const {
        ArcOperation operation;
        return RecompressDocument(nullptr, folder / name, folder, operation);
    }
};

}  // namespace

TEST_F(OfficeDocuments, StayAsPrivateAsTheyAre) {
    // With this mask a new file would usually get 0644, so 0600 and 0640 can come only from the
    // document.
    umask(022);
    WriteProfileInt({"Option", "use zopfli"}, 0);
    ASSERT_EQ(python(makeDocuments), "");
    for (const auto& [name, shown] : {std::pair("a.docx", 0600), {"b.xlsx", 0640}}) {
        fs::permissions(folder / name, fs::perms(shown));
        EXPECT_EQ(fs::status(recompress(name)).permissions(), fs::perms(shown)) << name;
    }
}

TEST_F(OfficeDocuments, KeepEveryPictureInItsPlace) {
    WriteProfileInt({"Option", "use zopfli"}, 0);
    // The user's wish to encrypt ZIP archives must not reach the copy: Python opens it below
    // without a password.
    WriteProfileInt({"Zip32", "Encrypt"}, 1);
    ASSERT_EQ(python(makeDocuments), "");
    const std::string before = read(folder / "a.docx");
    EXPECT_EQ(recompress("a.docx"), folder / "[recomp] a.docx");
    EXPECT_EQ(recompress("b.xlsx"), folder / "[recomp] b.xlsx");
    // At 96 pixels to the inch, one inch needs 96 of the 400 pixels. The turned photo is 200 wide
    // as seen, so its scale is 96 / 200 and its stored width 192. The clear one stays PNG, as JPEG
    // has no transparency. plain.bmp is shown at one and at two inches, and the larger use decides
    // for both: 192.
    EXPECT_EQ(python(describeCopies),
              "JPEG 96 1 image/jpeg\nJPEG 192 6 image/jpeg\nPNG 96 1 image/png\n"
              "JPEG 192 1 image/jpeg\nJPEG 192 1 image/jpeg\nJPEG 100 1\n[Content_Types].xml\n");
    EXPECT_EQ(read(folder / "a.docx"), before);
    {
        std::error_code reason;
        // No file has this name yet, but the claim alone must make the run pass on to (2). The
        // block keeps the claim alive during the call.
        const NearbyFolder another(folder / "[recomp] a (1).docx", reason);  // that another run is making
        EXPECT_EQ(recompress("[recomp] a.docx"), folder / "[recomp] a (2).docx");
    }
    const ScriptedUser user;
    // 255 bytes, the usual limit for a name; the prefix would make it 264, so copyName has to find
    // a shorter one.
    const std::string longest = std::string(250, 'x') + ".xlsx";
    std::filesystem::copy_file(folder / "b.xlsx", folder / longest);
    EXPECT_TRUE(std::filesystem::exists(recompress(longest.c_str()))) << "with [recomp] the name is too long";
    EXPECT_EQ(recompress("photo.png"), "");
    // The comparison is with the whole list, so the run with the long name must have shown no
    // message.
    EXPECT_EQ(user.said, std::vector{Tr(Str::NotAnOfficeFile, (folder / "photo.png").string())});
    DeleteProfileValue({"Option", "use zopfli"});
    DeleteProfileValue({"Zip32", "Encrypt"});
}

TEST(OfficePictures, NeedTheirPixelsWhereTheShownSizeIsNotAll) {
    const auto picture = [](const QByteArray& id, const QByteArray& crop = {}) {
        return "<pic><blip r:embed='" + id + "'/>" + crop + "<xfrm><ext cx='952500' cy='476250'/></xfrm></pic>";
    };
    // 9525 units make a pixel, so each picture is shown at 100 by 50. With the left half cut off,
    // the whole of "cut" would be 200 wide. "grouped" stands in a group and "both" is also a
    // background without a size of its own; for these the size stays empty.
    const std::map<QString, QSize> sizes =
        FindShownSizes("<slide xmlns:r='http://example.org/relationships'>" + picture("cut", "<srcRect l='50000'/>") +
                       "<grpSp>" + picture("grouped") + "</grpSp>" + picture("both") + picture("plain") +
                       "<bg><blip r:embed='both'/></bg></slide>");
    EXPECT_EQ(sizes,
              (std::map<QString, QSize>{{"cut", {200, 50}}, {"grouped", {}}, {"both", {}}, {"plain", {100, 50}}}));
}

// Every other pixel is black, so a smooth reduction to a quarter averages to about 128 of 255.
// Picking single pixels, or staying with two colours, would give nearly 0 or 255, far outside the
// tolerance of 30.
TEST_F(OfficeDocuments, ScannedTextsGetGreyWhenTheyShrink) {
    QImage scan(400, 400, QImage::Format_Mono);
    for (int y = 0; y < scan.height(); ++y) {
        for (int x = 0; x < scan.width(); ++x) scan.setPixel(x, y, (x + y) % 2);
    }
    const std::string source = folder / "scan.png", small = folder / "small";
    ASSERT_TRUE(scan.save(source.c_str(), "png"));
    constexpr int quality = 90, percent = 25;
    ASSERT_NE(ConvertPicture(source, small, quality, percent, {}), PictureResult::Nothing);
    EXPECT_NEAR(QImage(small.c_str()).pixelColor(50, 50).lightness(), 128, 30);
}
