/*
 * Runs the cabinet handler as the engine does and looks at what comes of it. A test puts files
 * into `source`, calls run() with a command letter and compares the files in `out`, the list, the
 * log and the failures; other cabinet programs judge what was written. Damaged and foreign
 * cabinets are made by changing bytes or with writeForeign. Callbacks of the host serve to change
 * files in the middle of a run. Archive, command and host keep their values from one run to the
 * next, so the order of the steps in a test matters.
 */
#include "engine/formats/cab/cab_handler.h"

#include <sys/stat.h>
#include <unistd.h>
#include "common/archives/bytes.h"
#include "common/archives/volumes.h"
#include "common/files/safe_file.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/formats/cab/blocks.h"
#include "engine/formats/cab/lzx_encoder.h"
#include "engine/formats/cab/pack_folders.h"
#include "engine/formats/cab/tables.h"
#include "engine/frontend/archive_test.h"

namespace fs = std::filesystem;

namespace {

class Cab : public ArchiveTest {
protected:
    Cab() : ArchiveTest(ArchiveTypeCode::Cab, "a.cab") {}

    void expectSame() const {
        for (const char* file : {"readme.txt", "docs/a.txt", "docs/deep/日本語.txt", "run.sh"})
            EXPECT_TRUE(read(out / file) == read(source / file)) << file;
    }

