/*
 * Runs searches from end to end: command-line tools pack sample files into archives, which are
 * searched by SearchRun directly or through a CLzhFind window, and hits are compared as
 * "archive:entry". The fixture writes the samples to "in" and searches "all", so shell lines run
 * inside "in" and put archives into ../all. Window tests reach controls by number and wait until
 * isSearching() turns false. The SearchResults tests need no archives and exercise the result list
 * alone.
 */
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QScreen>
#include <QScrollBar>
#include <cstdlib>
#include <optional>
#include <set>
#include <utility>

#include "app/core/look_up.h"
#include "app/core/scripted_user.h"
#include "app/operations/store_files.h"
#include "app/search/found_actions.h"
#include "app/search/result_list.h"
#include "app/search/search_window.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/no_more_threads.h"
#include "common/text/path_words.h"

namespace {

using Names = std::multiset<std::string>;

// Patterns repeats the number given in the form; the numbers stand in for access to the window's
// private members.
enum ControlNumber { Patterns = 1105, Start = 1107, Progress = 1518, Results = 1102, NotSearched = 1103 };

class Search : public FolderTest {
protected:
    Search() {
        write(folder / "in/a.txt", "a needle");
        // 3,145,725 dots come first, so "needle" has three letters before the 3 MiB mark and three
        // after it. A reader that takes blocks ending there finds the word only if it joins them.
        write(folder / "in/docs/b.doc", std::string((3 << 20) - 3, '.') + "needle");
        write(folder / "in/c.txt", "only some hay");
        // This one holds the word too, but ".png" is among the skipped extensions below, so a
        // search for text must not report it.
        write(folder / "in/d.png", "needle");
        std::filesystem::create_directories(folder / "all/below");
        request.folder = folder / "all";
        request.skippedExtensions = ".png;";
    }
    ~Search() override {
        // Windows opened by a test store their choices and histories; without this the next test
        // would start from them.
        for (const char* section : {"Settings", "FindDirHist", "FindDlgSize"}) DeleteProfileSection(section);
    }
    void run(const std::string& line) const {
        // A failed ASSERT leaves only this helper, not the test that called it, so the command
        // line is printed to explain the failures that follow.
        ASSERT_EQ(std::system(("cd '" + folder.string() + "/in' && (" + line + ") >/dev/null").c_str()), 0) << line;
    }

    // Hits as "archive:entry"; what was not searched goes into `failed`.
    Names search() {
        // Each call makes a new SearchRun from the current request, so a test can change a field
        // and search again. Names is a multiset, so an entry that is reported twice shows up as a
        // difference.
        SearchRun search(request);
        search.run();
        const SearchNews news = search.takeNews();
        const auto nameOf = [](const std::string& path) { return LastPart(path); };
        Names hits;
        for (const CData& hit : news.hits) hits.insert(nameOf(hit.archive->path) + ":" + hit.name);
        failed.clear();
        for (const ArcFailure& failure : news.notSearched) failed.insert(nameOf(failure.path));
        return hits;
    }

    // Searches in a window, in which all formats are checked at first.
    static CMyListCtrl& searchIn(CLzhFind& window, const char* patterns) {
        window.show();
        Control<QComboBox>(&window, Patterns)->setEditText(patterns);
        Press(&window, Start);
        // The search goes on in the background while WaitFor keeps the window alive. The list that
        // is returned belongs to the window and must not outlive it.
        EXPECT_TRUE(WaitFor([&] { return !window.isSearching(); }));
        return *Control<CMyListCtrl>(&window, Results);
    }

    SearchRequest request;
    Names failed;
};

}  // namespace

