/*
 * The tests build small RAR archives in memory, in the layouts of version 4 and version 5, write
 * them to disk and run the engine over them. A test sets `archive` and the host's callbacks, calls
 * write(), then list() or run(), and compares the code, the failures and the files below `out`.
 * The fixture starts without the UnRAR library; a test that needs it puts in `standIn`, which
 * answers from the global `unrar` instead of from the written file. That global keeps its contents
 * from one test to the next, so it has to be filled before the engine runs.
 */
#include <sys/stat.h>

#include <algorithm>

#include "common/archives/volumes.h"
#include "engine/bridge/library.h"
#include "engine/formats/rar/rar_maker.h"
#include "engine/formats/rar/unrar_library.h"
#include "engine/frontend/tried_archive.h"

namespace fs = std::filesystem;

namespace {

// Stands in for the UnRAR library: one archive in memory, whose items may each have a password.
struct Stored {
    std::wstring name;
    // An empty password means that the item is not encrypted. Data of a link is never handed out
    // by the functions below.
    std::string data, password;
    bool isLink = false;
};
// The state behind the functions of `standIn`, which capture nothing and therefore reach it
// through the global. Opening sets back the position but leaves the items, so one filling serves a
// listing and several runs after it.
struct Unrar {
    std::vector<Stored> items;
    // When this is not empty the headers are encrypted too, and reading a header asks for it
    // before anything else.
    std::wstring namesPassword;
    std::string comment;
    // A copy of what the engine passed on opening. The later functions need its callback and owner
    // to ask for passwords and volumes and to hand over data.
    UnrarArchive opened;
    // The item that the next header describes. Reading a header leaves it as it is; processing the
    // item moves it on.
    size_t at = 0;
    bool lacksVolume = false;  // behind the last item

    // Asks the engine for the next volume. An answer of -1 says that there is none and turns the
    // end into bad data; with any other answer the archive just ends. The path is the one that a
    // test later expects in the failure text.
    int findVolume() {
        wchar_t name[1024] = L"/set.part2.rar";
        const int answer = opened.callback(UnrarWideVolume, opened.owner, reinterpret_cast<long>(name), 0);
        return answer == -1 ? UnrarBadData : UnrarEnd;
    }

    // Has the engine write a password into a zeroed buffer and compares it with the right one.
    // Nothing is remembered, so the engine is asked again for every locked header or item.
    bool unlocks(const std::wstring& password) {
        wchar_t given[128] = {};
        const int answer = opened.callback(UnrarWidePassword, opened.owner, reinterpret_cast<long>(given), 128);
        return answer == 1 && password == given;
    }
};
Unrar unrar;

// The functions stand in the order of the members they fill: open, read a header, process the
// item, close.
const UnrarLibrary standIn = {
    [](UnrarArchive* archive) -> void* {
        unrar.at = 0;
        archive->flags = unrar.namesPassword.empty() ? 0 : UnrarNamesEncrypted;
        archive->commentState = unrar.comment.empty() ? 0 : 1;
        // copy() writes at most `commentRoom` characters and adds no closing zero.
        unrar.comment.copy(archive->comment, archive->commentRoom);
        // Taken after the flags and the comment state are set, so that the copy agrees with what
        // the engine sees.
        unrar.opened = *archive;
        return &unrar;
    },
    [](void*, UnrarHeader* header) -> int {
        // This comes before the check for the end, so even the end of an archive with encrypted
        // names is not reached without the password.
        if (!unrar.namesPassword.empty() && !unrar.unlocks(unrar.namesPassword)) return UnrarBadData;
        if (unrar.at == unrar.items.size()) return unrar.lacksVolume ? unrar.findVolume() : UnrarEnd;
        const Stored& item = unrar.items[unrar.at];
        std::copy(item.name.begin(), item.name.end(), header->wideName);
        header->flags = item.password.empty() ? 0 : UnrarItemEncrypted;
        // The items are not compressed, so both sizes are the length of the data.
        header->sizeLow = header->packedLow = static_cast<uint32_t>(item.data.size());
        header->system = 2;
        // The password test expects this method to be shown as "normal", which also proves that
        // the listing came from here: the written archive has stored items.
        header->method = 0x33;
        header->dosTime = 0x5C216000;
        if (item.isLink) {  // as of an archive before version 5: where it leads is not told
            header->linkKind = 1;
            header->system = 3;
            // In octal this is the file type of a symbolic link with all permission bits, so the
            // attributes are a Unix mode here and `system` changes with them.
            header->attributes = 0120777;
        }
        return UnrarGood;
    },
    [](void*, int operation, wchar_t*, wchar_t*) -> int {
        // The position moves on before the password is tried. After a wrong password the engine
        // therefore cannot repeat the item without opening the archive again.
        const Stored& item = unrar.items[unrar.at++];
        // A link gives success without data and without asking for its password, so the engine has
        // to find out by itself that it does not know the target.
        if (operation == UnrarSkip || item.isLink) return UnrarGood;
        // The order of the conditions matters. The password is asked for even when the item is
        // empty, but a wrong one fails only when there is data.
        if (!item.password.empty() && !unrar.unlocks({item.password.begin(), item.password.end()}) &&
            !item.data.empty())  // the older encryption shows a wrong password only by what comes out
            return UnrarBadPassword;
        // Small pieces make the receiver join them: "hello" comes as "hel" and "lo", and the
        // twelve bytes of "first secret" in four calls.
        for (size_t at = 0; at < item.data.size(); at += 3) {
            const size_t length = std::min<size_t>(3, item.data.size() - at);
            const auto bytes = reinterpret_cast<long>(item.data.data() + at);
            if (unrar.opened.callback(UnrarData, unrar.opened.owner, bytes, static_cast<long>(length)) == -1)
                return UnrarBadData;
        }
        return UnrarGood;
    },
    [](void*) { return 0; },
};

// Holds one archive of each version with the same contents: a folder, a file in it, a program
// whose name is not ASCII, and a symbolic link. One set of expectations thus serves both.
class Rar : public TriedArchive {
protected:
    // The replacement is static and would outlive the test that made it, so it is taken back
    // before each test.
    Rar() : TriedArchive(ArchiveTypeCode::Rar) { UnrarLibrary::replace(nullptr); }

