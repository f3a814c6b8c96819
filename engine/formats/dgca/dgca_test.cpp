/*
 * Runs the DGCA handler against a shell script that plays the console program, so that no real one
 * is needed. The fixture writes the script and two source files and names the script in the
 * settings. A test then makes an archive with create(), may change the byte behind the mark with
 * lock() so that the script wants a key or a password or loses files, and lists, tests or extracts
 * it. The script also notes each word that it is given, which shows afterwards what was passed as
 * an argument.
 */
#include <sys/stat.h>

#include "common/archives/key_file.h"
#include "common/settings/profile.h"
#include "engine/formats/dgca/dgca_list.h"
#include "engine/frontend/tried_archive.h"

namespace fs = std::filesystem;

namespace {

// Stands in for the console program. An archive is "DGCA " and a tar file; "DGCA k" needs the key file, "DGCA p" the
// password "right", and "DGCA f" finds the disk full.
constexpr const char* standIn = R"script(#!/bin/bash
for word; do echo "$word" >> "$0.words"; done
letter=$1; shift
options=(); names=()
while [ $# -gt 0 ]; do
    case "$1" in
        -k) key=$2; shift ;;
        -o*) list=${1#-o} ;;
        -*) options+=("$1") ;;
        *) names+=("$1") ;;
    esac
    shift
done
archive=${names[0]}
if [ "$letter" = a ]; then
    printf '\r 10%%\r 90%%\r'
    [[ " ${options[*]} " == *" -r5 "* ]] && archive+=r
    { printf 'DGCA .'; tar -cf - -T "$list"; } > "$archive"
    echo "created."; exit
fi
[ "$(head -c 5 "$archive")" = "DGCA " ] || {
    echo "File Read Error.";
    exit;
}
case "$(head -c 6 "$archive")" in
    *k) [ "$(cat "$key" 2>/dev/null)" = key ] || { echo "encrypted."; exit; } ;;
    *p) printf 'Password: '; read -r given; echo; [ "$given" = right ] || { echo "encrypted."; exit; } ;;