TEST_F(Search, FindsNamesAndTextInEveryFormat) {
    const std::pair<std::string, std::string> archives[] = {
        {"x.zip", "zip -qr $A *"},
        {"x.7z", "7z a $A *"},
        {"x.tar.xz", "tar -cJf $A *"},
        {"x.tar", "tar -cf $A *"},
        {"x.cpio", "bsdtar --format newc -cf $A *"},
        {"x.lzh", "jlha aq $A *"},
        {"x.cab", "gcab -c -z $A *.* docs/*"},
        {"x.arj", "arj a -r $A '*'"},
        {"x.iso", "genisoimage -quiet -R -o $A ."},
    };
    Names byName, byText;
    for (const auto& [name, line] : archives) {
        run("A=../all/below/" + name + "; " + line);
        byName.insert({name + ":a.txt", name + ":c.txt", name + ":docs/b.doc"});
        byText.insert({name + ":a.txt", name + ":docs/b.doc"});
    }
    // A link that leads back up would send a careless walk round in circles, and opening a pipe
    // that nobody writes to would block. Both must be passed over without a hit, a failure or a
    // hang.
    run("ln -s .. ../all/below/circle && mkfifo ../all/pipe.zip");
    // a.txt matches both "*.TXT" and "a*" but must be reported once. The upper case pattern finds
    // lower case names.
    request.patterns = "*.TXT;*.doc;a*";
    EXPECT_EQ(search(), byName);
    request.patterns = "*.*";
    request.text = "NEEDLE";
    // c.txt has no needle in it and d.png is a skipped extension, so two entries of each archive
    // remain.
    EXPECT_EQ(search(), byText);
    EXPECT_EQ(failed, Names());
    // The archives lie in "below", so a search without subfolders finds nothing.
    request.subFolders = false;
    EXPECT_EQ(search(), Names());
}

TEST_F(Search, TriesTheFilesThatFormatsAndTargetName) {
    // x.dat is a ZIP archive whose name doesn't say so, and x.tar is of a family that is not
    // chosen below.
    run("zip -q ../all/x.zip a.txt && cp ../all/x.zip ../all/x.dat && tar -cf ../all/x.tar a.txt && cp c.txt ../all");
    request.formats = SearchFormatOf({.type = ArchiveTypeCode::Zip})->bit;
    EXPECT_EQ(search(), Names{"x.zip:a.txt"});
    request.target = SearchTarget::SelfExtractors;
    // x.zip is no longer tried by its name with this target. The same bytes named x.run are, since
    // that name may belong to a self-extractor.
    EXPECT_EQ(search(), Names());
    run("cp ../all/x.zip ../all/x.run");
    EXPECT_EQ(search(), Names{"x.run:a.txt"});
    // A bare program takes the place of x.run. The 70,000 random bytes cannot be packed into 64
    // KiB, so zip has to make a second volume.
    run("cp /bin/true ../all/x.run && head -c 70000 /dev/urandom >cut && zip -q -s 64k ../all/cut.zip cut");
    request.target = SearchTarget::EveryFile;
    // EveryFile goes by contents, so x.dat appears now, while x.run, without an archive in it, is
    // neither a hit nor a failure.
    EXPECT_EQ(search(), (Names{"cut.zip:cut", "x.dat:a.txt", "x.zip:a.txt"})) << "a volume is no archive of its own";
    EXPECT_EQ(failed, Names());
    // Pieces of 100 bytes split even this small archive. Only set.7z.001 may be searched, and it
    // stands for the whole set.
    run("7z a -v100b ../all/set.7z a.txt");
    request.target = SearchTarget::Extensions;
    request.formats = SearchFormatOf({.type = ArchiveTypeCode::SevenZip})->bit;
    EXPECT_EQ(search(), Names{"set.7z.001:a.txt"});
    EXPECT_EQ(SearchPatterns("abc; *.txt;;docs/a"), "*abc*;*.txt;docs/a;");
    // The wide blank is looked for in both spellings, while a plain blank gives one pattern only.
    EXPECT_EQ(SearchPatterns("加藤　花子;a b"), "*加藤　花子*;*加藤 花子*;*a b*;");
}