    // Works with the item builder of either version. Version 4 needs a flag of its own for a
    // folder, while version 5 is given 0 and has just the mode to go by.
    template <typename Item>
    static std::string tree(Item item, uint32_t folder) {
        std::string bytes = item({.name = "docs", .mode = 040755, .flags = folder});
        bytes += item({.name = "docs/a.txt", .data = "hello"});
        return bytes + item({.name = "日本.sh", .data = "x", .mode = 0100755});
    }
    // Version 4 keeps the target of a link as the contents of the item. That is why an encrypted
    // or damaged item can spoil a link, which later tests make use of.
    const std::string version4 = rar4::begin() + tree(rar4::item, rar4::Folder) +
                                 rar4::item({.name = "link", .data = "docs/a.txt", .mode = 0120777}) + rar4::end();
    // Version 5 has a field for the target in the header, and the item has no contents.
    const std::string version5 = rar5::begin() + tree(rar5::item, 0) +
                                 rar5::item({.name = "link", .mode = 0120777, .link = "docs/a.txt"}) + rar5::end();
};

}  // namespace

TEST_F(Rar, BothVersionsWithoutTheLibrary) {
    for (const std::string& bytes : {version4, version5}) {
        SCOPED_TRACE(bytes == version4 ? "4" : "5");
        write(bytes);
        // The comparison ends at the name of the link, so it leaves open whether its target is
        // shown behind it.
        EXPECT_TRUE(list().starts_with("docs/ docs/a.txt=5 日本.sh=1 link")) << list() << failures();
        // Entry 0 is the folder, so entry 1 is docs/a.txt. list() has to run first, as it fills
        // `entries`.
        EXPECT_EQ(entries[1].method, "storing");
        EXPECT_EQ(entries[1].facts.crc, Crc32(0, "hello"));
        EXPECT_EQ(run('t'), ArcDone) << failures();
        EXPECT_NE(result.log.find("Testing    docs/a.txt\n"), std::string::npos) << result.log;
        fs::remove_all(out);
        ASSERT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "docs/a.txt"), "hello");
        EXPECT_EQ(fs::read_symlink(out / "link"), "docs/a.txt");
        struct stat status {};
        ASSERT_EQ(stat((out / "日本.sh").c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0755u);

        fs::remove_all(out);
        // One name exists and the other does not. The missing one makes the run fail in part, but
        // the first is still extracted, and the folder that nobody asked for is not made.
        EXPECT_EQ(run('x', {{"日本.sh"}, {"none"}}), ArcSomeFailed);
        EXPECT_FALSE(fs::exists(out / "docs"));
        // Deleting is refused as impossible, for both versions.
        EXPECT_EQ(run('d', {{"link"}}), ArcImpossible);

        fs::remove_all(out);
        // The archive now begins at byte 5011: 10 for the first line, 5000 for the filling and 1
        // for the line break. Its signature has to be searched for.
        write("#!/bin/sh\n" + std::string(5000, '#') + "\n" + bytes);
        EXPECT_EQ(run('x'), ArcDone) << "behind a program" << failures();
        EXPECT_EQ(read(out / "docs/a.txt"), "hello");

        std::string damaged = bytes;
        // The items are stored, so the contents can be found in the archive as they are. "jello"
        // is as long as "hello", so the size cannot tell the damage, only the sum.
        damaged[damaged.find("hello")] = 'j';
        write(damaged);
        // The same damage has two codes: testing calls the archive damaged, while extracting says
        // that some items failed, because the others are written.
        EXPECT_EQ(run('t'), ArcDamaged);
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcSomeFailed);
        EXPECT_FALSE(fs::exists(out / "docs/a.txt"));
        EXPECT_EQ(read(out / "日本.sh"), "x") << "what follows the damage";
        // Where the middle falls differs between the versions, so the test asks no more than that
        // the cut is noticed.
        write(bytes.substr(0, bytes.size() / 2));
        EXPECT_NE(run('t'), ArcDone);
        // Keeps "he" of "hello". The header of this item is whole, but what followed can no longer
        // be named, so the failures must also speak of items whose names are unknown.
        write(bytes.substr(0, bytes.find("hello") + 2));
        EXPECT_EQ(run('x'), ArcSomeFailed);
        EXPECT_NE(failures().find("名前のわからない項目"), std::string::npos) << "behind the cut" << failures();
    }
}