    // A cabinet of another maker, with one folder.
    void writeForeign(uint16_t type, const std::vector<std::string>& blocks, const std::vector<CabFile>& files) const {
        const std::string header = NewCabHeader(1, 0, {});
        // The tables hold the place of the data and the size of the whole file, both of which
        // depend on the length of the tables. They are therefore made twice: once with zeros to
        // learn the length, which the values do not change, and once with the real numbers.
        const auto tables = [&](uint64_t dataAt, uint64_t size) {
            CabTables made;
            made.addFolder(dataAt, static_cast<uint16_t>(blocks.size()), type, {});
            for (const CabFile& file : files) made.addFile(file, static_cast<uint16_t>(file.folder));
            return made.finish(header, size);
        };
        // The unpacked length is where the farthest file ends. Two files of 4 bytes at 0 and 4
        // give 8, so the single block "abcdefgh" states 8; longer data is stated as 32768 for each
        // block and the rest for the last.
        uint32_t left = 0;
        for (const CabFile& file : files) left = std::max(left, file.offset + file.size);
        std::string data;
        for (const std::string& block : blocks) {
            const uint32_t length = std::min<uint32_t>(left, CabBlockSize);
            data += MakeCabBlock(block, static_cast<uint16_t>(length), 0);
            left -= length;
        }
        const size_t dataAt = tables(0, 0).size();
        write(tables(dataAt, dataAt + data.size()) + data);
    }
    // Each file has 4 bytes, and the offset picks them from the unpacked data of its folder. The
    // date stands in the upper half of the DOS time; 0x21 is month 1 and day 1 of the first year,
    // 1980.
    static CabFile fileOf(const std::string& name, uint32_t offset, uint32_t folder = 0) {
        CabFile file;
        file.stored = name;
        file.size = 4;
        file.offset = offset;
        file.folder = folder;
        file.dosTime = 0x21 << 16;
        return file;
    }
};

// Two hundred kilobytes that no method makes smaller.
std::string noiseFrom(uint32_t seed) {
    // The same seed gives the same bytes again, so a test can make the content anew to compare it,
    // and two seeds give two files that share nothing to pack. The upper eight bits are taken
    // because the lower ones of such a generator repeat early.
    std::string noise;
    while (noise.size() < 200'000) noise += static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
    return noise;
}

// The order matters: list() gives the names as they stand in the cabinet, and create() packs them
// so.
const char* const allNames = "readme.txt docs/a.txt docs/deep/日本語.txt run.sh";

}  // namespace

// Other threads read its end early.
TEST_F(Cab, AFileThatChangesBeforeAllPiecesAreThereIsKnown) {
    const fs::path data = source / "data";
    put("data", std::string((2 << 20) + 1, 'x'));
    struct stat status {};
    ASSERT_EQ(stat(data.c_str(), &status), 0);
    CabPlan::File file;
    file.entry.size = static_cast<uint32_t>(status.st_size);
    file.source = data;
    // The plan keeps the time the file had before packing; the change below can be noticed only
    // against that.
    file.writeTime = WriteTimeOf(status);
    CabPlan plan;
    plan.pack(std::move(file), static_cast<uint16_t>(CabMethod::MsZip));
    EngineRun job(command, &host, result);
    std::vector<uint32_t> changed;
    PackCabFolders(job, plan, 0, [&](CabPiece&& piece) {
        // The time is moved once, with the first piece, while the rest is still to come. `changed`
        // is overwritten by each piece, so the comparison below sees what the last one reports:
        // the file with index 0.
        if (piece.isFirst) fs::last_write_time(data, fs::last_write_time(data) + std::chrono::hours(1));
        changed = piece.changed;
        return true;
    });
    EXPECT_EQ(changed, std::vector<uint32_t>{0});
}

TEST_F(Cab, CreatedCabinetsComeOutAgain) {
    put("empty", "");
    for (const char* method : {"-mm=None", "-mm=MSZIP", "-mm=LZX"}) {
        // Without this the second method would only add to the cabinet of the first, and old files
        // in `out` could pass for new ones.
        fs::remove(archive);
        fs::remove_all(out);
        ASSERT_EQ(create({method}), ArcDone) << method << failures();
        EXPECT_EQ(list(), allNames);
        EXPECT_EQ(run('a', {{"empty"}}), ArcDone) << failures();
        EXPECT_EQ(run('t'), ArcDone) << result.log;
        ASSERT_EQ(run('x'), ArcDone) << failures();
        expectSame();
        EXPECT_EQ(fs::file_size(out / "empty"), 0u);
        for (const char* judge : {"cabextract -t", "gcab -t", "7z t"}) expectSound(judge);
    }
    EXPECT_EQ(access((out / "run.sh").c_str(), X_OK), 0);
    EXPECT_NE(access((out / "readme.txt").c_str(), X_OK), 0);
    // Compared to the minute, since DOS times count in steps of two seconds.
    const std::string when = FormatDateTimeText(source / "run.sh", "%Y%m%d%H%M").value();
    EXPECT_EQ(FormatDateTimeText(out / "run.sh", "%Y%m%d%H%M"), when);
    EXPECT_EQ(run('l'), ArcDone);
    EXPECT_NE(result.log.find("   3000046                            5 files\n"), std::string::npos) << result.log;
}

TEST_F(Cab, AnotherCabinetBehindItIsToldAsUnread) {
    ASSERT_EQ(create({"-mm=MSZIP"}), ArcDone) << failures();
    const std::string whole = read(archive), signature = "\x30\x82" + std::string(5000, 's');
    // The thousand bytes begin like a cabinet but hold no whole one, so they must not be reported.
    // The two complete copies written further down differ in just that, and extracting all or
    // testing must then fail.
    write(whole + signature + whole.substr(0, 1000));  // what a transfer in blocks adds is no cabinet
    EXPECT_EQ(run('x'), ArcDone) << failures();
    write(whole + signature + whole + signature);
    for (const char letter : {'t', 'x'}) {
        EXPECT_NE(run(letter), ArcDone);
        EXPECT_EQ(failures(), archive.string() + ": 後ろに続くデータ (別の書庫など) は読み込めません。\n");
    }
    // Who asks for one file by name gets it without a complaint about the rest.
    EXPECT_EQ(run('x', {{"readme.txt"}}), ArcDone) << failures();
}

// The cabinet with one more file waits under another name and takes the place of the first as soon
// as reading has started. What is open stays the old file, so the old contents must come out
// whole.
TEST_F(Cab, AnotherProgramMayReplaceItWhileItIsRead) {
    ASSERT_EQ(create({"-mm=None"}), ArcDone) << failures();
    const std::string whole = read(archive);
    put("another", "another");
    ASSERT_EQ(run('a', {{"another"}}), ArcDone) << failures();
    const fs::path changed = archive.string() + ".changed";
    fs::rename(archive, changed);
    write(whole);
    host.owner = &archive;
    host.started = [](void* owner, char, uint64_t, uint32_t) {
        const fs::path& path = *static_cast<fs::path*>(owner);
        // Renaming replaces the name in one step, while a descriptor opened before goes on reading
        // the old file. Writing into the file instead would change what is being read.
        fs::rename(path.string() + ".changed", path);
        return 0;
    };
    EXPECT_EQ(run('x'), ArcDone) << failures();
    expectSame();
    // Makes sure that the exchange really took place during the run.
    EXPECT_NE(read(archive), whole);
}

// Pieces of large files are packed side by side.
TEST_F(Cab, AFileWithTooManyBlocksIsRefused) {
    put("large", "");
    // A folder counts its blocks in 16 bits, at most 65535. These bytes need 65536 blocks: 65535
    // times 32768 is 2'147'450'880, and 9'120 are left over. The file has no data on the disk, so
    // the test costs no space.
    fs::resize_file(source / "large", 2'147'460'000);  // less than what a cabinet may hold
    EXPECT_EQ(run('a', {{"large"}}), ArcFailed);
    EXPECT_FALSE(fs::exists(archive));
}

TEST_F(Cab, LzxInPieces) {
    std::string text;
    // The product wraps around and leaves numbers below 3001 in a mixed order, so that there is
    // something to pack but no simple run. The 100 bytes beyond five blocks make the last block a
    // short one.
    for (uint32_t i = 0; text.size() < 5 * CabBlockSize + 100; ++i)
        text += std::to_string(i * 2654435761u % 3001) + " ";
    // These are the smallest and the largest window a cabinet may name, 32 KB and 2 MB.
    for (const unsigned window : {15u, 21u}) {
        LzxEncoder encoder(window);
        // The text goes in as two pieces from one encoder, cut after two blocks. Their blocks are
        // then joined into one folder, and decoders must not notice the seam.
        std::vector<std::string> blocks = encoder.pack(std::string_view(text).substr(0, 2 * CabBlockSize), true, false);
        for (std::string& block : encoder.pack(std::string_view(text).substr(2 * CabBlockSize), false, true))
            blocks.push_back(std::move(block));
        CabFile file = fileOf("text", 0);
        file.size = static_cast<uint32_t>(text.size());
        writeForeign(CabTypeOf(CabMethod::Lzx, window), blocks, {file});
        EXPECT_LT(fs::file_size(archive), text.size() / 2);
        expectSound("cabextract -t");
        expectSound("7z t");
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_TRUE(read(out / "text") == text);
    }
}

// The volumes are made from a whole cabinet, and what its disk no longer gives back is not its end.
TEST_F(Cab, VolumesOfWhatCannotBeReadAgainAreNoSuccess) {
    put("noise.bin", noiseFrom(1));
    // The callback is a plain function and can capture nothing, so the folder reaches it through a
    // static variable.
    static fs::path place;
    place = folder;
    host.status = [](void*, const char* text, int) {
        // Only when the finished cabinet is about to be divided are the part files cut to half.
        // Packing itself has gone well by then, and the loss shows only on reading again.
        if (text != GetText(Str::WritingWorkFileBack)) return;
        for (const fs::directory_entry& file : fs::directory_iterator(place)) {
            if (IsPartFile(file.path().native()) && file.file_size() > 0)
                fs::resize_file(file.path(), file.file_size() / 2);
        }
    };
    EXPECT_EQ(run('a', {{"noise.bin"}}, {"-v=64"}), ArcFailed);
    EXPECT_FALSE(fs::exists(folder / "a001.CAB"));
}

TEST_F(Cab, Volumes) {
    const std::string noise = noiseFrom(1);
    put("noise.bin", noise);
    ASSERT_EQ(run('a', {{"readme.txt"}, {"noise.bin"}, {"run.sh"}}, {"-v=64"}), ArcDone) << failures();
    EXPECT_FALSE(fs::exists(archive));
    archive = folder / "stopped.cab";
    static bool isSplitting;
    // Cancelling waits until the status tells that the volumes are being written, so volumes that
    // were begun must be removed again. The variable is static because neither callback can
    // capture it, and is set here since a static one keeps its value if the test is repeated.
    isSplitting = false;
    host.status = [](void*, const char* text, int) { isSplitting |= text == GetText(Str::WritingWorkFileBack); };
    host.position = [](void*, uint64_t) { return isSplitting ? -1 : 0; };
    EXPECT_EQ(run('a', {{"noise.bin"}}, {"-v=64"}), ArcCancelled);
    EXPECT_FALSE(fs::exists(folder / "stopped001.CAB"));
    host = {.size = sizeof host};
    for (const char* later : {"a003.CAB", "a004.CAB"}) {  // as other makers name the one in which a file begins
        archive = folder / later;
        std::string bytes = read(archive);
        // The first "a00" in such a volume is the name of the one before it. Both names have 8
        // characters, so no offset in the file moves.
        write(bytes.replace(bytes.find("a00"), 8, "a001.CAB"));
    }
    archive = folder / "a001.CAB";
    expectSound("cabextract -t");
    expectSound("7z t");
    // Whichever volume is opened, the whole set must be found from it. The 200'000 bytes of noise
    // do not shrink and need four volumes of at most 65536 bytes each.
    for (const char* opened : {"a001.CAB", "a003.CAB", "a004.CAB"}) {
        archive = folder / opened;
        EXPECT_LE(fs::file_size(archive), 65536u);
        EXPECT_EQ(list(), "readme.txt noise.bin run.sh");
        EXPECT_EQ(FilesOfSet({.path = archive, .type = ArchiveTypeCode::Cab}).size(), 4u);
        EXPECT_EQ(run('t'), ArcDone) << result.log;
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_TRUE(read(out / "noise.bin") == noise);
    }
    archive = folder / "a001.CAB";
    fs::remove_all(out);
    // Only the files that begin in the opened volume are wanted. The noise does and is followed
    // through the others; run.sh begins in the last one and is counted as skipped.
    EXPECT_EQ(run('x', {}, {"-k-"}), ArcDone) << failures();
    EXPECT_TRUE(read(out / "noise.bin") == noise) << "it begins there";
    EXPECT_FALSE(fs::exists(out / "run.sh")) << "it lies in another one";
    EXPECT_EQ(result.skipped, 1u) << "whoever deletes what was extracted must know";
    const std::string before = read(archive);
    // Removing a file from one volume would not fit the others any more, so it is refused and
    // nothing is written.
    EXPECT_EQ(run('d', {{"readme.txt"}}), ArcFailed);
    EXPECT_TRUE(read(archive) == before);
    archive = folder / "a.cab";
    EXPECT_NE(run('a', {{"noise.bin"}}, {"-v=64"}), ArcDone) << "others would be replaced";
    write("a file of its own");
    EXPECT_NE(run('a', {{"noise.bin"}}, {"-v=64"}), ArcDone);
    EXPECT_EQ(read(archive), "a file of its own");

    // The next volume is elsewhere: the user is asked, but only for what lies there.
    fs::create_directory(folder / "more");
    fs::rename(folder / "a003.CAB", folder / "more/3");
    archive = folder / "a001.CAB";
    // A file with the right name that is no volume must end the set there: the first two are
    // counted, and a004.CAB behind the gap is not.
    std::ofstream(folder / "a003.CAB") << "no volume";
    EXPECT_EQ(FilesOfSet({.path = archive, .type = ArchiveTypeCode::Cab}).size(), 2u);
    fs::remove(folder / "a003.CAB");
    fs::remove_all(out);
    EXPECT_EQ(run('x', {{"readme.txt"}}), ArcDone) << failures();
    fs::remove_all(out);
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_TRUE(fs::exists(out / "readme.txt")) << "it lies whole in the first one";
    EXPECT_NE(failures().find("noise.bin: a003.CAB"), std::string::npos) << failures();
    // The volume has not only another place but another name, "3", so it can be found only by the
    // user's answer.
    std::string place = folder / "more/3";
    host.owner = &place;
    host.nextVolume = [](void* owner, const char* wanted, char* path, size_t room) -> int {
        EXPECT_TRUE(std::string(wanted).ends_with("/a003.CAB"));
        // copy() returns how many characters it wrote, at most room - 1, and the closing zero goes
        // right behind them.
        path[static_cast<std::string*>(owner)->copy(path, room - 1)] = 0;
        return ZelborYes;
    };
    // The callback expects to be asked for a003.CAB only. The last volume must therefore be found
    // without a question, in the folder of the one the user has chosen.
    fs::rename(folder / "a004.CAB", folder / "more/a004.CAB");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_TRUE(read(out / "noise.bin") == noise);
}

TEST_F(Cab, WhoTakesAFolderHearsOfALostVolume) {
    // A volume has 65536 bytes. One such file leaves 136 of them for header, tables and block
    // headers, so the second file has no room there and begins in the next volume.
    constexpr size_t fillsVolume = 65'400;
    fs::create_directory(source / "d");
    for (const char* name : {"d/1", "d/2"}) put(name, std::string(fillsVolume, 'x'));
    archive = folder / "a.cab";
    ASSERT_EQ(run('a', {{"d/1"}, {"d/2"}}, {"-mm=None", "-v=64"}), ArcDone) << failures();
    fs::remove(folder / "a002.CAB");
    archive = folder / "a001.CAB";
    EXPECT_EQ(list(), "d/1");
    // The first volume knows nothing of d/2, but whoever asks for the folder d may miss something
    // and must be told. A request for d/1 alone is complete with what is there.
    EXPECT_EQ(run('x', {{"d", ArcName::Tree}}), ArcSomeFailed);
    EXPECT_NE(failures().find("a002.CAB"), std::string::npos) << failures();
    EXPECT_EQ(run('x', {{"d/1"}}), ArcDone) << failures();
}

// Some decoders read ahead, which must cost nothing.
TEST_F(Cab, WhatStandsBeforeAMissingOrDamagedBlockComesOut) {
    const std::string noise = noiseFrom(1);
    put("noise.bin", noise);
    for (const char* method : {"-mm=None", "-mm=MSZIP", "-mm=LZX"}) {
        SCOPED_TRACE(method);
        archive = folder / "a.cab";
        ASSERT_EQ(run('a', {{"readme.txt"}, {"noise.bin"}}, {method, "-v=64"}), ArcDone) << failures();
        // Only the first volume is left. The short file lies at its beginning, so a decoder that
        // asks for the next block too early must not make it fail.
        for (const char* volume : {"a002.CAB", "a003.CAB", "a004.CAB"}) fs::remove(folder / volume);
        archive = folder / "a001.CAB";
        EXPECT_EQ(run('x', {{"readme.txt"}}), ArcDone) << failures();
        fs::remove(archive);

        archive = folder / "a.cab";
        ASSERT_EQ(run('a', {{"readme.txt"}, {"noise.bin"}}, {method}), ArcDone) << failures();
        std::string damaged = read(archive);
        // Byte 34768 lies in the second block with each method, since noise does not shrink. The
        // 34 bytes of readme.txt lie in the first and need nothing from the second.
        damaged[CabBlockSize + 2000] ^= 1;
        write(damaged);
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcSomeFailed);
        EXPECT_EQ(read(out / "readme.txt"), read(source / "readme.txt"));
        EXPECT_FALSE(fs::exists(out / "noise.bin"));
        EXPECT_EQ(run('t'), ArcDamaged);
        fs::remove(archive);
    }
}

// Reading stops there as it does at a bad sector, in the middle of the stretch that is read at once.
TEST_F(Cab, WhatStandsBeforeAnUnreadablePlaceComesOut) {
    put("noise.bin", noiseFrom(1));
    ASSERT_EQ(run('a', {{"readme.txt"}, {"noise.bin"}}, {"-mm=None"}), ArcDone) << failures();
    host.owner = &archive;
    host.started = [](void* owner, char, uint64_t, uint32_t) {
        // The file is cut to 65536 bytes after it was opened and its tables were read. The reader
        // asks for up to 256 KB at once and gets less than the size it knows promises; the first
        // block is in that part and must be used.
        fs::resize_file(*static_cast<fs::path*>(owner), 2 * CabBlockSize);
        return 0;
    };
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_EQ(read(out / "readme.txt"), read(source / "readme.txt"));
    EXPECT_FALSE(fs::exists(out / "noise.bin"));
}

// Blocks may refer to the one before, so what was copied from a damaged one is lost with it.
TEST_F(Cab, ADamagedBlockCostsOnlyTheFilesThatNeedIt) {
    const std::string noise = noiseFrom(1);
    // The file has 100'304 bytes and ends in the fourth block, while byte 80'000 of the cabinet
    // lies in the third. "copied" and "behind" follow it and have none of their own bytes in the
    // damaged block.
    constexpr size_t length = 3 * CabBlockSize + 2000, inThird = 80'000;
    put("damaged", noise.substr(0, length));
    // These are the last 10'000 bytes of "damaged" once more. MSZIP packs them as references
    // 10'000 bytes back, and the first of those point into the third block. Stored without packing
    // they depend on nothing.
    put("copied", noise.substr(length - 10'000, 10'000));
    put("behind", noiseFrom(2));
    for (const bool isPacked : {false, true}) {
        SCOPED_TRACE(isPacked);
        archive = folder / "a.cab";
        ASSERT_EQ(
            run('a', {{"readme.txt"}, {"damaged"}, {"copied"}, {"behind"}}, {isPacked ? "-mm=MSZIP" : "-mm=None"}),
            ArcDone);
        std::string damaged = read(archive);
        damaged[inThird] ^= 1;
        write(damaged);
        // Packed, readme.txt and "behind" remain; stored, "copied" does as well. Testing,
        // extracting and repairing have to agree on this.
        const uint32_t sound = isPacked ? 2 : 3;
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcSomeFailed);
        EXPECT_EQ(result.files, sound);
        EXPECT_TRUE(read(out / "behind") == read(source / "behind"));
        EXPECT_EQ(fs::exists(out / "copied"), !isPacked);
        EXPECT_FALSE(fs::exists(out / "damaged"));
        EXPECT_EQ(run('t'), ArcDamaged);
        EXPECT_EQ(result.files, sound);
        EXPECT_EQ(run('F'), ArcSomeFailed);
        archive = folder / "a_repaired.cab";
        EXPECT_EQ(list(), isPacked ? "readme.txt behind" : "readme.txt copied behind");
        EXPECT_EQ(run('t'), ArcDone) << result.log;
        expectSound("cabextract -t");
        fs::remove(archive);
        fs::remove(folder / "a.cab");
    }
}

