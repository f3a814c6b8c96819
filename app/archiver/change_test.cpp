/*
 * Runs archive changes end to end on real files in a temporary folder and checks result codes,
 * listings and what the user is told. The usual path is CollectFiles or a hand-made list of names,
 * then MakeCommand, then Command, and at last VerifyStored, which compares the archive with the
 * files on disk. An ArcOperation carries format, encryption, password and left-out files between
 * these calls, so a test that must start without them takes a new one. ScriptedUser answers the
 * dialogs, and a password question without a scripted answer ends as cancelled. Settings and
 * remembered passwords live outside the fixture, so the order of steps within a test matters.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>

#include "app/archiver/arc.h"
#include "app/archiver/locked_rar.h"
#include "app/core/scripted_user.h"
#include "app/security/arc_passwords.h"
#include "common/archives/stored_source.h"
#include "common/files/nearby_folder.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"

namespace fs = std::filesystem;

namespace {

class ArcChange : public testing::Test {
protected:
    // The folder is wiped here and not in TearDown, so the files of the last test stay on disk
    // until the next one starts. Each file holds its own relative path as text: "in/docs/a.txt" is
    // 13 bytes long, and several tests rely on that to change contents without changing the size.
    void SetUp() override {
        fs::remove_all(folder);
        for (const char* path : {"in/docs/a.txt", "in/docs/b [1].txt", "in/docs/sub/c"}) {
            // An ofstream makes no folders, so without this the writes would fail silently.
            fs::create_directories((folder / path).parent_path());
            std::ofstream(folder / path) << path;
        }
        WriteProfileInt({"Option", "Update"}, 0);
    }
    // ExePath is deleted as well, though SetUp does not write it, because the RAR tests point it
    // at a script inside the temporary folder.
    void TearDown() override {
        DeleteProfileValue({"Option", "Update"});
        DeleteProfileValue({"RAR", "ExePath"});
    }

    // Asks for the type anew at every call, since the archive changes between steps. The error
    // code is dropped, so a failed probe shows only in what the caller does with the result.
    ArcFile probed() {
        std::error_code trouble;
        return GetArc().GetArcType(archive, trouble);
    }
    // Gives the entries in sorted order with "|" after each, so a test does not depend on the
    // order in which they were stored. The set also merges equal paths: an entry stored twice
    // shows up once here.
    std::string listed() {
        ArcFile file{.path = archive};
        std::string all;
        if (GetArc().ReadArchiveList(file, operation, entries) != ArcDone) return "unreadable";
        std::set<std::string> paths;
        for (uint32_t entry = 0; entry < entries->size(); ++entry) paths.insert(entries->path(entry));
        for (const std::string& path : paths) all += path + "|";
        return all;
    }

    // Leaves format and password behind in the shared operation. Tests that want to see whether a
    // password is remembered must therefore go on with another ArcOperation. A failed ASSERT_EQ
    // leaves just this helper, not the test that called it.
    void storeEncrypted(const char* name, CompressFormat format = CompressFormat::Zip,
                        const std::string& password = "one") {
        operation.choices.format = format;
        operation.choices.encrypt = true;
        operation.password = password;
        ArcCommand store = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
        store.baseFolder = folder / "in/docs";
        store.names = {{.path = name}};
        ASSERT_EQ(GetArc().Command(store, operation).code, ArcDone);
    }

    // Must stay above archive, whose initializer uses it: members are initialized in the order of
    // their declaration.
    const fs::path folder = fs::temp_directory_path() / "changing";
    // Has no extension, so the type of the archive cannot come from its name, and has a space,
    // which must survive on the way to other programs.
    const std::string archive = folder / "new archive";
    ArcOperation operation;
    std::shared_ptr<ArcEntryMap> entries;
};
class Changing : public ArcChange, public testing::WithParamInterface<CompressFormat> {};

}  // namespace

// Both formats run through both TEST_P tests below. A format added here must be able to add,
// delete and encrypt.
INSTANTIATE_TEST_SUITE_P(Formats, Changing, testing::Values(CompressFormat::Zip, CompressFormat::SevenZip));

// One archive goes through all steps, so later expectations build on earlier ones: docs/c in the
// last listing comes from the addition in the middle.
TEST_P(Changing, MakesAddsVerifiesAndDeletes) {
    ScriptedUser user;
    operation.choices.format = GetParam();
    // The archive does not exist yet, so its type is handed over instead of probed. As the folder
    // itself is the source, the stored names start with "docs".
    const ArcSources sources =
        GetArc().CollectFiles({folder / "in/docs"}, {.path = archive, .type = archiveType(GetParam())}, operation);
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
    create.baseFolder = sources.baseFolder;
    create.names = sources.names;
    ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
    EXPECT_TRUE(operation.changesArchive);
    EXPECT_EQ(listed(), "docs|docs/a.txt|docs/b [1].txt|docs/sub|docs/sub/c|");
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone);
    // The patterns are separated by semicolons and tried without regard to case: setup.exe finds
    // nothing, A.TXT finds docs/a.txt by its last part.
    EXPECT_EQ(GetArc().FindSetupEntry(probed(), "setup.exe;A.TXT;"), std::vector<std::string>{"docs/a.txt"});

    // Changed after it was stored, and a file that cannot be there: neither may be deleted.
    std::ofstream(folder / "in/docs/a.txt") << "in/docs/A.txt";
    // The new text of a.txt is again 13 bytes long, so comparing sizes would miss the change.
    ArcSources more = sources;
    more.names.push_back({.path = "docs/new"});
    const ArcResult verified = GetArc().VerifyStored(probed(), more, "", operation);
    ASSERT_EQ(verified.failures.size(), 2u);
    EXPECT_EQ(verified.failures[0].path, "docs/a.txt");
    EXPECT_EQ(verified.failures[1].path, "docs/new");
    EXPECT_EQ(verified.failures[0].reason, NotStoredText);
    EXPECT_NE(verified.failures[1].reason, NotStoredText) << "what is gone was not kept";

    // What belonged to another archive of that name must not encrypt this one.
    ArcPasswords().RememberArcPassword(archive, "of another");
    // Pretends that collecting had to skip a socket. This alone turns the result into
    // ArcSomeFailed: "c" itself is stored, as the last listing shows.
    operation.left = {{"socket", "no file"}};
    ArcCommand add = GetArc().MakeCommand(OperationKind::Add, probed());
    add.baseFolder = folder / "in/docs/sub";
    add.names = {{.path = "c"}};
    // Goes in front of the name, so "c" from in/docs/sub becomes docs/c and not docs/sub/c.
    add.outputFolder = "docs";
    EXPECT_EQ(GetArc().Command(add, operation).code, ArcSomeFailed) << "what was left out is told with the rest";
    EXPECT_TRUE(user.said.back().contains("socket"));
    EXPECT_EQ(GetArc().IsEncrypted(probed()), 0);

    // The first ".." takes back "docs" and the second climbs out of the archive, which must be
    // refused before anything is written.
    add.outputFolder = "docs/../..";
    EXPECT_EQ(GetArc().Command(add, operation).code, ArcImpossible);
    EXPECT_TRUE(user.said.back().contains(Tr(Str::PathInvalidCannotAdd)));
    add.outputFolder = "";
    add.names.clear();
    EXPECT_EQ(GetArc().Command(add, operation).code, ArcNothingToDo);

    ArcCommand remove = GetArc().MakeCommand(OperationKind::Delete, probed());
    // Tree takes docs/sub together with docs/sub/c. The other name has brackets that could be read
    // as a pattern, but must match literally.
    remove.names = {{.path = "docs/sub", .kind = ArcName::Tree}, {.path = "docs/b [1].txt"}};
    EXPECT_EQ(GetArc().Command(remove, operation).code, ArcDone);
    EXPECT_EQ(listed(), "docs|docs/a.txt|docs/c|");
}

TEST_F(ArcChange, FindsTheLinksOfA7zArchive) {
    operation.choices.format = CompressFormat::SevenZip;
    fs::create_symlink("a.txt", folder / "in/docs/link");
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
    create.baseFolder = folder / "in/docs";
    create.names = {{.path = "a.txt"}, {.path = "link"}};
    ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
    // Made by hand from the names of the command, so that exactly the two stored entries are
    // compared.
    const ArcSources sources{.baseFolder = create.baseFolder, .names = create.names};
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone);

    ScriptedUser user;
    fs::remove(folder / "in/docs/link");
    // There is no b.txt in this folder, and the new target is as long as the old one. The
    // difference can be found only by comparing the text of the link, not by following it or by
    // its size.
    fs::create_symlink("b.txt", folder / "in/docs/link");
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcSomeFailed);
}

// Switched off services, histories that nobody wants and the ports of Wine are such links in many home folders.
TEST_F(ArcChange, AZipKeepsALinkToADevice) {
    fs::create_symlink("/dev/null", folder / "in/docs/off.service");
    operation.choices.format = CompressFormat::Zip;
    const ArcFile empty{.path = archive, .type = ArchiveTypeCode::Zip};
    const ArcSources sources = GetArc().CollectFiles({folder / "in/docs"}, empty, operation);
    // The link itself is what gets stored, so a target that is no regular file is no reason to
    // leave it out.
    EXPECT_TRUE(sources.left.empty());
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
    create.baseFolder = sources.baseFolder;
    create.names = sources.names;
    ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
    EXPECT_EQ(listed(), "docs|docs/a.txt|docs/b [1].txt|docs/off.service|docs/sub|docs/sub/c|");
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone);

    ScriptedUser user;
    // The encrypted round must make a new archive and not add to the plain one.
    fs::remove(archive);
    operation.choices.encrypt = true;  // also where a link leads to
    operation.password = "secret";
    // Switches are derived from the choices when the command is made, so turning on encryption
    // afterwards has no effect on the old ones. Base folder and names can stay.
    create.switches = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices).switches;
    ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone);
    fs::remove(folder / "in/docs/off.service");
    // Both device paths have nine characters, so the stored target has to be decrypted and
    // compared to notice the change.
    fs::create_symlink("/dev/zero", folder / "in/docs/off.service");
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcSomeFailed);
}

TEST_F(ArcChange, VerifiesAFileBesideAnotherComputersOfThatName) {
    ScriptedUser user;
    // The same name twice, as UTF-8 and as bytes of code page 932. On disk these are two files,
    // but once decoded they read alike.
    const std::string name = "報告.txt", old = EncodeText(name, 932);
    for (const std::string& path : {old, name}) std::ofstream(folder / "in" / path) << path;
    operation.choices.format = CompressFormat::Zip;
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
    create.baseFolder = folder / "in";
    create.names = {{.path = old}, {.path = name}};
    ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
    // Asks just for the UTF-8 file. Its contents differ from those of its namesake, so picking the
    // wrong entry would count as a failure.
    const ArcSources sources{.baseFolder = create.baseFolder, .names = {{.path = name}}};
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone);
    // Shows that the success above was a real comparison: the entry of the other file must not
    // make up for this one.
    std::ofstream(folder / "in" / name) << "changed since";
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcSomeFailed);
}

// These formats do not tell how a name is written, and list it as it reads.
TEST_F(ArcChange, VerifiesFilesWhoseNamesAreOlderThanUtf8) {
    ScriptedUser user;
    const std::string old = EncodeText("報告", 932);
    // Some paths mix encodings, such as a UTF-8 folder, a folder in code page 932 and again a
    // UTF-8 file, so no single encoding fits the whole path. The byte 0xFC cannot occur in UTF-8
    // at all.
    for (const std::string& path :
         {"old/資料/" + old + "/決定.txt", "old/" + old + ".txt", "old/" + old + "/\xFC.txt",
          "old/" + EncodeText("莉子.txt", 932),  // which can also be read as UTF-8
          "euc/" + EncodeText("報告/ひらがな.txt", 51932), "euc/" + EncodeText("報告/直之.txt", 51932)}) {
        fs::create_directories((folder / path).parent_path());
        std::ofstream(folder / path) << path;
    }
    // The two old encodings go into separate archives, and all four rounds use the same archive
    // path. That is why the file and what is remembered about it must both go before a round
    // starts.
    for (const auto& [format, packed] : {std::pair(CompressFormat::Zip, "old"),
                                         {CompressFormat::Tar, "old"},
                                         {CompressFormat::Zip, "euc"},
                                         {CompressFormat::Tar, "euc"}}) {
        fs::remove(archive);
        GetArc().ForgetArchive(archive);  // and how its names were read
        operation.choices.format = format;
        const ArcFile empty{.path = archive, .type = archiveType(format)};
        const ArcSources sources = GetArc().CollectFiles({folder / packed}, empty, operation);
        ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
        create.baseFolder = sources.baseFolder;
        create.names = sources.names;
        ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
        EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone);
    }
}

TEST_P(Changing, EncryptsNewArchivesAndStaysWithTheirPassword) {
    operation.choices.format = GetParam();
    operation.choices.encrypt = true;
    // With one typing enough, a single scripted answer will do.
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 1);  // typed once
    {
        // Lives in its own block, so that its answer is gone before closesEverything takes over.
        // From then on any question would be cancelled, and the checks below would notice.
        ScriptedUser user({{Button::Ok, "one"}});
        const ArcPassword password = QueryArcPassword({.path = archive}, operation);
        EXPECT_FALSE(password.cancelled);
        EXPECT_EQ(password.text, "one");
    }
    ScriptedUser closesEverything;
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, operation.choices);
    create.baseFolder = folder / "in/docs";
    create.names = {{.path = "a.txt"}};
    EXPECT_EQ(GetArc().Command(create, operation).code, ArcDone);
    EXPECT_GT(GetArc().IsEncrypted(probed()), 0);
    const ArcSources sources{.baseFolder = create.baseFolder, .names = create.names};
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone) << "also without a checksum";

    // Neither the new path nor the new ArcOperation knows the password, so it must be found by
    // something that moves with the archive.
    fs::rename(archive, folder / "moved");
    ArcOperation later;
    std::error_code trouble;
    const ArcPassword known = QueryArcPassword(GetArc().GetArcType(folder / "moved", trouble), later);
    EXPECT_EQ(known.text, "one") << "nobody is asked twice";

    // The old path is free again, and an archive made there is a new one. The password of the
    // moved archive must not be taken for it, so the question comes and is cancelled.
    ArcOperation another;
    another.choices = {.format = GetParam(), .encrypt = true};
    EXPECT_TRUE(QueryArcPassword({.path = archive}, another).cancelled);
}

TEST_F(ArcChange, ALockedPasswordStaysWithAnArchiveThatIsChangedAndRenamed) {
    storeEncrypted("a.txt");
    // A second entry, so that the archive still exists after a.txt is deleted.
    storeEncrypted("b [1].txt");
    ASSERT_TRUE(ArcPasswords().SetMasterPassword("master", Authentication::MasterPassword));
    ArcPasswords().forgetAll();  // as after the next start

    // The change and the renaming happen while the passwords are locked. The link between archive
    // and password must therefore be kept up without reading the password, and is looked up only
    // after unlock.
    ArcOperation later;
    ArcCommand remove = GetArc().MakeCommand(OperationKind::Delete, probed());
    remove.names = {{.path = "a.txt"}};
    ASSERT_EQ(GetArc().Command(remove, later).code, ArcDone);
    fs::rename(archive, folder / "renamed");
    ASSERT_TRUE(ArcPasswords().unlock("master"));
    EXPECT_EQ(ArcPasswords().FindArcPassword(folder / "renamed"), "one");
    EXPECT_TRUE(ArcPasswords().reset());
}

TEST_F(ArcChange, TheTextOfAKeyFileIsTakenWhereA7zArchiveIsAddedTo) {
    // 1024 bytes make 342 groups of up to three bytes, and each group gives four characters: 342 *
    // 4 = 1368.
    const std::string key(1368, 'k');  // 1 KB in Base64
    storeEncrypted("a.txt", CompressFormat::SevenZip, key);
    // Otherwise the key would be known from storing, and the scripted answer would not be needed.
    ArcPasswords().forgetAll();
    ScriptedUser user({{Button::Ok, QString::fromStdString(key)}});
    ArcOperation later;
    // The whole text must come back, neither cut off nor changed by the dialog.
    EXPECT_EQ(QueryArcPassword(probed(), later).text, key);
}

TEST_F(ArcChange, ACopyFromBeforeAChangeOpensWithoutAQuestion) {
    storeEncrypted("a.txt");
    fs::create_directory(folder / "stick");
    // The copy keeps the state with a.txt alone, while the original changes in the next step. Its
    // password must still be found for that earlier state.
    fs::copy_file(archive, folder / "stick" / fs::path(archive).filename());
    storeEncrypted("b [1].txt");

    ScriptedUser user;
    ArcOperation later;
    std::error_code trouble;
    const ArcFile copy = GetArc().GetArcType(folder / "stick" / fs::path(archive).filename(), trouble);
    EXPECT_EQ(GetArc().Command(GetArc().MakeCommand(OperationKind::Test, copy), later).code, ArcDone);
    // Testing needs the password, so silence means that it was found without asking.
    EXPECT_EQ(user.said.size(), 0u);
}

TEST_F(ArcChange, RefusesWhatCannotBeChanged) {
    ScriptedUser user;
    // Needs "tar" and "zip" on the machine. text.docx has the same bytes as z.zip, so only its
    // name can make the difference below.
    const std::string make =
        "cd '" + folder.string() + "' && tar cf t.tar in && zip -q z.zip in/docs/a.txt && cp z.zip text.docx";
    ASSERT_EQ(std::system(make.c_str()), 0);
    // An absolute name replaces the folder when joined by "/", which the call with the read-only
    // path below makes use of.
    const auto mayChange = [&](const char* name) {
        std::error_code trouble;
        return GetArc().MayChange(GetArc().GetArcType(folder / name, trouble), operation);
    };
    EXPECT_TRUE(mayChange("z.zip"));
    EXPECT_TRUE(user.said.empty());
    EXPECT_FALSE(mayChange("t.tar"));
    EXPECT_FALSE(mayChange("text.docx"));
    // One message for each of the two refusals, and none for the archive that may be changed.
    EXPECT_EQ(user.said.size(), 2u);
    EXPECT_EQ(user.said.back(), Tr(Str::EditingOfficeFileQuestion));
    // Lies outside the folder of the fixture, so SetUp does not clear it. It is removed below, and
    // overwrite_existing copes with a file left by a broken-off run.
    const fs::path readOnly = fs::temp_directory_path() / "dnd_file_refused";  // also for root
    fs::create_directory(readOnly);
    fs::copy_file(folder / "z.zip", readOnly / "z.zip", fs::copy_options::overwrite_existing);
    EXPECT_FALSE(mayChange((readOnly / "z.zip").c_str()));
    EXPECT_EQ(user.said.back(), ToQString("'" + (readOnly / "z.zip").string() + "'\n\n") + Tr(Str::ArchiveIsReadOnly));
    fs::remove_all(readOnly);

    // Formats without a writer say so instead of making something else.
    for (const CompressFormat format :
         {CompressFormat::Gca, CompressFormat::DgcaSfx, CompressFormat::Rk, CompressFormat::ImageTest}) {
        ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive}, {.format = format});
        create.names = {{.path = "/etc/hostname"}};
        EXPECT_EQ(GetArc().Command(create, operation).code, ArcImpossible);
        // Refusing must come before the file is made: not even an empty archive may be left.
        EXPECT_FALSE(fs::exists(archive));
    }
}

TEST_F(ArcChange, NeverNamesTheHiddenFolderOfANewArchive) {
    const ScriptedUser user;
    std::error_code trouble;
    // The command writes to a.zip inside this folder, while messages and log must name the place
    // where the archive is meant to end up.
    const NearbyFolder nearby(folder / "a.zip", trouble);
    ArcOperation operation;
    // Built without MakeCommand, to pass a compression method that does not exist and so force a
    // failure. Clearing the switches later gives the successful run, whose log is checked as well.
    ArcCommand command{.type = ArchiveTypeCode::Zip, .letter = 'a', .switches = {"-mm=none such"}};
    command.archive = nearby.path / "a.zip";
    command.names = {{"new", ArcName::NewFile}};
    EXPECT_EQ(GetArc().Command(command, operation).failures.at(0).path, folder / "a.zip");
    command.switches.clear();
    EXPECT_TRUE(
        GetArc().Command(command, operation).log.starts_with("Creating archive : " + (folder / "a.zip").string()));
}

TEST_F(ArcChange, VerifiesByDecodingWhereThereIsNoChecksum) {
    ScriptedUser user;
    // Two names for one file: rewriting a.txt changes the contents under both, hence the two
    // failures at the end.
    fs::create_hard_link(folder / "in/docs/a.txt", folder / "in/docs/other");
    operation.choices.format = CompressFormat::TarGz;
    // A compressed tar has the type Tar here. The compression around it is told by the format in
    // the choices.
    const ArcFile target{.path = archive, .type = ArchiveTypeCode::Tar};
    const ArcSources sources = GetArc().CollectFiles({folder / "in/docs"}, target, operation);
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, target, operation.choices);
    create.baseFolder = sources.baseFolder;
    create.names = sources.names;
    ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
    WriteProfileInt({"Tar32", "ExtractTarInOneStep"}, 0);  // lists and extracts only the inner tar
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone);
    std::ofstream(folder / "in/docs/a.txt") << "IN/docs/a.txt";  // as long as before
    const ArcResult verified = GetArc().VerifyStored(probed(), sources, "", operation);
    ASSERT_EQ(verified.failures.size(), 2u);
    EXPECT_EQ(verified.failures[0].path, "docs/a.txt");
    EXPECT_EQ(verified.failures[1].path, "docs/other");
}

// What is moved into an archive may be more than the disk of the home folder can take, and some accounts have no home.
TEST_F(ArcChange, VerifiesWithoutRoomForACopy) {
    WriteProfileInt({"Unlha32", "UseTemp"}, 1);
    WriteProfileString({"Unlha32", "LhaTempDir"}, "/proc");  // nobody can make a file there
    std::ofstream(folder / "in/docs/large") << std::string(3'000'000, 'x');
    // Lengthens the file from 3,000,000 to 5,000,000 bytes with a hole that reads as zeros, so it
    // holds both written data and a sparse end.
    truncate((folder / "in/docs/large").c_str(), 5'000'000);
    for (const CompressFormat format : {CompressFormat::Lzh, CompressFormat::Tar, CompressFormat::TarZst}) {
        ScriptedUser user;
        fs::remove(archive);
        operation.choices.format = format;
        // This format is tried with the large file alone, the others with the whole folder.
        const bool isOneFile = format == CompressFormat::TarZst;
        const ArcFile target{.path = archive, .type = archiveType(format)};
        const ArcSources sources =
            GetArc().CollectFiles({folder / (isOneFile ? "in/docs/large" : "in/docs")}, target, operation);
        ArcCommand create = GetArc().MakeCommand(OperationKind::Create, target, operation.choices);
        create.baseFolder = sources.baseFolder;
        create.names = sources.names;
        ASSERT_EQ(GetArc().Command(create, operation).code, ArcDone);
        EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation).code, ArcDone) << int(format);
    }
}

// "tar -r" adds a file again, and the newer one is what comes out.
TEST_F(ArcChange, AFileIsInATarArchiveWhenItIsTheLastOfItsStates) {
    ScriptedUser user;
    const fs::path file = folder / "in/docs/a.txt";
    // The mode, "-c" or "-r", is put at the end of the same command line, so both calls name the
    // same file and archive.
    const std::string tar = "tar -C '" + file.parent_path().string() + "' -f '" + archive + "' a.txt ";
    ASSERT_EQ(std::system((tar + "-c").c_str()), 0);
    std::ofstream(file) << "IN/docs/a.txt";  // as long as before
    ASSERT_EQ(std::system((tar + "-r").c_str()), 0);
    const ArcSources sources{.baseFolder = file.parent_path(), .names = {{.path = "a.txt"}}};
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation, false).code, ArcDone);
    // Puts back the very text of the first state. The archive still contains it, but unpacking
    // would give the later state, so the file does not count as stored.
    std::ofstream(file) << "in/docs/a.txt";
    EXPECT_EQ(GetArc().VerifyStored(probed(), sources, "", operation, false).code, ArcSomeFailed);
}

// Stands in for the program: notes its arguments and its list, and asks for the password as it does.
TEST_F(ArcChange, HandsRarArchivesToTheirProgram) {
    const fs::path program = folder / "rar";
    // After the loop, list is the last argument and made the one before it, the archive. The
    // password is read from /dev/tty and not from standard input, so the script needs a terminal
    // of its own. Both entries are written into the archive to be checked below.
    std::ofstream(program) << R"(#!/bin/sh
for word; do made=$list; list=$word; done
{ printf '%s|' "$@"; cat "${list#@}"; } > "${0%/*}/told"
printf 'Enter password (will not be echoed): ' > /dev/tty; read p < /dev/tty
printf '\nReenter password: ' > /dev/tty; read q < /dev/tty
echo "$p=$q" > "$made"
)";
    chmod(program.c_str(), 0755);
    WriteProfileString({"RAR", "ExePath"}, program.string());
    ScriptedUser user;
    operation.password = "se cret";
    ArcCommand create = GetArc().MakeCommand(OperationKind::Create, {.path = archive},
                                             {.format = CompressFormat::Rar, .encrypt = true, .encryptNames = true});
    // "-stl" must reach the program as "-tl", and "-hp" without the password, which would
    // otherwise show in the arguments.
    create.switches = {"-m3", "-hp", "-stl"};
    create.baseFolder = folder / "in";
    create.outputFolder = "x";
    create.names = {{.path = "docs/a.txt"}, {.path = "what?"}};
    EXPECT_EQ(GetArc().Command(create, operation).code, ArcSomeFailed);
    std::ifstream told(folder / "told"), made(archive);
    std::string line;
    std::getline(told, line);
    EXPECT_TRUE(line.starts_with("a|-r-|-apx|-m3|-hp|-tl|")) << line;
    // The script prints no line break after the arguments, so the first line of the list file
    // follows them directly. A second line would mean that "what?" had been passed on too.
    EXPECT_TRUE(line.ends_with("|\"docs/a.txt\"")) << line;
    EXPECT_FALSE(std::getline(told, line)) << line;
    std::getline(made, line);
    // Both prompts were answered, and the space in the password arrived unchanged.
    EXPECT_EQ(line, "se cret=se cret");
    EXPECT_TRUE(user.said.back().contains("what?"));
}

// The program calls each entry as its file is called, and would keep a file and a folder of one name.
TEST_F(ArcChange, NewEntriesOfARarArchiveStandBesideTheirNamesakes) {
    const fs::path program = folder / "rar", told = folder / "told";
    // Notes the name from the list and what the file of that name contains in the working folder.
    // It adds a line at every run, so the number of lines tells how often it was started.
    std::ofstream(program) << R"sh(#!/bin/sh
for word; do list=$word; done
name=$(tr -d '"' < "${list#@}")
echo "$name: $(cat "$name")" >> "${0%/*}/told"
)sh";
    chmod(program.c_str(), 0755);
    WriteProfileString({"RAR", "ExePath"}, program.string());
    std::ofstream(archive, std::ios::binary) << QByteArray::fromBase64(LockedRar).toStdString();
    std::ofstream(folder / "in/open") << "other contents";
    const ScriptedUser user;
    // The archive already has an entry "open", so with Rename the new file becomes "open (1)". As
    // the script finds it under that name, it must have been offered so before the program
    // started.
    ArcCommand add = GetArc().MakeCommand(OperationKind::Add, probed(), {.overwrite = Overwrite::Rename});
    add.password = "";
    add.baseFolder = folder / "in";
    add.names = {{.path = "open"}};
    const ArcResult added = GetArc().Command(add, operation);
    EXPECT_EQ(added.code, ArcDone);
    ASSERT_EQ(added.renamed.size(), 1u);
    EXPECT_EQ(added.renamed.front().path, "open (1)");

    add.baseFolder = folder / "in/docs";
    // "open" is a file in the archive and cannot also be a folder. The program must not be started
    // for this, so the script's notes still have one line.
    add.outputFolder = "open";
    add.names = {{.path = "a.txt"}};
    EXPECT_EQ(GetArc().Command(add, operation).code, ArcSomeFailed);
    std::ifstream lines(told);
    std::string line;
    std::getline(lines, line);
    EXPECT_EQ(line, "open (1): other contents");
    EXPECT_FALSE(std::getline(lines, line)) << line;
}

// Another program may empty the private folder in which "rar" works.
TEST_F(ArcChange, ARarArchiveGoesOnlyWithItsLastEntry) {
    const fs::path program = folder / "rar";
    // Deletes the archive it was given whatever the names are. The test can thus tell a loss from
    // the normal end of an archive by the entries that should remain.
    std::ofstream(program) << "#!/bin/sh\nrm archive.rar\n";
    chmod(program.c_str(), 0755);
    WriteProfileString({"RAR", "ExePath"}, program.string());
    std::ofstream(archive, std::ios::binary) << QByteArray::fromBase64(LockedRar).toStdString();
    const ScriptedUser user;
    ArcCommand deletion = GetArc().MakeCommand(OperationKind::Delete, probed());
    deletion.names = {{.path = "open"}};
    // "secret" should have remained, so a missing result is a failure and the real archive must
    // stay untouched.
    EXPECT_EQ(GetArc().Command(deletion, operation).code, ArcFailed);
    EXPECT_TRUE(fs::exists(archive));
    // With both entries named nothing remains, so the same missing file now means success and the
    // real archive is removed too.
    deletion.names.push_back({.path = "secret"});
    EXPECT_TRUE(GetArc().Command(deletion, operation).archiveGone);
    EXPECT_FALSE(fs::exists(archive));
}