TEST_F(Search, ASetOfCabinetsIsSearchedOnce) {
    // Random bytes don't shrink, so 100,000 of them cannot fit into one volume of 64 KiB, which is
    // 65,536 bytes.
    run("head -c 100000 /dev/urandom >noise");
    ArcOperation operation;
    operation.choices = {.format = CompressFormat::CabVolumes, .volumeKiB = 64};
    const ArcFile archive{.path = folder / "all/set.cab", .type = ArchiveTypeCode::Cab};
    ASSERT_TRUE(StoreFiles(archive, {folder / "in/noise"}, {}, operation).done());
    // Without a second cabinet the test would pass and prove nothing.
    ASSERT_TRUE(IsThere(folder / "all/set002.CAB"));
    EXPECT_EQ(search(), Names{"set001.CAB:noise"});
}

TEST_F(Search, KnowsTheShorterNamesOfPackedTarAndLhaArchives) {
    // x.tzst and x.tar.lz are copies of the zstd archive, so the last one doesn't hold what its
    // name says. The name only makes the file a candidate; its contents decide how it is read.
    run("tar -cjf ../all/x.tbz2 a.txt && tar --zstd -cf ../all/x.tzs a.txt && cp ../all/x.tzs ../all/x.tzst && "
        "cp ../all/x.tzs ../all/x.tar.lz && jlha aq ../all/x.lha a.txt");
    EXPECT_EQ(search(), (Names{"x.lha:a.txt", "x.tar.lz:a.txt", "x.tbz2:a.txt", "x.tzs:a.txt", "x.tzst:a.txt"}));
}

TEST_F(Search, LooksIntoBooksComicsAndMaps) {
    run("zip -q ../all/x.cbz a.txt && cp ../all/x.cbz ../all/x.epub && cp ../all/x.cbz ../all/x.kmz && "
        "tar -cf ../all/x.cbt a.txt && 7z a -t7z ../all/x.cb7 a.txt");
    // The target is Extensions here, so each of these is found only if its extension stands in the
    // table of formats.
    EXPECT_EQ(search(), (Names{"x.cb7:a.txt", "x.cbt:a.txt", "x.cbz:a.txt", "x.epub:a.txt", "x.kmz:a.txt"}));
}

TEST_F(Search, LeavesOutOwnCopiesOfArchives) {
    std::error_code trouble;
    const std::filesystem::path copies = CreateTempWorkFolder("opened", trouble);
    run("zip -q ../all/x.zip a.txt && cp ../all/x.zip '" + (copies / "copy.zip").string() + "'");
    const std::filesystem::path cache = UserFolder(UserPlace::Cache);
    // The link brings the program's own cache below the searched folder, where the copy must not
    // turn up as a second hit.
    std::filesystem::create_directory_symlink(cache, folder / "all/cache");
    EXPECT_EQ(search(), Names{"x.zip:a.txt"});
    request.folder = cache / "work";
    // Other files may lie in that folder as well, so only the one name is counted.
    EXPECT_EQ(search().count("copy.zip:a.txt"), 1u) << "who looks there, means them";
    // The copies lie outside the test's own folder and have to be removed by hand.
    std::filesystem::remove_all(copies);
}

TEST_F(Search, FindsHardLinksSingleStreamsAndLeavesNamesThatLeadOutAlone) {
    // link.log is stored as a hard link to a.txt, without data of its own, so its text is found
    // only through the other entry. The entry in up.tar is renamed to a path that leads out of the
    // archive's folder, to the file c.log.
    run("ln a.txt link.log && tar -czf ../all/x.tgz a.txt link.log && gzip -c a.txt >../all/one.log.gz && "
        "tar -P -cf ../all/up.tar --transform 's,a.txt,../in/c.log,' a.txt && cp c.txt c.log");
    request.patterns = "*.log;";
    request.text = "needle";
    EXPECT_EQ(search().count("x.tgz:link.log"), 1u);
    request.patterns = "*";
    // The four are a.txt and link.log in x.tgz, the single stream in one.log.gz, and the entry in
    // up.tar.
    EXPECT_EQ(search().size(), 4u);
    // up.tar holds "a needle" under this path; had the search unpacked the entry there, the hay
    // would be gone.
    EXPECT_EQ(read(folder / "in/c.log"), "only some hay");
}

