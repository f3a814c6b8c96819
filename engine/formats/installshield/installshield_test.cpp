/*
 * Runs the handler on small cabinets that a Python script builds, so both python3 and the program
 * `unshield` must be installed. Each test begins with make(), which sets the archive that the
 * later steps work on; some then change its bytes. The expected failures are compared as whole
 * texts, so their order counts as well.
 */
#include "common/archives/volumes.h"
#include "common/text/texts.h"
#include "engine/frontend/tried_archive.h"

namespace fs = std::filesystem;

namespace {

// Makes a cabinet of version 6. Each argument behind its path is group|folder|name|contents|volume.
constexpr const char* maker = R"(
import hashlib, struct, sys, zlib
files = [word.split('|') for word in sys.argv[2:]]
groups = list(dict.fromkeys(f[0] for f in files))
folders = list(dict.fromkeys(f[1] for f in files))
table = bytearray(0x30 + 14 + 71 * 8)
def put(data):
    table.extend(data)
    return len(table) - len(data)
def text(letters): return put(letters.encode('cp932') + b'\0')
for number, group in enumerate(groups):
    mine = [i for i, f in enumerate(files) if f[0] == group]
    name = text(group)
    facts = put(struct.pack('<I18xII64x', name, mine[0], mine[-1]))
    struct.pack_into('<I', table, 0x3E + 4 * number, put(struct.pack('<III', name, facts, 0)))
start = put(bytes(4 * len(folders)))
for i, folder in enumerate(folders): struct.pack_into('<I', table, start + 4 * i, text(folder) - start)
names = [text(f[2]) - start for f in files]
records = put(bytes(0x57 * len(files)))
struct.pack_into('<IIIIIQII', table, 12, start, 0, 0, 0, len(folders), 0, len(files), records - start)
begin, data = 84 + len(table), b''
for i, (group, folder, name, contents, volume) in enumerate(files):
    bare = contents.encode()
    coder = zlib.compressobj(9, zlib.DEFLATED, -15)
    packed = coder.compress(bare) + coder.flush()
    packed = struct.pack('<H', len(packed)) + packed
    struct.pack_into('<HQQQ16s16xIH12xIIBH', table, records + 0x57 * i, 4, len(bare), len(packed), begin + len(data),
                     hashlib.md5(bare).digest(), names[i], folders.index(folder), 0, 0, 0, int(volume))
    data += packed
head = struct.pack('<4sIIII', b'ISc(', 0x0100600C, 0, 84, len(table))
open(sys.argv[1], 'wb').write(head + struct.pack('<16I', begin, 0, 0, len(files) - 1, *[0] * 12) + table + data)
)";

// The script puts the data of every file into the one cabinet, whatever volume its record names. A
// volume other than 1 thus points to a cabinet that does not exist.
class InstallShield : public TriedArchive {
protected:
    InstallShield() : TriedArchive(ArchiveTypeCode::InstallShield) {}

    void make(const std::vector<std::string>& files) {
        archive = folder / "data1.cab";
        // The stream is a temporary and closes at the end of the statement, so the script is
        // complete before python3 reads it.
        std::ofstream(folder / "make.py") << maker;
        std::string line = "python3 '" + (folder / "make.py").string() + "' '" + archive.string() + "'";
        // Single quotes keep "|", backslashes, spaces and brackets from the shell; no argument may
        // contain such a quote itself.
        for (const std::string& file : files) line += " '" + file + "'";
        // A failed ASSERT leaves make() but not the test that called it.
        ASSERT_EQ(std::system(line.c_str()), 0);
    }
};

}  // namespace

TEST_F(InstallShield, ListsTestsAndExtracts) {
    // In the old Japanese code page the second byte of 表 is that of a backslash, so splitting the
    // path before decoding would break both the folder and the name. The brackets would have a
    // meaning in a pattern, and readme.txt stands in two groups.
    make({"App||readme.txt|hello|1", "App|表示\\sub|表 [1].txt|table|1", "Help||empty.txt||1",
          "Help||readme.txt|other|1"});
    EXPECT_EQ(list(), "App/readme.txt=5 App/表示/sub/表 [1].txt=5 Help/empty.txt=0 Help/readme.txt=5");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    EXPECT_EQ(result.files, 4u);
    EXPECT_EQ(run('x', {{"App/表示/sub/表 [1].txt"}}), ArcDone) << failures();
    EXPECT_EQ(read(out / "App/表示/sub/表 [1].txt"), "table");
    EXPECT_FALSE(fs::exists(out / "App/readme.txt"));
    // One of the files is already there from the run before, and still counts among the four.
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(result.files, 4u);
    EXPECT_EQ(read(out / "App/readme.txt"), "hello");
    EXPECT_EQ(read(out / "Help/readme.txt"), "other");
    EXPECT_EQ(std::distance(fs::directory_iterator(out), {}), 2);  // nothing of the work stays
}

TEST_F(InstallShield, TellsWhatIsDamagedOrMissing) {
    make({"App||a.txt|sound|1", "App||b.txt|far away|2"});
    // The volume comes first because read() reports it before the files are gone through.
    const std::string expected = (folder / "data2.cab").string() + ": " + VolumeMissingText +
                                 "\nApp/b.txt: " + GetText(Str::ArchiveIsBroken) + "\n";
    // Both letters must tell the same, though testing goes by the program's messages and
    // extracting by the file that is not there.
    for (const char letter : {'t', 'x'}) {
        EXPECT_EQ(run(letter), ArcSomeFailed);
        EXPECT_EQ(failures(), expected);
        EXPECT_EQ(result.files, 1u);
    }
    EXPECT_EQ(read(out / "App/a.txt"), "sound");
}

TEST_F(InstallShield, DamageIsToldOfFilesOutsideOfFolders) {
    make({"||a.txt|sound|1"});
    std::string bytes = read(archive);
    // The data ends the cabinet, so this changes the packed contents and leaves the table
    // readable.
    bytes.back() ^= 1;
    write(bytes);
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_EQ(failures(), "a.txt: " + GetText(Str::ArchiveIsBroken) + "\n");
}

TEST_F(InstallShield, LetsNothingOut) {
    // The path climbs out of the work folder, so run() refuses the command before the program
    // extracts anything.
    make({"App|..\\..\\..\\outside|a.txt|x|1"});
    EXPECT_EQ(run('x'), ArcFailed);
    EXPECT_FALSE(fs::exists(folder / "outside"));
}

TEST_F(InstallShield, DamagedHeadersAreAFailure) {
    make({"App||a.txt|x|1"});
    std::fstream file(archive, std::ios::binary | std::ios::in | std::ios::out);
    // The first 12 bytes stay, so the file still begins like a cabinet. The table starts at 84,
    // and the 600 bytes reach up to 612, over its first 528.
    file.seekp(12) << std::string(600, '\x7E');
    file.close();
    list();
    // A crash of the program and a plain error code lead to the same text, so either may happen
    // here.
    EXPECT_EQ(code, ArcFailed);
    EXPECT_EQ(failures(), archive.string() + ": " + GetText(Str::ArchiveIsBroken) + "\n");
}