TEST_F(Rar, ContentsThatAnotherItemHas) {
    // Both kinds refer to an item with contents in front of them. A hard link becomes another name
    // of the same file, a copy becomes a file of its own.
    constexpr uint64_t hardLink = 4, copy = 5;
    write(rar5::begin() + rar5::item({.name = ".DS_Store", .data = "left out"}) +
          rar5::item({.name = "a", .data = "hello"}) + rar5::item({.name = "b", .link = "a", .linkKind = hardLink}) +
          rar5::item({.name = "c", .link = "a", .linkKind = copy}) + rar5::end());
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_FALSE(fs::exists(out / ".DS_Store"));
    EXPECT_EQ(read(out / "b"), "hello");
    EXPECT_EQ(read(out / "c"), "hello");
    // fs::equivalent asks whether both paths lead to the same file, which comparing the contents
    // could not show.
    EXPECT_TRUE(fs::equivalent(out / "a", out / "b"));
    EXPECT_FALSE(fs::equivalent(out / "a", out / "c")) << "a change of one would change the other";
    fs::remove_all(out);
    // Neither of the two has contents of its own. They must be taken from "a" while it is read,
    // although "a" itself is not wanted and must not appear.
    EXPECT_EQ(run('x', {{"b"}, {"c"}}), ArcDone) << failures();
    EXPECT_EQ(read(out / "b") + read(out / "c"), "hellohello") << "without the item that has them";
    EXPECT_FALSE(fs::equivalent(out / "b", out / "c"));
    EXPECT_FALSE(fs::exists(out / "a"));
}

TEST_F(Rar, CommentsAreShownWithoutTheLibrary) {
    write(rar5::begin() + rar5::comment("見てください。") + rar5::item({.name = "a", .data = "hello"}) + rar5::end());
    std::string shown;
    // The callbacks capture nothing, so they reach the test's variables through the owner.
    host.owner = &shown;
    host.comment = [](void* owner, const char* text, char*, size_t) {
        *static_cast<std::string*>(owner) = text;
        return 0;
    };
    // The listing is what calls the comment callback, so it has to come before `shown` is
    // compared.
    EXPECT_EQ(list(), "a=5");
    EXPECT_EQ(shown, "見てください。");
}

TEST_F(Rar, NamesThatWereNoUtf8GetTheirBytesBack) {
    // The mark U+FFFE says that bytes were mapped into the private range: U+E0FF stands for the
    // byte FF and U+E081 for 81. The mark itself is not part of the name on disk.
    write(rar5::begin() + rar5::item({.name = "a\uFFFE\uE0FF\uE081.txt", .data = "hello"}) + rar5::end());
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a\xFF\x81.txt"), "hello");
}