// An older backup of the same name has volumes of the same names and numbers, and each of its blocks is sound.
TEST_F(Cab, AVolumeOfAnotherSetIsNotTakenForItsOwn) {
    put("noise.bin", noiseFrom(1));
    // The two sets agree in names, volume numbers and the size of the file. The hour makes the
    // file's time differ for certain, even if both are made within the same moment.
    fs::last_write_time(source / "noise.bin", fs::last_write_time(source / "noise.bin") - std::chrono::hours(1));
    ASSERT_EQ(run('a', {{"noise.bin"}}, {"-v=64"}), ArcDone) << failures();
    const std::string older = read(folder / "a002.CAB");
    for (const char* volume : {"a001.CAB", "a002.CAB", "a003.CAB", "a004.CAB"}) fs::remove(folder / volume);
    put("noise.bin", noiseFrom(2));
    ASSERT_EQ(run('a', {{"noise.bin"}}, {"-v=64"}), ArcDone) << failures();
    archive = folder / "a002.CAB";
    write(older);
    // The foreign volume is once met on the way from the first, once opened itself and once met
    // from behind. In no case may a file mixed from both sets be left.
    for (const char* opened : {"a001.CAB", "a002.CAB", "a003.CAB"}) {
        archive = folder / opened;
        EXPECT_NE(run('t'), ArcDone) << opened;
        EXPECT_NE(run('x'), ArcDone) << opened;
        EXPECT_FALSE(fs::exists(out / "noise.bin")) << opened;
    }
}

