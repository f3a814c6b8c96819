/*
 * Runs whole commands against real archives in a temporary folder and checks the code, the log,
 * the failures and the files that result. Most tests go through the fixture's perform, which
 * builds a command and can call a function in the middle of the work, so that other changes happen
 * at a known moment. The base class supplies the source, output and archive paths, and a test
 * points the archive elsewhere by assigning it before the call. Archives that the engine would not
 * make itself come from command line tools such as tar, split, arj and osslsigncode, which have to
 * be installed.
 */
#include <fstream>
#include <functional>
#include <future>
#include <mutex>
#include <utility>

#include "common/archives/bytes.h"
#include "common/archives/meant_entry.h"
#include "common/archives/probe.h"
#include "common/archives/volumes.h"
#include "common/base/places.h"
#include "common/files/change_lock.h"
#include "common/files/hash.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/text/texts.h"
#include "engine/api/zelbor.h"
#include "engine/frontend/archive_test.h"
#include "engine/zip/zip_maker.h"

using namespace std::string_literals;
namespace fs = std::filesystem;

namespace {

// The order matters: the test on composed names picks Zip and Cab by the indexes 0 and 3.
const std::pair<ArchiveTypeCode, const char*> families[] = {{ArchiveTypeCode::Zip, "a.zip"},
                                                            {ArchiveTypeCode::SevenZip, "a.7z"},
                                                            {ArchiveTypeCode::Lzh, "a.lzh"},
                                                            {ArchiveTypeCode::Cab, "a.cab"}};

// Adds to ArchiveTest a way to run a command of any family and a way to run shell lines. The
// archive path belongs to the base, while the family is given with each call, so both must be kept
// in step by the test.
class Commands : public ArchiveTest {
protected:
    Commands() : ArchiveTest(ArchiveTypeCode::Zip, "a.zip") {}

    // `meanwhile` is called when the command has begun its work or its waiting, or when the finished archive is about
    // to be written out.
    enum class Moment { Work, WritingOut };
    // Adding takes its files from the source folder, and other letters write to the output folder.
    // Existing files are overwritten without a question, since the listener here could not answer
    // one.
    int perform(
        ArchiveTypeCode kind, char letter, Names names, std::function<void()> meanwhile = [] {},
        Moment moment = Moment::Work) {
        ArcCommand wanted{.type = kind, .letter = letter, .archive = archive, .overwrite = Overwrite::All};
        wanted.tarKind = TarArchiveKind::TarGz;
        (letter == 'a' ? wanted.baseFolder : wanted.outputFolder) = letter == 'a' ? source : out;
        wanted.names = std::move(names);
        struct Once {
            std::once_flag done;  // the position is told by several threads
            std::function<void()> meanwhile;
        } once{.meanwhile = std::move(meanwhile)};
        ZelborHost listener{.size = sizeof listener, .owner = &once};
        // The host interface takes plain function pointers, so these lambdas capture nothing and
        // reach their state through owner.
        listener.position = [](void* owner, uint64_t) {
            auto& [done, work] = *static_cast<Once*>(owner);
            // Threads that arrive while the function still runs wait here until it has returned,
            // so none of them reports further progress before the change is complete.
            std::call_once(done, work);
            return 0;
        };
        if (moment == Moment::WritingOut) {
            // Without this the function would already run at the first progress report and not at
            // the writing out.
            listener.position = nullptr;
            listener.status = [](void* owner, const char* text, int) {
                if (text == GetText(Str::WritingWorkFileBack)) static_cast<Once*>(owner)->meanwhile();
            };
        }
        ArcResult own;
        const int code = runCommand(wanted, &listener, own);
        // Two threads may be adding at once, so an added archive leaves the shared result alone.
        // After 'a' a test can rely on the returned code, not on result or failures().
        if (letter != 'a') result = own;
        return code;
    }
    // Lines run in the source folder, so "../" is where the archives lie. The brackets send the
    // output of the whole line away. A failed ASSERT leaves just this method, and the test goes
    // on.
    void shell(const std::string& line) const {
        ASSERT_EQ(std::system(("cd '" + source.string() + "' && (" + line + ") >/dev/null").c_str()), 0) << line;
    }
};

}  // namespace