TEST_F(Rar, SetsOfVolumes) {
    // The parts differ in length, 6000 and 4000 bytes, so a mix-up of the two would show. The
    // items are also given the whole, as their headers speak of the complete file.
    const std::string first(6000, 'a'), second(4000, 'b'), whole = first + second;
    // The later volume is written first, because write() goes to `archive` and the engine must
    // afterwards find the first volume there.
    const auto volumes = [&](const char* one, const char* two, const std::string& bytes, const std::string& more) {
        archive = folder / two;
        write(more);
        archive = folder / one;
        write(bytes);
    };
    for (const bool isOld : {true, false}) {
        if (isOld) {
            // The first volume is marked by 0x100 beside 0x001; the later one lacks it. end(1)
            // says that another volume follows.
            volumes("old.rar", "old.r00",
                    rar4::begin(0x101) + rar4::item({"big", first, 0100644, rar4::GoesOn, whole}) + rar4::end(1),
                    rar4::begin(0x001) + rar4::item({"big", second, 0100644, rar4::Continued, whole}) + rar4::end());
        } else {
            // From 09 to 10 both digits change, so the next name needs a real count with a carry.
            // In version 5 the first volume has no number, and the second one carries 1.
            volumes(
                "new.part09.rar", "new.part10.rar",
                rar5::begin("\x01") + rar5::item({"big", first, 0100644, rar5::GoesOn, whole}) + rar5::end(1),
                rar5::begin("\x03\x01") + rar5::item({"big", second, 0100644, rar5::Continued, whole}) + rar5::end());
        }
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcDone) << failures();
        // EXPECT_EQ would print both strings of 10000 bytes on a failure.
        EXPECT_TRUE(read(out / "big") == whole);
    }
    // A later volume stands for the whole set, but not where only the names look like one.
    fs::copy(folder / "new.part09.rar", folder / "set.part1.rar");
    fs::copy(folder / "new.part10.rar", folder / "set.part2.rar");
    // Opening the second volume has to lead back to the first, under the old and the new way of
    // naming.
    for (const char* opened : {"old.r00", "set.part2.rar"}) {
        archive = folder / opened;
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcDone) << opened << failures();
        EXPECT_TRUE(read(out / "big") == whole);
    }
    // `archive` is still set.part2.rar, and set.part1.rar lies beside it. The new contents do not
    // say that they are a volume, so the neighbour must be left alone.
    write(rar5::begin() + rar5::item({.name = "alone", .data = "x"}) + rar5::end());
    EXPECT_EQ(list(), "alone=1");
    archive = folder / "new.part09.rar";
    // Without its second half "big" has 6000 of 10000 bytes. The run must not succeed, and the
    // part that was read must not stay on disk.
    fs::remove(folder / "new.part10.rar");
    fs::remove_all(out);
    EXPECT_NE(run('x'), ArcDone);
    EXPECT_FALSE(fs::exists(out / "big")) << "half a file";
}

TEST_F(Rar, VolumesThatEndWithAFileGoOnInTheNextOne) {
    // Each volume holds one whole file whose contents are its name. No item goes over the border,
    // so nothing but the block at the end tells the reader to go on.
    const auto volume = [](uint32_t flags, const char* name, bool isLast) {
        return rar4::begin(flags) + rar4::item({.name = name, .data = name}) + rar4::end(isLast ? 0 : 1);
    };
    // The last set mixes the cases: the ending is .RAR but the next one is .r00. The case of the
    // next name cannot simply be taken over from the first.
    const char* sets[][3] = {
        {"set.rar", "set.r00", "set.r01"}, {"SET.RAR", "SET.R00", "SET.R01"}, {"Set.RAR", "Set.r00", "Set.r01"}};
    for (const auto& [first, second, third] : sets) {
        // Written from the last to the first, so that `archive` names the first volume for the
        // run. All three are written anew in each round, which also holds where the file system
        // ignores case.
        archive = folder / third;
        write(volume(0x001, "c", true));
        archive = folder / second;
        write(volume(0x001, "b", false));
        archive = folder / first;
        write(volume(0x101, "a", false));
        fs::remove_all(out);
        EXPECT_EQ(run('t'), ArcDone) << failures();
        EXPECT_EQ(run('x'), ArcDone) << failures();
        for (const char* name : {"a", "b", "c"}) EXPECT_EQ(read(out / name), name) << first;
    }
}

TEST_F(Rar, AVolumeIsMissedAlsoWhenTheLastFileIsWhole) {
    // The further 0x10 goes with names like set.part1.rar; the sets in this file that are named
    // .r00 do not have it.
    const std::string sets[] = {rar4::begin(0x111) + rar4::item({.name = "a", .data = "x"}) + rar4::end(1),
                                rar5::begin("\x01") + rar5::item({.name = "a", .data = "x"}) + rar5::end(1)};
    archive = folder / "set.part1.rar";
    // The failure belongs to the volume and not to an item, so it begins with the full path of the
    // file that is missing.
    const std::string missing = (folder / "set.part2.rar").string() + ": " + VolumeMissingText + "\n";
    for (const std::string& bytes : sets) {
        write(bytes);
        for (const char letter : {'t', 'x'}) {
            EXPECT_EQ(run(letter), ArcSomeFailed);
            EXPECT_EQ(failures(), missing);
        }
        // When just "a" is asked for, all of it is there, and the missing volume is no loss.
        EXPECT_EQ(run('x', {{"a"}}), ArcDone) << failures();
    }
    // Here the item itself goes on: one byte of "xyz" is present. Both losses are reported, the
    // volume first and then the item.
    write(rar5::begin("\x01") + rar5::item({"a", "x", 0100644, rar5::GoesOn, "xyz"}) + rar5::end(1));
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_EQ(failures(), missing + "a: " + VolumeMissingText + "\n");
}