TEST_F(Cab, AddingKeepsWhatIsThere) {
    ASSERT_EQ(create(), ArcDone) << failures();
    put("readme.txt", "new");
    put("x.png", std::string(1000, 'x'));
    inside = "docs";
    EXPECT_EQ(run('a', {{"x.png"}}, {"-z=*.png;"}), ArcDone) << failures();
    // The pattern given with -z= exempts the picture from packing, so its thousand letters stand
    // in the cabinet as they are. Packed, such a run would not be found.
    EXPECT_NE(read(archive).find(std::string(1000, 'x')), std::string::npos) << "stored as it is";
    inside.clear();
    // Names are compared with their case: only readme.txt is there already and is skipped, while
    // README.TXT is added as a file of its own.
    put("README.TXT", "another file");
    command.overwrite = Overwrite::Skip;
    EXPECT_EQ(run('a', {{"readme.txt"}, {"README.TXT"}}), ArcDone);
    EXPECT_EQ(result.skipped, 1u);
    EXPECT_EQ(list(), std::string(allNames) + " docs/x.png README.TXT");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "readme.txt"), "read me, read me, read me, read me");
    command.overwrite = Overwrite::All;
    put("docs/a.txt", "changed");  // its folder is packed again, and one that is kept stands behind it
    EXPECT_EQ(run('a', {{"docs/a.txt"}}), ArcDone) << failures();
    for (const char* judge : {"cabextract -t", "gcab -t", "7z t", "bsdtar tf"}) expectSound(judge);

    // Reading ignores the foreign bytes behind the cabinet, but a change would have to drop or
    // move them, so it is refused and the file stays as it is.
    const std::string before = read(archive), followed = before + "Something else that somebody put there.";
    write(followed);
    for (const char letter : {'t', 'x'}) EXPECT_EQ(run(letter), ArcDone) << failures();
    EXPECT_EQ(run('d', {{"readme.txt"}}), ArcFailed);
    EXPECT_TRUE(read(archive) == followed);
    write(before);
    // Neither name can be added: one file is gone from the disk, and the other holds a backslash,
    // which separates folders inside a cabinet.
    fs::remove(source / "x.png");
    put("not\\a folder", "x");
    EXPECT_EQ(run('a', {{"x.png"}, {"not\\a folder"}}), ArcSomeFailed);
    host.position = [](void*, uint64_t) { return -1; };
    put("y", "y");
    EXPECT_EQ(run('a', {{"y"}}), ArcCancelled);
    EXPECT_TRUE(read(archive) == before);
    // The count covers the whole folder of the test, so a work file left by the failed or
    // cancelled runs would show.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 3) << "nothing else is left beside it";
}

