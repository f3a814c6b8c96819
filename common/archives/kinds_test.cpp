/*
 * Checks the format table, the split between single streams and tar archives, and the title tags
 * through the public functions. The first test also writes the stored setting Tar32/TarExt,
 * because archiveExtension reads it when the caller leaves the choice open.
 */
#include "common/archives/kinds.h"

#include <gtest/gtest.h>

#include "common/settings/profile.h"

namespace {
using Type = ArchiveTypeCode;
using Format = CompressFormat;
using Tar = TarArchiveKind;
}  // namespace

TEST(Kinds, WhatIsMadeOfEachChoice) {
    struct {
        Format format;
        Type type;
        Tar folder, oneFile;
        // What is expected, not what the table holds: a format without a long or single-file form
        // repeats its plain extension here, since archiveExtension falls back to it. Format::None
        // stands for every value without a row.
        const char *extension, *longExtension, *oneFileExtension;
    } const cases[] = {
        {Format::Lzh, Type::Lzh, Tar::NotTar, Tar::NotTar, ".lzh", ".lzh", ".lzh"},
        {Format::ZipSfx, Type::Zip, Tar::NotTar, Tar::NotTar, ".exe", ".exe", ".exe"},
        {Format::CabVolumes, Type::Cab, Tar::NotTar, Tar::NotTar, ".cab", ".cab", ".cab"},
        {Format::Tar, Type::Tar, Tar::Tar, Tar::Tar, ".tar", ".tar", ".tar"},
        {Format::TarGz, Type::Tar, Tar::TarGz, Tar::Gz, ".tgz", ".tar.gz", ".gz"},
        {Format::TarBz2, Type::Tar, Tar::TarBz2, Tar::Bz2, ".tbz", ".tar.bz2", ".bz2"},
        {Format::TarLzma, Type::Tar, Tar::TarLzma, Tar::Lzma, ".tlz", ".tar.lzma", ".lzma"},
        {Format::TarXz, Type::Tar, Tar::TarXz, Tar::Xz, ".txz", ".tar.xz", ".xz"},
        {Format::TarZst, Type::Tar, Tar::TarZst, Tar::Zst, ".tzs", ".tar.zst", ".zst"},
        {Format::Rar, Type::Rar, Tar::NotTar, Tar::NotTar, ".rar", ".rar", ".rar"},
        {Format::SevenZipSfx, Type::SevenZip, Tar::NotTar, Tar::NotTar, ".exe", ".exe", ".exe"},
        {Format::Dgca, Type::Dgca, Tar::NotTar, Tar::NotTar, ".dgc", ".dgc", ".dgc"},
        {Format::None, Type::Unknown, Tar::NotTar, Tar::NotTar, "", "", ""},
    };
    for (const bool longNames : {false, true}) {
        // 2 and not 1, to show that any number but 0 means the long form. If the setting cannot be
        // written, the comparisons below would prove nothing, so the test stops.
        ASSERT_TRUE(WriteProfileInt({"Tar32", "TarExt"}, longNames ? 2 : 0));
        for (const auto& c : cases) {
            // Names the format in a failure message; the line number is the same for all cases.
            SCOPED_TRACE(static_cast<int>(c.format));
            EXPECT_EQ(archiveType(c.format), c.type);
            EXPECT_EQ(tarKind(c.format, false), c.folder);
            EXPECT_EQ(tarKind(c.format, true), c.oneFile);
            EXPECT_EQ(archiveExtension(c.format, false), longNames ? c.longExtension : c.extension);
            // Expected alike in both rounds, as the setting must not affect a single file.
            EXPECT_EQ(archiveExtension(c.format, true), c.oneFileExtension);
        }
    }
}

TEST(Kinds, SingleStreams) {
    // The two kinds are 170 and 32938, which is 32768 + 170: cut to their low byte they would be
    // equal.
    EXPECT_TRUE(isSingleStream(Tar::Zst));
    EXPECT_FALSE(isSingleStream(Tar::TarZst));
}

TEST(Kinds, Tags) {
    const auto tag = [](Type type, Tar tar, SevenZipFormatId format, const char* path) {
        return archiveTag(type, tar, format, path);
    };
    EXPECT_EQ(tag(Type::Lzh, Tar::Unknown, SevenZipFormatId::None, "a.lzh"), "[LHA]");
    EXPECT_EQ(tag(Type::Tar, Tar::TarZst, SevenZipFormatId::None, "a"), "[TAR-ZST]");
    // Capitals in this path and in "a.MSI" check that extensions are compared without regard to
    // case.
    EXPECT_EQ(tag(Type::Bga, Tar::Unknown, SevenZipFormatId::None, "a.GZA"), "[GZA]");
    EXPECT_EQ(tag(Type::SevenZip, Tar::Unknown, SevenZipFormatId::Compound, "a.MSI"), "[MSI]");
    // The same handler number as above with another extension must reach the table's row.
    EXPECT_EQ(tag(Type::SevenZip, Tar::Unknown, SevenZipFormatId::Compound, "a.doc"), "[COMPOUND]");
    // This handler has no row, so the tag is the fallback.
    EXPECT_EQ(tag(Type::SevenZip, Tar::Unknown, SevenZipFormatId::SevenZip, "a.7z"), "[7z]");
    EXPECT_EQ(tag(Type::Ftp, Tar::Unknown, SevenZipFormatId::None, "ftp://host"), "");
}