TEST_F(Rar, TheFirstVolumeIsMissedAlsoWhenALaterOneBeginsWithAWholeFile) {
    // These have no block for the end, so the flags at the beginning and the name of the file are
    // what tells that something is missing in front.
    const auto older = [](uint32_t flags) { return rar4::begin(flags) + rar4::item({.name = "b", .data = "x"}); };
    // The number 1 marks the second volume, as the count begins at 0.
    const std::string newer = rar5::begin("\x03\x01") + rar5::item({.name = "b", .data = "x"}) + rar5::end();
    // Pairs the volume that is opened with the one whose absence must be reported. Going back from
    // part02 to part01 has to keep the zero, and .r00 goes back to .rar.
    const struct {
        const char *name, *missing;
        std::string bytes;
    } volumes[] = {{"set.part02.rar", "set.part01.rar", older(0x11)},
                   {"set.part2.rar", "set.part1.rar", newer},
                   {"set.r00", "set.rar", older(0x01)}};
    for (const auto& volume : volumes) {
        archive = folder / volume.name;
        write(volume.bytes);
        for (const char letter : {'t', 'x'}) {
            EXPECT_EQ(run(letter), ArcSomeFailed);
            EXPECT_EQ(failures(), (folder / volume.missing).string() + ": ボリュームが見つかりません。\n");
        }
        // The named item is whole in the volume at hand, so nothing that was asked for is lost.
        EXPECT_EQ(run('x', {{"b"}}), ArcDone) << failures();
    }
    for (const char* name : {"old.rar", "OLD.RAR"}) {  // before version 3 the first one does not say that it is that
        archive = folder / name;
        write(older(0x01));
        // The same flags as for set.r00 above, but the ending .rar, in either case, makes this the
        // first volume.
        EXPECT_EQ(run('t'), ArcDone) << failures();
    }
}

// The 7-Zip engine takes some of these headers for the end.
TEST_F(Rar, ADamagedHeaderOfAnOlderArchiveIsNotItsEnd) {
    // `first` contains the beginning of the archive, so its size is the place where the header of
    // "b" starts. The offsets below count from there.
    const std::string first = rar4::begin() + rar4::item({.name = "a", .data = "first"}),
                      second = rar4::item({.name = "b", .data = "second"}), whole = first + second;
    // Places within a block header: two bytes of flags from 3 on, then the size from 5 on.
    constexpr size_t flagsAt = 3, sizeAt = 5;
    std::string flags = whole, size = whole;
    // The length is given because the first of the two bytes is zero and would otherwise end the
    // string.
    flags.replace(first.size() + flagsAt, 2, std::string("\0\5", 2));
    // Makes the header claim to be four bytes shorter than it is.
    size[first.size() + sizeAt] -= 4;
    // The third case leaves out the first nine bytes of the second item, so the reader lands in
    // the middle of a header. In all three "a" is untouched and must still come out.
    for (const std::string& damaged : {flags, size, first + second.substr(9)}) {
        write(damaged + rar4::end());
        EXPECT_NE(run('t'), ArcDone);
        EXPECT_NE(run('x'), ArcDone);
        EXPECT_EQ(read(out / "a"), "first");
        fs::remove_all(out);
    }
    // The oldest ones have no block for the end.
    for (const std::string& sound : {whole, whole + rar4::end() + "signature", "junk" + whole + rar4::end() + "more"}) {
        // No end block, other bytes behind the end, and junk in front are all sound, and both
        // items must be counted.
        write(sound);
        EXPECT_EQ(run('t'), ArcDone) << failures();
        EXPECT_EQ(result.files, 2u);
    }
    // Unlike a signature, a second archive behind the end holds items. Leaving them unread is a
    // loss, though not damage.
    write(whole + rar4::end() + whole + rar4::end());
    EXPECT_EQ(run('t'), ArcSomeFailed) << "nobody reads the second one";
}

TEST_F(Rar, TheLibraryGivesWhatStandsInFrontOfAMissingVolume) {
    unrar = {.items = {{.name = L"a", .data = "first"}, {.name = L"b", .data = "x"}}, .lacksVolume = true};
    UnrarLibrary::replace(&standIn);
    // The written file has a beginning and no items, so all that is listed comes from `standIn`.
    write(rar5::begin());
    EXPECT_EQ(list(), "a=5 b=1");
    // No names at all and the names of all items both count as wanting everything, so the missing
    // volume must be reported for either.
    const std::vector<ArcName> everything[] = {{}, {{"a"}, {"b"}}};
    for (const auto& names : everything) {
        EXPECT_EQ(run('x', names), ArcSomeFailed);
        EXPECT_EQ(failures(), std::string("/set.part2.rar: ") + VolumeMissingText + "\n");
        EXPECT_EQ(read(out / "a"), "first");
    }
    // "a" stands in front of the gap and is all that was asked for, so the run succeeds.
    EXPECT_EQ(run('x', {{"a"}}), ArcDone) << failures();
}