// As when an empty file is added alone, and others after it.
TEST_F(Cab, EmptyFilesNeedNoFolderOfTheirOwn) {
    for (const char* file : {"empty", "later", "x.png"}) put(file, "");
    // The steps build up the hard cases one by one: a cabinet with an empty file only, a second
    // empty one, the first file with data, and an empty one that is exempt from packing beside one
    // that is not. The cabinet is judged after each step.
    for (const Names& names :
         {Names{{"empty"}}, Names{{"later"}}, Names{{"run.sh"}}, Names{{"x.png"}, {"readme.txt"}}}) {
        ASSERT_EQ(run('a', names, {"-z=*.png;"}), ArcDone) << failures();
        expectSound("bsdtar tf");
    }
    EXPECT_EQ(list(), "empty later run.sh x.png readme.txt");
    for (const char* judge : {"cabextract -t", "gcab -t", "7z t", "bsdtar tf"}) expectSound(judge);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    for (const char* file : {"readme.txt", "run.sh", "empty", "x.png"})
        EXPECT_EQ(read(out / file), read(source / file)) << file;
    // What stays are the three empty files, so the cabinet has to be valid without any data left
    // in it.
    ASSERT_EQ(run('d', {{"run.sh"}, {"readme.txt"}}), ArcDone) << failures();
    for (const char* judge : {"cabextract -t", "gcab -t", "7z t", "bsdtar tf"}) expectSound(judge);
}

