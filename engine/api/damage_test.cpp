/*
 * Packs four small files with the command line tool of each format, harms the archive at up to
 * thirty places and tests it again after each harm. The fixture makes the files and the undamaged
 * archive; the test body then tries the harmed copies one by one and counts the entries still
 * found. A harmed archive has to be reported as such or still show all four files.
 */
#include <cstdlib>
#include <utility>

#include "engine/frontend/tried_archive.h"

// Archives of every format with a damaged, a missing or an additional byte. Most formats have no sum over their
// headers, so what such a byte does to the way from one entry to the next must show by itself.

namespace {

// isChanged marks the formats for which the test also deletes an entry; the others are only read.
struct Format {
    const char* file;
    ArchiveTypeCode type;
    const char* maker;  // $A is the archive
    bool isChanged = false;
    TarArchiveKind kind = TarArchiveKind::Unknown;
};
const Format formats[] = {
    {"old.lzh", ArchiveTypeCode::Lzh, "jlha c0 $A a b c d", true},
    {"a.lzh", ArchiveTypeCode::Lzh, "jlha c1 $A a b c d", true},
    {"new.lzh", ArchiveTypeCode::Lzh, "jlha c2 $A a b c d", true},
    {"a.cab", ArchiveTypeCode::Cab, "gcab -c $A a b c d", true},
    {"a.zip", ArchiveTypeCode::Zip, "zip $A a b c d", true},
    {"a.7z", ArchiveTypeCode::SevenZip, "7z a $A a b c d", true},
    {"a.arj", ArchiveTypeCode::Arj, "arj a -i $A a b c d"},
    {"a.cpio", ArchiveTypeCode::SevenZip, "bsdtar --format=newc -cf $A a b c d"},
    {"old.cpio", ArchiveTypeCode::SevenZip, "bsdtar --format=odc -cf $A a b c d"},
    {"a.a", ArchiveTypeCode::SevenZip, "ar rc $A a b c d"},
    {"a.tar", ArchiveTypeCode::Tar, "tar -b1 -cf $A a b c d", false, TarArchiveKind::Tar},
    {"a.tgz", ArchiveTypeCode::Tar, "tar -czf $A a b c d", false, TarArchiveKind::TarGz},
    {"a.tbz", ArchiveTypeCode::Tar, "tar -cjf $A a b c d", false, TarArchiveKind::TarBz2},
    {"a.txz", ArchiveTypeCode::Tar, "tar -cJf $A a b c d", false, TarArchiveKind::TarXz},
    {"a.tzs", ArchiveTypeCode::Tar, "tar --zstd -cf $A a b c d", false, TarArchiveKind::TarZst},
};

void PrintTo(const Format& format, std::ostream* out) {
    *out << format.file;
}

// GoogleTest allows only letters, digits and underscores in such a name, so old.lzh becomes
// old_lzh. Only the first dot is replaced, and the file names must stay unique in the table.
std::string nameOf(const testing::TestParamInfo<Format>& format) {
    std::string name = format.param.file;
    name[name.find('.')] = '_';
    return name;
}

class Damage : public TriedArchive, public testing::WithParamInterface<Format> {
protected:
    Damage() : TriedArchive(GetParam().type) { command.tarKind = GetParam().kind; }

    void SetUp() override {
        TriedArchive::SetUp();
        archive = folder / GetParam().file;
        for (char name = 'a'; name <= 'd'; ++name) {
            std::string text;  // does not begin like its name: a header may be cut there
            for (int line = 0; line < 20; ++line) text += std::to_string(name * line * 7919 % 1000) + '\n';
            FolderTest::write(folder / "in" / std::string(1, name), text);
        }
        const std::string line = "cd '" + (folder / "in").string() + "' && A='" + archive.string() + "' && ";
        // The shell fills in $A from the variable set before it, and the change of folder makes
        // the tools store bare names. A tool that is not installed fails the set-up here.
        ASSERT_EQ(std::system((line + GetParam().maker + " >/dev/null 2>&1").c_str()), 0);
    }
};
INSTANTIATE_TEST_SUITE_P(Formats, Damage, testing::ValuesIn(formats), nameOf);

}  // namespace

TEST_P(Damage, IsToldAndCostsNothingElse) {
    const std::string whole = read(archive);
    ASSERT_EQ(run('t'), ArcDone) << failures();
    ASSERT_EQ(result.files, 4u);
    constexpr size_t places = 30;
    // The step is never 0 and leaves at most thirty places: 1000 bytes give a step of 34 and the
    // places 0 to 986.
    for (size_t at = 0; at < whole.size(); at += whole.size() / places + 1) {
        std::string flipped = whole, zeroed = whole, shorter = whole, longer = whole;
        flipped[at] ^= static_cast<char>(1 << at % 8);
        zeroed[at] = 0;
        shorter.erase(at, 1);
        longer.insert(at, 1, 'x');
        const std::pair<const char*, std::string> cases[] = {
            {"a bit", flipped}, {"a zero", zeroed}, {"a missing byte", shorter}, {"one more byte", longer}};
        for (const auto& [what, bytes] : cases) {
            write(bytes);
            const int verdict = run('t');
            // Kept now, because the runs below fill result anew.
            const uint32_t sound = result.files;
            EXPECT_TRUE(verdict != ArcDone || sound == 4) << what << " at " << at << ": " << sound << " files";
            if (!GetParam().isChanged || run('d', {{"a"}}) != ArcDone) continue;
            run('t');
            // Deleting may cost that one entry only: with 3 files found before, at least 2 must
            // remain.
            EXPECT_GE(result.files + 1, sound) << "deleting one behind " << what << " at " << at;
        }
    }
}