TEST_F(Search, NamesDamagedLockedAndAbsentPlaces) {
    // -0 stores the text unpacked, so sed can change one letter of it and the checksum no longer
    // fits. -mhe encrypts the list of names as well, so locked.7z cannot even be listed without
    // its password.
    run("zip -q0 ../all/crc.zip a.txt && sed -i 's/a needle/b needle/' ../all/crc.zip && echo nothing >../all/none.7z "
        "&& : >../all/lost.zip && ln -s /media/away/2009 ../all && "
        "tar -cJf - docs | head -c 200 >../all/cut.tar.xz && zip -qP secret ../all/locked.zip a.txt && "
        "7z a -psecret -mhe ../all/locked.7z a.txt");
    request.text = "needle";
    // The changed text in crc.zip still contains "needle", yet an entry that fails its check is no
    // hit.
    EXPECT_EQ(search(), Names());
    EXPECT_EQ(failed, (Names{"2009", "crc.zip", "cut.tar.xz", "locked.7z", "locked.zip", "lost.zip", "none.7z"}));

    int questions = 0;
    request.askPassword = [&](const std::string&, bool, std::string& typed, size_t longest) {
        EXPECT_GT(longest, 1368u) << "the text of a key file may be the password";
        typed = ++questions == 1 ? "wrong" : "secret";
        return ZelborYes;
    };
    EXPECT_EQ(search(), (Names{"locked.7z:a.txt", "locked.zip:a.txt"}));
    // "wrong" and then "secret" are two questions for the first archive. The second archive takes
    // the accepted password without a third question.
    EXPECT_EQ(questions, 2);

    // Cancelling the question cancels the whole search, not only this archive.
    request.askPassword = [](const std::string&, bool, std::string&, size_t) { return ZelborCancel; };
    SearchRun cancelled(request);
    cancelled.run();
    EXPECT_TRUE(cancelled.isCancelled());
}

TEST_F(Search, APlainWordIsFoundInEveryFolderOfAnArchive) {
    // The only entry below a folder is docs/b.doc, and each typed text has to find exactly that
    // one. A bare "b" does so because it is expanded to "*b*".
    run("zip -qr ../all/x.zip .");
    CLzhFind window(request.folder, nullptr, {});
    for (const char* typed : {"b", "b.doc", "docs/*", "b.doc\n"})  // a copied line brings its end along
        EXPECT_EQ(searchIn(window, typed).results().rowCount(), 1) << typed;
}

// Nobody is asked for the code page of each archive.
TEST_F(Search, FindsOldNamesFromOtherCountries) {
    // Patching zipfile writes the names as raw bytes with no flag for UTF-8, as old programs did.
    // Nothing in the archive then tells which code page its names are in.
    run(R"(python3 -c "
import zipfile
zipfile.ZipInfo._encodeFilenameFlags = lambda info: (info.filename.encode('latin1'), 0)
for page, names in ('gbk', ('原产地证书', '装箱单')), ('cp949', ('송장',)), ('cp852', ('Zdjęcia',)):
    with zipfile.ZipFile('../all/' + page + '.zip', 'w') as out:
        for name in names: out.writestr(zipfile.ZipInfo(name.encode(page).decode('latin1') + '.pdf'), '')
")");
    const std::pair<const char*, const char*> cases[] = {
        {"*原产地*", "gbk.zip"}, {"*装箱单*", "gbk.zip"}, {"*송장*", "cp949.zip"}, {"zdjęcia*", "cp852.zip"}};
    for (const auto& [pattern, archive] : cases) {
        // The patterns are Unicode, so they match only if the code page was recognised. "zdjęcia*"
        // also has to find a name that begins with a capital.
        request.patterns = pattern;
        const Names hits = search();
        // The line below reads the first hit, so an empty result has to end the test here.
        ASSERT_EQ(hits.size(), 1) << pattern;
        EXPECT_TRUE(hits.begin()->starts_with(archive)) << *hits.begin();
    }
}