// A disk error shows only while the file is read.
TEST_F(Cab, WhatIsReplacedStaysWhenItsSuccessorCannotBeRead) {
    ASSERT_EQ(create(), ArcDone) << failures();
    // The new readme.txt is announced with 100'000 bytes and shrinks to 10 once the work has
    // started. The old one must then stay in the cabinet, while run.sh is still replaced by its
    // new version.
    put("readme.txt", std::string(100'000, 'n'));
    put("run.sh", "new");
    std::string shrinking = source / "readme.txt";
    host.owner = &shrinking;
    host.started = [](void* owner, char, uint64_t, uint32_t) {
        fs::resize_file(*static_cast<std::string*>(owner), 10);
        return 0;
    };
    EXPECT_EQ(run('a', {{"readme.txt"}, {"run.sh"}}), ArcSomeFailed);
    // The callback would also run at the start of extracting, so it is taken away first.
    host.started = nullptr;
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "readme.txt"), "read me, read me, read me, read me");
    EXPECT_EQ(read(out / "run.sh"), "new");
}

// Its data waits in a work file until it is packed again, and somebody may clean up there.
TEST_F(Cab, WhatIsPackedAgainIsNotLostWithTheWorkFile) {
    put("large", std::string(1'000'000, 'x'));
    // run.sh stands between files that stay. Taking it out means unpacking these and packing them
    // again, and for that time they lie in the work folder.
    ASSERT_EQ(run('a', {{"readme.txt"}, {"run.sh"}, {"large"}, {"docs/a.txt"}}), ArcDone) << failures();
    const std::string before = read(archive);
    command.workFolder = folder / "work";
    fs::create_directory(command.workFolder);
    host.owner = &command.workFolder;
    host.started = [](void* work, char, uint64_t, uint32_t) {
        // The comma lets the callback return 0, so the run goes on and has to find out by itself
        // that its data is gone.
        return fs::remove_all(*static_cast<std::string*>(work)), 0;
    };
    EXPECT_EQ(run('d', {{"run.sh"}}), ArcFailed);
    EXPECT_TRUE(read(archive) == before);
}

