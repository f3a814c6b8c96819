/*
 * Splits generated files in a scratch folder, runs the script that comes out and compares the
 * joined file with the bytes that were split. planFor makes a source and empties the output
 * folder, SplitFile fills it, made lists what lies there and join runs the starter. The fixture's
 * contents are those of the latest plan only. Batch files are compared as text and the joining
 * program's header is read field by field; neither is run.
 */
#include "app/tools/split/split_file.h"

#include <zlib.h>

#include <algorithm>
#include <random>
#include <regex>
#include <set>

#include "app/tools/split/joiners.h"
#include "common/archives/bytes.h"
#include "common/archives/split_script.h"
#include "common/process/process.h"
#include "common/testing/folder_test.h"
#include "common/text/coding.h"

namespace fs = std::filesystem;

namespace {

constexpr uint64_t piece = SplitPlan::LeastPiece;

class Splits : public FolderTest {
protected:
    // The size is also the seed, so equal sizes give equal bytes in each run. Emptying out lets a
    // loop plan again without older pieces in the way. The plan joins by script, without a CRC and
    // with Unix names, unless the test changes it.
    SplitPlan planFor(const std::string& name, uint64_t size) {
        contents.resize(size);
        std::ranges::generate(contents, std::minstd_rand(size));
        write(folder / name, contents);
        fs::remove_all(out);
        fs::create_directory(out);
        return {folder / name, out, size, piece};
    }
    std::set<std::string> made() const {
        std::set<std::string> names;
        for (const fs::directory_entry& file : fs::directory_iterator(out)) names.insert(file.path().filename());
        return names;
    }
    int join(const SplitPlan& plan, const std::string& tools = getenv("PATH")) const {
        const ConsoleOptions options{.folder = folder, .environment = {{"PATH", tools}}};
        std::error_code trouble;
        return RunConsoleTool({out / plan.starter()}, options, trouble).exitCode;
    }
    // What a Mac has.
    std::string macTools() const {
        // Call it once per test, since create_symlink throws when the link exists. With this
        // folder as the whole PATH, just these four commands are found by name.
        fs::create_directory(folder / "tools");
        for (const char* tool : {"cat", "dirname", "rm", "shasum"})
            fs::create_symlink(fs::path("/usr/bin") / tool, folder / "tools" / tool);
        return folder / "tools";
    }

    const fs::path out = folder / "out";
    std::string contents;
    // Agrees each time it is asked. A function that captures locals of a loop has to be assigned
    // anew in each round, as the watcher outlives them.
    SplitWatcher watcher{[](uint64_t, uint64_t) { return true; }, [](uint64_t) { return true; }};
};

}  // namespace

TEST_F(Splits, TheScriptGivesTheFileBackWhateverItsName) {
    // A leading dash, a command substitution, quotes, a line break, a star and a byte that is not
    // UTF-8. batchFile() is empty for such a name, so its case expects no .BAT.
    const std::string hostile = "-$(touch x) 'a'\n\"*\xFF";
    const struct {
        std::string name;
        uint64_t size;
        std::set<std::string> files;
    } cases[] = {
        {"a.b.zip", 2 * piece, {"a.b.001", "a.b.002", "a.b.sh", "a.b.BAT"}},
        {"資料", 2 * piece + 1, {"資料.001", "資料.002", "資料.003", "資料.sh", "資料.BAT"}},
        {"a.002", piece + 1, {"a.002.001", "a.002.002", "a.002.sh", "a.002.BAT"}},
        {"a.sh", piece + 1, {"a.sh.001", "a.sh.002", "a.sh.sh", "a.sh.BAT"}},
        {hostile + ".7z", piece + 1, {hostile + ".001", hostile + ".002", hostile + ".sh"}},
    };
    // One byte over two pieces makes a third piece of one byte. a.002 and a.sh keep their
    // extension in the stem, else a piece or script would get the source's own name.
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        const SplitPlan plan = planFor(one.name, one.size);
        ASSERT_EQ(SplitFile(plan, false, watcher).outcome, SplitResult::Done);
        EXPECT_EQ(made(), one.files);
        const SplitScript script = ReadSplitScript(out / plan.pieceName(1));
        EXPECT_EQ(script.file, one.name);
        EXPECT_EQ(script.pieces, plan.count());
        EXPECT_EQ(PiecesOfBatchFile(out / plan.pieceName(1)), plan.batchFile().empty() ? 0 : plan.count());
        EXPECT_EQ(fs::file_size(out / plan.pieceName(1)), piece);
        EXPECT_EQ(join(plan), 0);
        EXPECT_TRUE(read(out / one.name) == contents);
        EXPECT_EQ(made().size(), one.files.size() + 1);
    }
}