TEST_F(Rar, StoredItemsAreHeldAgainstTheirLongSum) {
    // The sum belongs to "hello". "jello" has the same length, so the size cannot give it away.
    const std::string sum(
        "\x22\x3D\xFE\x42\x56\x5D\xDF\x97\x21\x0B\x34\xA3\x84\x86\x0B\x60"
        "\x37\x17\xD5\xC6\x3C\x18\x72\xC9\xFC\x99\xF1\xB1\x5D\xE6\x63\x1B",
        32);
    for (const std::string data : {"hello", "jello"}) {
        write(rar5::begin() + rar5::item({.name = "a", .data = data, .blake2sp = sum}) + rar5::end());
        fs::remove_all(out);
        EXPECT_EQ(run('t'), data == "hello" ? ArcDone : ArcDamaged);
        EXPECT_EQ(run('x'), data == "hello" ? ArcDone : ArcSomeFailed);
        EXPECT_EQ(fs::exists(out / "a"), data == "hello");
    }
}

TEST_F(Rar, ItemsInSeveralVolumesAreHeldAgainstTheLongSumOfTheWhole) {
    constexpr size_t partSize = 3000;
    const std::string whole = std::string(partSize, 'a') + std::string(partSize, 'b') + std::string(partSize, 'c');
    // The sums are computed by the engine's own library. Without the hasher the lambda below would
    // use an empty reference, so the test stops here.
    const auto hasher = sz::Library::find().blake2sp();
    ASSERT_TRUE(hasher);
    // The hasher is used several times, and Init() has to clear what the sum before left in it.
    const auto sumOf = [&hasher](const std::string& data) {
        hasher->Init();
        hasher->Update(data.data(), static_cast<uint32_t>(data.size()));
        std::string sum(hasher->GetDigestSize(), 0);
        hasher->Final(reinterpret_cast<uint8_t*>(sum.data()));
        return sum;
    };
    // Cuts out the part by its number, counted from 0: number 1 is the bytes from 3000 up to 6000.
    // The part that goes on carries another sum than the last one.
    const auto part = [&](int number, uint32_t flags, const std::string& partSum) {
        return rar5::item({.name = "a",
                           .data = whole.substr(partSize * static_cast<size_t>(number), partSize),
                           .flags = flags,
                           .whole = whole,
                           .blake2sp = partSum});
    };
    // Not the sum of anything. The sound set passes all the same, so the sums in the parts that go
    // on must not be compared with the contents of the whole.
    const std::string ofPart(32, 'p');
    const std::string volumes[] = {
        rar5::begin("\x01") + rar5::item({.name = "before", .data = "x"}) + part(0, rar5::GoesOn, ofPart) +
            rar5::end(1),
        rar5::begin("\x03\x01") + part(1, rar5::GoesOn | rar5::Continued, ofPart) + rar5::end(1),
        rar5::begin("\x03\x02") + part(2, rar5::Continued, sumOf(whole)) + rar5::item({.name = "behind", .data = "x"}) +
            rar5::end()};
    for (const bool isSound : {true, false}) {
        // The count goes down so that `archive` ends on the first volume.
        for (int number = 3; number > 0; --number) {
            std::string bytes = volumes[number - 1];
            // Changes one byte of the middle part. The length stays 9000, and the sum of the
            // whole, which stands in the last volume, has to notice it.
            if (!isSound && number == 2) bytes[bytes.rfind('b')] = 'B';
            archive = folder / ("set.part" + std::to_string(number) + ".rar");
            write(bytes);
        }
        fs::remove_all(out);
        EXPECT_EQ(run('t'), isSound ? ArcDone : ArcDamaged) << failures();
        EXPECT_EQ(run('x'), isSound ? ArcDone : ArcSomeFailed) << failures();
        EXPECT_EQ(fs::exists(out / "a"), isSound);
        // The items in front of and behind the damaged one must survive.
        EXPECT_TRUE(fs::exists(out / "before") && fs::exists(out / "behind"));
    }

    // One that ends with its volume has nothing to do with the first item of the next.
    write(rar5::begin("\x03\x01") + rar5::item({.name = "next", .data = "y", .blake2sp = sumOf("y")}) + rar5::end());
    // write() has put it under the name of the first volume. Moving it away leaves `archive` on
    // that name for the next write.
    fs::rename(archive, folder / "set.part2.rar");
    // The item does not go on, so its sum covers just this volume, although the block at the end
    // announces another one.
    write(rar5::begin("\x01") + rar5::item({.name = "alone", .data = "x", .blake2sp = sumOf("x")}) + rar5::end(1));
    run('x');  // libarchive does not find the next one
    EXPECT_TRUE(fs::exists(out / "alone")) << failures();
}