TEST_F(Cab, DeletingRenamingAndEditing) {
    for (const char* method : {"-mm=None", "-mm=MSZIP"}) {
        fs::remove(archive);
        fs::remove_all(out);
        command.targets = {};
        ASSERT_EQ(create({method}), ArcDone);
        // Targets belong to the names by position: the tree docs becomes 文書, and readme.txt
        // becomes docs.txt.
        command.targets = {"文書", "docs.txt"};
        EXPECT_EQ(run('n', {{"docs", ArcName::Tree}, {"readme.txt"}}), ArcDone) << failures();
        EXPECT_EQ(list(), "docs.txt 文書/a.txt 文書/deep/日本語.txt run.sh");
        // The first target exists already, and even Overwrite::All does not allow a move over it.
        // The second renaming is still done, which gives one file and a partial failure.
        command.targets = {"run.sh", "文書/b.txt"};
        command.overwrite = Overwrite::All;
        EXPECT_EQ(run('n', {{"docs.txt"}, {"文書/a.txt"}}), ArcSomeFailed) << "nothing is moved over another file";
        EXPECT_EQ(result.files, 1u);
        // The attributes 0x21 are read-only and archive, so the extracted file must have no write
        // permission. The time is an even number of seconds, which a DOS time can keep exactly.
        command.change = EntryChange{.attributes = 0x21, .writeTime = FromUnixTime(1'000'000'000)};
        EXPECT_EQ(run('A', {{"run.sh"}}), ArcDone) << failures();
        // RUN.SH is not run.sh, so one of the two names is not found and only the other file goes.
        EXPECT_EQ(run('d', {{"文書/b.txt"}, {"RUN.SH"}}), ArcSomeFailed);
        EXPECT_EQ(list(), "docs.txt 文書/deep/日本語.txt run.sh");
        for (const char* judge : {"cabextract -t", "gcab -t", "7z t"}) expectSound(judge);
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "docs.txt"), read(source / "readme.txt"));
        EXPECT_EQ(read(out / "文書/deep/日本語.txt"), "c");
        struct stat status {};
        ASSERT_EQ(stat((out / "run.sh").c_str(), &status), 0);
        EXPECT_EQ(status.st_mtime, 1'000'000'000);
        EXPECT_EQ(status.st_mode & 0222, 0u);
        EXPECT_FALSE(result.archiveGone);
        // When nothing is left, the cabinet itself is removed, and the caller learns of it by
        // archiveGone.
        EXPECT_EQ(run('d', {{"*", ArcName::Pattern}}), ArcDone) << failures();
        EXPECT_TRUE(result.archiveGone);
        EXPECT_FALSE(fs::exists(archive));
    }
}

// Who answers the question for the page with the usual one, though it does not read all names, can still choose
// another.
TEST_F(Cab, ConvertsNoNamesThatAWrongPageSeemsToRead) {
    constexpr int western = 1252;
    // In page 932 the curly quotes are first halves of two-byte letters. The closing one is
    // followed by a dot, which cannot be a second half, so the names do not all read.
    host.codePage = [](void*, const char*, size_t) { return 932; };
    writeForeign(0, {"abcdefgh"},
                 {fileOf(EncodeText("Señor.txt", western), 0), fileOf(EncodeText("“a”.txt", western), 4)});
    EXPECT_EQ(run('U'), ArcSomeFailed);
    // The page chosen once is remembered for this archive. Without forgetting it the second answer
    // would not be asked for.
    ForgetNameCodePage(archive);
    host.codePage = [](void*, const char*, size_t) { return western; };
    EXPECT_EQ(run('U'), ArcDone) << failures();
    EXPECT_EQ(list(), "Señor.txt “a”.txt");
}

TEST_F(Cab, CabinetsOfOtherMakers) {
    const std::string old = "\x95\x5c.txt", wide(300, 'w');  // 表.txt, whose second byte is a backslash
    // Folder 0xFFFF stands for a file that goes on across volumes, yet there is only this one
    // folder, from which it must be read. "twin" has the same four bytes as the file with the long
    // name, and both are valid.
    writeForeign(0, {"abcdefgh"}, {fileOf(old, 0, 0xFFFF), fileOf("d\\" + wide, 4), fileOf("twin", 4)});
    EXPECT_EQ(list(), "表.txt d/" + wide + " twin");
    EXPECT_EQ(run('x', {{"表.txt"}, {"twin"}}), ArcDone) << failures();
    EXPECT_EQ(read(out / "表.txt") + read(out / "twin"), "abcdefgh");
    EXPECT_EQ(run('U'), ArcSomeFailed) << "one name is too long to be written";
    // The names that fit are converted in spite of the failure: the bytes of 表.txt are found here
    // as UTF-8.
    EXPECT_NE(read(archive).find("表.txt"), std::string::npos);

    // A leading ".\" is dropped for the list, and the name without it must also find the file for
    // deleting.
    writeForeign(0, {"abcdefgh"}, {fileOf(".\\a.txt", 0), fileOf(".\\d\\b.txt", 4)});
    EXPECT_EQ(list(), "a.txt d/b.txt");
    EXPECT_EQ(run('d', {{"a.txt"}}), ArcDone) << failures();
    EXPECT_EQ(list(), "d/b.txt");

    ByteWriter block;  // no translation of programs, kind 3, 4 bytes; three last distances; the bytes
    // The first word, 0x3000, holds one bit 0, the kind in the bits 011 and the upper twelve bits
    // of the length. The second, 0x0040, holds the lower twelve, 000000000100 for 4, and four bits
    // that fill the word.
    block.u16(0x3000).u16(0x0040).u32(1).u32(1).u32(1).text("LZX!");
    writeForeign(CabTypeOf(CabMethod::Lzx, 15), {block.bytes}, {fileOf("lzx", 0)});
    EXPECT_EQ(run('t'), ArcDone) << result.log;
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "lzx"), "LZX!");
}