TEST_F(Splits, AProgramCanBeRunAgainAfterJoining) {
    for (const fs::perms mode : {fs::perms(0755), fs::perms(0644)}) {
        const SplitPlan plan = planFor("setup.run", 2 * piece);
        fs::permissions(plan.source, mode);
        ASSERT_EQ(SplitFile(plan, false, watcher).outcome, SplitResult::Done);
        EXPECT_EQ(join(plan), 0);
        EXPECT_EQ(fs::status(out / "setup.run").permissions() & fs::perms::owner_exec, mode & fs::perms::owner_exec);
    }
}

TEST_F(Splits, AStickGetsNamesThatItTakes) {
    SplitPlan plan = planFor("backup 12:30.tar", 2 * piece);
    // The colon becomes an underscore in the names of the pieces and rules out a batch file, yet
    // the script still joins under the source's own name.
    plan.disk = DiskRules::Windows;
    ASSERT_EQ(SplitFile(plan, false, watcher).outcome, SplitResult::Done);
    EXPECT_EQ(made(), (std::set<std::string>{"backup 12_30.001", "backup 12_30.002", "backup 12_30.sh"}));
    EXPECT_EQ(join(plan), 0);
    EXPECT_TRUE(read(out / "backup 12:30.tar") == contents);
}

TEST_F(Splits, TheScriptLeavesNoWrongFileAndReplacesNone) {
    const SplitPlan plan = planFor("a.zip", 2 * piece + 5);
    ASSERT_EQ(SplitFile(plan, false, watcher).outcome, SplitResult::Done);
    write(out / "a.zip", "mine");
    EXPECT_EQ(join(plan), 1);
    EXPECT_EQ(read(out / "a.zip"), "mine");
    fs::remove(out / "a.zip");
    const std::string tools = macTools();
    EXPECT_EQ(join(plan, tools), 0);
    fs::remove(out / "a.zip");
    // The third piece holds 5 bytes and so does this text, so a comparison of sizes would pass;
    // only the content shows that it is wrong.
    write(out / "a.003", "wrong");
    EXPECT_EQ(join(plan), 1);
    EXPECT_EQ(join(plan, tools), 1);
    fs::remove(out / "a.003");
    EXPECT_EQ(join(plan), 1);
    // Nothing has removed a.zip since the last good join was cleared away, so this covers the
    // three failures above.
    EXPECT_FALSE(IsThere(out / "a.zip"));
}