TEST_F(Search, EnterSearchesAtOnceForATextThatTheHistoryHasCompleted) {
    run("zip -q ../all/x.zip a.txt c.txt");
    CLzhFind window(request.folder, nullptr, {});
    // This search puts "a.txt" into the history, from which the completion below comes.
    searchIn(window, "a.txt");
    CMyListCtrl& list = searchIn(window, "*.txt");
    ASSERT_EQ(list.results().rowCount(), 2);
    auto* patterns = Control<QComboBox>(&window, Patterns);
    window.activateWindow();
    patterns->setFocus();
    patterns->clearEditText();
    // Sent as a real key press, since setting the text would not make the completer add its end.
    QKeyEvent typed(QEvent::KeyPress, Qt::Key_A, Qt::NoModifier, "a");
    QApplication::sendEvent(patterns, &typed);
    ASSERT_EQ(patterns->lineEdit()->selectedText(), ".txt");
    PressKey(patterns, Qt::Key_Return);
    // One row proves that a new search ran for "a.txt"; the two rows of the former search would
    // mean that Enter had only accepted the completion.
    EXPECT_TRUE(WaitFor([&] { return !window.isSearching() && list.results().rowCount() == 1; }));
}

TEST_F(Search, TellsThatAPatternMayBeginWithAStarToReachIntoFolders) {
    run("zip -qr ../all/x.zip *");
    CLzhFind window(request.folder, nullptr, {});
    // Each case is a pattern, its number of hits, and whether the hint is shown. The hint depends
    // on the patterns and not on the hits: "a*" finds a.txt and is still told, while "*.none"
    // finds nothing and isn't.
    const std::tuple<const char*, int, bool> cases[] = {{"b*", 0, true},       {"*.none;b*", 0, true},
                                                        {"a*", 1, true},       {"*.none", 0, false},
                                                        {"docs/c*", 0, false}, {"*b*", 1, false}};
    for (const auto& [pattern, hits, isTold] : cases) {
        ASSERT_EQ(searchIn(window, pattern).results().rowCount(), hits) << pattern;
        EXPECT_EQ(Control<QLabel>(&window, Progress)->text().contains("* で始める"), isTold) << pattern;
    }
}

TEST_F(Search, ItsHistoriesGoWithTheOthers) {
    ASSERT_TRUE(WriteProfileInt({"Option", "RemoveDirHist"}, 1));
    CLzhFind window(request.folder, nullptr, {});
    searchIn(window, "source.txt");
    // The entry is there while the window is open, so the empty history below comes from closing
    // it and not from a failure to write.
    EXPECT_EQ(ReadHistory({"FindDirHist", "File%d"}), std::vector<std::string>{"source.txt"});
    window.reject();
    EXPECT_TRUE(ReadHistory({"FindDirHist", "File%d"}).empty());
    // The fixture's destructor doesn't delete the "Option" section, so the test takes back its own
    // setting.
    DeleteProfileValue({"Option", "RemoveDirHist"});
}

TEST_F(Search, DeletesExactlyTheHitAndRefusesFormatsThatCannotChange) {
    // One file is really named "*.txt", and -nw makes zip take that name literally. Deleting this
    // entry must not be understood as a pattern that takes a.txt and c.txt with it.
    run("cp a.txt '*.txt' && zip -q ../all/x.zip -nw '*.txt' a.txt c.txt && arj a ../all/y.arj a.txt && echo "
        ">../all/z.zip");
    CLzhFind window(request.folder, nullptr, {});
    CMyListCtrl& list = searchIn(window, "*.txt");
    ASSERT_EQ(list.results().rowCount(), 4);
    // z.zip holds a single line end and no archive, so it is the one entry in the list of what was
    // not searched.
    EXPECT_EQ(Control<QListWidget>(&window, NotSearched)->count(), 1);
    // Sorted by archive, the three hits of x.zip take rows 0 to 2 and that of y.arj takes row 3,
    // on which the calls below rely.
    list.sortBy(SearchResultModel::Archive);
    const auto remove = [&](int row) {
        const ScriptedUser user({{Button::Yes, ""}});
        list.selectRow(row);
        PressKey(&list, Qt::Key_Delete);
        return user.said.size();
    };
    EXPECT_EQ(remove(3), 1u);  // the refusal, without a question
    EXPECT_EQ(remove(0), 2u);
    EXPECT_EQ(remove(0), 2u);
    // Removing row 0 twice took "*.txt" and then a.txt, as each deleted row leaves the list. c.txt
    // and the hit in y.arj remain.
    run("test \"$(zipinfo -1 ../all/x.zip)\" = c.txt");
    EXPECT_EQ(list.results().rowCount(), 2);
}