TEST_F(Commands, SettingsThatTookTheFormerOnesPlaceCount) {
    put("a", "text");
    // Makes the archive first, because a backup can be made only of one that exists already.
    EXPECT_EQ(perform(ArchiveTypeCode::Zip, 'a', {{.path = "a"}}), ArcDone);
    const Setting backup = {"Option", "Backup"}, folder = {"Folders", "Backup"};
    WriteProfileString(folder, out.native());
    WriteProfileInt(backup, 1);
    const fs::path file = UserFolder(UserPlace::Config) / "settings.sqlite", saved = source / "saved";
    // The snapshot is taken while the backup is switched on. The store in use is then switched
    // off, so that only the replaced file can cause the backup expected below.
    std::ofstream(saved, std::ios::binary) << SettingsStore::get().snapshot().value();
    WriteProfileInt(backup, 0);
    // Copied beside the settings first and then renamed: within one file system the rename swaps
    // the file in a single step, and the open store still holds the former one. The next command
    // notices through the follow() at the start of runHandler.
    fs::copy_file(saved, file.string() + ".new", fs::copy_options::overwrite_existing);
    fs::rename(file.string() + ".new", file);
    EXPECT_EQ(perform(ArchiveTypeCode::Zip, 'a', {{.path = "a"}}), ArcDone);
    EXPECT_TRUE(fs::exists(out / "a.zip.bak"));
    // Later tests in this process would otherwise make backups, too.
    DeleteProfileValue(backup);
    DeleteProfileValue(folder);
}

TEST_F(Commands, WhatAFormatCannotDoIsSaidInTheLog) {
    shell("touch a && tar czf '" + std::string(archive) + "' a");
    EXPECT_EQ(perform(ArchiveTypeCode::Tar, 'd', {{.path = "a"}}), ArcImpossible);
    // The handler's refusal reaches the log through explainRefusal, which takes the first failure
    // or a general sentence.
    EXPECT_NE(result.log, "");
}

TEST_F(Commands, TwoChangesAtOnceTakeTurns) {
    for (const auto& [kind, file] : families) {
        archive = folder / file;
        ASSERT_EQ(perform(kind, 'a', {{"readme.txt"}}), ArcDone);
        // Declared outside the callback for a reason: the future of std::async waits in its
        // destructor. Inside, the first command would wait for the second while still holding the
        // lock that the second waits for.
        std::future<int> second;
        // A promise can be fulfilled once only. That fits, because perform calls its function a
        // single time while working.
        std::promise<void> begun;
        const auto beginSecond = [&, kind = kind] {
            second = std::async(std::launch::async,
                                [&, kind] { return perform(kind, 'a', {{"run.sh"}}, [&] { begun.set_value(); }); });
            // The first command goes on only when the second has reported itself, so the two
            // surely overlap.
            begun.get_future().wait();
        };
        EXPECT_EQ(perform(kind, 'a', {{"docs/a.txt"}}, beginSecond), ArcDone) << file;
        EXPECT_EQ(second.get(), ArcDone) << file;
        // Had both started from the same old archive, the later one would have dropped the other's
        // file. All three names must be there.
        EXPECT_EQ(perform(kind, 't', {{"readme.txt"}, {"docs/a.txt"}, {"run.sh"}}), ArcDone) << file << failures();
    }
}

TEST_F(Commands, WaitingForAnotherChangeIsShownAsWork) {
    ChangeLock other;
    // This lock is held to the end of the test, so the command below can never get its turn.
    ASSERT_TRUE(other.take(archive, [] { return false; }));
    char begun = 0;
    ZelborHost host{.size = sizeof host, .owner = &begun};
    // The comma stores the letter and then returns 0, which lets the command go on.
    host.started = [](void* owner, char letter, uint64_t, uint32_t) { return *static_cast<char*>(owner) = letter, 0; };
    host.position = [](void*, uint64_t) { return -1; };  // the user stops it
    const ArcCommand adding{.type = ArchiveTypeCode::Zip, .letter = 'a', .archive = archive, .baseFolder = source};
    // The stop comes during the wait in waitForTurn, so no handler is run and no archive is made.
    EXPECT_EQ(runCommand(adding, &host, result), ArcCancelled);
    EXPECT_EQ(begun, 'a') << "the progress window opens only then";
}