TEST(SplitBatchFile, NamesAreNeverCommands) {
    struct Case {
        std::string name, page, text;
    };
    // Page 932 serves names that can be written in it, 65001 (UTF-8) the others. A percent sign is
    // doubled because a batch file would take it for the start of a variable. Three pieces need
    // two copies, the second appending to the result of the first.
    const Case cases[] = {
        {"a.zip", "932", "copy /B a.001 + a.002 a.zip\r\ncopy /B a.zip + a.003 a.zip\r\n"},
        {"a b.c", "932",
         "copy /B \"a b.001\" + \"a b.002\" \"a b.c\"\r\ncopy /B \"a b.c\" + \"a b.003\" \"a b.c\"\r\n"},
        {"&%.c", "932", "copy /B \"&%%.001\" + \"&%%.002\" \"&%%.c\"\r\ncopy /B \"&%%.c\" + \"&%%.003\" \"&%%.c\"\r\n"},
        {"あ", "932", "copy /B \x82\xA0.001 + \x82\xA0.002 \x82\xA0\r\ncopy /B \x82\xA0 + \x82\xA0.003 \x82\xA0\r\n"},
        {"한", "65001", "copy /B 한.001 + 한.002 한\r\ncopy /B 한 + 한.003 한\r\n"},
    };
    const std::regex looks("@(setlocal|if|for) [^\n]*\n");
    for (const auto& [name, page, text] : cases)
        EXPECT_EQ(std::regex_replace(JoinBatchFile({name, {}, 3 * piece, piece}), looks, ""),
                  "@chcp " + page + " >nul\r\n" + text);
    // The text is in code page 932, so it is decoded before the comparison. %%~zI yields the size
    // of the joined file, which must be 2 * 131072 = 262144.
    EXPECT_EQ(DecodeText(JoinBatchFile({"a b.c", {}, 2 * piece, piece}), TextCoding::Old),
              "@chcp 932 >nul\r\n"
              "@setlocal & cd /d \"%~dp0\"\r\n"
              "@if exist \"a b.c\" (echo \"a b.c\" は既に存在します。& pause & exit /b 1)\r\n"
              "@if not exist \"a b.001\" (echo \"a b.001\" が見つかりません。& pause & exit /b 1)\r\n"
              "@if not exist \"a b.002\" (echo \"a b.002\" が見つかりません。& pause & exit /b 1)\r\n"
              "copy /B \"a b.001\" + \"a b.002\" \"a b.c\"\r\n"
              "@for %%I in (\"a b.c\") do @set joined=%%~zI\r\n"
              "@if not \"%joined%\"==\"262144\" (del \"a b.c\"& echo "
              "分割ファイルが壊れているか、ディスクの空き容量が不足しています。& pause & exit /b 1)\r\n");
}

TEST_F(Splits, AJoiningProgramAndItsHeaderBeginTheFirstPiece) {
    for (const auto joining : {SplitPlan::ProgramInFirstPiece, SplitPlan::ProgramAlone}) {
        // The old code page lacks 한, which becomes an underscore: the stem is a_ and the starters
        // are __a_.exe and a__001.exe.
        SplitPlan plan = planFor("a한.zip", 2 * piece);
        plan.joining = joining;
        plan.program = "MZ program";
        plan.checked = joining == SplitPlan::ProgramAlone;
        ASSERT_EQ(SplitFile(plan, false, watcher).outcome, SplitResult::Done);
        // Program, header and the first bytes of the source fill one piece, whether in one file or
        // two. They push the end of the source into a third piece, although the source alone would
        // fill just two.
        const std::string first =
            plan.checked ? read(out / "__a_.exe") + read(out / "a_.001") : read(out / "a__001.exe");
        EXPECT_EQ(first.size(), piece);
        EXPECT_EQ(made().size(), plan.checked ? 4u : 3u);

        const std::string all = first + read(out / "a_.002") + read(out / "a_.003");
        ByteReader bytes(all);
        EXPECT_EQ(bytes.text(plan.program.size()), plan.program);
        // Six characters and 210 zeros fill the 216 bytes of the name. From here to the source's
        // bytes the header takes 272.
        EXPECT_EQ(bytes.text(216), "a_.zip" + std::string(210, 0));
        EXPECT_EQ(bytes.u64(), 3u);
        EXPECT_EQ(bytes.u64(), 2 * piece);
        EXPECT_EQ(bytes.u32(), 0x20u);
        bytes.skip(16);
        struct stat status {};
        stat(plan.source.c_str(), &status);
        EXPECT_EQ(bytes.u64(), ToWindowsTime(WriteTimeOf(status)));
        EXPECT_EQ(bytes.u32(), 0u);
        const uLong crc = crc32_z(0, reinterpret_cast<const Bytef*>(contents.data()), contents.size());
        EXPECT_EQ(bytes.u64(), plan.checked ? crc : 0);
        EXPECT_TRUE(bytes.text(bytes.left()) == contents);
    }
}