TEST_F(Cab, DamageIsToldAndRepaired) {
    put("b.txt", std::string(1'000'000, 'b'));
    put("empty", "");
    ASSERT_EQ(run('a', {{"readme.txt"}, {"b.txt"}, {"run.sh"}, {"empty"}}, {"-mm=None"}), ArcDone);
    const std::string whole = read(archive);
    EXPECT_EQ(run('F'), ArcNothingToDo);
    std::string damaged = whole;
    // With no packing the text of run.sh stands in the cabinet as it is, so its data can be found
    // and changed by its first characters.
    damaged[damaged.find("#!/bin")] = 'x';
    write(damaged);
    EXPECT_EQ(run('t'), ArcDamaged);
    EXPECT_NE(result.log.find("data#1 Check Sum Error!"), std::string::npos) << result.log;
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_FALSE(fs::exists(out / "run.sh"));
    EXPECT_TRUE(read(out / "b.txt") == read(source / "b.txt"));
    command.targets = {"new"};
    EXPECT_NE(run('n', {{"readme.txt"}}), ArcDone) << "damaged data must not get a new name";
    EXPECT_TRUE(read(archive) == damaged);

    // The empty file has no data, so the last four bytes belong to run.sh. Repairing therefore
    // loses just that one, and writes a new cabinet beside the damaged one.
    write(whole.substr(0, whole.size() - 4));
    EXPECT_EQ(run('t'), ArcDamaged);
    EXPECT_EQ(run('d', {{"readme.txt"}}), ArcFailed);
    command.targets.clear();
    EXPECT_EQ(run('F'), ArcSomeFailed) << "one file is lost";
    EXPECT_EQ(fs::file_size(archive), whole.size() - 4);
    archive = folder / "a_repaired.cab";
    EXPECT_EQ(list(), "readme.txt b.txt empty");
    EXPECT_EQ(run('t'), ArcDone) << result.log;
    expectSound("cabextract -t");

    constexpr size_t foldersAt = 26, filesAt = 28;  // numbers without a sum over them
    for (const size_t at : {foldersAt, filesAt}) {
        std::string counted = whole;
        // A zero makes the header state fewer folders or files than there are. All four files must
        // still be found and come out, but the cabinet counts as damaged and may not be changed.
        counted[at] = 0;
        archive = folder / "counted.cab";
        write(counted);
        EXPECT_EQ(run('t'), ArcDamaged) << at;
        EXPECT_EQ(run('x'), ArcSomeFailed) << at;
        EXPECT_EQ(result.files, 4u) << at;
        EXPECT_EQ(run('d', {{"readme.txt"}}), ArcFailed) << at;
    }

    constexpr size_t firstFolder = 36;
    archive = folder / "moved.cab";
    // The header is 36 bytes long. One more byte behind it shifts the tables and the data against
    // all stored offsets.
    write(std::string(whole).insert(firstFolder, "\r"));  // as a transfer as text does
    run('F');
    EXPECT_NE(failures(), "") << "nothing can be saved";

    writeForeign(0, {"abcdefgh"}, {fileOf("good", 0), fileOf("lost", 4, 7)});
    EXPECT_EQ(run('d', {{"good"}}), ArcFailed) << "its folder of data does not exist";
    // With a target the repaired cabinet goes there and not to a name made from the old one.
    command.targets = {folder / "chosen.cab"};
    EXPECT_EQ(run('F'), ArcSomeFailed);
    archive = command.targets[0];
    EXPECT_EQ(list(), "good");

    // Repairs the current archive into kept.cab and expects a failure to be told, the given files
    // in the list and a sound result. It changes `archive`, so the caller has to set that anew
    // before the next call.
    const auto expectOneLost = [&](const std::string& kept) {
        command.targets = {folder / "kept.cab"};
        fs::remove(command.targets[0]);
        EXPECT_EQ(run('F'), ArcSomeFailed) << "lost without a word";
        archive = command.targets[0];
        EXPECT_EQ(list(), kept);
        EXPECT_EQ(run('t'), ArcDone) << result.log;
    };
    archive = folder / "short name.cab";
    damaged = whole;
    damaged[damaged.find("run.sh") + 5] = 0;  // so the next entry seems to begin too early, and has no name
    write(damaged);
    expectOneLost("readme.txt b.txt run.s");
    archive = folder / "short data.cab";
    writeForeign(0, {"abcdefgh"}, {fileOf("good", 0), fileOf("long", 4)});
    damaged = read(archive);
    // The entry of a file has 16 bytes before its name and begins with the size. Setting the
    // lowest byte from 4 to 5 makes the file end at 4 + 5 = 9, while the folder gives only 8.
    constexpr size_t sizeToName = 16;
    damaged[damaged.find("long") - sizeToName] = 5;  // one byte more than there is
    write(damaged);
    expectOneLost("good");
}

TEST_F(Cab, AFileWithinAnotherOneIsDamagedForTheTestToo) {
    // "good" and "twin" both take bytes 0 to 3, which is allowed. "moved" would take 3 to 6 and so
    // begins inside them; extracting refuses it, and testing must say the same although the bytes
    // are there.
    writeForeign(0, {"abcdefg"}, {fileOf("good", 0), fileOf("twin", 0), fileOf("moved", 3)});
    for (const char letter : {'t', 'x'}) {
        EXPECT_NE(run(letter), ArcDone);
        EXPECT_EQ(result.files, 2u) << failures();
        EXPECT_NE(failures().find("moved"), std::string::npos) << failures();
    }
    EXPECT_FALSE(fs::exists(out / "moved"));
}

TEST_F(Cab, CabinetsInPrograms) {
    ASSERT_EQ(create(), ArcDone);
    // The cabinet begins only behind some 700 KB of program text, so each offset in it has to be
    // taken from there and not from the start of the file.
    const std::string bare = read(archive), program = "#!/bin/sh\n" + std::string(700'000, '#') + "\n";
    write(program + bare);
    EXPECT_EQ(list(), allNames);
    put("more", "more");
    EXPECT_EQ(run('a', {{"more"}}), ArcDone) << failures();
    EXPECT_EQ(run('d', {{"more"}, {"run.sh"}}), ArcDone) << failures();
    // Adding and deleting write the cabinet anew and must carry the program in front along
    // unchanged. The letter j then cuts it off, and what stays has to be valid by itself.
    EXPECT_TRUE(read(archive).starts_with(program));
    EXPECT_EQ(run('t'), ArcDone) << result.log;
    EXPECT_EQ(run('j'), ArcDone) << failures();
    expectSound("gcab -t");
}