TEST_F(Commands, WhatAnotherProgramWroteMeanwhileStays) {
    // Renaming puts a different file under the archive's name, as programs do that write a new
    // file first, instead of changing the bytes in place.
    const auto replace = [&] {
        FolderTest::write(folder / "new", "theirs");
        fs::rename(folder / "new", archive);
    };
    for (const auto& [kind, file] : families) {
        for (const Moment moment : {Moment::Work, Moment::WritingOut}) {
            archive = folder / file;
            // The round before left "theirs" here, which is no archive and could not be added to.
            fs::remove(archive);
            ASSERT_EQ(perform(kind, 'a', {{"readme.txt"}}), ArcDone);
            EXPECT_EQ(perform(kind, 'a', {{"run.sh"}}, replace, moment), ArcFailed) << file;
            EXPECT_EQ(read(archive), "theirs");
        }
    }
    archive = folder / "a.tgz";
    // No archive existed when this command began. One that appears during the work must be kept
    // just the same.
    EXPECT_EQ(perform(ArchiveTypeCode::Tar, 'a', {{"run.sh"}}, [&] { write("theirs"); }), ArcFailed);
    EXPECT_EQ(read(archive), "theirs");
}

TEST_F(Commands, ANameStaysWithItsEntryWhenTheArchiveChanges) {
    constexpr ArchiveTypeCode kind = ArchiveTypeCode::Zip;
    // Three entries share the name "doc", and their contents differ in length, so the text read
    // back tells which one was meant.
    write(makeZip({{.name = "first", .contents = "1"},
                   {.name = "doc", .contents = "a"},
                   {.name = "doc", .contents = "bb"},
                   {.name = "doc", .contents = "ccc"}})
              .all());
    struct {
        // The stamp of the archive as listed goes into each name. By it a later command can tell
        // that the archive has changed since and that the indexes may no longer fit.
        FileStamp state;
        Names names;
    } seen{fileStamp(archive), {}};
    const auto take = [](void* owner, const ArcListItem* items, uint32_t count) {
        auto& [state, names] = *static_cast<decltype(seen)*>(owner);
        for (uint32_t i = 0; i < count; ++i)
            names.push_back(NameOfEntry(std::string(items[i].path), items[i].facts, state));
        return 0;
    };
    listEntries({.type = kind, .archive = archive}, nullptr, &seen, take, result);
    ASSERT_EQ(seen.names.size(), 4u);
    // Index 0 is "first", so this is the middle "doc" with "bb".
    const ArcName second = seen.names[2];

    // Moves the others up by one: the entry with "bb" goes from index 2 to 1, and the one with
    // "ccc" takes index 2. A name that went by its index would now hit the wrong one.
    ASSERT_EQ(perform(kind, 'd', {{"first"}}), ArcDone);
    EXPECT_EQ(perform(kind, 'x', {second}), ArcDone) << failures();
    EXPECT_EQ(read(out / "doc"), "bb") << "the third one has its place now";
    EXPECT_EQ(perform(kind, 'd', {second}), ArcDone) << failures();
    EXPECT_EQ(list(), "doc doc");
    EXPECT_EQ(perform(kind, 'd', {second}), ArcSomeFailed) << "it has gone";
    // The one that is still there is deleted and the missing one is counted as a failure, which
    // leaves "a" as the last "doc".
    EXPECT_EQ(perform(kind, 'd', {second, seen.names[3]}), ArcSomeFailed);
    EXPECT_EQ(perform(kind, 'x', {seen.names[1]}), ArcDone);
    EXPECT_EQ(read(out / "doc"), "a") << "the only one that is left";

    write(makeZip({{.name = "doc", .contents = "another"}}).all());
    // Deleting demands the very entry that was listed, while extracting below is content with one
    // of the same name.
    EXPECT_EQ(perform(kind, 'd', {second}), ArcSomeFailed) << "what somebody else has put there stays";
    EXPECT_EQ(perform(kind, 'x', {second}), ArcDone);
    EXPECT_EQ(read(out / "doc"), "another");
}

