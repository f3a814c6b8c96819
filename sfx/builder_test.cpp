// What the main program builds with the real stubs, run on Linux and under wine.

#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QListView>
#include <QTabWidget>
#include <numeric>

#include "app/dialogs/archive_name.h"
#include "app/document/document.h"
#include "app/operations/create_sfx.h"
#include "app/operations/release_tab.h"
#include "app/security/arc_passwords.h"
#include "app/tools/sfx/build_options.h"
#include "app/tools/sfx/installer_dialog.h"
#include "app/tools/split/joiners.h"
#include "app/tools/split/split_file.h"
#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "common/archives/program_file.h"
#include "common/files/fresh_stamp.h"
#include "common/files/ini_file.h"
#include "common/look/message_box.h"
#include "common/modules/icons.h"
#include "common/modules/version_info.h"
#include "common/text/coding.h"
#include "sfx/testing/built_program_test.h"

namespace fs = std::filesystem;
using Steps = WindowSteps;
using namespace std::string_literals;

namespace {

using SfxBuilder = BuiltProgramTest;
using enum CompressFormat;

// A stub's name is the family plus "w.exe" for Linux or "64w.exe" for Windows: budzip gives
// budzipw.exe and budzip64w.exe. judge begins the command line of an independent tool that tests
// the archive; the program's path is added at its end.
const struct {
    CompressFormat format;
    std::string family;
    std::vector<std::string> judge;
} formats[] = {{ZipSfx, "budzip", {"unzip", "-tq"}},
               {LzhSfx, "budlha", {"7z", "t", "-tlzh"}},
               {CabSfx, "budcab", {"cabextract", "-t"}}};

// ArcResult::code.
int turnInto(const fs::path& program, const fs::path& path) {
    ArcFile archive{.path = path};
    ArcOperation operation;
    std::shared_ptr<ArcEntryMap> entries;
    // The list is read first because MakeSfx needs the entries and ChosenSfxKind the archive's
    // type, which nothing here fills in. An archive that can't be listed returns its own code and
    // no program is built.
    if (const int code = GetArc().ReadArchiveList(archive, operation, entries); code != ArcDone) return code;
    return MakeSfx(nullptr, archive, *entries, *ChosenSfxKind(archive.type), program, FreshFileStamp(program),
                   operation);
}

TEST_F(SfxBuilder, EveryFormatAndKindGivesTheSameTree) {
    saveOptions({.block = {.crc = 1}});
    for (auto [format, family, judge] : formats) {
        for (const bool forWindows : {false, true}) {
            const std::string module = family + (forWindows ? "64w.exe" : "w.exe");
            const fs::path program = folder / (family + (forWindows ? ".exe" : ".run"));
            SCOPED_TRACE(module);
            // The limit is for the stub in the program folder, not for the program built from it,
            // so the size of the packed files has no part in it.
            EXPECT_LT(fs::file_size(GetProgramFolder() / module), forWindows ? 500'000u : 1'500'000u);
            ASSERT_EQ(create(format, module, program), ArcDone);
            emptyOut();
            EXPECT_TRUE(ends(forWindows ? wine({program, "-y"}) : start({program, "-y"}), 0));
            EXPECT_EQ(treeOf(out), treeOf(in));

            // The program must still count as an archive with its stub in front. For ZIP the
            // command becomes unzip -tq and the path; after that kavoro has to accept the same
            // file.
            std::vector<std::string> words = judge;
            words.push_back(program);
            EXPECT_TRUE(ends(start(words), 0));
            EXPECT_TRUE(ends(start({kavoro, "-t", program}), 0));
            std::error_code trouble;
            EXPECT_NE(ReadSfxBlock(GetArc().GetArcType(program, trouble)).value_or(SfxBlock()).checksum, 0u);
        }
    }
    // Three formats for two systems make six programs, which leaves three entries for the folders
    // of the test itself. A tenth would be a leftover of the packing.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 9) << "something was left beside the programs";
}

TEST_F(SfxBuilder, TheLinuxProgramNeedsNothingOfTheSystem) {
    // The folder out becomes the root folder of the run, so the program finds no libraries, shell
    // or other system files there unless it brings them itself.
    fs::create_directories(out);
    ASSERT_EQ(create(ZipSfx, "budzipw.exe", out / "a.run"), ArcDone);
    // Changing the root folder takes root's rights. Other users get them from unshare -r in a
    // namespace of their own, and where the system forbids that too, the test can't run.
    if (start({"unshare", "-r", "true"}).exitCode != 0 && getuid() != 0) GTEST_SKIP() << "no root folder of our own";
    // Paths after chroot count from the new root: /a.run is out/a.run, and what lands in /x is
    // compared below as out/x.
    std::vector<std::string> words = {"/usr/sbin/chroot", out, "/a.run", "-y", "-o", "/x"};
    if (getuid() != 0) words.insert(words.begin(), {"unshare", "-r"});
    EXPECT_TRUE(ends(start(words), 0));
    EXPECT_EQ(treeOf(out / "x"), treeOf(in));
}

TEST_F(SfxBuilder, WhatWasBuiltCanBeChangedAndBuiltAnew) {
    write(folder / "late.txt", std::string(1000, 'x'));
    Tree wanted = treeOf(in);
    wanted["late.txt"] = treeOf(folder)["late.txt"];
    for (const auto& [format, family, judge] : formats) {
        SCOPED_TRACE(family);
        const fs::path first = folder / (family + ".exe"), second = folder / (family + ".run");
        WriteProfileString({"Zip32", "ZelBorMethod"}, "Deflate");
        // With sh -c the words after the script begin at $0, so $0 is kavoro, $1 the number of the
        // format and $2 the program to make. The star is expanded by the shell after the cd, hence
        // to the names inside the folder in.
        ASSERT_TRUE(ends(
            start({"sh", "-c", "cd ../in; \"$0\" -a /A:$1 \"$2\" *", kavoro, std::to_string(int(format)), first}), 0));
        EXPECT_TRUE(read(first).starts_with("MZ"));
        // The method changes between creating and adding. A new ZIP program with ZSTD is refused
        // at the end of this test, yet late.txt must go into the existing program in a form that
        // its stub can unpack.
        WriteProfileString({"Zip32", "ZelBorMethod"}, "ZSTD");
        EXPECT_TRUE(ends(start({kavoro, "-a", first, folder / "late.txt"}), 0));

        ASSERT_EQ(turnInto(second, first), ArcDone);
        emptyOut();
        EXPECT_TRUE(ends(start({second, "-y"}), 0));
        EXPECT_EQ(treeOf(out), wanted);
    }
    const Steps steps({Steps::box("Deflate64 のみ", Button::Ok)});
    EXPECT_EQ(create(ZipSfx, "budzipw.exe", folder / "zstd.run"), ArcFailed);
    EXPECT_FALSE(fs::exists(folder / "zstd.run"));
}

TEST_F(SfxBuilder, AnArchiveWithMoreEntriesThanPlainZipCountsIsTaken) {
    // The plain end record of a ZIP counts entries in 16 bits, up to 65535. Here 65536 folder
    // entries and one file make 65537, so the count needs ZIP64, and the file that is looked for
    // comes last.
    const char* const many =
        "import sys, zipfile\n"
        "with zipfile.ZipFile(sys.argv[1], 'w') as z:\n"
        "    for i in range(65536): z.writestr('folder/', '')\n"
        "    z.writestr('folder/last', 'whole')\n";
    const fs::path archive = folder / "many.zip", program = folder / "many.run";
    // Python warns about each repeated name; -W ignore keeps 65535 such warnings away.
    ASSERT_TRUE(ends(start({"python3", "-W", "ignore", "-c", many, archive}), 0));
    ASSERT_EQ(turnInto(program, archive), ArcDone);
    EXPECT_TRUE(ends(start({program, "-y"}), 0));
    EXPECT_EQ(read(out / "folder/last"), "whole");
    EXPECT_TRUE(ends(start({"unzip", "-tq", program, "folder/last"}), 0));
}

TEST_F(SfxBuilder, AnLzhArchiveWithoutItsEndMarkIsTakenWhateverItsLastByte) {
    // Cutting one byte off takes the end mark away, so the file now ends with the stored contents.
    // When these end in a zero byte, that byte looks just like the missing mark and must still
    // arrive as part of noise.bin.
    for (const char last : {'\0', 'x'}) {
        write(in / "noise.bin", "noise" + std::string(3, last));
        shell("jlha aqz ../a.lzh noise.bin && truncate -s -1 ../a.lzh");
        const fs::path program = folder / "a.run";
        ASSERT_EQ(turnInto(program, folder / "a.lzh"), ArcDone);
        EXPECT_TRUE(ends(start({program, "-y"}), 0));
        EXPECT_EQ(read(out / "noise.bin"), read(in / "noise.bin"));
    }
}

// One stored file, as old archivers wrote it.
std::string lzhMember(const std::string& name, const std::string& contents, char system = 'M', uint32_t codePage = 0) {
    // The mark stands between header and contents, so the first size counts both and the second
    // the contents alone. For "data" with a code page the mark has 1 + 4 + 2 = 7 bytes, and the
    // sizes are 11 and 4.
    const std::string mark = codePage ? ByteWriter().u8(0x46).u32(codePage).u16(0).bytes : "";
    const auto size = static_cast<uint32_t>(contents.size()), markSize = static_cast<uint32_t>(mark.size());
    ByteWriter header;
    header.text("-lh0-").u32(size + markSize).u32(size).u32(0x5A214000).u8(0x20).u8(1);
    header.u8(static_cast<uint8_t>(name.size()))
        .text(name)
        .u16(Crc16(0, contents))
        .u8(static_cast<uint8_t>(system))
        .u16(static_cast<uint16_t>(markSize));
    // The uint8_t start value makes the sum wrap at 256, as the format wants it. Sum and size
    // cover what follows these two bytes: 25 bytes and the name, so 26 for "a". The size is one
    // byte too, which limits a name to 230 bytes.
    const uint8_t sum = std::accumulate(header.bytes.begin(), header.bytes.end(), uint8_t{0});
    const auto headerSize = static_cast<uint8_t>(header.bytes.size());
    return ByteWriter().u8(headerSize).u8(sum).text(header.bytes + mark + contents).bytes;
}

// What follows the end, names of other systems and what old ones wrote around the contents.
TEST_F(SfxBuilder, OddArchivesArriveAsTheWindowShowsThem) {
    const std::string inEucJp = EncodeText("ひらがな", 51932), end(1, '\0'), plain = lzhMember("a", "data") + end;
    // A MacBinary header of 3 + 80 + 4 + 41 = 128 bytes: the name's length 1 and "a" at the start,
    // and the contents' length 4 at offset 83. The s suffix keeps the zero bytes, at which a plain
    // literal would end. The 124 zeros written after "data" fill up its block of 128.
    const std::string frame = "\0\1a"s + std::string(80, '\0') + "\0\0\0\4"s + std::string(41, '\0');
    write(folder / "followed.lzh", plain + "Thank you");
    write(folder / "filled.lzh", plain + std::string(100, '\x1A'));
    // Behind the zero byte in the name follows a note, which must not become part of the file's
    // name: the file is expected as "a".
    write(folder / "amiga.lzh", lzhMember("a\0a note"s, "data") + end);
    write(folder / "mac.lzh", lzhMember("a", frame + "data" + std::string(124, '\0'), 'm') + end);
    write(folder / "unix.lzh", lzhMember(inEucJp, "data") + end);
    write(folder / "unix-marked.lzh", lzhMember(inEucJp, "data", 'M', 51932) + end);
    write(in / "a", "data");
    write(in / "12345678", "data");
    shell("zip -q0 ../unix.zip 12345678; zip -q0 ../deleted.zip noise.bin a");
    std::string bytes = read(folder / "unix.zip");
    // The name stands in the local header and again in the central directory. Four characters of
    // two bytes each in EUC-JP are as long as "12345678", so no offset or length moves, and the
    // checksum covers the contents alone.
    for (size_t at = 0; (at = bytes.find("12345678")) != bytes.npos;) bytes.replace(at, inEucJp.size(), inEucJp);
    write(folder / "unix.zip", bytes);
    // Dropping the first entry from Python's list and marking the archive as changed makes close()
    // write a directory without noise.bin, while its data stay in the file. A reader that walks
    // the local headers would bring it back.
    shell(
        "python3 -c \"import zipfile\nz = zipfile.ZipFile('../deleted.zip', 'a')\n"
        "z._didModify = z.filelist.pop(0)\nz.close()\"");

    for (const std::string name : {"followed.lzh", "filled.lzh", "amiga.lzh", "mac.lzh", "unix.lzh", "unix-marked.lzh",
                                   "unix.zip", "deleted.zip"}) {
        SCOPED_TRACE(name);
        const fs::path program = folder / (name + ".run"), file = out / (name.starts_with("unix") ? "ひらがな" : "a");
        ASSERT_EQ(turnInto(program, folder / name), ArcDone);
        emptyOut();
        EXPECT_TRUE(ends(start({program, "-y"}), 0));
        EXPECT_EQ(treeOf(out).size(), 1u);
        EXPECT_EQ(read(file), "data");
    }
}

TEST_F(SfxBuilder, TheOpenArchiveBecomesTheChosenKindWhichIsRemembered) {
    WriteProfileInt({"Option", "Exploler"}, 0);
    const fs::path home = UserFolder(UserPlace::Home);  // in a work folder it would count as a nested archive
    shell("zip -qr ~/plain.zip . && zip -qr -Z bzip2 ~/bzip2.zip .");
    CKAVORODoc document(AskBeforeRelease);
    ASSERT_TRUE(document.openArchive(home / "plain.zip"));
    // The returned step runs after this lambda has ended, so it captures both values by copy. kind
    // is an index into the dialog's filters; 1 takes the second, which turns the proposed
    // plain.run into plain.exe.
    const auto saves = [](const char* proposed, int kind) {
        return [=](QWidget* window) {
            auto* dialog = qobject_cast<QFileDialog*>(window);
            ASSERT_TRUE(dialog);
            EXPECT_TRUE(dialog->selectedFiles().value(0).endsWith(proposed));
            dialog->selectNameFilter(dialog->nameFilters().value(kind));
            // Choosing a filter from code doesn't send filterSelected as a user's click does, so
            // the step sends it itself. Accepting is queued and happens once the step has
            // returned.
            emit dialog->filterSelected(dialog->nameFilters().value(kind));
            QMetaObject::invokeMethod(dialog, "accept", Qt::QueuedConnection);
        };
    };
    // Both calls below share these steps: the first archive uses up the file dialog, and the bzip2
    // archive meets the message without being asked for a name.
    const Steps steps({saves("/plain.run", 1), Steps::box("Deflate64 のみ", Button::Ok)});
    CreateSfxOfArchive(document, nullptr);
    EXPECT_TRUE(read(home / "plain.exe").starts_with("MZ"));
    EXPECT_TRUE(ends(start({"unzip", "-tq", home / "plain.exe"}), 0));
    // The choice is remembered for each format by itself: ZIP now proposes .exe, while LZH stays
    // with .run.
    EXPECT_EQ(ArchiveExtension({.format = ZipSfx}), ".exe");
    EXPECT_EQ(ArchiveExtension({.format = LzhSfx}), ".run");

    ASSERT_TRUE(document.openArchive(home / "bzip2.zip"));
    CreateSfxOfArchive(document, nullptr);
}

TEST_F(SfxBuilder, OnWindowsPasswordsProgramsAndHostileNames) {
    const fs::path program = folder / "a.exe";
    // The result goes one folder up because cleansUp removes work after the run. No blank stands
    // before the > sign, as echo would write it too, and the 7 has to come back as the exit code
    // of the whole program.
    write(in / "set up.bat", "@echo %1> ..\\ran.txt\r\n@exit 7\r\n");
    // The command differs from "set up.bat" in case and holds a blank within the file's name. The
    // name must be found all the same, with "given" left over as its argument.
    saveOptions({.block = {.folder = "work", .program = "SET UP.BAT given", .cleansUp = true}, .autoInstall = true});
    {
        const Steps steps({Steps::box("自動インストール", Button::Yes)});
        ASSERT_EQ(create(ZipSfx, "budzip64w.exe", program, {.encryptionMethod = "AES256", .encrypt = true}, "秘密"),
                  ArcDone);
    }
    EXPECT_TRUE(ends(wine({program, "-y"}, "wrong\n"), 1, "パスワードが違います"));
    // The input ends with \r\n here, and the \r must not count as part of the password.
    EXPECT_TRUE(ends(wine({program, "-y"}, "秘密\r\n"), 7));
    EXPECT_EQ(read(out / "ran.txt"), "given\r\n");
    EXPECT_FALSE(fs::exists(out / "work"));

    saveOptions({});
    emptyOut();
    fs::remove_all(in);
    fs::remove(program);
    // On Linux these are ordinary names, so they can be packed as they are. The first leads out of
    // the target folder on Windows and is refused, hence exit code 1. The other four arrive
    // changed: "Z:" becomes "Z_", "nul.txt" becomes "_nul.txt", the colon of a stream and the
    // blank after ".." become "_".
    for (const char* name : {"..\\above", "Z:\\drive", "nul.txt", "file:stream", ".. /blank"}) write(in / name, "x");
    ASSERT_EQ(create(ZipSfx, "budzip64w.exe", program), ArcDone);
    EXPECT_TRUE(ends(wine({program, "-y", "-o", "to"}), 1, "解凍先の外"));
    std::string made;
    for (const auto& [path, contents] : treeOf(out)) made += path + " ";
    EXPECT_EQ(made, "to/.._/blank to/Z_/drive to/_nul.txt to/file_stream ");
}

TEST_F(SfxBuilder, OnWindowsADocumentStaysWhenTheUserHasChangedIt) {
    const fs::path program = folder / "a.exe";
    // The script appends to itself. cmd reads a batch file while running it and goes on with the
    // new line, which is a rem and so does nothing.
    write(in / "note.bat", "@echo rem edited>> note.bat\r\n");
    // The file is packed with a time one hour back, so that an edit right after unpacking clearly
    // differs from it.
    fs::last_write_time(in / "note.bat", fs::file_time_type::clock::now() - std::chrono::hours(1));
    saveOptions({.block = {.folder = "work", .program = "note.bat", .cleansUp = true}, .autoInstall = true});
    {
        const Steps steps({Steps::box("自動インストール", Button::Yes)});
        ASSERT_EQ(create(ZipSfx, "budzip64w.exe", program), ArcDone);
    }
    EXPECT_TRUE(ends(wine({program, "-y"}), 0, "\\work"));
    EXPECT_TRUE(read(out / "work/note.bat").ends_with("rem edited\r\n"));
}

TEST_F(SfxBuilder, OnWindowsADocumentStaysThatARunningProgramHasGot) {
    const fs::path program = folder / "a.exe";
    write(in / "letter.handed", "text");
    // cleansUp would remove work after the run. The program registered for .handed below ends at
    // once, which doesn't prove that the document is done with, so the file has to stay.
    saveOptions({.block = {.folder = "work", .program = "letter.handed", .cleansUp = true}, .autoInstall = true});
    {
        const Steps steps({Steps::box("自動インストール", Button::Yes)});
        ASSERT_EQ(create(ZipSfx, "budzip64w.exe", program), ArcDone);
    }
    // As a browser does when it is running already, the program for such files ends at once.
    for (const auto& [key, value] :
         {std::pair(R"(HKCR\.handed)", "handed"), {R"(HKCR\handed\shell\open\command)", "cmd.exe /c exit"}})
        ASSERT_TRUE(ends(wine({"reg", "add", key, "/ve", "/d", value, "/f"}), 0));
    EXPECT_TRUE(ends(wine({program, "-y"}), 0));
    EXPECT_EQ(read(out / "work/letter.handed"), "text");
}

TEST_F(SfxBuilder, OnWindowsTheSecondOfTwoDoubleClicksLeavesTheFirstItsFiles) {
    const fs::path program = folder / "a.exe";
    // The script starts the same program again while its own folder work is in use and notes the
    // exit code in out/second. Should the inner run get as far as this script, it finds that file
    // and ends with 9, which would be noted instead of 1 and also stops an endless chain.
    write(in / "setup.bat",
          "@cd ..\r\n@if exist second exit 9\r\n@echo begun> second\r\n"
          "@start /wait ..\\a.exe -y\r\n@echo %errorlevel% > second\r\n@exit 0\r\n");
    saveOptions({.block = {.folder = "work", .program = "setup.bat", .cleansUp = true}, .autoInstall = true});
    {
        const Steps steps({Steps::box("自動インストール", Button::Yes)});
        ASSERT_EQ(create(ZipSfx, "budzip64w.exe", program), ArcDone);
    }
    EXPECT_TRUE(ends(wine({program, "-y"}), 0));
    // The blank comes from the script, where it has to stand: in "echo 1> second" cmd would take
    // the 1 for the number of an output handle and not write it.
    EXPECT_EQ(read(out / "second"), "1 \r\n");
    EXPECT_FALSE(fs::exists(out / "work"));
}

TEST_F(SfxBuilder, OnWindowsTwoFilesArriveWhoseNamesDifferOnlyInCase) {
    const fs::path program = folder / "a.exe";
    const std::set<std::string> names = {"photo.JPG", "photo.jpg", "Ｅ.txt", "ｅ.txt"};
    fs::remove_all(in);
    // Each file holds its own name, so the comparison goes by contents and leaves open under which
    // names the files arrive. The full-width letters check that case is compared beyond ASCII.
    for (const std::string& name : names) write(in / name, name);
    ASSERT_EQ(create(ZipSfx, "budzip64w.exe", program), ArcDone);
    EXPECT_TRUE(ends(wine({program, "-y"}), 0));
    std::set<std::string> arrived;
    for (const auto& [path, contents] : treeOf(out)) arrived.insert(read(out / path));
    EXPECT_EQ(arrived, names);
}

TEST_F(SfxBuilder, WhatAppearsUnderItsNameMeanwhileStays) {
    const fs::path program = folder / "a.exe";
    write(in / "setup.bat", "");
    saveOptions({.block = {.folder = "work", .program = "setup.bat"}, .autoInstall = true});
    // The file appears while the question is open, after the build has begun. Answering Yes then
    // must end in a message and ArcFailed, not in a program written over it.
    const auto thinksLong = [&](QWidget* question) {
        write(program, "other");
        Steps::press(question, Button::Yes);
    };
    const Steps steps({thinksLong, Steps::box("", Button::Ok)});
    EXPECT_EQ(create(ZipSfx, "budzip64w.exe", program), ArcFailed);
    // EXPECT_TRUE with == keeps a failure from printing a whole program, as EXPECT_EQ would.
    EXPECT_TRUE(read(program) == "other");
}

// Two runs that began at the same time would each make it, and the first one's originals may be gone.
TEST_F(SfxBuilder, WhatAppearsDuringThePackingStays) {
    const fs::path program = folder / "a.run";
    // PackAsSfx is called directly, without the steps that create takes before it, so the file
    // meets the packing itself as one that came too late to be asked about.
    write(program, "other");
    ArcOperation operation;
    operation.choices.format = LzhSfx;
    ArcCommand command =
        GetArc().MakeCommand(OperationKind::Create, {.path = program, .type = ArchiveTypeCode::Lzh}, operation.choices);
    command.baseFolder = in;
    for (const auto& item : fs::directory_iterator(in)) command.names.push_back({item.path().filename()});
    const Steps steps({Steps::box("", Button::Ok)});
    EXPECT_EQ(PackAsSfx(command, operation).code, ArcFailed);
    EXPECT_TRUE(read(program) == "other");
}

TEST_F(SfxBuilder, OnWindowsAKilledProgramLeavesNoHalfFile) {
    constexpr uintmax_t size = 500'000'000;
    const fs::path program = folder / "a.exe";
    fs::remove_all(in);
    write(in / "file", "");
    // Extending the empty file costs hardly any disk space here, but unpacking 500 million bytes
    // takes long enough to be interrupted.
    fs::resize_file(in / "file", size);
    ASSERT_EQ(create(ZipSfx, "budzip64w.exe", program), ArcDone);
    // The loop waits until wine has ended or file has its first bytes, and then all is killed at
    // once. It looks at exe in /proc because that link is gone for an ended process, while the
    // folder stays until the shell collects it. wineserver -w waits for the last Windows process
    // before the result is checked.
    besideWine({"sh", "-c",
                "wine \"$0\" -y & while [ -e /proc/$!/exe ] && ! [ -s file ]; do :; done; kill -9 $!;"
                "wineserver -k; wineserver -w",
                program});
    // The size in the message is read only on failure, when the file does exist; otherwise
    // file_size could throw.
    EXPECT_TRUE(!fs::exists(out / "file") || fs::file_size(out / "file") == size) << fs::file_size(out / "file");
}

TEST_F(SfxBuilder, TheSheetLeadsToWhatIsWrongAndKeepsTheSetting) {
    constexpr int browseProgram = 1293, entryList = 1284, checksCrc = 1627, signs = 1873, cleansUp = 1534;
    WriteProfileInt({"Option", "ShowBudSfxCfg"}, 1);
    const fs::path program = folder / "a.run";
    {
        const Steps steps({[](QWidget* sheet) { Steps::press(sheet, Button::Cancel); }});
        EXPECT_EQ(create(ZipSfx, "budzipw.exe", program), ArcCancelled);
        EXPECT_FALSE(fs::exists(program));
        EXPECT_EQ(read(UserFolder(UserPlace::Data) / "budsfxW.ini"), "\xFF\xFE");
    }
    const auto ok = [](QWidget* window) { Steps::press(window, Button::Ok); };
    // One step for each window in turn: the sheet with a missing program, the message, the sheet
    // again on the tab at fault, the file chooser, the sheet, and two questions. The order must
    // match the order in which the windows open.
    const Steps steps({
        [&](QWidget* sheet) {
            EXPECT_EQ(sheet->windowTitle(), "ZIP-SFX の作成 [Linux]");
            EXPECT_FALSE(Steps::control(sheet, signs)->isEnabled());
            EXPECT_FALSE(sheet->findChild<QTabWidget*>()->isTabEnabled(3));
            for (const int box : {checksCrc, SfxControl::AutoInstall, cleansUp}) Steps::control(sheet, box)->click();
            Steps::control<QComboBox>(sheet, SfxControl::Program)->setEditText("missing.sh");
            ok(sheet);
        },
        Steps::box("見つかりません", Button::Ok),
        [](QWidget* sheet) {
            EXPECT_EQ(sheet->findChild<QTabWidget*>()->currentIndex(), 1);
            Steps::press(sheet->findChild<QTabWidget*>()->currentWidget(), browseProgram);
        },
        [&](QWidget* chooser) {
            auto* list = Steps::control<QListView>(chooser, entryList);
            list->setCurrentIndex(
                list->model()->match(list->model()->index(0, 0), Qt::DisplayRole, "setup.sh").value(0));
            ok(chooser);
        },
        ok,
        Steps::box("自動インストール書庫を作成します", Button::Yes),
        Steps::box("%temp%", Button::Yes),
    });
    ASSERT_EQ(create(ZipSfx, "budzipw.exe", program), ArcDone);
    EXPECT_TRUE(ends(start({program, "-y"}), 5, "beside noise.bin"));
    EXPECT_TRUE(fs::is_empty(folder / "tmp"));

    const IniFile saved = IniFile::fromBytes(read(UserFolder(UserPlace::Data) / "budsfxW.ini"));
    EXPECT_EQ(saved.get("BudSfxW", "Default"), "標準の設定");
    // ExtractDir stays empty: agreeing to the question about %temp% serves this one program and
    // doesn't change the saved setting.
    for (const auto& [key, value] :
         {std::pair("ExtractDir", ""), {"AfterClean", "0"}, {"CheckCRC", "1"}, {"ShowSfxDlg", "1"}})
        EXPECT_EQ(saved.get("標準の設定", key), value) << key;
}

TEST_F(SfxBuilder, SettingsAreAddedRenamedAndDeleted) {
    constexpr int editNames = 1086, add = 1779, rename = 1780, remove = 1349, nameField = 1006, names = 1778;
    WriteProfileInt({"Option", "ShowBudSfxCfg"}, 1);
    saveOptions({.block = {.folder = "first"}});
    const auto presses = [](int number) { return [=](QWidget* window) { Steps::press(window, number); }; };
    const auto types = [](const char* name) {
        return [=](QWidget* window) {
            Steps::control<QLineEdit>(window, nameField)->setText(name);
            Steps::press(window, Button::Ok);
        };
    };
    // The setting saved above, with folder "first", is renamed to "Set", and "Setup" is the new
    // one beside it. Deleting "Set" leaves a single setting, which can't be deleted. Cancel closes
    // the window without bringing anything back, and the sheet then shows "Setup" with an empty
    // folder.
    const Steps steps({presses(editNames), presses(add), types("Setup"), presses(rename), types("Set"),
                       [](QWidget* window) {
                           EXPECT_EQ(SfxNamedSettings(true).names(), (std::vector<std::string>{"Set", "Setup"}));
                           Steps::control(window, remove)->click();
                           EXPECT_FALSE(Steps::control(window, remove)->isEnabled());
                           Steps::press(window, Button::Cancel);
                       },
                       [](QWidget* sheet) {
                           EXPECT_EQ(Steps::control<QComboBox>(sheet, names)->currentText(), "Setup");
                           EXPECT_EQ(Steps::control<QComboBox>(sheet, SfxControl::Folder)->currentText(), "");
                           Steps::press(sheet, Button::Ok);
                       }});
    EXPECT_EQ(create(CabSfx, "budcabw.exe", folder / "a.run"), ArcDone);
    EXPECT_EQ(SfxNamedSettings(true).names(), std::vector<std::string>{"Setup"});
}

TEST_F(SfxBuilder, AWindowsProgramGetsIconTextsAndRights) {
    // 40 bytes of header, 16 colours of 4 bytes, 32 x 32 pixels at half a byte and a mask of 32
    // rows of 4 bytes: 40 + 64 + 512 + 128 = 744. The header gives the height as 64 because it
    // counts the mask as well.
    constexpr size_t sizeWith16Colours = 744;
    IconImage image{32, 32, 4, false, std::string("\x28\0\0\0\x20\0\0\0\x40\0\0\0\1\0\4\0", 16)};
    image.bytes.resize(40);
    image.bytes.resize(sizeWith16Colours, '\x11');
    write(folder / "a,1.ico", IconFileOf({image}));
    const fs::path program = folder / "a.exe";
    SfxOptions options{.administrator = true, .iconFile = folder / "a,1.ico", .changesVersion = true};
    options.versionSource = SfxOptions::Saved;
    options.versionTexts = {"2,5", "Comments", "© 山田", "", "http://example.org/"};
    saveOptions(options);
    ASSERT_EQ(create(LzhSfx, "budlha64w.exe", program), ArcDone);

    const VersionInfoStrings texts = ReadVersionInfo(program).value_or(VersionInfoStrings());
    EXPECT_EQ((VersionTexts{texts.fileVersion, texts.fileDescription, texts.legalCopyright, texts.companyName,
                            texts.comments}),
              options.versionTexts);
    const std::string bytes = read(program);
    // The fixed part of the version resource: signature, structure version, then the file version
    // as 16-bit numbers with the lower one first. "2,5" gives \5\0\2\0, and the parts left out
    // become 0.
    EXPECT_NE(bytes.find(std::string("\xBD\x04\xEF\xFE\0\0\1\0\5\0\2\0\0\0\0\0", 16)), bytes.npos);
    EXPECT_NE(bytes.find("level=\"requireAdministrator\"      />"), bytes.npos);
    const IconGroup icon = ReadIconGroupByIndex(program, 0).value_or(IconGroup(1));
    EXPECT_TRUE(icon[0].bytes.starts_with(image.bytes));
    EXPECT_TRUE(ends(wine({program, "-y"}), 0));
    EXPECT_EQ(treeOf(out), treeOf(in));

    // Full colour has no room in the stub, so its own icon stays.
    image.bytes[14] = 32;
    write(folder / "a,1.ico", IconFileOf({image}));
    const Steps steps({Steps::box("指定できない形式", Button::Cancel)});
    ASSERT_EQ(create(LzhSfx, "budlha64w.exe", folder / "b.exe"), ArcDone);
    EXPECT_EQ(ReadIconGroupByIndex(folder / "b.exe", 0).value_or(IconGroup(1))[0].depth, 8);
}

TEST_F(SfxBuilder, AnIconFileWhoseNameWasOnlyTypedCounts) {
    constexpr int iconFile = 1006;
    WriteProfileInt({"Option", "ShowBudSfxCfg"}, 1);
    const std::string icon = GetProgramFolder() / "budcab64w.exe";
    const Steps steps({[&](QWidget* sheet) {
        QLineEdit* field = Steps::control<QComboBox>(sheet, iconFile)->lineEdit();
        field->setText(ToQString(icon));
        // setText doesn't send editingFinished, which leaving the field or pressing Enter would
        // do, so the step sends it.
        emit field->editingFinished();
        Steps::press(sheet, Button::Ok);
    }});
    ASSERT_EQ(create(LzhSfx, "budlha64w.exe", folder / "a.exe"), ArcDone);
    SfxOptions saved;
    SfxNamedSettings(true).load("標準の設定", saved, true, false);
    EXPECT_EQ(saved.iconFile, icon);
}

TEST_F(SfxBuilder, ThePasswordIsKnownForTheFinishedProgramAlone) {
    const fs::path program = folder / "made.run";
    ASSERT_EQ(create(ZipSfx, "budzipw.exe", program, {.encrypt = true}, "kept"), ArcDone);
    std::vector<std::string> known;
    // A record under any other path, such as one used while packing, would add a second element to
    // known and fail the comparison.
    for (const auto& [archive, record] : ArcPasswords().records())
        if (record.password == "kept") known.push_back(archive);
    EXPECT_EQ(known, std::vector<std::string>{fs::canonical(program)});
}

TEST_F(SfxBuilder, SevenZipArchivesExtractOrInstall) {
    // Quotes and backslashes each get a backslash, so "C:\" with its quotes becomes \"C:\\\". The
    // empty first argument leaves no line in the result.
    EXPECT_EQ(InstallerConfiguration("", "Say \"C:\\\"", "a.sh"),
              ";!@Install@!UTF-8!\r\nBeginPrompt=\"Say \\\"C:\\\\\\\"\"\r\nRunProgram=\"a.sh\"\r\n;!@InstallEnd@!");
    ASSERT_EQ(create(SevenZipSfx, "7zCon.sfx", folder / "plain.run"), ArcDone);
    EXPECT_TRUE(ends(start({folder / "plain.run", "-y"}), 0));
    EXPECT_EQ(treeOf(out), treeOf(in));

    const auto runs = [](const char* command) {
        return [=](QWidget* dialog) {
            Steps::control<QComboBox>(dialog, SfxControl::Program)->setEditText(command);
            Steps::press(dialog, Button::Ok);
        };
    };
    // The first three steps belong to setup.run: noise.bin can't be run, so the dialog comes again
    // for a command with an argument. The last answers the dialog for editor.run.
    const Steps steps(
        {runs("noise.bin"), Steps::box("実行可能", Button::Ok), runs("setup.sh \"a b\""), runs("setup.sh")});
    const fs::path program = folder / "setup.run";
    ASSERT_EQ(create(SevenZipSfx, "7zSD.sfx", program, {.encrypt = true, .encryptNames = true}, "secret"), ArcDone);
    EXPECT_TRUE(ends(start({program, "-y"}, {.input = "secret\n"}), 5, "ran with a b beside noise.bin"));
    EXPECT_TRUE(ends(start({program, "-y"}, {.input = " secret \n"}), 5, "ran with a b beside noise.bin"));
    EXPECT_TRUE(ends(start({program, "-y"}, {.input = "wrong\n"}), 1, "パスワードが違う"));
    EXPECT_TRUE(ends(start({program}), 3, "インストールを開始しますか"));
    EXPECT_TRUE(fs::is_empty(folder / "tmp"));
    EXPECT_TRUE(ends(start({kavoro, "-t", program}, {.input = "secret\n"}), 0));

    // This script changes the temporary folder by saving docs/mine in it. Clearing up must then
    // remove the unpacked files but keep that one and tell the user of it.
    write(in / "setup.sh", "#!/bin/sh\necho saved > docs/mine\n");
    ASSERT_EQ(create(SevenZipSfx, "7zS2.sfx", folder / "editor.run"), ArcDone);
    EXPECT_TRUE(ends(start({folder / "editor.run", "-y"}), 0, "残しました"));
    EXPECT_EQ(treeOf(folder / "tmp").size(), 1u) << "only what was saved stays";
}

TEST_F(SfxBuilder, PiecesJoinThemselves) {
    // In Shift_JIS the second byte of both 表 and ソ is that of a backslash, so the name breaks
    // where a path is searched byte by byte.
    SplitPlan plan{.source = in / "docs/表示ソ.txt", .program = ReadJoinerProgram().bytes, .checked = true};
    ASSERT_GT(plan.program.size(), 0u);
    ASSERT_LT(plan.program.size() + SplitJoinHeaderSize, SplitPlan::LeastPiece);
    plan.sourceSize = fs::file_size(plan.source);
    for (const auto joining : {SplitPlan::ProgramInFirstPiece, SplitPlan::ProgramAlone}) {
        plan.joining = joining;
        plan.folder = folder / std::to_string(joining);
        fs::create_directory(plan.folder);
        SplitFile(plan, false, {[](uint64_t, uint64_t) { return true; }, [](uint64_t) { return true; }});
        const fs::path starter = plan.folder / plan.starter(), joined = plan.folder / plan.source.filename();
        EXPECT_TRUE(ends(wine({starter, "-y"}), 0));
        EXPECT_TRUE(read(joined) == read(plan.source));
        // Windows keeps file times in steps of 100 nanoseconds and Linux can keep finer ones, so
        // equality would be too strict.
        EXPECT_LT(std::chrono::abs(fs::last_write_time(joined) - fs::last_write_time(plan.source)),
                  std::chrono::microseconds(1));

        fs::remove(joined);
        // The piece keeps its full size, so its length gives nothing away and the damage has to
        // show in the check of the contents. Afterwards the third piece is removed and must be
        // named as missing; neither run may leave a joined file.
        write(plan.folder / plan.pieceName(2), std::string(plan.pieceSize, 'x'));
        EXPECT_TRUE(ends(wine({starter, "-y"}), 1, "壊れています"));
        fs::remove(plan.folder / plan.pieceName(3));
        EXPECT_TRUE(ends(wine({starter, "-y"}), 1, ".003 が見つかりません"));
        EXPECT_FALSE(fs::exists(joined));
    }
}

}  // namespace