TEST_F(Search, EscapeStopsTheSearchAndKeepsTheWindow) {
    run("zip -q ../all/x.zip a.txt");
    CLzhFind window(request.folder, nullptr, {});
    window.show();
    const ScriptedUser user;
    Press(&window, Start);
    PressKey(&window, Qt::Key_Escape);
    ASSERT_TRUE(WaitFor([&] { return !window.isSearching(); }));
    // Exactly one message may appear. Escape ends the search here and doesn't close the window,
    // which is still visible afterwards.
    EXPECT_EQ(user.said, std::vector{Tr(Str::OperationStopped)});
    EXPECT_TRUE(window.isVisible());
}

// Its question holds the search here, as a dead network folder would.
TEST_F(Search, AStoppedSearchThatHangsGivesItsWindowBack) {
    // The names are encrypted too, so the search has to ask for the password before it can list
    // anything.
    run("7z a -psecret -mhe ../all/x.7z a.txt");
    // With 1 ms in place of the usual time the window gives up waiting almost at once. The
    // variable is shared by other tests and is therefore restored at the end.
    const auto usual = std::exchange(longestSearchEnd, std::chrono::milliseconds(1));
    CLzhFind window(request.folder, nullptr, {});
    window.show();
    bool isStopped = false;
    WhenDialogOpens([&](QWidget* question) {
        // Registered before Escape is pressed, because the message that follows would otherwise
        // wait for an answer and block the test.
        WhenDialogOpens([](QWidget* message) { message->close(); });
        PressKey(&window, Qt::Key_Escape);
        isStopped = WaitFor([&] { return !window.isSearching(); });
        // Closed only after the window has reported the end of the search, so the worker is still
        // held by its question at that moment.
        question->close();
    });
    Press(&window, Start);
    // Also ends when the search finishes without a question, so a failure doesn't have to run into
    // the time limit.
    EXPECT_TRUE(WaitFor([&] { return isStopped || !window.isSearching(); }));
    EXPECT_TRUE(isStopped);
    longestSearchEnd = usual;
}

TEST_F(Search, NothingBeginsInAWindowThatIsGoing) {
    run("zip -q ../all/x.zip a.txt");
    auto window = std::make_unique<CLzhFind>(request.folder, nullptr, CLzhFind::Opener());
    window->SearchArchives();
    ASSERT_TRUE(window->isSearching());
    QMetaObject::invokeMethod(window.get(), &CLzhFind::SearchArchives, Qt::QueuedConnection);  // while it waits
    // The queued call is still pending when the window is destroyed. Nothing is checked after this
    // line: the test passes if the window can go without a new search starting in it.
    window.reset();
}

// Until a window appears: Qt needs threads of its own to paint it.
class NoThreadsAtFirst : public QObject {
    bool eventFilter(QObject*, QEvent* event) override {
        // Qt sends Polish to a widget before it is first shown, so the ban is lifted just before
        // the message box needs to be painted. Returning false lets the event go on.
        if (event->type() == QEvent::Polish) m_threads.reset();
        return false;
    }
    // Built in place, so the ban holds from the moment this object exists, before it is installed
    // as a filter.
    std::optional<NoMoreThreads> m_threads{std::in_place};
};

TEST_F(Search, WithoutThreadsTheUserIsToldAndTheWindowGoesOn) {
    run("zip -q ../all/x.zip a.txt");
    CLzhFind window(request.folder, nullptr, {});
    window.show();
    LookUpAtOnce([] { return true; });  // its thread is there for the next questions
    {
        const ScriptedUser user;
        NoThreadsAtFirst threads;
        qApp->installEventFilter(&threads);
        window.SearchArchives();
        // The search must have given up before SearchArchives returns, having told the user once.
        EXPECT_FALSE(window.isSearching());
        ASSERT_EQ(user.said.size(), 1u);
        EXPECT_TRUE(user.said[0].contains("検索を開始できません")) << user.said[0].toStdString();
    }
    // With threads allowed again the same window must find a.txt, so the failed start has left
    // nothing behind that blocks it.
    EXPECT_EQ(searchIn(window, "a").results().rowCount(), 1);
}