// Others may write in a folder that is packed by somebody who may read more than they.
TEST_F(Commands, WhatWasFoundIsNotReadThroughALinkThatCameMeanwhile) {
    // So many files that the swap, made at the first progress report, comes while many are still
    // to be read.
    constexpr int count = 2000;
    Names names = {{"docs/a.txt"}, {"way"}};
    fs::create_directories(source / "way");
    fs::create_directory(folder / "secret");
    for (int i = 0; i < count; ++i) {
        const std::string file = std::to_string(i) + ".yes";  // 7z archives have them behind "a.txt"
        names.push_back({"way/" + file});
        put("way/" + file, "public");
        // Names are relative to the source folder, so these land in the folder "secret" beside it,
        // under the same file names as the public ones.
        put("../secret/" + file, "secret");
    }
    WriteProfileInt({"Zip32", "Symlnk"}, 1);
    for (const auto& [kind, file] : {std::pair{ArchiveTypeCode::Zip, "a.zip"},
                                     {ArchiveTypeCode::SevenZip, "a.7z"},
                                     {ArchiveTypeCode::Tar, "a.tgz"}}) {
        archive = folder / file;
        // After this the path "way/0.yes" leads into the other folder. A packer that opened the
        // found paths anew and followed links would take the secret text.
        const auto swap = [&] {
            fs::rename(source / "way", source / "true");
            fs::create_symlink(folder / "secret", source / "way");
        };
        // The code is not checked, because failing on the vanished files is as good as packing
        // them. What counts is the contents of the archive.
        perform(kind, 'a', names, swap);
        fs::remove(source / "way");
        fs::rename(source / "true", source / "way");
        perform(kind, 'x', {});  // fails in part where the archive got the link, too
        // Shows that something was extracted; an empty output would pass the search for "secret"
        // as well.
        EXPECT_EQ(read(out / "docs/a.txt"), read(source / "docs/a.txt")) << file;
        // The "!" turns the result round, so the line succeeds when grep finds nothing.
        shell("! grep -r secret '" + out.string() + "'");
        fs::remove_all(out);
    }
    DeleteProfileValue({"Zip32", "Symlnk"});
}

TEST_F(Commands, OddNamesStayApart) {
    // Pairs that fall together when converted carelessly. The first is U+1F600 and the second
    // U+F600, which is what remains of it in 16 bits. The last two are not valid UTF-8 and would
    // become equal if the odd byte were replaced by a common sign. Each file contains its own
    // name, so a mix-up shows in the contents.
    const Names names = {{"😀"}, {"\xEF\x98\x80"}, {"𠮷田"}, {"a\xFF"}, {"a\xFE"}};
    for (const ArcName& each : names) put(each.path, each.path);
    for (const auto& [kind, file] : families) {
        if (kind != ArchiveTypeCode::SevenZip && kind != ArchiveTypeCode::Cab) continue;
        archive = folder / file;
        fs::remove_all(out);
        ASSERT_EQ(perform(kind, 'a', names), ArcDone) << file;
        EXPECT_EQ(perform(kind, 'x', {}), ArcDone) << file;
        for (const ArcName& each : names) EXPECT_EQ(read(out / each.path), each.path) << file;
    }
    // Another reader has to see the character beyond 16 bits correctly, too, not just the engine
    // that wrote it.
    shell("LC_ALL=C.UTF-8 7z l ../a.7z | grep -a 𠮷田");
    put("\x95\x5B", "");  // a reader would take these bytes for a Kanji, which another file may be called
    EXPECT_EQ(perform(ArchiveTypeCode::Cab, 'a', {{"\x95\x5B"}}), ArcSomeFailed);
}

TEST_F(Commands, CutArchivesOfOtherFormatsAreDamaged) {
    const std::pair<const char*, const char*> makers[] = {
        {"a.cpio", "bsdtar --format=newc -cf ../a.cpio"}, {"a.a", "ar rc ../a.a"}, {"a.arj", "arj a -i ../a.arj"}};
    for (const auto& [file, maker] : makers) {
        archive = folder / file;
        shell(std::string(maker) + " readme.txt run.sh");
        const std::string whole = read(archive);
        // The whole archive has to pass first, so that the damage below comes from the cut alone.
        EXPECT_EQ(perform(ArchiveTypeCode::SevenZip, 't', {}), ArcDone) << file << failures();
        // One cut goes through the name of the second file, leaving "run", and the other through
        // its contents, leaving "#!". Both places are found by searching the archive's bytes, so
        // the contents must lie in it unpacked.
        for (const size_t length : {whole.find("run.sh") + 3, whole.find("/bin/sh")}) {
            write(whole.substr(0, length));
            for (const char letter : {'t', 'x'})
                EXPECT_EQ(perform(ArchiveTypeCode::SevenZip, letter, {}), ArcDamaged) << file << length << letter;
        }
    }
}