TEST_F(Splits, OlderPiecesGoOnlyWhenAllowedAndThenAllOfThem) {
    SplitPlan plan = planFor("a.zip", 4 * piece);
    ASSERT_EQ(SplitFile(plan, false, watcher).outcome, SplitResult::Done);
    // Twice the piece size leaves two pieces where four lie. a.003 and a.004 have to go as well,
    // or they would be taken for the end of the new split.
    plan.pieceSize = 2 * piece;
    EXPECT_EQ(SplitFile(plan, false, watcher).reason, std::errc::file_exists);
    EXPECT_EQ(fs::file_size(out / "a.001"), piece);
    EXPECT_EQ(SplitFile(plan, true, watcher).outcome, SplitResult::Done);
    EXPECT_EQ(made(), (std::set<std::string>{"a.001", "a.002", "a.sh", "a.BAT"}));
    SplitPlan byProgram = plan;
    byProgram.joining = SplitPlan::ProgramInFirstPiece;  // whose second piece would follow the older first one
    // a_001.exe is not there, and a.001 is looked for only after the numbered pieces, hence this
    // order. With ProgramAlone the scripts are listed because a.001 still belongs to a split by
    // script.
    EXPECT_EQ(byProgram.inTheWay(), (std::vector<std::string>{"a.002", "a.001"}));
    byProgram.joining = SplitPlan::ProgramAlone;
    EXPECT_EQ(byProgram.inTheWay(), (std::vector<std::string>{"a.001", "a.002", "a.sh", "a.BAT"}));

    // Here the file to split is a link to what a piece would replace.
    fs::create_symlink(out / "a.002", folder / "a.link");
    // The stem of a.link is a, so the second piece would be a.002, the very file behind the link.
    // The paths differ, so comparing them would not reveal it.
    EXPECT_EQ(SplitFile({folder / "a.link", out, 2 * piece, piece}, true, watcher).outcome, SplitResult::Failed);
    EXPECT_EQ(fs::file_size(out / "a.002"), 2 * piece);
}

TEST_F(Splits, ADiskThatWasPutInLaterLosesOnlyWhatIsInTheWay) {
    SplitPlan plan = planFor("a.zip", 3 * piece);
    // These stay because a.001 lies before the piece to begin with, __a.exe would have been
    // written with the first piece, and b.002 has another stem. In the second round the header
    // alone makes a fourth piece, so a.004 is then one of the plan's own names.
    const std::set<std::string> others = {"a.001", "__a.exe", "b.002"};
    for (const auto joining : {SplitPlan::ByScript, SplitPlan::ProgramAlone}) {
        plan.joining = joining;
        for (const std::string& name : others) write(out / name, "stays");
        for (const char* name : {"a.002", "a.004"}) write(out / name, "older");  // a.004 would join the new a.003
        if (joining == SplitPlan::ByScript) write(out / plan.starter(), "older");
        EXPECT_EQ(ClearTheWay(plan, 2).outcome, SplitResult::Done);
        EXPECT_EQ(made(), others);
    }
}

TEST_F(Splits, TheProgramOfAnOlderSplitOnTheLastDiskStaysAsItIs) {
    for (const auto joining : {SplitPlan::ProgramInFirstPiece, SplitPlan::ProgramAlone}) {
        SplitPlan plan = planFor("a.zip", 3 * piece - 1000);
        plan.joining = joining;
        plan.program = "MZ program";
        plan.checked = true;
        // It begins with the same program and is long enough to have a header's place, so its
        // first bytes don't tell it from the new one. Writing it at the last piece plays a change
        // of disks: whatever is still to be noted in the new starter must not land in this file.
        const std::string older = plan.program + std::string(1000, 'o');
        watcher.begins = [&](uint64_t number, uint64_t) {
            if (number == plan.count()) write(out / plan.starter(), older);
            return true;
        };
        EXPECT_EQ(SplitFile(plan, false, watcher).outcome, SplitResult::Done);
        EXPECT_EQ(read(out / plan.starter()), older);
    }
}

TEST_F(Splits, WhatEndsEarlyLeavesWholePiecesAndNothingToJoinThem) {
    for (const auto outcome : {SplitResult::Stopped, SplitResult::Failed}) {
        const SplitPlan plan = planFor("a.zip", 3 * piece);
        // Shrinking the source to piece + 10 leaves the first piece readable and the second one
        // short. One round stops by returning false; the other goes on and fails for want of
        // bytes. Both have to leave a.001 whole and write no script.
        watcher.goesOn = [&](uint64_t done) {
            if (done > 0) fs::resize_file(plan.source, piece + 10);
            return done == 0 || outcome == SplitResult::Failed;
        };
        EXPECT_EQ(SplitFile(plan, false, watcher).outcome, outcome);
        EXPECT_EQ(made(), std::set<std::string>{"a.001"});
    }
}