TEST_F(Search, ItsWindowFitsASmallScreenAlsoWithALargeFont) {
    QFont large = QApplication::font();
    large.setPointSizeF(large.pointSizeF() * 1.5);
    QApplication::setFont(large);
    const CLzhFind window(request.folder, nullptr, {});
    // The comparison below means something only on a screen of 800 pixels, so any other test
    // screen fails here.
    ASSERT_EQ(window.screen()->availableSize().width(), 800);
    EXPECT_LE(window.minimumSizeHint().width(), 800);
}

TEST(SearchResults, FitTheWindowHoweverManyTheyAre) {
    CMyListCtrl list;
    // The width is exactly that of the columns and the two frame edges, with no room for a
    // vertical scroll bar.
    list.resize(list.horizontalHeader()->length() + 2 * list.frameWidth(), 200);
    list.show();
    const auto archive = std::make_shared<FoundArchive>(FoundArchive{"/x.zip", "ZIP"});
    list.results().append(std::vector<CData>(100, {archive, "name", 0, 1, NoTime}));
    EXPECT_TRUE(WaitFor([&] { return list.verticalScrollBar()->isVisible(); }));
    // The 100 rows have brought up the vertical bar, so the columns had to give way. A maximum of
    // 0 means that there is nothing to scroll sideways.
    EXPECT_EQ(list.horizontalScrollBar()->maximum(), 0);
}

TEST(SearchResults, AreCopiedOnlyWhereARowIsCurrent) {
    CMyListCtrl list;
    // The list is empty and has no current row, so Ctrl+C must leave the clipboard as it was.
    QKeyEvent copy(QEvent::KeyPress, Qt::Key_C, Qt::ControlModifier);
    QApplication::clipboard()->setText("before");
    QApplication::sendEvent(&list, &copy);
    EXPECT_EQ(QApplication::clipboard()->text(), "before");
}

TEST(SearchResults, SortLargeSizesAndAreLoggedInTheirOrder) {
    const auto archive = std::make_shared<FoundArchive>(FoundArchive{"/x.zip", "ZIP"});
    CMyListCtrl list;
    // 5 GiB and 3 GiB don't fit a signed 32-bit number. Cut to 32 bits, the 5 GiB would count as 1
    // GiB and sort below "middle".
    list.results().append({{archive, "big", 0, int64_t{5} << 30, NoTime},
                           {archive, "small", 1, 1, NoTime},
                           {archive, "middle", 2, int64_t{3} << 30, NoTime}});
    const auto names = [&] { return list.results().hit(0).name + " " + list.results().hit(1).name; };
    list.selectRow(1);
    list.sortBy(SearchResultModel::Size);
    EXPECT_EQ(names(), "small middle");
    // "small" was selected in row 1 and has moved to row 0: the selection follows the hit and not
    // the row.
    EXPECT_EQ(list.selectedRow(), 0);
    // Sorting by the same column a second time turns the order round.
    list.sortBy(SearchResultModel::Size);
    EXPECT_EQ(names(), "big middle");
    const QString type = list.results().text(0, SearchResultModel::Type);
    const QString log = SearchLogBlock(list.results(), {"/y.zip  -  damaged"}, "now", true);
    // 5 GiB are 5 × 1,024 × 1,024 = 5,242,880 KB. "middle" comes next because the log follows the
    // order on the screen, not that in which the hits arrived.
    EXPECT_TRUE(log.startsWith(QString(79, '=') + "\nnow\nbig\t/x.zip  5,242,880 KB  " + type + "    ZIP\nmiddle"));
    EXPECT_TRUE(log.endsWith(":\n/y.zip  -  damaged\n")) << "who reads the file must know what it leaves out";
}