TEST_F(Commands, APieceOfASplitFileIsCalledSo) {
    // Random bytes do not shrink, so the archive stays above 30,000 bytes and is cut into several
    // pieces of 10,000.
    shell("head -c 30000 /dev/urandom > noise");
    archive = folder / "a.lzh";
    ASSERT_EQ(perform(ArchiveTypeCode::Lzh, 'a', {{"noise"}}), ArcDone);
    shell("split -b 10000 -a 3 --numeric-suffixes=1 ../a.lzh ../a.");
    archive = folder / "a.001";
    EXPECT_NE(perform(ArchiveTypeCode::Lzh, 't', {}), ArcDone);
    // explainPiece puts its sentence before the other failures, so it is the first one.
    EXPECT_NE(result.failures.at(0).reason.find("分割"), std::string::npos);

    shell("tar czf ../packed.tgz noise && split -b 10000 -a 3 -d ../packed.tgz ../packed.");
    const ArcCommand listing{.type = ArchiveTypeCode::Tar, .archive = folder / "packed.000"};
    const auto ignore = [](void*, const ArcListItem*, uint32_t) { return 0; };
    EXPECT_EQ(listEntries(listing, nullptr, nullptr, ignore, result), ArcDamaged);
    // Exactly one failure is left: the general words about damage were erased when the piece was
    // explained.
    EXPECT_EQ(failures(), listing.archive + ": " + SplitPieceText + "\n");

    // Tar works in blocks of 512 bytes, so a header and one block of contents fill the first 1024.
    // The piece ends cleanly before the next header, and only the missing end mark gives it away.
    shell("tar -b 1 -cf ../b.tar readme.txt run.sh && split -b 1024 -a 3 --numeric-suffixes=1 ../b.tar ../b.");
    archive = folder / "b.001";
    EXPECT_EQ(perform(ArchiveTypeCode::Tar, 'x', {}), ArcDamaged) << "cut between two entries";

    // Zeros at the end of a file are no end mark.
    shell("head -c 1024 /dev/zero > zeros && tar -b 1 -cf ../c.tar zeros run.sh");
    // 512 bytes of header and 1024 zeros of contents make 1536. The first piece thus ends with two
    // zero blocks, which look just like the end mark of a tar.
    shell("split -b 1536 -a 3 --numeric-suffixes=1 ../c.tar ../c.");
    archive = folder / "c.001";
    EXPECT_EQ(perform(ArchiveTypeCode::Tar, 't', {}), ArcDamaged);
    archive = folder / "d.lzh";
    // The same for LZH, whose end mark is a zero byte. Random data is stored as it is, so the zero
    // at its end becomes the last byte before the next header.
    shell("head -c 300 /dev/urandom > stored && head -c 1 /dev/zero >> stored");
    ASSERT_EQ(perform(ArchiveTypeCode::Lzh, 'a', {{"stored"}, {"readme.txt"}}), ArcDone);
    const std::string whole = read(archive);
    // The method name "-lh" stands two bytes behind the beginning of an LZH header, so this is
    // where the second entry begins.
    const size_t cut = whole.rfind("-lh") - 2;
    // Makes sure that the piece does end with a zero; otherwise the test would prove nothing.
    ASSERT_EQ(whole[cut - 1], '\0');
    FolderTest::write(folder / "d.001", whole.substr(0, cut));
    FolderTest::write(folder / "d.002", whole.substr(cut));
    archive = folder / "d.001";
    EXPECT_EQ(perform(ArchiveTypeCode::Lzh, 't', {}), ArcDamaged);

    archive = folder / "e.7z";
    ASSERT_EQ(perform(ArchiveTypeCode::SevenZip, 'a', {{"noise"}}), ArcDone);
    // Three ways of naming by split: three digits from 000, two letters, and two digits.
    shell("split -b 10000 -a 3 -d ../e.7z ../e. && split -b 10000 ../e.7z ../e. && split -d -b 10000 ../e.7z ../e.");
    for (const char* first : {"e.000", "e.aa", "e.00"}) {
        archive = folder / first;
        EXPECT_NE(perform(ArchiveTypeCode::SevenZip, 'x', {}), ArcDone);
        // Pieces with these names are not joined by the engine, unlike those counted from 001, so
        // the explanation has to come instead.
        EXPECT_EQ(failures(), archive.string() + ": " + SplitPieceText + "\n");
    }
    // The archive is still "e.00" from the last round. Its neighbour is now an equal copy and no
    // continuation.
    shell("cp ../e.00 ../e.01");
    EXPECT_NE(perform(ArchiveTypeCode::SevenZip, 'x', {}), ArcDone);
    EXPECT_EQ(failures().find(SplitPieceText), std::string::npos) << "two backups, of which one is damaged";
    // Two equal files once more, but of zeros alone, and here equality must not rule out that they
    // are pieces.
    shell("head -c 99 /dev/zero | tee ../e.00 > ../e.01");
    EXPECT_NE(perform(ArchiveTypeCode::SevenZip, 'x', {}), ArcDone);
    EXPECT_NE(failures().find(SplitPieceText), std::string::npos) << "as a disc image may begin, and each piece of it";

    shell("split -b 10 -a 3 --numeric-suffixes=1 readme.txt ../text.");
    archive = folder / "text.001";
    EXPECT_EQ(perform(ArchiveTypeCode::SevenZip, 'x', {}), ArcDone);
    EXPECT_EQ(read(out / "text"), read(source / "readme.txt")) << "pieces that begin like no archive are joined";
}

