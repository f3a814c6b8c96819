/*
 * Checks the tar engine by packing, listing, testing and extracting real files in a test folder.
 * Archives come from the tools of the system, from the engine itself or, where no tool makes the
 * wanted state, from header() and data(), which put them together block by block. Most tests
 * follow one path: the shell or a stream makes an archive, run() or list() hands it to the engine,
 * and the return code, the shared `result` and the tree in `out` are then compared with `source`.
 * `result` is overwritten by both run() and list(), so what it says must be looked at before the
 * next of these calls. Settings written with WriteProfileInt have to stand before the command that
 * they are meant for.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <random>

#include "common/archives/bytes.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/no_more_threads.h"
#include "common/testing/refused_call.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/api/commands.h"
#include "engine/codecs/inflate.h"
#include "engine/formats/tar/known_tars.h"
#include "engine/formats/tar/tar_header.h"
#include "engine/formats/tar/tar_writer.h"

namespace fs = std::filesystem;

namespace {

// One entry as list() keeps it. The two texts are copied into strings of its own, so they can be
// read after the listing has ended.
struct Listed {
    std::string method, link;
    ArcEntry facts;
};

// Gives an empty string for a file that is missing, because the stream then stands at its end at
// once. Some tests use this to expect "" for a file that must not be there.
std::string contentsOf(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Everything about a tree that an archive keeps; times in nanoseconds or in seconds.
std::map<std::string, std::string> treeOf(const fs::path& root, bool exactTimes) {
    std::map<std::string, std::string> tree;
    std::map<ino_t, std::string> firstNames;
    std::vector<fs::path> paths;
    for (const auto& entry : fs::recursive_directory_iterator(root)) paths.push_back(entry.path());
    // The order of a directory walk is not fixed. Without sorting, the first name of a hard-linked
    // file could differ between two equal trees, and their facts with it.
    std::ranges::sort(paths);
    for (const fs::path& path : paths) {
        // lstat describes a symbolic link itself. Following it would report the target's mode and
        // time, and would fail for the link "dangling".
        struct stat status {};
        EXPECT_EQ(lstat(path.c_str(), &status), 0);
        const std::string name = path.lexically_relative(root);
        // The mode holds the kind of the file as well as its permissions, so a folder in place of
        // a file shows up as a difference, too.
        std::string facts = std::to_string(status.st_mode) + " " +
                            std::to_string(WriteTimeOf(status) / (exactTimes ? 1 : 1'000'000'000)) + " ";
        if (S_ISLNK(status.st_mode)) facts += fs::read_symlink(path).string();
        // Hard links become visible here: the first path with an inode is stored, and later ones
        // get that same name. "big" and "second" both carry "big"; if they came out as two
        // separate files, "second" would carry "second".
        if (S_ISREG(status.st_mode)) facts += firstNames.try_emplace(status.st_ino, name).first->second;
        // A hash is enough as both trees are read in the same process, and it keeps the text short
        // when a comparison fails and is printed.
        if (S_ISREG(status.st_mode)) facts += std::to_string(std::hash<std::string>()(contentsOf(path)));
        tree[name] = facts;
    }
    return tree;
}

// The fixture with the folders and the helpers that the tests share. Only `source` exists at the
// start; a test that extracts without calling emptyOut() first leaves it to the command to create
// `out`.
class Tar : public FolderTest {
protected:
    void SetUp() override {
        // Modes of new files must not depend on who runs the tests. The shells started later
        // inherit this mask.
        umask(022);
        source = folder / "source";
        out = folder / "out";
        fs::create_directory(source);
    }

    // The command runs within the test folder, whose path must hold no single quote. In a pipeline
    // only the last program's exit code counts. ASSERT leaves just this helper when the command
    // fails, so the test itself goes on.
    void shell(const std::string& command) const {
        ASSERT_EQ(std::system(("cd '" + folder.string() + "' && " + command).c_str()), 0) << command;
    }
    // Makes what is hard to keep in an archive. The path of 2 + 120 + 1 + 120 = 243 bytes does not
    // fit a name field of 100, nor can it be split for the prefix field, since its last part alone
    // has 120. "sparse" has 3,000,000 bytes with single ones written at 10,000, 20,000 and so on
    // up to 300,000. One time lies before 1970 and one has nanoseconds. The time of "d" is set
    // last, because creating files in it would change it again.
    void makeSource() const {
        const std::string name(120, 'n');
        shell("cd source && mkdir -p d/" + name + " 日本 && echo a > d/" + name + "/" + name + " && echo b > 日本/語" +
              " && head -c 700000 /dev/urandom > big && chmod 640 big && touch empty && chmod 755 empty" +
              " && ln -s d/" + name + "/" + name + " long && ln -s nowhere dangling && ln big second && ln d/" + name +
              "/" + name + " third && truncate -s 3000000 sparse" +
              " && for i in $(seq 1 30); do printf x | dd of=sparse bs=1 seek=${i}0000 conv=notrunc 2>/dev/null; done" +
              " && touch -d '1969-03-04 05:06:07' empty && touch -d '2001-02-03 04:05:06.123456789' big d");
    }

    // Runs one command and leaves its details in `result`. For 'a' the names are looked up in
    // `source`, for other letters the output goes to `out`. No names means the whole archive.
    // Files that exist are replaced, so a test about another rule builds its own command.
    int run(char letter, const fs::path& archive, std::vector<ArcName> names = {},
            TarArchiveKind kind = TarArchiveKind::Tar) {
        ArcCommand command;
        command.type = ArchiveTypeCode::Tar;
        command.tarKind = kind;
        command.letter = letter;
        command.archive = archive;
        command.names = std::move(names);
        command.overwrite = Overwrite::All;
        if (letter == 'a')
            command.baseFolder = source;
        else
            command.outputFolder = out;
        return runCommand(command, nullptr, result);
    }
    // Compares the return code itself and gives the entries by path. Two entries with the same
    // path leave one element, the later, so the size of the map counts different paths.
    std::map<std::string, Listed> list(const fs::path& archive, int expected = ArcDone) {
        std::map<std::string, Listed> entries;
        ArcCommand command;
        command.type = ArchiveTypeCode::Tar;
        command.archive = archive;
        // The callback is a plain function pointer, so the lambda can capture nothing, and the map
        // travels through `owner`. Entries arrive in groups of `count`.
        const auto add = [](void* owner, const ArcListItem* items, uint32_t count) {
            for (uint32_t i = 0; i < count; ++i) {
                (*static_cast<std::map<std::string, Listed>*>(owner))[std::string(items[i].path)] = {
                    std::string(items[i].method), std::string(items[i].linkTarget), items[i].facts};
            }
            return 0;
        };
        EXPECT_EQ(listEntries(command, nullptr, &entries, add, result), expected);
        return entries;
    }
    // Names every path below the source folder, folders as well as what stands in them, relative
    // to it and in sorted order.
    std::vector<ArcName> everything() const {
        std::vector<ArcName> names;
        for (const auto& [name, facts] : treeOf(source, false)) names.push_back({name});
        return names;
    }
    // Works also when `out` does not exist yet, as remove_all takes a missing path for nothing to
    // do.
    void emptyOut() const {
        fs::remove_all(out);
        fs::create_directory(out);
    }

    fs::path source, out;
    ArcResult result;
};

// Builds one header block by the offsets of the ustar format. Name and target may have up to 100
// bytes each; a longer one would run into the field behind it. Each replacement is as long as what
// it replaces, so the block keeps its size.
std::string header(char type, const std::string& name, int64_t size, const std::string& target = "") {
    std::string block(TarBlockSize, '\0');
    block.replace(0, name.size(), name);
    block.replace(157, target.size(), target);
    // The escape \000 takes three digits and ends there, so the two zeros after it are characters:
    // "ustar", a zero byte and the version "00" make 8 bytes. The length is given because a plain
    // literal would stop at the zero byte.
    block.replace(257, 8, std::string_view("ustar\00000", 8));
    block[156] = type;
    WriteTarNumber(block, 100, 8, 0644);
    WriteTarNumber(block, 124, 12, size);
    WriteTarNumber(block, 136, 12, 1'700'000'000);
    // Must come last, as the sum covers the fields written above. Only 7 of the 8 bytes are
    // written, and the last one stays zero.
    WriteTarNumber(block, 148, 7, TarHeaderChecksum(block));
    return block;
}

// Fills the contents up to whole blocks with zero bytes, so the next header stands where a reader
// looks for it. "abc" takes 512 bytes, while 7168 bytes are 14 blocks already and stay as they
// are.
std::string data(std::string text) {
    text.resize(static_cast<size_t>(TarPadded(static_cast<int64_t>(text.size()))));
    return text;
}

}  // namespace

// The archives keep the name "a.tar" even when packed with gzip, zstd, xz or bzip2, so the packing
// has to be found from the contents. The three pax commands with -S cover different ways of
// storing the map of a file with holes.
TEST_F(Tar, ExtractsWhatTarAndBsdtarWrote) {
    makeSource();
    for (const char* command :
         {"tar --format=gnu -S -cf a.tar -C source .", "tar --format=pax -S -cf a.tar -C source .",
          "tar --format=pax -S --sparse-version=0.0 -czf a.tar -C source .",
          "tar --format=pax -S --sparse-version=0.1 --zstd -cf a.tar -C source .",
          "bsdtar --format=pax -cJf a.tar -C source .", "bsdtar --format=pax -cjf a.tar -C source ."}) {
        shell(command);
        emptyOut();
        EXPECT_EQ(run('x', folder / "a.tar"), ArcDone) << command;
        // The GNU format keeps whole seconds only, so nanoseconds are compared just for pax.
        const bool exact = std::string(command).find("=pax") != std::string::npos;
        EXPECT_EQ(treeOf(out, exact), treeOf(source, exact)) << command;
        EXPECT_EQ(run('t', folder / "a.tar"), ArcDone) << command;
    }
    // Looks at the last archive only, the one that bsdtar packed with bzip2. It holds 700,000
    // random bytes and a file of 3,000,000 bytes that are nearly all zeros.
    EXPECT_LT(fs::file_size(folder / "a.tar"), 3'000'000u);
}

// The other direction: the engine packs, and two independent programs extract. Each case joins one
// pair of settings with one kind of packing.
TEST_F(Tar, OthersReadWhatIsWritten) {
    makeSource();
    const std::tuple<int, int, TarArchiveKind> cases[] = {
        {0, 1, TarArchiveKind::Tar},   {1, 1, TarArchiveKind::TarGz},  {1, 0, TarArchiveKind::TarBz2},
        {1, 1, TarArchiveKind::TarXz}, {0, 1, TarArchiveKind::TarZst}, {0, 1, TarArchiveKind::TarLzma}};
    for (const auto& [form, extended, kind] : cases) {
        WriteProfileInt({"Tar32", "TarFomat"}, form);
        WriteProfileInt({"Tar32", "CreatePaxheaders"}, extended);
        const std::string archive = kind == TarArchiveKind::TarLzma ? "b.tlz" : "b.tar";  // it has no signature
        // The cases share the name "b.tar". Without this the next one would meet the archive of
        // the case before.
        fs::remove(folder / archive);
        ASSERT_EQ(run('a', folder / archive, everything(), kind), ArcDone) << archive << static_cast<int>(kind);
        for (const char* tool : {"tar", "bsdtar"}) {
            emptyOut();
            shell(std::string(tool) + " -C out -xpf " + archive);
            // Fractions of a second are stored only when both settings are on; with one of them
            // off, the times are compared in seconds.
            const bool exact = form && extended;
            EXPECT_EQ(treeOf(out, exact), treeOf(source, exact)) << tool << static_cast<int>(kind);
        }
    }
    // "b.tar" is still there from the zst case, and packing onto it is refused.
    EXPECT_EQ(run('a', folder / "b.tar", everything()), ArcImpossible);
}

TEST_F(Tar, ArePackedAndExtractedWhereNoMoreThreadsCanBeMade) {
    makeSource();
    // Declared after makeSource(), which starts programs through the shell. What follows needs
    // only the engine and calls of the file system.
    const NoMoreThreads limit;
    for (const TarArchiveKind kind : {TarArchiveKind::TarBz2, TarArchiveKind::TarZst}) {
        fs::remove(folder / "a.tar");
        emptyOut();
        ASSERT_EQ(run('a', folder / "a.tar", everything(), kind), ArcDone) << static_cast<int>(kind);
        EXPECT_EQ(run('x', folder / "a.tar"), ArcDone) << static_cast<int>(kind);
        EXPECT_EQ(treeOf(out, false), treeOf(source, false)) << static_cast<int>(kind);
    }
}

// Users of a company's directory have such numbers.
TEST_F(Tar, LargeNumbersOfOwnersAreStored) {
    // An owner field of 8 bytes holds 7 octal digits, at most 2,097,151, so both numbers need
    // another way of storing, in either format. The group, 4,294,967,294, also does not fit a
    // signed number of 32 bits.
    for (const int form : {0, 1}) {
        WriteProfileInt({"Tar32", "TarFomat"}, form);
        TextSink archive;
        // The writer is used alone here, without a command, and its output is collected in memory.
        // finish() is called only when the header was written.
        TarWriter writer(archive);
        ASSERT_TRUE(writer.header({.name = "a", .user = 1'234'567'890, .group = 4'294'967'294}) && writer.finish());
        std::ofstream(folder / "a.tar", std::ios::binary) << archive.text;
        shell("tar --numeric-owner -tvf a.tar | grep -q ' 1234567890/4294967294 '");
    }
}

// One archive made by hand with many header types in a row. An error in the length of one entry
// would shift those behind it, so the later checks cover the earlier entries as well.
TEST_F(Tar, ReadsHeadersOfAllKinds) {
    // The long name exceeds the link field of 100 bytes. The old one is in code page 932, which is
    // why that page is set below before the archive is listed.
    const std::string longName(150, 'l'), old = EncodeText("表.txt", 932);
    // GNU tar keeps the names of all files in a folder for its next backup.
    const std::string folderRecords = PaxRecord("GNU.dumpdir", std::string(2 << 20, 'Y')) + PaxRecord("path", "full/");
    WriteProfileInt({"Tar32", "CodePage"}, 932);
    // The sizes are counted by hand: "13 mtime=1.5" and its line break are 13 bytes, and the long
    // link has 150 letters and a final zero. "hard" claims 700 bytes but has none behind it, as a
    // hard link brings no data; skipping them would jump over the next headers. The extended
    // header of size 0 changes nothing for the entry after it.
    std::ofstream(folder / "a.tar", std::ios::binary)
        << header('g', "global", 13) << data(PaxRecord("mtime", "1.5")) << header('7', "contiguous", 3) << data("abc")
        << header('D', "dump/", 4) << data("data") << header('3', "device", 0) << header('K', "././@LongLink", 151)
        << data(longName) << header('2', "link", 0, "cut") << header('1', "hard", 700, "contiguous")
        << header('x', "PaxHeader", 0) << header('0', old, 1) << data("x") << header('0', "./a//b", 0)
        << header('A', "listed", 5) << data("0 acl") << header('E', "/dev/null", 4) << data("attr")
        << header('0', "/dev/null", 4) << data("data") << header('0', "listed", 3) << data("abc")
        << header('0', "x/.DS_Store", 0) << header('0', "x/._y", 4) << data(std::string("\0\5\x16\7", 4))
        << header('0', "x/._own", 3) << data("abc") << header('0', "./", 0)
        << header('x', "PaxHeader", static_cast<int64_t>(folderRecords.size())) << data(folderRecords)
        << header('5', "cut/", 0);
    const auto entries = list(folder / "a.tar");
    ASSERT_EQ(entries.size(), 9u) << "without what is for macOS only";
    // The path stands behind a record of 2 MiB, so it is found only if the large value is passed
    // over and the records after it are read. The slash at the end is not part of the listed name.
    EXPECT_TRUE(entries.contains("full"));
    EXPECT_EQ(entries.at("listed").facts.size, 3) << "what describes it is no entry";
    EXPECT_EQ(entries.at("contiguous").facts.size, 3);
    // The 1.5 seconds come from the global header and take the place of the 1,700,000,000 in the
    // entry's own header. Times are in nanoseconds.
    EXPECT_EQ(entries.at("contiguous").facts.writeTime, 1'500'000'000);
    EXPECT_EQ(entries.at("contiguous").method, "tar POSIX");
    EXPECT_TRUE(entries.at("dump").facts.kind & EntryFolder);
    // The long target replaces the "cut" that stands in the link's own header.
    EXPECT_EQ(entries.at("link").link, longName);
    EXPECT_EQ(entries.at("hard").link, "contiguous");
    EXPECT_EQ(entries.at("表.txt").facts.size, 1);
    // The path "./a//b" is brought into its plain form.
    EXPECT_TRUE(entries.contains("a/b"));
}

// Listing a packed archive leaves its decoded form behind for the extraction that often follows.
// The test looks for it before and after listing, after the archive was replaced and after it was
// dropped by name.
TEST_F(Tar, DecodesAListedArchiveOnlyOnce) {
    makeSource();
    shell("tar -czf a.tgz -C source big");
    std::error_code reason;
    // Probes the file anew each time, so the look-up is made with its present state and not with
    // that of an earlier call.
    const auto isKept = [&] {
        return FindKnownTar(probeArchive(folder / "a.tgz", ProbeDepth::Full, reason)).decoded != nullptr;
    };
    EXPECT_FALSE(isKept());
    list(folder / "a.tgz");
    EXPECT_TRUE(isKept());
    emptyOut();
    EXPECT_EQ(run('x', folder / "a.tgz", {{"big"}}), ArcDone);
    EXPECT_EQ(contentsOf(out / "big"), contentsOf(source / "big"));

    shell("tar -czf a.tgz -C source empty");  // another state of the archive
    // The path is the same, but the file behind it is not. Using the kept data now would show the
    // entries of the old archive.
    EXPECT_FALSE(isKept());
    EXPECT_TRUE(list(folder / "a.tgz").contains("empty"));
    EXPECT_TRUE(isKept());
    ForgetTar(folder / "a.tgz");
    EXPECT_FALSE(isKept());
}

// A hard link in a tar archive holds only the name of another entry. When that entry is not among
// the wanted names, its contents have to be fetched for the link all the same, and from the right
// copy if there are several.
TEST_F(Tar, ALinkAloneGetsTheContents) {
    makeSource();
    // "second" and "third-name" are stored as hard links to "big". ln -P links the symbolic link
    // itself, so "same-link" is a hard link to a symbolic link.
    shell(
        "cd source && ln big third-name && ln -s big link && ln -P link same-link"
        " && tar -czf ../a.tgz big link second third-name same-link empty");
    emptyOut();
    EXPECT_EQ(run('x', folder / "a.tgz", {{"second"}, {"third-name"}, {"same-link"}}), ArcDone);
    EXPECT_EQ(fs::read_symlink(out / "same-link"), "big");
    EXPECT_TRUE(contentsOf(out / "second") == contentsOf(source / "big"));
    // The first link gets the contents, and the next one must be linked to it. Two separate copies
    // would lose what the archive says about them.
    EXPECT_TRUE(fs::equivalent(out / "second", out / "third-name"));
    EXPECT_FALSE(fs::exists(out / "big"));

    // The archive now holds "second" twice: first as a link to "big", then as a file of its own.
    shell("cd source && tar -cf ../a.tar big second && rm second && echo newer > second && tar -rf ../a.tar second");
    emptyOut();
    EXPECT_EQ(run('x', folder / "a.tar", {{"second"}}), ArcDone);
    EXPECT_TRUE(contentsOf(out / "second") == "newer\n") << "a file has taken the link's place";

    // Writing through "third" changes "second" too, as they are one file. The archive then holds
    // both twice, each time the file and a link to it, so the contents must come from the second
    // copy of "second".
    shell(
        "cd source && ln -f second third && tar -cf ../a.tar second third && echo newest > third"
        " && tar -rf ../a.tar second third");
    emptyOut();
    EXPECT_EQ(run('x', folder / "a.tar", {{"third"}}), ArcDone);
    EXPECT_EQ(contentsOf(out / "third"), "newest\n") << "the link was added again with the file's new state";

    // "big" stands last and has 700,000 random bytes, so cutting off 61,440 bytes hits it and
    // leaves the two entries before it whole.
    shell("tar -cf a.tar -C source second third big && truncate -s -60K a.tar");
    emptyOut();
    EXPECT_EQ(run('x', folder / "a.tar", {{"third"}}), ArcDamaged);
    EXPECT_EQ(contentsOf(out / "third"), "newest\n") << "the archive was cut behind it";
}

// The archive has one file with four names. In the output "b" and "c" are missing, and "a" is
// another file by now. Under Skip, linking "b" to the present "a" would give it the changed text,
// so it needs the contents from the archive.
TEST_F(Tar, ADeletedNameComesBackWhileTheChangedFileStays) {
    shell("cd source && echo text > a && ln a b && ln a c && ln a d && tar czf ../a.tgz a b c d");
    // The new "a" is moved into place. Writing into the old one would have changed "d" as well,
    // which still shares its contents.
    shell("mkdir out && tar xzf a.tgz -C out && rm out/b out/c && echo changed > out/new && mv out/new out/a");
    ArcCommand command{.type = ArchiveTypeCode::Tar, .letter = 'x', .archive = folder / "a.tgz", .outputFolder = out};
    command.overwrite = Overwrite::Skip;
    EXPECT_EQ(runCommand(command, nullptr, result), ArcDone);
    EXPECT_EQ(contentsOf(out / "a"), "changed\n");
    EXPECT_EQ(contentsOf(out / "b"), "text\n");
    EXPECT_TRUE(fs::equivalent(out / "b", out / "c"));
}

// Covers an archive that is cut within "big", plain and packed, and one whose data are whole but
// whose checksum is wrong.
TEST_F(Tar, DamageIsToldAndLeavesNoHalfFiles) {
    makeSource();
    // The last 8 bytes of a gzip file are the checksum and the length, 4 bytes each. Writing 4
    // bytes there changes the sum and leaves the packed data alone.
    shell(
        "tar -cf a.tar -C source empty big && head -c 300000 a.tar > cut.tar && gzip -k a.tar"
        " && head -c 300000 a.tar.gz > cut.tgz && cp a.tar.gz sum.tgz"
        " && printf xxxx | dd of=sum.tgz bs=1 seek=$(($(stat -c %s sum.tgz) - 8)) conv=notrunc 2>/dev/null");
    for (const char* name : {"cut.tar", "cut.tgz"}) {
        emptyOut();
        EXPECT_EQ(run('x', folder / name), ArcDamaged) << name;
        // Only "empty" is left. The part of "big" that was still readable must be gone.
        EXPECT_EQ(treeOf(out, false).size(), 1u) << name;
        ASSERT_EQ(result.failures.size(), 2u) << name;
        EXPECT_EQ(result.failures[0].path, "big") << name;
        // The header of "big" stands before the cut, so a listing names both entries and still
        // reports the damage.
        EXPECT_EQ(list(folder / name, ArcDamaged).size(), 2u) << name;
    }
    // This is the result of the last list() call, which has replaced that of the extraction.
    EXPECT_NE(result.failures.at(0).reason.find("ほかにも失われた項目"), std::string::npos) << "behind the cut";
    EXPECT_EQ(run('t', folder / "sum.tgz"), ArcDamaged);
    EXPECT_EQ(result.failures.at(0).reason, "CRC error!");
}

// How much is lost depends on the packing. By default bzip2 packs blocks of 900,000 bytes, so the
// whole archive of about 800,000 is one block and no file survives. With -1 the blocks have
// 100,000 bytes, and "a" is whole before the damaged one. For gzip and zstd only the checksum at
// the end is changed.
TEST_F(Tar, OfAFileAtTheDamageNothingIsKept) {
    shell(
        "cd source && for name in a b c d; do head -c 200000 /dev/urandom > $name; done && tar -cf ../a.tar a b c d"
        " && bzip2 -k ../a.tar && bzip2 -1 ../a.tar -c > ../small.tar.bz2");
    // A decoder that has lost its way goes on with nonsense until the check at the end, here from b's last bytes on.
    std::string nonsense = contentsOf(folder / "a.tar");
    // Header and padded contents of one file take 512 + 200,192 = 200,704 bytes, so the header of
    // "c" starts at 401,408. The 2000 bytes written around it from 400,408 on cover the end of
    // "b", the header of "c" and the start of its data. "d" stays whole and can be found again.
    const size_t header = TarPadded(200000) + TarBlockSize;
    nonsense.replace(2 * header - 1000, 2000, 2000, 'x');
    std::ofstream(folder / "b.tar", std::ios::binary) << nonsense;
    shell("gzip -k b.tar && zstd -q --check b.tar");
    struct Case {
        const char* name;
        int64_t wrongByte;  // from the end when negative
        std::string damaged, kept;
    };
    const Case cases[] = {{"a.tar.bz2", 400000, "", ""},
                          {"small.tar.bz2", 350000, "b", "a"},
                          {"b.tar.gz", -8, "b", "ad"},
                          {"b.tar.zst", -1, "b", "ad"}};
    for (const auto& [name, wrongByte, damaged, kept] : cases) {
        std::string bytes = contentsOf(folder / name);
        // Flips a single bit. A negative place counts from the end: -8 is the first byte of gzip's
        // checksum, -1 the last byte of zstd's.
        bytes[wrongByte < 0 ? bytes.size() - static_cast<size_t>(-wrongByte) : static_cast<size_t>(wrongByte)] ^= 1;
        std::ofstream(folder / name, std::ios::binary) << bytes;
        emptyOut();
        EXPECT_EQ(run('x', folder / name), ArcDamaged) << name;
        // With a single failure no file is expected to be named, as when the only block of bzip2
        // is lost.
        EXPECT_EQ(result.failures.size() > 1 ? result.failures[0].path : "", damaged) << name;
        std::string found;
        // The map is sorted by name, so the names found add up to a string such as "ad".
        for (const auto& [file, facts] : treeOf(out, false)) {
            found += file;
            EXPECT_TRUE(contentsOf(out / file) == contentsOf(source / file)) << name << " " << file;
        }
        EXPECT_EQ(found, kept) << name;
    }
}

// As a stick leaves it that was pulled out. Here the shortest code is that of a zero, as in most photos, so the rest of
// "b" comes out as zeros, and the end of an archive after it.
TEST_F(Tar, OfAFileWithALostTailNothingIsKept) {
    // The first tr keeps the 64 values from 0 to 63, and the second turns 1 to 7 into 0. Zero then
    // makes up 8 of 64 bytes and each other value 1 of 64, which gives zero the shortest code.
    shell(
        "cd source && for name in a b c; do tr -dc '\\000-\\077' < /dev/urandom | tr '\\001-\\007' '\\000'"
        " | head -c 200000 > $name; done && tar -czf ../a.tar.gz a b c");
    std::string bytes = contentsOf(folder / "a.tar.gz");
    // The three files are equally long, so the middle of the packed data lies within "b".
    std::fill(bytes.begin() + static_cast<ptrdiff_t>(bytes.size() / 2), bytes.end(), '\0');
    std::ofstream(folder / "a.tar.gz", std::ios::binary) << bytes;
    EXPECT_EQ(run('x', folder / "a.tar.gz"), ArcDamaged);
    // One failure is for "b", the other for what is lost behind it.
    ASSERT_EQ(result.failures.size(), 2u);
    EXPECT_EQ(result.failures[0].path, "b");
    EXPECT_EQ(treeOf(out, false).size(), 1u);
    EXPECT_TRUE(contentsOf(out / "a") == contentsOf(source / "a"));
}

// What cannot be compressed is stored as it is. A decoder then gives zeros up to the end of "b", too, but no end of an
// archive behind them.
TEST_F(Tar, ALastFileWithALostTailIsNamed) {
    constexpr size_t length = 200'000;
    // The generator has its fixed default seed, so each run packs the same bytes. The shift takes
    // the upper bits of each number.
    std::minstd_rand random;
    for (const char* name : {"a", "b"}) {
        std::string contents(length, 0);
        for (char& each : contents) each = static_cast<char>(random() >> 16);
        std::ofstream(source / name, std::ios::binary) << contents;
    }
    shell("cd source && tar -czf ../a.tar.gz a b");
    const std::string whole = contentsOf(folder / "a.tar.gz");
    // "a" and "b" share the packed file about equally, so 55, 75 and 99 percent cut "b" near its
    // beginning, in its second half and shortly before its end.
    for (const size_t percent : {55, 75, 99}) {
        const size_t kept = whole.size() * percent / 100;
        // The length stays that of the whole archive; only the contents behind the cut become
        // zeros. The size of the file therefore tells nothing.
        std::ofstream(folder / "a.tar.gz", std::ios::binary)
            << whole.substr(0, kept) << std::string(whole.size() - kept, '\0');
        emptyOut();
        EXPECT_EQ(run('x', folder / "a.tar.gz"), ArcDamaged) << percent;
        ASSERT_FALSE(result.failures.empty()) << percent;
        EXPECT_EQ(result.failures[0].path, "b") << percent;
        EXPECT_EQ(treeOf(out, false).size(), 1u) << percent;
    }
}

// Changed bytes come out of most decoders before the check that tells of them.
TEST_F(Tar, DamagedDataReplaceNoOlderFile) {
    // "a" is in the archive twice, so its final state is known only at the end. Its first copy
    // comes out of gzip before the damaged byte is reached, and yet it must not replace the older
    // file.
    shell(
        "cd source && for name in a b c; do head -c 200000 /dev/urandom > $name; done && tar -cf ../a.tar a b c a"
        " && cd .. && gzip -k a.tar && bzip2 -k a.tar && xz -k a.tar && zstd -q a.tar");
    for (const char* name : {"a.tar.gz", "a.tar.bz2", "a.tar.xz", "a.tar.zst"}) {
        const std::string whole = contentsOf(folder / name);
        // The undamaged round shows that the same archive does replace the three files. Without
        // it, a command that extracts nothing would pass.
        for (const bool isDamaged : {true, false}) {
            std::string bytes = whole;
            if (isDamaged) bytes[whole.size() / 2] ^= 1;
            std::ofstream(folder / name, std::ios::binary) << bytes;
            emptyOut();
            for (const char* older : {"a", "b", "c"}) std::ofstream(out / older) << "older";
            EXPECT_EQ(run('x', folder / name), isDamaged ? ArcDamaged : ArcDone) << name;
            for (const char* older : {"a", "b", "c"}) {
                const std::string expected = isDamaged ? "older" : contentsOf(source / older);
                EXPECT_TRUE(contentsOf(out / older) == expected) << name << " " << older;
            }
            // No temporary file may be left beside the three.
            EXPECT_EQ(treeOf(out, false).size(), 3u) << name;
        }
    }
}

// "a", "b" and "c" take two blocks each, a header and the text, so the header of "b" is the third
// block. Losing it must not hide "c".
TEST_F(Tar, EntriesBehindADamagedPlaceComeOut) {
    shell("cd source && for name in a b c; do echo text > $name; done && tar -cf ../a.tar a b c && tar -cf ../d.tar a");
    const std::string whole = contentsOf(folder / "a.tar"), more = contentsOf(folder / "d.tar");
    std::string zeroed = whole, other = whole;
    // A block of zeros looks like the end of the archive, while a changed first letter only makes
    // the checksum wrong. The two are met in different ways, but both leave "a" and "c".
    zeroed.replace(2 * TarBlockSize, TarBlockSize, TarBlockSize, '\0');
    other[2 * TarBlockSize] = 'x';
    const struct {
        const char* what;
        std::string bytes;
        uint32_t files;
    } cases[] = {
        {"a header of zeros", zeroed, 2}, {"a wrong header", other, 2}, {"more behind the end", whole + more, 4}};
    for (const auto& [what, bytes, files] : cases) {
        std::ofstream(folder / "a.tar", std::ios::binary) << bytes;
        EXPECT_EQ(run('t', folder / "a.tar"), ArcDamaged) << what;
        EXPECT_EQ(result.files, files) << what;
        // In the first two cases "b" is gone together with its name. In the third nothing is
        // missing: the four files are those of the first archive and "a" from the one appended.
        const bool isAnyLost = files < 3;  // of which not even the name is known
        ASSERT_FALSE(result.failures.empty()) << what;
        EXPECT_EQ(result.failures.back().reason.find("名前のわからない項目") != std::string::npos, isAnyLost) << what;
    }
}

TEST_F(Tar, TheListThatPixzAppendsIsNoDamage) {
    shell("echo text > source/a && tar -cf a.tar -C source a");
    const std::string whole = contentsOf(folder / "a.tar");
    // With the mark of 8 bytes, 20 letters stay below one block of 512 bytes and 2000 reach over
    // several.
    for (const size_t length : {20, 2000}) {
        std::ofstream(folder / "a.tar", std::ios::binary)
            << whole << "\xA6L2.\xD6\x14\xAE\xDB" << std::string(length, 'n');
        shell("xz -kf a.tar");
        EXPECT_EQ(run('t', folder / "a.tar.xz"), ArcDone) << length;
        EXPECT_EQ(result.files, 1u) << length;
    }
}

// Both packers have "a.tlz". A member of lzip's is the same data without its header, between a mark and sums.
TEST_F(Tar, ReadsWhatLzipHasPacked) {
    constexpr char largestDictionary = 29;  // as a power of two
    constexpr size_t headerOfLzma = 13;
    // The plain archive has 10,240 bytes, so the parts have 6000 and 4240. The border lies in the
    // zeros at the end, and the archive is complete only when both members are decoded.
    shell("echo text > source/a && tar -cf a.tar -C source a && split -b 6000 a.tar part && xz -k --format=lzma part*");
    std::string archive;
    for (const char* part : {"partaa", "partab"}) {  // as several threads pack it
        const std::string plain = contentsOf(folder / part);
        ByteWriter member;
        member.text("LZIP\1").u8(largestDictionary);
        member.text(contentsOf(folder / (std::string(part) + ".lzma")).substr(headerOfLzma));
        // The checksum and the length are those of the unpacked part, not of the packed data.
        member.u32(Crc32(0, plain)).u64(plain.size());
        // The last number is the size of the whole member and counts itself, hence the 8 bytes
        // added to what is there so far.
        archive += member.u64(member.bytes.size() + sizeof(uint64_t)).bytes;
    }
    std::ofstream(folder / "a.tlz", std::ios::binary) << archive;
    EXPECT_EQ(run('x', folder / "a.tlz"), ArcDone);
    EXPECT_EQ(contentsOf(out / "a"), "text\n");
}

// A copy of a bad disk has zeros where a sector could not be read.
TEST_F(Tar, ALostLongNameIsDamage) {
    const std::string name(150, 'n');
    for (const char* form : {"gnu", "pax"}) {
        shell("touch source/" + name + " && tar --format=" + form + " -cf a.tar -C source " + name);
        std::string bytes = contentsOf(folder / "a.tar");
        // A header's name field holds 100 bytes, so the 150 letters are found first in the data
        // that carry the long name. Dividing and multiplying goes back to the start of the block:
        // a find at 521 gives 512.
        const size_t place = bytes.find(name) / TarBlockSize * TarBlockSize;
        bytes.replace(place, TarBlockSize, TarBlockSize, '\0');
        std::ofstream(folder / "a.tar", std::ios::binary) << bytes;
        // With the name's block gone, the entry could at best appear under a shortened name. Such
        // a result must not pass as whole.
        EXPECT_EQ(run('t', folder / "a.tar"), ArcDamaged) << form;
    }
}

TEST_F(Tar, AnEndBehindAnEntryIsToldUnlessItIsProved) {
    // The archive breaks off right behind its only entry, without the two blocks of zeros that end
    // a tar archive.
    std::ofstream(folder / "a.tar", std::ios::binary) << header('0', "a", 3) << data("abc");
    shell("gzip -k a.tar");
    // A test reports the missing end, while an extraction has written everything it could find and
    // succeeds. For gzip the checksum proves that no more was packed, so the test succeeds as
    // well.
    EXPECT_EQ(run('t', folder / "a.tar"), ArcEndMarkMissing);
    EXPECT_EQ(run('x', folder / "a.tar"), ArcDone);
    EXPECT_EQ(run('t', folder / "a.tar.gz"), ArcDone);
    // The file grows by zeros. Up to 1 MiB they pass for an end, but with 2 MiB the test says that
    // the end mark is missing.
    for (const auto& [size, code] : {std::pair(1 << 20, ArcDone), {2 << 20, ArcEndMarkMissing}}) {
        std::filesystem::resize_file(folder / "a.tar", size);  // as a download that has come in part
        EXPECT_EQ(run('t', folder / "a.tar"), code) << size;
    }
}

// A download that got its full size first and then broke off within "b".
TEST_F(Tar, AFileThatGoesOverIntoALongTailOfZerosIsNamed) {
    constexpr int length = 4 * TarBlockSize;
    // "b" announces 2048 bytes, but only the first block has anything in it. The rest of its
    // contents and the end are zeros added by the resizing.
    std::ofstream(folder / "a.tar") << header('0', "a", 3) << data("abc") << header('0', "b", length) << data("abc");
    constexpr int wholeDisk = 2 << 20, usualRecord = 20 * TarBlockSize;
    std::filesystem::resize_file(folder / "a.tar", wholeDisk + usualRecord);
    for (const char letter : {'t', 'x'}) {
        EXPECT_EQ(run(letter, folder / "a.tar"), ArcDamaged) << letter;
        ASSERT_EQ(result.failures.size(), 2u) << letter;
        EXPECT_EQ(result.failures[0].path, "b") << letter;
    }
    // Unlike a file that is cut short, "b" is kept here although it is reported.
    EXPECT_EQ(treeOf(out, false).size(), 2u) << "the zeros may be its own";
    std::filesystem::resize_file(folder / "a.tar", wholeDisk);
    emptyOut();
    // Exactly 2 MiB are accepted, and 10,240 bytes more are not, with the same entries in front.
    EXPECT_EQ(run('x', folder / "a.tar"), ArcDone) << "an image on a tape with long records";
}

// As after a crash, or on a stick that was pulled out too early.
TEST_F(Tar, AFileOfZerosHasLostItsContents) {
    // GNU tar writes one record of 10,240 zeros for an archive without files, so that length is a
    // valid empty archive. Twice as much is already reported. The two .lzma names go through a
    // decoder, which must not take the zeros for packed data.
    constexpr int emptyArchive = 10240;
    const std::tuple<const char*, int, int> cases[] = {{"empty.tar", emptyArchive, ArcDone},
                                                       {"small.tar", 2 * emptyArchive, ArcDamaged},
                                                       {"large.tar", 2 << 20, ArcDamaged},
                                                       {"a.tar.lzma", 5000, ArcDamaged},
                                                       {"a.lzma", 5000, ArcDamaged}};
    for (const auto& [name, size, code] : cases) {
        std::ofstream(folder / name) << std::string(size, '\0');
        EXPECT_EQ(run('t', folder / name), code) << name;
        EXPECT_EQ(run('x', folder / name), code) << name;
    }
}

// "tar ... | gzip > a.tar.gz" leaves it when there is no such folder.
TEST_F(Tar, APackedArchiveOfNoBytesIsDamaged) {
    // The packed files are valid in themselves, but a tar archive has at least its end blocks, so
    // nothing at all inside is damage.
    for (const auto& [packer, name] :
         {std::pair("gzip", "a.tgz"), {"bzip2", "a.tar.bz2"}, {"xz", "a.tar.xz"}, {"zstd", "a.tar.zst"}}) {
        shell(std::string(packer) + " < /dev/null > " + name);
        EXPECT_EQ(run('t', folder / name), ArcDamaged) << name;
        EXPECT_EQ(run('x', folder / name), ArcDamaged) << name;
    }
    // Without "tar" in its name this is just a packed empty file, and that is fine.
    shell("gzip < /dev/null > a.gz");
    EXPECT_EQ(run('t', folder / "a.gz"), ArcDone);
}

TEST_F(Tar, WhatFollowsASoundArchiveIsCalledThat) {
    // Whose archive it is, and when it was made, decide where the packed data end within a byte.
    const std::string pack = "tar --owner=root:0 --group=root:0 --mtime=@0 -cf";
    shell("cd source && echo 1 > a && echo 2 > b && " + pack + " ../a.tar a && " + pack + " ../b.tar b");
    // In the joined cases the second archive is extracted too. In the others what follows is no
    // archive, so "b" does not exist and reads as "".
    const std::pair<const char*, const char*> cases[] = {
        {"joined.tar", "cat a.tar b.tar"},
        {"longer.tar", "cat a.tar; echo more"},
        {"joined.tar.gz", "cat a.tar b.tar | gzip"},
        {"filled.tar.Z", "compress -c a.tar; printf '\\032\\032\\032'"},
        {"longer.tar.Z", "compress -c a.tar; seq 2000"}};
    for (const auto& [name, command] : cases) {
        shell("(" + std::string(command) + ") > " + name);
        emptyOut();
        EXPECT_EQ(run('x', folder / name), ArcDamaged) << name;
        EXPECT_EQ(contentsOf(out / "a"), "1\n") << name;
        EXPECT_EQ(contentsOf(out / "b"), std::string_view(name).starts_with("joined") ? "2\n" : "") << name;
        // One failure about the whole archive, in words that say that something stands behind its
        // end.
        ASSERT_EQ(result.failures.size(), 1u) << name;
        EXPECT_NE(result.failures[0].reason.find("終わりの後ろ"), std::string::npos) << result.failures[0].reason;
    }
    // The 20 bytes cut off are gzip's last 8 and some packed data before them. The message about
    // bytes behind the end would mislead here, so the last failure must not contain it.
    shell("cat a.tar b.tar | gzip | head -c -20 > cut.tar.gz");
    EXPECT_EQ(run('t', folder / "cut.tar.gz"), ArcDamaged);
    EXPECT_EQ(result.failures.back().reason.find("終わりの後ろ"), std::string::npos) << "something is missing";
}

// The decoder takes a lost sector for data, and what stood behind it for a part of the file.
TEST_F(Tar, ALostSectorOfTheCompressFormatIsToldByAnOddLength) {
    shell(
        "seq 30000 > source/a && echo 2 > source/b && cd source && "
        "tar --owner=root:0 --group=root:0 --mode=644 --mtime=@0 -cf ../a.tar a b && compress -c ../a.tar > "
        "../a.tar.Z");
    EXPECT_EQ(run('x', folder / "a.tar.Z"), ArcDone);
    // Rounds the size up to a multiple of 512, which adds zeros only behind the packed data.
    shell("cp a.tar.Z filled.tar.Z && truncate -s %512 filled.tar.Z");
    EXPECT_EQ(run('t', folder / "filled.tar.Z"), ArcDone) << "zeros only fill it up";
    // Overwrites the 512 bytes from 20,480 on, which belong to "a", as it is packed first. "a" was
    // extracted above and is now given other contents, to see whether the damaged one replaces it.
    shell("dd if=/dev/zero of=a.tar.Z bs=512 seek=40 count=1 conv=notrunc status=none; echo older > out/a");
    for (const char letter : {'t', 'x'}) {
        EXPECT_EQ(run(letter, folder / "a.tar.Z"), ArcDamaged);
        ASSERT_FALSE(result.failures.empty());
        EXPECT_EQ(result.failures[0].path, "a");
    }
    EXPECT_EQ(contentsOf(out / "a"), "older\n");
}

TEST_F(Tar, AFileThatCannotBeReadHasNotChanged) {
    shell("head -c 3000000 /dev/urandom >source/big");
    // Must run before the calls are refused: what the engine loads at its first command would
    // otherwise fail with them.
    ASSERT_EQ(run('a', folder / "before.tar", {{"big"}}), ArcDone);  // reads the settings
    for (const TarArchiveKind kind : {TarArchiveKind::Tar, TarArchiveKind::Gz}) {
        // Reads fail with an input error only while the lambda runs. The reason must be the
        // system's own text for that error and not a claim that the file changed while it was
        // packed.
        RunWithRefusedCall(SYS_pread64, EIO, [&] { run('a', folder / "a.packed", {{"big"}}, kind); });
        ASSERT_EQ(result.failures.size(), 1u);
        EXPECT_EQ(result.failures[0].reason, SystemErrorText(std::make_error_code(std::errc::io_error)));
        fs::remove(folder / "a.packed");
    }
    // "empty" needs no read of its contents and gets into the archive. "big" must leave nothing
    // there, so extracting succeeds without it.
    shell("touch source/empty");
    RunWithRefusedCall(SYS_pread64, EIO, [&] { run('a', folder / "a.tar", {{"big"}, {"empty"}}); });
    EXPECT_EQ(run('x', folder / "a.tar"), ArcDone);
    EXPECT_TRUE(fs::exists(out / "empty"));
    EXPECT_FALSE(fs::exists(out / "big")) << "it would be zeros";
}

// As Java's build tool once wrote them.
TEST_F(Tar, WhatIsLeftOfTheRecordBeforeIsNoDamage) {
    constexpr size_t recordSize = 20 * TarBlockSize;
    std::string bytes = header('0', "a", 7168) + data(std::string(7168, 'a')) + header('0', "b", 3000) +
                        data(std::string(3000, 'b')) + std::string(2 * TarBlockSize, '\0');
    // The entries and the end blocks take 7680 + 3584 + 1024 = 12,288 bytes, which is 2048 into
    // the second record. The missing 8192 bytes are copied from 2048 on, so each byte equals the
    // one 10,240 before it.
    bytes += bytes.substr(bytes.size() - recordSize, recordSize - bytes.size() % recordSize);
    // The whole case has to come first, because the changed byte stays changed. Both entries are
    // found either way; only the verdict differs.
    for (const bool isWhole : {true, false}) {
        if (!isWhole) bytes[bytes.size() - 1] ^= 1;  // then it may be anything
        std::ofstream(folder / "a.tar", std::ios::binary) << bytes;
        shell("gzip -kf a.tar");
        for (const char* name : {"a.tar", "a.tar.gz"}) {
            EXPECT_EQ(run('t', folder / name), isWhole ? ArcDone : ArcDamaged) << name;
            EXPECT_EQ(result.files, 2u) << name;
        }
    }
}

// "b" and "z" are pipes and are not created, but each is named in the failures and in the log.
// Extraction goes on behind them, so "a" and "c" come out.
TEST_F(Tar, DevicesAndPipesAreNamedAsLeftOut) {
    shell("touch source/a source/c && mkfifo source/b source/z && tar -cf a.tar -C source a b c z");
    EXPECT_EQ(run('x', folder / "a.tar"), ArcSomeFailed);
    EXPECT_EQ(treeOf(out, false).size(), 2u);
    ASSERT_EQ(result.failures.size(), 2u);
    for (const ArcFailure& failure : result.failures)
        EXPECT_NE(result.log.find("\nSkipping    " + failure.path + "  ("), std::string::npos) << result.log;
    EXPECT_EQ(result.failures[0].path + result.failures[1].path, "bz");
    EXPECT_EQ(run('x', folder / "a.tar", {{"c"}}), ArcDone) << "they were not asked for";
    // A test creates nothing, so there is nothing to leave out.
    EXPECT_EQ(run('t', folder / "a.tar"), ArcDone);
}

// tar -r and -u update an archive by adding to its end.
TEST_F(Tar, TheLaterCopyOfAPathIsItsNewerState) {
    // Builds three states in one archive. "file" holds 1, then 22, then 333, "link" changes its
    // target, "was/file" turns from a file into a folder, and "closed" gets another mode. "twin"
    // was linked to the first "file" only, so it keeps 1. What GNU tar extracts serves as the
    // model.
    shell(
        "cd source && echo 1 > file && ln file twin && ln -s file link && mkdir -p was/folder && echo 1 > was/file"
        " && mkdir -m 700 closed && tar -cf ../a.tar file twin link was closed"
        " && rm file was/file && echo 22 > file && ln -sfn twin link && mkdir was/file && echo 3 > was/file/in"
        " && chmod 755 closed && tar -rf ../a.tar file link was closed && echo 333 > file && tar -rf ../a.tar file"
        " && mkdir ../expected && tar -xf ../a.tar -C ../expected");
    ArcCommand command{.type = ArchiveTypeCode::Tar, .letter = 'x', .archive = folder / "a.tar", .outputFolder = out};
    // `out` is empty each time, so the rule has nothing to decide. Copies within one archive must
    // cause no question, no skipping and no numbered name.
    for (const Overwrite rule : {Overwrite::Ask, Overwrite::Skip, Overwrite::Rename, Overwrite::All}) {
        emptyOut();
        command.overwrite = rule;
        result = {};
        EXPECT_EQ(runCommand(command, nullptr, result), ArcDone);
        EXPECT_TRUE(result.failures.empty()) << result.failures[0].path << result.failures[0].reason;
        EXPECT_EQ(treeOf(out, false), treeOf(folder / "expected", false));
        EXPECT_EQ(contentsOf(out / "file") + contentsOf(out / "twin"), "333\n1\n");
        // These are "file", "twin", "link" and "was/file/in", counted once however many copies
        // there are.
        EXPECT_EQ(result.files, 4u);
    }
    // "late" is stored first with its contents and then again as a link to "file", which is not
    // asked for in the next call.
    shell("ln source/file source/late && tar -rf a.tar -C source late && tar -rf a.tar -C source file late");
    emptyOut();
    EXPECT_EQ(run('x', folder / "a.tar", {{"late"}}), ArcDone) << "a name alone gets what the file was then";
    EXPECT_EQ(contentsOf(out / "late"), "333\n");
    // What was there before is judged by the rule, also for the later copies.
    for (const auto& [rule, file, other] :
         {std::tuple(Overwrite::Skip, "mine", ""), {Overwrite::Rename, "mine", "333\n"}}) {
        emptyOut();
        std::ofstream(out / "file") << "mine";
        command.overwrite = rule;
        runCommand(command, nullptr, result);
        EXPECT_EQ(contentsOf(out / "file"), file);
        EXPECT_EQ(contentsOf(out / "file (1)"), other);
    }
}

// Here two different entries end up with one output name. Taking the second for a newer state of
// the first would silently drop a file, so it counts as a conflict: a failure, or a number behind
// the name under Rename.
TEST_F(Tar, NamesThatReadAlikeAreNoStatesOfOneFile) {
    // "ア" in UTF-8 and in Shift_JIS, and two links that meet when the folders are left out.
    shell(R"x(cd source && mkdir 1 2 && echo 1 > "$(printf '\343\202\242')" && echo 22 > "$(printf '\203\101')")x"
          " && ln -s one 1/link && ln -s two 2/link && tar -cf ../a.tar --sort=name *");
    ArcCommand command{.type = ArchiveTypeCode::Tar, .letter = 'x', .archive = folder / "a.tar", .outputFolder = out};
    // Leaves the folders out, so that "1/link" and "2/link" both become "link".
    command.switches = {"-j"};
    EXPECT_EQ(runCommand(command, nullptr, result), ArcSomeFailed);
    EXPECT_EQ(result.failures.size(), 2u);
    EXPECT_EQ(contentsOf(out / "ア"), "22\n") << "the first one in the archive";
    emptyOut();
    command.overwrite = Overwrite::Rename;
    result = {};
    EXPECT_EQ(runCommand(command, nullptr, result), ArcDone);
    EXPECT_EQ(contentsOf(out / "ア") + contentsOf(out / "ア (1)"), "22\n1\n");
    EXPECT_EQ(fs::read_symlink(out / "link").string() + fs::read_symlink(out / "link (1)").string(), "onetwo");
}

// GNU tar reads this one as it is read here.
TEST_F(Tar, FilesWithHolesFromStarComeOut) {
    constexpr int64_t size = 500'000, step = 8192;
    // Four pairs of 24 bytes reach from 356 to 452, just where the field for the real size begins.
    // In a block of its own the map has room for 21 pairs, 504 bytes.
    constexpr size_t mapAt = 356, moreAt = 355, sizeAt = 452, pairWidth = 24, blockPairs = 21;
    // Returns the archive and fills `whole` with the contents to expect, zeros with stretches of
    // letters in them. At least one stretch is needed, as the letter is taken from the end of
    // `contents`.
    const auto make = [&](size_t stretches, size_t pairsInHeader, std::string& whole) {
        std::string block = header('S', "holes", 0), maps, contents;
        // Fills the end of the block: two times of 12 bytes, 8 zero bytes and "tar" with its zero,
        // which then stands at 508 as star puts it. The length is given because of the zero bytes
        // inside.
        block.replace(476, 36, std::string("00000000001 00000000001 \0\0\0\0\0\0\0\0tar\0", 36));
        whole.assign(size, '\0');
        for (size_t i = 0; i <= stretches; ++i) {  // the last one is empty and ends the file
            const size_t place = i < stretches ? step * (i + 1) : size, length = i < stretches ? TarBlockSize : 0;
            // The pair's number among those outside the header. With 4 in the header, pair 4 gets
            // 0 and opens the first map block, and pair 25 gets 21 and opens the second.
            const size_t number = i - std::min(i, pairsInHeader);
            if (i >= pairsInHeader && number % blockPairs == 0) maps.append(TarBlockSize, '\0');
            std::string& map = i < pairsInHeader ? block : maps;
            const size_t at = i < pairsInHeader ? mapAt + pairWidth * i
                                                : maps.size() - TarBlockSize + pairWidth * (number % blockPairs);
            WriteTarNumber(map, at, 12, static_cast<int64_t>(place));
            WriteTarNumber(map, at + 12, 12, static_cast<int64_t>(length));
            contents.append(length, static_cast<char>('a' + i % 26));
            whole.replace(place, length, length, contents.back());
        }
        // Byte 504 of a map block tells that another follows. The loop starts at the second block
        // and marks the one before it, so the last stays unmarked. With two blocks only byte 504
        // is set.
        for (size_t at = TarBlockSize; at < maps.size(); at += TarBlockSize) maps[at - 8] = 1;
        // With no pair in the header this stays 0 even though map blocks follow, so a reader
        // cannot rely on this byte alone.
        block[moreAt] = pairsInHeader && !maps.empty();
        WriteTarNumber(block, sizeAt, 12, size);
        // The size in the header counts what is stored, the map blocks and the stretches. For 40
        // stretches with no pair in the header that is 1024 + 20,480 = 21,504, while the file
        // itself has 500,000 bytes.
        WriteTarNumber(block, 124, 12, static_cast<int64_t>(maps.size() + contents.size()));
        // header() has already stored a sum, which no longer fits the changed block. It is blanked
        // and worked out anew.
        block.replace(148, 8, 8, ' ');
        WriteTarNumber(block, 148, 7, TarHeaderChecksum(block));
        return block + maps + contents + header('0', "after", 3) + data("abc") + std::string(1024, '\0');
    };
    // The cases need no map block, two after a full header, one with an empty header and two with
    // an empty header.
    for (const auto& [stretches, inHeader] : {std::pair(3u, 4u), {40u, 4u}, {3u, 0u}, {40u, 0u}}) {
        SCOPED_TRACE(std::to_string(stretches) + " " + std::to_string(inHeader));
        std::string whole;
        std::ofstream(folder / "a.tar", std::ios::binary) << make(stretches, inHeader, whole);
        emptyOut();
        EXPECT_EQ(run('x', folder / "a.tar"), ArcDone);
        EXPECT_TRUE(contentsOf(out / "holes") == whole);
        EXPECT_EQ(contentsOf(out / "after"), "abc");
        emptyOut();
        shell("tar -xf a.tar -C out");
        EXPECT_TRUE(contentsOf(out / "holes") == whole) << "the archive itself is wrong";
    }
    // A map that claims to be longer than the file costs no more than that file.
    std::string whole, lying = make(40, 0, whole);
    // The entry now claims to have no stored bytes, although its map should follow.
    WriteTarNumber(lying, 124, 12, 0);
    lying.replace(148, 8, 8, ' ');
    // Only the first block goes into the sum, as `lying` holds the whole archive.
    WriteTarNumber(lying, 148, 7, TarHeaderChecksum(lying.substr(0, TarBlockSize)));
    std::ofstream(folder / "a.tar", std::ios::binary) << lying;
    emptyOut();
    EXPECT_EQ(run('x', folder / "a.tar"), ArcDamaged);
    EXPECT_EQ(contentsOf(out / "after"), "abc");
    // Star has more forms than this one.
    std::ofstream(folder / "a.tar", std::ios::binary) << header('S', "other", 512) << data("x") << std::string(1024, 0);
    emptyOut();
    // The type is the same, but neither star's mark nor a map is there. The entry must be refused
    // and not written with wrong contents.
    EXPECT_NE(run('x', folder / "a.tar"), ArcDone);
    EXPECT_FALSE(fs::exists(out / "other"));
}

TEST_F(Tar, PiecesOfASetOfVolumesAreCalledThat) {
    // A volume holds 100 KiB, so the 150,000 bytes go over from the first into the second. The
    // first names the file and lacks its end, which makes it damaged; the second fails altogether.
    shell("head -c 150000 /dev/urandom > source/big && tar -c -M -L 100 -f 1.tar -f 2.tar -C source big");
    // The second one has no beginning of a file, so nothing can be listed.
    for (const auto& [piece, code] : {std::pair("1.tar", ArcDamaged), std::pair("2.tar", ArcFailed)}) {
        list(folder / piece, code);
        ASSERT_FALSE(result.failures.empty());
        EXPECT_NE(result.failures[0].reason.find("マルチボリューム書庫の一部"), std::string::npos) << piece;
    }
}

TEST_F(Tar, StoppedAtTheLastMomentMakesNoArchive) {
    shell("seq 1 20000 >source/numbers");
    for (const TarArchiveKind kind : {TarArchiveKind::Tar, TarArchiveKind::TarGz, TarArchiveKind::TarXz}) {
        ArcCommand command{.type = ArchiveTypeCode::Tar, .tarKind = kind, .letter = 'a', .archive = folder / "a.tar"};
        command.names = {{"numbers"}};
        command.baseFolder = source;
        // Shared by the two callbacks, which can capture nothing and get it as `owner`.
        uint64_t whole = 0;
        ZelborHost host{.size = sizeof host, .owner = &whole};
        // Remembers the total that is announced at the start, so that the last report of progress
        // can be recognised.
        host.started = [](void* owner, char, uint64_t bytes, uint32_t) {
            *static_cast<uint64_t*>(owner) = bytes;
            return 0;
        };
        // Stops the command when the position reaches that total, after all input was read but
        // before the archive is finished.
        host.position = [](void* owner, uint64_t bytes) { return bytes == *static_cast<uint64_t*>(owner) ? -1 : 0; };
        EXPECT_EQ(runCommand(command, &host, result), ArcCancelled);
        EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1) << "only the source folder";
    }
}

// These kinds hold one file without any tar around it. Only gzip stores the file's name; for the
// others it is the archive's name without its ending.
TEST_F(Tar, SinglePackedFiles) {
    makeSource();
    const std::string big = contentsOf(source / "big");
    const std::tuple<TarArchiveKind, const char*, const char*> cases[] = {{TarArchiveKind::Gz, "x.gz", "big"},
                                                                          {TarArchiveKind::Bz2, "x.bz2", "x"},
                                                                          {TarArchiveKind::Xz, "x.xz", "x"},
                                                                          {TarArchiveKind::Lzma, "x.lzma", "x"},
                                                                          {TarArchiveKind::Zst, "x.zst", "x"}};
    for (const auto& [kind, archive, name] : cases) {
        ASSERT_EQ(run('a', folder / archive, {{"big"}}, kind), ArcDone) << archive;
        EXPECT_EQ(fs::status(folder / archive).permissions(), fs::status(source / "big").permissions()) << archive;
        const auto entries = list(folder / archive);
        ASSERT_TRUE(entries.contains(name)) << archive;
        // The bzip2 format does not tell the unpacked length, so the listing gives -1 for unknown.
        EXPECT_EQ(entries.at(name).facts.size, kind == TarArchiveKind::Bz2 ? -1 : 700'000) << archive;
        emptyOut();
        EXPECT_EQ(run('x', folder / archive), ArcDone) << archive;
        EXPECT_TRUE(contentsOf(out / name) == big) << archive;
        EXPECT_EQ(run('t', folder / archive), ArcDone) << archive;
    }
    // One byte is added behind the packed data. That is reported, but the file before it is kept.
    shell("cp x.gz more.gz && echo >> more.gz");  // the file itself is whole
    emptyOut();
    EXPECT_EQ(run('x', folder / "more.gz"), ArcDamaged);
    EXPECT_TRUE(contentsOf(out / "big") == big);
    EXPECT_EQ(run('a', folder / "link.gz", {{"long"}}, TarArchiveKind::Gz), ArcDone);  // what it leads to
    // A folder cannot be packed as a single file, and the failed try must leave no archive.
    EXPECT_EQ(run('a', folder / "y.gz", {{"d"}}, TarArchiveKind::Gz), ArcFailed);
    EXPECT_FALSE(fs::exists(folder / "y.gz"));

    // A stored name counts as a file's name and nothing else.
    std::string evil = contentsOf(folder / "x.gz");
    // The fixed part of a gzip header has 10 bytes, and the name follows up to a zero byte. It can
    // therefore be replaced by a longer one without changing anything else.
    evil.replace(10, 3, "../../evil");
    std::ofstream(folder / "x.gz", std::ios::binary) << evil;
    EXPECT_TRUE(list(folder / "x.gz").contains("evil"));

    shell("tar -czf logs.tgz -C source big");
    // Now the tar archive inside is shown as the one entry instead of its contents, under the name
    // taken from "logs.tgz".
    WriteProfileInt({"Tar32", "ExtractTarInOneStep"}, 0);
    EXPECT_TRUE(list(folder / "logs.tgz").contains("logs.tar"));
}

// The ending alone suggests gzip. The plain name and the one with "tar" in it must both give a
// message that the file is not an archive.
TEST_F(Tar, TextThatIsOnlyNamedGzipIsNoArchive) {
    // Taken for a header, the text has a name.
    for (const char* name : {"a.csv.gz", "a.tar.gz"}) {
        std::ofstream(folder / name) << "KEY_CODE,NAME\n" << std::string(300, '1') << '\n';
        EXPECT_TRUE(list(folder / name, ArcFailed).empty()) << name;
        EXPECT_NE(run('x', folder / name), ArcDone) << name;
        ASSERT_FALSE(result.failures.empty()) << name;
        EXPECT_TRUE(result.failures[0].reason.starts_with(GetText(Str::NotRecognisedAsArchive))) << name;
    }
}

TEST_F(Tar, WhatCannotBeReadIsNamed) {
    makeSource();
    shell("mkfifo source/pipe");
    // The two readable files are packed although the others fail, and the listing shows just those
    // two.
    EXPECT_EQ(run('a', folder / "a.tar", {{"empty"}, {"missing"}, {"pipe"}, {"big"}}), ArcSomeFailed);
    EXPECT_EQ(result.failures.size(), 2u);
    EXPECT_EQ(list(folder / "a.tar").size(), 2u);
}

TEST(TarHeader, NumbersTimesAndRecords) {
    // The 8 bytes of the checksum field count as blanks: 8 * 32 = 256 for a block of zeros.
    EXPECT_EQ(TarHeaderChecksum(std::string(TarBlockSize, '\0')), 256u);
    // GNU's older mark has two blanks where POSIX has a zero byte and a version.
    EXPECT_FALSE(TarIsPosixMagic(std::string(257, '\0') + "ustar  "));
    EXPECT_TRUE(TarIsPosixMagic(header('0', "a", 0)));
    EXPECT_EQ(PaxRecord("path", std::string(101, 'n')).size(), 111u);
    EXPECT_EQ(PaxRecord("path", std::string(995, 'n')).size(), 1006u);
    EXPECT_EQ(PaxRecord("mtime", "1700000000").size(), 20u);
    EXPECT_EQ(PaxRecord("size", "8589934592").size(), 19u);
    // Eleven octal digits end at 8,589,934,591, the second value. The larger and the negative ones
    // cannot be written that way in 12 bytes, yet must come back unchanged.
    for (const int64_t value :
         {int64_t{0}, int64_t{077777777777}, TarLongSize, INT64_MAX, int64_t{-1}, int64_t{-86400}}) {
        std::string field(12, '\0');
        WriteTarNumber(field, 0, 12, value);
        EXPECT_EQ(TarNumber(field), value);
    }
    // Half a second before 1970 is the hard one: its whole seconds are 0, so the sign has to be
    // kept apart from them.
    for (const FileTime time : {int64_t{0}, int64_t{1'500'000'000}, int64_t{-1'250'000'000}, int64_t{-500'000'000}}) {
        EXPECT_EQ(PaxTime(PaxTimeText(time)), time);
    }
}