TEST_F(Rar, EncryptedItemsNeedTheLibrary) {
    // Without the library no password could open these items, so asking the user would be
    // pointless and fails the test.
    host.password = [](void*, const char*, const char*, int, char*, size_t) -> int {
        ADD_FAILURE() << "asked for a password that does not help";
        return ZelborNo;
    };
    const std::string secret = "0123456789ABCDEF";
    // The loop variable hides the member of the same name. write() still uses the path in the
    // member.
    for (const std::string& archive :
         {rar4::begin() + rar4::item({.name = "secret", .data = secret, .flags = rar4::Encrypted}) +
              rar4::item({.name = "open", .data = "x"}) + rar4::end(),
          rar5::begin() + rar5::item({.name = "secret", .data = secret, .whole = "text", .isEncrypted = true}) +
              rar5::item({.name = "open", .data = "x"}) + rar5::end()}) {
        fs::remove_all(out);
        write(archive);
        list();
        EXPECT_EQ(entries.at(0).facts.encryption, EncryptState::Encrypted);
        EXPECT_EQ(run('x'), ArcSomeFailed);
        // Names the file that the user would need, beside the plain failure of the item.
        EXPECT_EQ(result.missing, "UnRAR64.dll") << failures();
        EXPECT_FALSE(fs::exists(out / "secret"));
        // The open item stands behind the encrypted one, so the reader must be able to go on after
        // refusing it.
        EXPECT_TRUE(fs::exists(out / "open"));
    }
}

// One empty file, whose header nobody can read without the password "p".
TEST_F(Rar, WhatFollowsEncryptedHeadersOfAnOlderArchiveIsNoDamage) {
    constexpr uint32_t areEncrypted = 0x80;
    // The encrypted header of the file takes 48 bytes and the end 16. The salt of 8 bytes stands
    // in front of each, as the written archive shows.
    const std::string
        file =
            "\x41\x78\xAA\x4E\xFD\x0F\x27\xFF\x13\x72\x72\x34\x5E\x49\xCD\xED\x1E\x89\x1F\x24\xD1\x3C\x75\x1A"
            "\xE9\x2D\x83\xEA\x64\x1D\x89\xB4\x52\xE8\x38\x59\x63\x43\xEB\x92\xE0\x96\xBE\x0B\x69\x3C\x90\xA9",
        end = "\x5A\xBC\xB8\x9C\x1A\x7F\x17\xAE\x5A\xF2\x18\xAB\x03\xA3\xC8\xBC", salt = "saltsalt";
    // The bytes behind the end are not encrypted and must not be taken for another salt and
    // header.
    write(rar4::begin(areEncrypted) + salt + file + salt + end + "signature");
    host.password = [](void*, const char*, const char*, int, char* answer, size_t) -> int {
        *answer = 'p';
        return ZelborYes;
    };
    // No replacement for the library is set here, so the engine has to open the headers by itself.
    EXPECT_EQ(list(), "a=0");
    EXPECT_EQ(code, ArcDone);
}

TEST_F(Rar, PasswordsThroughTheLibrary) {
    UnrarLibrary::replace(&standIn);
    // Gives the engine a real archive to recognise. Its docs/a.txt has 5 bytes, so the 12 in the
    // listing shows that the items come from `unrar`.
    write(version5);
    // The library's separator is a backslash and has to arrive as a slash.
    unrar = {.items = {{L"open.txt", "open"}, {L"docs\\a.txt", "first secret", "one"}, {L"b", "other", "two"}},
             .comment = "about this"};
    // The password callback takes the answers from the front and refuses when none is left.
    // `accepted` keeps the last password that was reported as right.
    struct Asked {
        std::vector<std::string> answers, comments;
        std::string accepted;
    } asked;
    host.owner = &asked;
    host.password = [](void* owner, const char*, const char*, int, char* answer, size_t room) -> int {
        auto& answers = static_cast<Asked*>(owner)->answers;
        if (answers.empty()) return ZelborNo;
        answers.front().copy(answer, room);
        answers.erase(answers.begin());
        return ZelborYes;
    };
    host.passwordAccepted = [](void* owner, const char*, const char* password) {
        static_cast<Asked*>(owner)->accepted = password;
    };
    host.comment = [](void* owner, const char* text, char*, size_t) -> int {
        static_cast<Asked*>(owner)->comments.push_back(text);
        return ZelborNo;
    };
    EXPECT_EQ(list(), "open.txt=4 docs/a.txt=12 b=5");
    // Exactly one entry: a listing must not show the comment twice.
    EXPECT_EQ(asked.comments, std::vector<std::string>{"about this"});
    EXPECT_EQ(entries[1].method, "normal");

    // "wrong" fails for docs/a.txt and "one" opens it. For "b" the engine first keeps "one", which
    // fails, and then gets "two". The first success alone is reported, so `accepted` remains
    // "one".
    asked.answers = {"wrong", "one", "two"};
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(asked.accepted, "one");
    EXPECT_EQ(read(out / "docs/a.txt"), "first secret");
    EXPECT_EQ(read(out / "b"), "other");

    fs::remove_all(out);
    // All answers are used up. The refusal at docs/a.txt also settles "b", which gives two
    // failures, while open.txt needs no password.
    EXPECT_EQ(run('x'), ArcSomeFailed) << "nobody knows a password";
    EXPECT_EQ(result.failures.size(), 2u) << failures();
    EXPECT_EQ(read(out / "open.txt"), "open");

    // Now even the names are locked, so without an answer the listing is empty. With the right one
    // it is complete, as the passwords of the items matter only for their contents.
    unrar.namesPassword = L"names";
    EXPECT_EQ(list(), "");
    EXPECT_EQ(code, ArcPasswordWrong);
    asked.answers = {"wrong", "names"};
    EXPECT_EQ(list(), "open.txt=4 docs/a.txt=12 b=5") << failures();
}