TEST_F(Commands, AFolderComesWithoutTheFileOfItsName) {
    // Removes the former archive first, because adding to it would keep its entries. The bytes are
    // returned so that they can be altered.
    const auto packed = [&](ArchiveTypeCode family, const Names& names) {
        archive = folder / "made";
        fs::remove(archive);
        EXPECT_EQ(perform(family, 'a', names), ArcDone);
        return read(archive);
    };
    fs::create_directory(source / "name-a");
    put("name-a/b", "below");
    put("name-b", "file");
    std::string cabinet = packed(ArchiveTypeCode::Cab, {{"name-a/b"}, {"name-b"}});
    // Both names have six letters, so nothing in the cabinet moves. It then holds a file "name-a"
    // and also "name-a/b", which no disk could have side by side.
    cabinet.replace(cabinet.find("name-b"), 6, "name-a");
    const std::string below = packed(ArchiveTypeCode::Lzh, {{"name-a/b"}});
    // The folder has to go before a file can take its name on disk. That is why the LZH form is
    // made from two archives.
    fs::remove_all(source / "name-a");
    put("name-a", "file");
    const std::string beside = packed(ArchiveTypeCode::Lzh, {{"name-a"}});
    for (const auto& [family, bytes] : {std::pair(ArchiveTypeCode::Cab, cabinet),
                                        {ArchiveTypeCode::Lzh, below.substr(0, below.size() - 1) + beside}}) {
        write(bytes);
        fs::remove_all(out);
        // The folder has no entry of its own, which the index MadeUpEntry says. It means what lies
        // below it and not the file of the same name, hence the single file counted.
        EXPECT_EQ(perform(family, 'x', {{.path = "name-a", .kind = ArcName::Tree, .index = MadeUpEntry}}), ArcDone)
            << failures();
        EXPECT_EQ(read(out / "name-a/b"), "below");
        EXPECT_EQ(result.files, 1u);
    }
}

TEST_F(Commands, EntriesOfAPackedTarHaveNoPackedSize) {
    archive = folder / "a.tgz";
    ASSERT_EQ(perform(ArchiveTypeCode::Tar, 'a', {{"run.sh"}}), ArcDone);
    // Begins with 0, so the -1 expected below must have come from the listing.
    int64_t packedSize = 0;
    const auto take = [](void* owner, const ArcListItem* items, uint32_t) {
        *static_cast<int64_t*>(owner) = items[0].facts.packedSize;
        return 0;
    };
    listEntries({.type = ArchiveTypeCode::Tar, .archive = archive}, nullptr, &packedSize, take, result);
    // The tar is packed as one stream, so no share of the packed size belongs to a single entry.
    EXPECT_EQ(packedSize, -1);
}

TEST_F(Commands, WithoutProgressTheQuestionsStay) {
    ASSERT_EQ(create(), ArcDone);
    // A file in the way raises the question whether to overwrite, as the text has no "-o".
    FolderTest::write(out / "run.sh", "old");
    const std::string text = "x --i \"" + archive.string() + "\" \"" + out.string() + "\" run.sh";
    const int zip = static_cast<int>(type);
    EXPECT_EQ(RetArc(nullptr, text.c_str(), nullptr, 0, zip), ArcSomeFailed) << "nobody could be asked";
    host.overwrite = [](void*, const ZelborItem*, const ZelborItem*, char*, size_t) -> int { return ZelborYes; };
    // An answer of -1 would stop the command. It still succeeds, because "--i" keeps progress from
    // the host while the overwrite question reaches it.
    host.started = [](void*, char, uint64_t, uint32_t) { return -1; };
    EXPECT_EQ(RetArc(&host, text.c_str(), nullptr, 0, zip), ArcDone);
    EXPECT_EQ(read(out / "run.sh"), "#!/bin/sh\n");
}

