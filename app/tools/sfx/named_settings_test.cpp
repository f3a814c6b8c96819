#include "app/tools/sfx/named_settings.h"

#include "common/base/places.h"
#include "common/testing/folder_test.h"
#include "common/text/coding.h"

namespace {

using SfxSettingsFiles = FolderTest;

TEST_F(SfxSettingsFiles, BothBlocksHaveTheirFieldsInPlace) {
    const struct {
        bool wide;
        std::string signature;
        size_t size, program, flags, title, question;
    } layouts[] = {{false, std::string("BUDCAB6\0", 8), 512, 268, 396, 416, 448},
                   {true, "BUDCAB6U", 996, 528, 784, 804, 868}};
    for (const auto& layout : layouts) {
        const SfxSettingsBlock block{.format = SfxFormat::Cab,
                                     .wide = layout.wide,
                                     .x64Install = true,
                                     .folder = "F",
                                     .program = "P",
                                     .title = "T" + std::string(29, '-') + "表示",
                                     .question = "Q",
                                     .confirms = false,
                                     .opensFolder = false,
                                     .cleansUp = true,
                                     .crc = 0x04030201};
        const std::string bytes = SfxSettingsBytes(block, EncodeSfxText);
        ASSERT_EQ(bytes.size(), layout.size);
        EXPECT_EQ(bytes.substr(0, 8), layout.signature);
        EXPECT_EQ((std::string{bytes[8], bytes[layout.program], bytes[layout.title], bytes[layout.question]}), "FPTQ");
        EXPECT_EQ(bytes.substr(layout.flags, 20), std::string("\1\0\0\0\0\0\0\0\1\0\0\0\0\0\0\0\1\2\3\4", 20));
        EXPECT_EQ(ParseSfxSettings(bytes, DecodeSfxText)->title.substr(30), layout.wide ? "表" : "");
        EXPECT_FALSE(ParseSfxSettings(bytes.substr(0, layout.size - 1), DecodeSfxText));
    }
}

TEST_F(SfxSettingsFiles, TheOldFileIsReadAndWrittenInItsCodePage) {
    const std::filesystem::path file = UserFolder(UserPlace::Data) / "budsfx.ini";
    write(file,
          EncodeText("[設定]\r\nExtractDir=表\r\nExectiveName=a.exe\r\nExplorer=\r\nAfterClean=10\r\nOverWriteMes=0\r\n"
                     "CheckCRC=1\r\nCodeSigning=1\r\nSfxIcon=/a,b.exe,3\r\n",
                     932));
    const SfxNamedSettings named(false);
    SfxOptions options{.block = {.wide = false}};
    named.load("設定", options, true, false);
    EXPECT_EQ(options.block.folder, "表");
    EXPECT_TRUE(options.block.opensFolder);
    EXPECT_FALSE(options.block.cleansUp || options.block.confirms || options.block.crc);
    EXPECT_EQ(options.iconFile + "#" + std::to_string(options.iconIndex), "/a,b.exe#3");

    ASSERT_FALSE(named.save("設定", options));
    EXPECT_NE(DecodeText(read(file), 932).find("\r\n\r\n[BudSfx]\r\nDefault=設定\r\n"), std::string::npos);

    // The block that was saved last stands in for a lost file.
    std::filesystem::remove(file);
    SfxOptions again{.block = {.wide = false}};
    named.load(named.lastUsed(), again, true, true);
    EXPECT_EQ(again.block.folder, "表");
}

}  // namespace