esac
case $letter in
    l) echo "DGCA 1.10"; echo "Name / Date"
       tail -c +7 "$archive" | tar -tvf - --full-time | while read -r mode owner size date time name; do
           attributes=--------A; [ "${mode:0:1}" = d ] && attributes=D--------
           echo "$name  ${date//-//} ${time:0:8} $size 7  $attributes 0000BEEF"
       done; echo "3 files" ;;
    k) grep -q damaged "$archive" && echo "a.txt failed." || echo "all right." ;;
    e) tail -c +7 "$archive" | tar -xf - -C "${names[1]}"
       [[ "$(head -c 6 "$archive")" = *f ]] && { : > "${names[1]}"/docs/*; rm "${names[1]}"/p*; exit 1; } ;;
esac
)script";

class Dgca : public TriedArchive {
protected:
    Dgca() : TriedArchive(ArchiveTypeCode::Dgca) {}

    void SetUp() override {
        TriedArchive::SetUp();
        // Blanks, quotes and a dollar sign would break the call if the words went through a shell
        // unquoted.
        archive = folder / "a \"b\" $c.dgc";
        const fs::path program = folder / "dgcac";
        std::ofstream(program) << standIn;
        chmod(program.c_str(), 0755);
        WriteProfileString({"Ungca32", "DgcaPath"}, program.string());
        // With no key file in the settings, DgcaTool::list() has to ask for one.
        // PasswordsOnlyWhereTheProgramAsks sets one later.
        WriteProfileString({"Ungca32", "KeyFile"}, "");
        fs::create_directories(folder / "in/docs");
        // Four bytes here and one in the next file are the sizes and the sum that the tests
        // expect.
        std::ofstream(folder / "in/docs/長い 名前.txt") << "text";
        // This name looks like a password's question, and must not be answered as one when it
        // shows up in the output.
        std::ofstream(folder / "in/password: ?.txt") << "x";
    }  // namespace
    int create(std::vector<std::string> switches = {}) {
        command.baseFolder = folder / "in";
        command.switches = std::move(switches);
        command.letter = 'a';
        command.archive = archive;
        // CreateDgca refuses a command that has an output folder.
        command.outputFolder.clear();
        // The folder is named together with its file, so only the file gets into the list for the
        // program, while both are counted.
        command.names = {{"docs"}, {"docs/長い 名前.txt"}, {"password: ?.txt"}};
        result = {};
        const int code = runCommand(command, &host, result);
        // The same command is used for the next calls, and ExtractDgca refuses one with names in
        // it.
        command.baseFolder.clear();
        command.names.clear();
        return code;
    }
    // Changes the byte right behind "DGCA ", so 'k' turns "DGCA ." into "DGCA k". The script cuts
    // off six bytes before it unpacks, so the tar file behind them stays whole. The archive must
    // exist already.
    void lock(char how) {
        std::string bytes = read(archive);
        bytes[5] = how;
        write(bytes);
    }
};

}  // namespace

// The first size does not fit into 32 bits, and its attributes are A, H and R: 0x20 + 2 + 1 =
// 0x23. The folder loses its last backslash and has the size -1. A line without a name or with a
// word for a number is refused, just as headings and sums are.
TEST_F(Dgca, LinesOfTheListing) {
    const struct {
        const char *line, *path;
        int64_t size;
        uint16_t attributes;
    } cases[] = {
        {"a b.txt   2006/01/02 15:04:05  6000000000     10  A------RH 0123ABCD\r", "a b.txt", 6'000'000'000, 0x23},
        {"docs\\deep\\ 2006/01/02 15:04:05 0 0  D-------- 00000000", "docs/deep", -1, 0},
        {"Name / Date", "", 0, 0},
        {"2006/01/02 15:04:05 0 0  D-------- 00000000", "", 0, 0},
        {"x 2006/01/02 15:04:05 12 none  --------- 00000000", "", 0, 0},
        {"total 3 files", "", 0, 0},
    };
    for (const auto& [line, path, size, attributes] : cases) {
        SCOPED_TRACE(line);
        DgcaEntry entry;
        // An empty path in the table stands for a line that must be refused; there is nothing in
        // the entry to compare then.
        ASSERT_EQ(ParseDgcaLine(line, entry), *path != 0);
        if (!*path) continue;
        EXPECT_EQ(entry.path, path);
        EXPECT_EQ(entry.facts.size, size);
        EXPECT_EQ(entry.facts.attributes, attributes);
        EXPECT_EQ(FormatDateTimeText(entry.facts.writeTime, "%Y%m%d%H%M%S"), "20060102150405");
    }
}

TEST_F(Dgca, MadeListedTestedAndExtracted) {
    ASSERT_EQ(create(), ArcDone) << failures() << result.log;
    // The progress that the script writes between carriage returns does not get into the log.
    EXPECT_EQ(result.log, "created.\n\n");
    // The counts come from the names in the command, as the program tells none: two files, the
    // folder "docs", and 4 + 1 bytes.
    EXPECT_EQ(result.files, 2u);
    EXPECT_EQ(result.folders, 1u);
    EXPECT_EQ(result.bytes, 5u);
    EXPECT_EQ(list(), "docs/長い 名前.txt=4 password: ?.txt=1") << failures();
    EXPECT_EQ(entries[0].method, "dgca");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "docs/長い 名前.txt"), "text");
    // These are "docs" and the file beside it; the private folder in which the program worked has
    // to be gone.
    EXPECT_EQ(std::distance(fs::directory_iterator(out), {}), 2) << "nothing else is left there";

    std::ofstream(out / "password: ?.txt") << "mine";
    command.overwrite = Overwrite::Skip;
    EXPECT_EQ(run('x'), ArcDone);
    EXPECT_EQ(read(out / "password: ?.txt"), "mine");
    // The program can only extract whole archives, so a command with names is refused.
    EXPECT_NE(run('x', {{"docs/長い 名前.txt"}}), ArcDone);

    const std::string before = read(archive);
    EXPECT_EQ(create(), ArcCancelled) << "nobody agreed";
    EXPECT_TRUE(read(archive) == before);
    fs::remove(archive);
    // The archive is now a link to a file elsewhere. The new archive must replace that file and
    // leave the link as it is.
    std::ofstream(out / "on another disk") << "old";
    fs::create_symlink(out / "on another disk", archive);
    host.message = [](void*, int, const char*, const char*, const char*, const char*) { return 6; };  // yes
    EXPECT_EQ(create(), ArcDone) << failures();
    EXPECT_TRUE(fs::is_symlink(archive) && read(archive) == before);
    // From here on nobody answers questions, so the next call succeeds only because nothing stands
    // in its way.
    host.message = nullptr;
    fs::remove(archive);
    EXPECT_EQ(create({"-r5"}), ArcDone) << failures();
    const std::string longer = archive.string() + "r";
    EXPECT_TRUE(fs::exists(longer));
    // That the name gets an "r" more is known only after the program has run, so this file needs a
    // question of its own, late in CreateDgca.
    std::ofstream(longer) << "another archive";
    EXPECT_EQ(create({"-r5"}), ArcCancelled) << "nobody agreed to this one either";
    EXPECT_EQ(read(longer), "another archive");
    // The script ends with code 0 here and only says "a.txt failed.", so the failure has to be
    // found in the text.
    write("DGCA .damaged");
    EXPECT_EQ(run('t'), ArcDgcaError);
    write("other");
    EXPECT_NE(run('t'), ArcDone);
}

// The script empties the file in "docs", deletes the other one and ends with 1, which
// DgcaTool::call() takes for warnings. The first is found by its size, 0 instead of 4, and the
// second because it never came out. The emptied one must not reach the output folder.
TEST_F(Dgca, WhatTheProgramCouldNotWriteIsNamed) {
    ASSERT_EQ(create(), ArcDone) << failures();
    lock('f');
    EXPECT_EQ(run('x'), ArcSomeFailed);
    ASSERT_EQ(result.failures.size(), 2u) << failures();
    EXPECT_EQ(result.failures[0].path, "docs/長い 名前.txt");
    EXPECT_EQ(result.failures[1].path, "password: ?.txt");
    EXPECT_FALSE(fs::exists(out / "docs/長い 名前.txt"));
}

TEST_F(Dgca, PasswordsOnlyWhereTheProgramAsks) {
    command.password = "never asked for";
    // The program asks for no password while it creates, so the finished archive would not be
    // encrypted and is thrown away.
    EXPECT_EQ(create(), ArcFailed);
    EXPECT_FALSE(fs::exists(archive)) << "it would be open to everybody";
    command.password.reset();
    ASSERT_EQ(create(), ArcDone) << failures();
    lock('k');
    // No key file is set and nobody can be asked, so the listing ends as locked.
    list();
    EXPECT_EQ(code, ArcPasswordWrong);
    std::ofstream(folder / "the key") << "key";
    // The mark in front tells that the rest is the path of a key file and not a password.
    command.password = std::string(KeyFileMark) + (folder / "the key").string();
    EXPECT_EQ(run('t'), ArcDone) << failures();
    command.password.reset();
    // The key file of the settings is tried before anybody is asked.
    WriteProfileString({"Ungca32", "KeyFile"}, (folder / "the key").string());
    EXPECT_EQ(list(), "docs/長い 名前.txt=4 password: ?.txt=1") << failures();
    EXPECT_EQ(entries[0].facts.encryption, EncryptState::Strong);
    EXPECT_EQ(run('x'), ArcDone) << failures();

    lock('p');
    // Two answers are enough for three runs of the program: the listing fails with the first and
    // succeeds with the second, which the extraction then uses again without asking.
    std::vector<std::string> answers = {"wrong", "right"};
    host.owner = &answers;
    host.password = [](void* owner, const char*, const char*, int, char* answer, size_t room) -> int {
        auto& answers = *static_cast<std::vector<std::string>*>(owner);
        if (answers.empty()) return ZelborNo;
        answers.front().copy(answer, room);
        answers.erase(answers.begin());
        return ZelborYes;
    };
    // Files from the extraction before would otherwise hide that this one wrote nothing.
    fs::remove_all(out);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "docs/長い 名前.txt"), "text");
    EXPECT_EQ(read(folder / "dgcac.words").find("right"), std::string::npos) << "never an argument";
    // The answers are used up, so the host now says no, and that counts as a wrong password.
    list();
    EXPECT_EQ(code, ArcPasswordWrong) << "skipped";
}

// The settings still name the program, but it is gone. The failure has to tell which program is
// wanted.
TEST_F(Dgca, WithoutTheProgram) {
    fs::remove(folder / "dgcac");
    write("DGCA .");
    EXPECT_EQ(run('t'), ArcFailed);
    EXPECT_NE(failures().find("dgcac"), std::string::npos);
}

TEST_F(Dgca, AWindowsProgramRunsThroughWine) {
    // The two letters "MZ" are all that DgcaTool looks at to tell a Windows program.
    const fs::path program = folder / "DGCAC.EXE";
    std::ofstream(program) << "MZ";
    WriteProfileString({"Ungca32", "DgcaPath"}, program.string());
    // Stands in for Wine: the paths that it gets are those of Windows.
    std::ofstream(folder / "wine")
        << "#!/bin/bash\nshift\nfor word; do word=${word/#Z:/}; words+=(\"${word//\\\\//}\"); done\n"
           "exec \"${0%/*}/dgcac\" \"${words[@]}\"\n";
    // The script drops its first word, the program, turns "Z:" and backslashes back into a usual
    // path, and starts the other script beside it.
    chmod((folder / "wine").c_str(), 0755);
    // The folder goes in front, so that this "wine" is found before an installed one.
    setenv("PATH", (folder.string() + ":" + getenv("PATH")).c_str(), 1);
    write("DGCA .");
    // The tar file is put behind the mark by hand. It holds the folder itself, so "docs/" is
    // listed here, unlike in archives from create(). Single quotes keep the shell from reading the
    // dollar sign and the double quotes in the archive's name.
    ASSERT_EQ(
        std::system(("tar -cf - -C '" + (folder / "in").string() + "' docs >> '" + archive.string() + "'").c_str()), 0);
    EXPECT_EQ(list(), "docs/ docs/長い 名前.txt=4") << failures();
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "docs/長い 名前.txt"), "text");
}