// The bytes of a large one would promise hours while thousands of small ones take their seconds.
TEST_F(Commands, EachItemIsWorkBesideItsBytes) {
    constexpr uint64_t items = 100;
    for (uint64_t i = 0; i < items; ++i) put("docs/" + std::to_string(i), "x");
    // Static, because the callbacks are plain functions that cannot capture local variables.
    static uint64_t total, position;
    host.started = [](void*, char, uint64_t bytes, uint32_t) { return total = bytes, 0; };
    host.position = [](void*, uint64_t bytes) { return position = bytes, 0; };
    // Each item must count for more than 10,000 beside its bytes: 3,000,000 bytes and 100 items
    // have to give a total above 4,000,000. The last position told may miss the total by at most
    // 10,000.
    const auto expectWork = [&](uint64_t bytes, const char* what) {
        EXPECT_GT(total, bytes + items * 10'000) << what;
        EXPECT_NEAR(static_cast<double>(position), static_cast<double>(total), items * 100) << what;  // but for headers
    };
    ASSERT_EQ(run('a', {{"docs", ArcName::Tree}}), ArcDone) << failures();
    expectWork(3'000'000, "create");
    ASSERT_EQ(run('x'), ArcDone) << failures();
    expectWork(3'000'000, "extract");
    command.targets = {"papers"};
    ASSERT_EQ(run('n', {{"docs", ArcName::Tree}}), ArcDone) << failures();
    // Renaming packs no contents, so the items alone must bring the total above 1,000,000.
    expectWork(0, "rename");

    ArcCommand tar{.type = ArchiveTypeCode::Tar, .letter = 'a', .archive = folder / "a.tar"};
    tar.names = {{"docs", ArcName::Tree}};
    tar.baseFolder = source;
    ASSERT_EQ(runCommand(tar, &host, result), ArcDone) << failures();
    expectWork(3'000'000, "tar");
}

TEST_F(Commands, ASignedArchiveIsChangedOnlyWhenTheSettingsAllowIt) {
    archive = folder / "plain.cab";
    ASSERT_EQ(perform(ArchiveTypeCode::Cab, 'a', {{"readme.txt"}}), ArcDone);
    // The certificate is signed with its own key, so the signature is readable but its origin is
    // not trusted. The name in Japanese checks that the signer is decoded correctly for the log.
    shell(
        "openssl req -x509 -newkey rsa:2048 -nodes -utf8 -subj /CN=製作者 -keyout ../key -out ../cert 2>&1 && "
        "osslsigncode sign -certs ../cert -key ../key -in ../plain.cab -out ../signed.cab");
    archive = folder / "signed.cab";
    EXPECT_EQ(perform(ArchiveTypeCode::Cab, 't', {}), ArcDone);
    EXPECT_NE(result.log.find("not trusted.\nSigner: "), std::string::npos) << result.log;
    EXPECT_NE(result.log.find("製作者"), std::string::npos) << result.log;
    // The refusal comes from the protection check in change(), before a handler is run.
    EXPECT_EQ(perform(ArchiveTypeCode::Cab, 'a', {{"run.sh"}}), ArcImpossible);
    WriteProfileInt({"Option", "NotEditDigSignedArc"}, 0);
    EXPECT_EQ(perform(ArchiveTypeCode::Cab, 'a', {{"run.sh"}}), ArcDone);
}

TEST_F(Commands, TestingASelfExtractorReportsTheProgram) {
    constexpr size_t programSize = 1024, header = 64;
    ByteWriter program;
    // The smallest beginning of a Windows program: "MZ" and 58 zeros make 60 bytes, where the
    // offset of the PE header is kept. That offset is 64, just behind itself. 0x8664 is the
    // machine type for x64. The length 4 is given because the text contains zeros.
    program.text("MZ").text(std::string(58, 0)).u32(header).text(std::string("PE\0\0", 4)).u16(0x8664);
    program.bytes.resize(programSize);
    for (const auto& [kind, file] : families) {
        archive = folder / file;
        ASSERT_EQ(perform(kind, 'a', {{"readme.txt"}}), ArcDone);
        // The archive starts at byte 1024, which is the module size the log has to name.
        const std::string whole = program.bytes + read(archive);
        archive = folder / "a.exe";
        write(whole);
        EXPECT_EQ(perform(kind, 't', {}), ArcDone) << file << failures();
        // The sum is over program and archive together, as for the whole file on disk.
        CCalcHash hash;
        hash.Update(whole);
        for (const std::string& words :
             {" 自己解凍書庫です。 (x64)\n自己解凍モジュールサイズ(オフセット): 1,024 バイト"s,
              "\nSHA256: " + hash.FinalHex() + "\n==="})
            EXPECT_NE(result.log.find(words), std::string::npos) << result.log;
        // The program in front must not be reported as surplus data as well.
        EXPECT_EQ(result.log.find("余分"), std::string::npos) << result.log;
    }
}

TEST_F(Commands, AZipBehindASignedProgramHasAWrongHeader) {
    // In a 64-bit header the entry for the certificates lies 168 bytes behind its start: 24 for
    // signature and file header, 112 up to the directories, and four entries of 8.
    constexpr size_t header = 64, certificatesAt = header + 168;
    ByteWriter program;
    program.text("MZ").text(std::string(58, 0)).u32(header).text(std::string("PE\0\0", 4)).u16(0x8664);
    program.bytes.resize(certificatesAt);
    // Certificates at 1000 with a length of 24 end at 1024, the end of the program. The ZIP
    // archive appended below lies behind them.
    program.u32(1000).u32(24).bytes.resize(1024);
    archive = folder / "a.exe";
    write(program.bytes + makeZip({{.name = "a", .contents = "text"}}).all());
    // The entries are sound, so the code stays ArcDone and the wrong header is told in the log
    // alone.
    EXPECT_EQ(perform(ArchiveTypeCode::Zip, 't', {}), ArcDone) << failures();
    EXPECT_NE(result.log.find("Error: PE header is incorrect.\n"), std::string::npos) << result.log;
}

TEST_F(Commands, AnOfficeDocumentIsKnownUnderAnotherName) {
    // An extra field as ByteWriter builds it: identifier, length 4, then four bytes of data.
    const std::string hint = ByteWriter().u16(ZipField::GrowthHint).u16(4).u32(0).bytes;
    std::string document = makeZip({{.name = "[Content_Types].xml", .contents = "<Types/>", .extra = hint}}).all();
    // The last occurrence is in the central directory. Another first byte makes it a different
    // field there, and the local header keeps the hint.
    document[document.rfind(hint)] = 1;  // the applications write it into the local header alone
    archive = folder / "a.zip";
    write(document);
    std::error_code trouble;
    // Recognised by the contents, since the file is named like any ZIP archive.
    EXPECT_EQ(probeArchive(archive, ProbeDepth::Full, trouble).container, ArcFile::Office);
    EXPECT_EQ(perform(ArchiveTypeCode::Zip, 't', {}), ArcDone) << failures();
    EXPECT_NE(result.log.find("Office Open XML"), std::string::npos) << result.log;
}

TEST_F(Commands, NamesBecomeComposedUtf8WhateverTheSettingsSay) {
    WriteProfileInt({"Option", "NfdToNfc"}, 0);
    // The letter followed by a separate voicing mark, U+3099. Its composed form is the single
    // character searched for below.
    const std::string decomposed = "か\xE3\x82\x99";
    put(decomposed, "x");
    for (const auto& [kind, file] : {families[0], families[3]}) {
        archive = folder / file;
        ASSERT_EQ(perform(kind, 'a', {{decomposed}}), ArcDone);
        // Adding left the name decomposed, as the setting is off; 'U' has to compose it all the
        // same.
        EXPECT_EQ(perform(kind, 'U', {}), ArcDone) << file;
        EXPECT_NE(read(archive).find("が"), std::string::npos) << file;
    }
}

TEST_F(Commands, ANewTarHasItsNamesInTheChosenCodePage) {
    WriteProfileInt({"Tar32", "CodePage"}, 932);
    archive = folder / "a.tgz";
    put("😀", "");
    ASSERT_EQ(perform(ArchiveTypeCode::Tar, 'a', {{"docs/deep/日本語.txt"}, {"😀"}}), ArcDone);
    // The bytes are the first two characters of the file name in code page 932. They are searched
    // in the unpacked tar, so the check does not depend on the engine's own reader.
    shell("gzip -dc ../a.tgz | LC_ALL=C grep -a '\x93\xFA\x96\x7B'");
    // Code page 932 has no place for the emoji, yet its entry must still be found under its full
    // name.
    EXPECT_EQ(perform(ArchiveTypeCode::Tar, 't', {{"docs/deep/日本語.txt"}, {"😀"}}), ArcDone) << failures();
}