TEST_F(Rar, LinksOfOlderArchivesLeadOnWithTheLibrary) {
    UnrarLibrary::replace(&standIn);
    constexpr uint32_t link = 0120777;
    write(rar4::begin() + rar4::item({.name = "a.txt", .data = "hello"}) +
          rar4::item({.name = "locked", .data = "0123456789ABCDEF", .mode = link, .flags = rar4::Encrypted}) +
          rar4::item({.name = "日本", .data = "a.txt", .mode = link}) + rar4::end());
    unrar = {.items = {{L"a.txt", "hello"}, {L"locked", "", "secret", true}, {L"日本", "a.txt", "", true}}};
    EXPECT_TRUE(list().ends_with(" 日本>a.txt")) << list();
    // Testing makes no links and therefore has nothing to refuse. Extracting needs the target of
    // "locked", which is encrypted, and fails for this one.
    EXPECT_EQ(run('t'), ArcDone) << failures();
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_TRUE(failures().starts_with("locked: ")) << failures();
    EXPECT_EQ(result.failures.size(), 1u) << failures();
    EXPECT_EQ(read(out / "日本"), "hello");

    // The same archive is read once more without the library, where the open link must work and
    // the locked one must not be made from its encrypted bytes.
    UnrarLibrary::replace(nullptr);
    fs::remove_all(out);
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_FALSE(fs::is_symlink(out / "locked")) << "a link to encrypted bytes";
    EXPECT_EQ(fs::read_symlink(out / "日本"), "a.txt");
}

TEST_F(Rar, ADamagedLinkOfAnOlderArchiveLeadsNowhere) {
    std::string damaged = version4;
    // The last occurrence is the contents of the link; the first one would be the name of the
    // file. The target becomes "Docs/a.txt", which is a fine path, so only the sum can expose it.
    damaged[damaged.rfind("docs/a.txt")] = 'D';
    write(damaged);
    EXPECT_EQ(run('t'), ArcDamaged) << failures();
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_TRUE(failures().starts_with("link: ")) << failures();
    EXPECT_FALSE(fs::is_symlink(out / "link"));
    EXPECT_EQ(read(out / "docs/a.txt"), "hello");
}

TEST_F(Rar, AnEmptyItemProvesNoPassword) {
    UnrarLibrary::replace(&standIn);
    write(version4);
    // The callback takes answers from the back, so "wrong" comes first. The empty item passes with
    // it, but must not count as proof. "b" then fails, is given "right", and this one is reported.
    unrar = {.items = {{L"empty", "", "right"}, {L"b", "secret", "right"}}};
    struct Asked {
        std::vector<std::string> answers, accepted;
    } asked{{"right", "wrong"}, {}};
    host.owner = &asked;
    host.password = [](void* owner, const char*, const char*, int, char* answer, size_t room) -> int {
        auto& answers = static_cast<Asked*>(owner)->answers;
        if (answers.empty()) return ZelborNo;
        answers.back().copy(answer, room);
        answers.pop_back();
        return ZelborYes;
    };
    host.passwordAccepted = [](void* owner, const char*, const char* password) {
        static_cast<Asked*>(owner)->accepted.push_back(password);
    };
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "b"), "secret");
    EXPECT_EQ(asked.accepted, std::vector<std::string>{"right"});
}

TEST_F(Rar, WhatOnlyTheLibraryCanDecodeIsNotCalledDamaged) {
    // The second item builds on the data of the first. Without the library it cannot be decoded,
    // and this must end as a partial failure with the missing file named, not as damage.
    write(rar4::begin(rar4::SolidArchive) + rar4::item({.name = "first", .data = "x"}) +
          rar4::item({.name = "second", .data = "y", .flags = rar4::Solid}) + rar4::end());
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_EQ(result.missing, "UnRAR64.dll");
    EXPECT_TRUE(failures().starts_with("second: UnRAR")) << failures();
}
