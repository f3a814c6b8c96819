/*
 * Checks the listing parsers on single lines and replies, and NameCoder on series of folders. The
 * table of lines goes through describe, which puts the first entry into one text that can be
 * compared. The name tests feed a NameCoder through namesOf; what it read before decides how later
 * names are read and written, so the order of calls within a test is part of what is checked.
 * EncodeText makes the server's bytes from names that stand here in UTF-8.
 */
#include "ftp/client/listing.h"

#include <gtest/gtest.h>

#include "common/settings/profile.h"
#include "ftp/client/name_coding.h"

namespace {

// June 15 2024, 12:00 UTC, which is 21:00 by this clock.
const ListingClock midJune2024{FromUnixTime(1718452800), 9 * 60};  // the tests' own zone

// Goes through ParseListing, so a name that is not plain gives "" just as a line that is no entry
// does. The letters "fdl" stand in the order of RemoteItem::Kind.
std::string describe(std::string_view line, const ListingClock& clock = midJune2024) {
    const std::vector<RemoteItem> items = ParseListing(line, clock);
    if (items.empty()) return "";
    const RemoteItem& item = items.front();
    return std::string(1, "fdl"[item.kind]) + "|" + item.name + "|" + std::to_string(item.size) + "|" +
           FormatDateTimeText(item.time, "%Y-%m-%d %H:%M") + "|" + item.owner + "|" + item.linkTarget;
}

// Reading changes the coder, so some tests call this for what the coder learns and drop the
// result.
std::vector<std::string> namesOf(NameCoder& coder, const std::vector<std::string>& listed) {
    std::vector<RemoteItem> items;
    for (const std::string& name : listed) items.push_back({.name = name});
    std::vector<std::string> names;
    for (const SiteEntry& entry : coder.read(items)) names.push_back(entry.name);
    return names;
}

}  // namespace

TEST(SiteListing, ReadsTheLinesOfManyServers) {
    // The expected texts have describe's order: kind, name, size, time, owner, target. Several
    // lines differ by one blank, which belongs to the name or to the columns. "Jul  1" gets 2023,
    // as it comes later than June 17, two days after the clock, while "Jun 30" stays in 2024 as a
    // day of the current month.
    const std::pair<const char*, const char*> cases[] = {
        {"-rw-r--r--  1 me staff 5000000000 Jun 30 12:05 a  b.txt\r", "f|a  b.txt|5000000000|2024-06-30 12:05|me|"},
        {"drwxr-xr-x  2 me staff 4096 Jul  1 00:00 last year", "d|last year|4096|2023-07-01 00:00|me|"},
        {"-rw-r--r--  1 me staff 1 Jan  2  1999  blank first", "f| blank first|1|1999-01-02 00:00|me|"},
        {"-rw-r--r--  1 me staff 1 Jan  2 1999  padded", "f|padded|1|1999-01-02 00:00|me|"},
        {"-rw-r--r--+ 1 me 7 Feb  3 05 no group", "f|no group|7|2005-02-03 00:00|me|"},
        {"-rw-r--r--  1 Jan May 7 Feb  3 99 Mar 1 2000 x", "f|Mar 1 2000 x|7|1999-02-03 00:00|Jan|"},
        {"drwxr-xr-x1234 me staff 7 Feb  3  2001 many", "d|many|7|2001-02-03 00:00|me|"},
        {"lrwxrwxrwx 1 me staff 3 Feb  3  2001 link -> ../x", "l|link|3|2001-02-03 00:00|me|../x"},
        {"-rw-r--r-- 1 me staff 3 Feb  3  2001 a -> b", "f|a -> b|3|2001-02-03 00:00|me|"},
        {"-rw-r--r-- 1 me staff 3  6月  7 12:05 a", "f|a|3|2024-06-07 12:05|me|"},
        {"-rw-r--r-- 1 me 3 12\xB7\xEE 31  2001 a", "f|a|3|2001-12-31 00:00|me|"},
        {"-rw-r--r-- 1 me staff 3 12\x8C\x8E 31 12:05 a", "f|a|3|2023-12-31 12:05|me|"},
        {"-rw-r--r-- 1 me staff 5 2024-01-31 15:04 a b.txt", "f|a b.txt|5|2024-01-31 15:04|me|"},
        {"-rw-r--r-- 1 me 5 2024-01-31 15:04  Jan 1 12:00 a", "f| Jan 1 12:00 a|5|2024-01-31 15:04|me|"},
        {"drwxr-xr-x 2 me staff 5 2024-01-31 15:04:05.123456789 +0900 a", "d|a|5|2024-01-31 15:04|me|"},
        {"-rw-r--r-- 1 me staff 5 12-31 15:04 a", "f|a|5|2023-12-31 15:04|me|"},
        {"-rw-r--r-- 1 me staff 5 2022-12-31  12:30 a", "f|12:30 a|5|2022-12-31 00:00|me|"},
        {"lrwxrwxrwx 1 me staff 3 2024-01-31 15:04 link -> x", "l|link|3|2024-01-31 15:04|me|x"},
        {"01-31-24  03:04PM       <DIR>          my docs", "d|my docs|-1|2024-01-31 15:04||"},
        {"01-31-2024  12:04AM       5 a.txt", "f|a.txt|5|2024-01-31 00:04||"},
        {"01-31-24  03:04PM       <DIR>           docs", "d| docs|-1|2024-01-31 15:04||"},
        {"01-31-2024  12:04AM                    5  a.txt", "f| a.txt|5|2024-01-31 00:04||"},
        {"01-31-24  12:04AM                     5  a.txt", "f|a.txt|5|2024-01-31 00:04||"},
        {"d [R----F--] admin            512       Feb  3 18:53    my docs", "d|my docs|512|2024-02-03 18:53|admin|"},
        {"- [RWCEAFMS] admin         214059 Feb  3  2001 a.txt\r", "f|a.txt|214059|2001-02-03 00:00|admin|"},
        {"total 12", ""},
        {"/pub:", ""},
        {"drwxr-xr-x 2 me staff 4096 Jul  1 00:00 ..", ""},
        {"-rw-r--r-- 1 me staff 1 Jul  1 00:00 ../out", ""},
        {"-rw-r--r-- 1 me staff 1 Jul  1 00:00", ""},
    };
    for (const auto& [line, expected] : cases) EXPECT_EQ(describe(line), expected) << line;
    // Noon at a server in UTC is 21:00 in the tests' zone. The day alone in the next check is not
    // shifted.
    EXPECT_EQ(describe("-rw-r--r-- 1 me staff 1 Jun  1 12:00 a", {midJune2024.now, 0}), "f|a|1|2024-06-01 21:00|me|");
    EXPECT_EQ(describe("-rw-r--r-- 1 me staff 1 Jun  1  2020 a", {midJune2024.now, 0}), "f|a|1|2020-06-01 00:00|me|");
    // The clocks stand at 21:00 on December 31 and on June 30 by the server's time. Two days later
    // it is January 2 and July 2, so January 1 and July 1 pass as days just ahead, while July 3
    // falls back to 2023.
    for (const auto& [noon, line, day] :
         {std::tuple(1735646400, "-rw-r--r-- 1 me staff 1 Jan  1 00:05 a", "2025-01-01"),
          {1719748800, "-rw-r--r-- 1 me staff 1 Jul  1 00:05 a", "2024-07-01"},
          {1719748800, "-rw-r--r-- 1 me staff 1 Jul  3 00:05 a", "2023-07-03"}})
        EXPECT_EQ(describe(line, {FromUnixTime(noon), midJune2024.zone}), std::string("f|a|1|") + day + " 00:05|me|")
            << "the server's clock may be ahead";
    // The group's place is counted from the month. Without that column it must stay empty, not
    // take the size, and it must still be found where the count of links has grown together with
    // the permissions.
    for (const auto& [line, group] : {std::pair{"-rw-r--r-- 1 me staff 1 Jun  1 12:00 a", "staff"},
                                      {"-rw-r--r-- 1 me 1 Jun  1 12:00 a", ""},
                                      {"drwxr-xr-x1234 me staff 7 Feb  3  2001 a", "staff"}})
        EXPECT_EQ(ParseListing(line, midJune2024).at(0).group, group) << line;
}

TEST(SiteListing, ReadsTheFactsOfOneItem) {
    // The fact names come in mixed case. What follows "; " is the item's name, so its "type=dir"
    // must not make the file a folder.
    const auto file =
        ParseFacts(" Type=file;Size=5000000000;Modify=20240131150405.123;UNIX.mode=0751; type=dir;a").value();
    EXPECT_EQ(std::tuple(file.kind, file.size, file.permissions),
              std::tuple(RemoteItem::File, 5000000000, "-rwxr-x--x"));
    // 15:04 UTC is 00:04 of the next day nine hours farther east.
    EXPECT_EQ(FormatDateTimeText(file.time, "%Y-%m-%d %H:%M"), "2024-02-01 00:04");
    EXPECT_EQ(ParseFacts("type=dir;sizd=4096; a").value().kind, RemoteItem::Folder);
    // The value holds a "=" of its own and runs up to the ";". It is neither a folder nor "file",
    // so it counts as a link.
    EXPECT_EQ(ParseFacts("type=OS.unix=slink:;size=4; a").value().kind, RemoteItem::Link);
    EXPECT_FALSE(ParseFacts("End."));
}

TEST(SiteListing, KeepsAllPermissionBits) {
    // PermissionText writes 041777 as "drwxrwxrwt", 0104750 as "-rwsr-x---" and 0102640 as
    // "-rw-r-S---", whose capital tells that the group may not execute. RemoteItem::mode has to
    // read the same bits back.
    for (const uint32_t mode : {0100644u, 040755u, 041777u, 0104750u, 0102640u}) {
        // The line tells its year, so an empty clock will do.
        const RemoteItem item = ParseListing(PermissionText(mode) + " 1 a b 0 Jan 1 2000 x", {}).at(0);
        EXPECT_EQ(item.mode(), mode);
    }
    EXPECT_EQ(PermissionTextToBits("rwxr-xr-x"), 0x755);
}

TEST(SiteNames, AreDetectedAndWrittenAsTheSiteHasThem) {
    for (const TextCoding coding :
         {TextCoding::Old, TextCoding::Jis, TextCoding::EucJp, TextCoding::Utf8, TextCoding::Utf8Mark}) {
        // A new coder for each coding, so that nothing learned from the last one helps.
        NameCoder coder;
        EXPECT_EQ(DetectNameEncoding(EncodeText("日本語の表.txt", coding)), coding);
        EXPECT_EQ(namesOf(coder, {EncodeText("日本語の表.txt", coding)}).at(0), "日本語の表.txt");
        EXPECT_EQ(coder.write("新規"), EncodeText("新規", coding));
        EXPECT_FALSE(coder.write("a\nDELE b"));
        EXPECT_EQ(coder.write("く").has_value(), coding != TextCoding::Jis);  // its JIS bytes hold a "/"
    }
}

TEST(SiteNames, StayApartAndDoubtfulOnesFollowTheOthers) {
    NameCoder coder;
    const std::string old = EncodeText("表", TextCoding::Old);
    EXPECT_EQ(namesOf(coder, {"café"}).at(0), "café");
    // Both spellings of "表" are in one folder, so the first keeps its bytes, or two entries would
    // have the same name. The third would be read as "..", and stays as it is too.
    EXPECT_EQ(namesOf(coder, {old, "表", "\x1B$B\x1B(B.."}), (std::vector<std::string>{old, "表", "\x1B$B\x1B(B.."}));
    // The two bytes that are "é" in UTF-8 become a kanji here, as the EUC-JP name beside them
    // settles it.
    EXPECT_EQ(namesOf(coder, {"\xC3\xA9", EncodeText("日本語", TextCoding::EucJp)}).at(0), "辿");
}

// Some names are valid in several codings.
TEST(SiteNames, AreReadLikeThoseBesideThem) {
    const std::pair<TextCoding, std::vector<std::string>> sites[] = {
        {TextCoding::Old, {"写真.jpg", "莉子.jpg", "翔.jpg", "渡邊.jpg"}},
        {TextCoding::EucJp, {"写真の表.jpg", "直之.jpg"}},
        {TextCoding::Utf8, {"写真.jpg", "从q.jpg", "café.txt"}},
        {TextCoding::Utf8, {"کار.pdf"}},
        {TextCoding::Old, {"写真.jpg", "ﾊﾟｰﾙ･ﾊｰﾊﾞｰ.mp3"}},
        {TextCoding::Old, {"ﾀｰﾐﾈｰﾄ.doc"}},
        {TextCoding::Old, {"実写.jpg"}},
        {TextCoding::EucJp, {"写真.jpg", "ｽﾀｰ.xls", "髙橋.txt", "神﨑.txt", "全斎.doc"}},
        {TextCoding::EucJp, {"俵町.txt"}},  // which reads as "ɶĮ" in UTF-8
    };
    for (const auto& [coding, names] : sites) {
        std::vector<std::string> listed;
        for (const std::string& name : names) listed.push_back(EncodeText(name, coding));
        // The coder has seen no other folder, so the names of a row can be settled by one another
        // alone.
        NameCoder coder;
        EXPECT_EQ(namesOf(coder, listed), names);
    }
}

// Many sites have a folder from the days before UTF-8.
TEST(SiteNames, OfAnOldFolderDecideOnlyThereOnceTheSiteHasUtf8) {
    const std::string old = EncodeText("過去の番組", TextCoding::Old);
    NameCoder coder;
    namesOf(coder, {old});
    // ASCII names tell nothing, so the old coding seen before still holds for the new name below.
    namesOf(coder, {"index.html"});
    EXPECT_EQ(coder.write("番組表"), EncodeText("番組表", TextCoding::Old));
    namesOf(coder, {"上映作品"});
    EXPECT_EQ(namesOf(coder, {"从q.jpg"}).at(0), "从q.jpg");
    namesOf(coder, {old});
    EXPECT_EQ(coder.write("番組表"), EncodeText("番組表", TextCoding::Old));
    // Again ASCII alone, but by now the site has shown UTF-8, so new names go out in it. The empty
    // listing after this one must change nothing.
    namesOf(coder, {"index.html"});
    namesOf(coder, {});
    for (const std::string name : {"番組表", "Grüße", "Афиша"}) {
        EXPECT_EQ(coder.write(name), name);
        EXPECT_EQ(coder.asListed(name), name);
    }
    // These Shift_JIS bytes are valid UTF-8 as well, and must still be read as the old name.
    EXPECT_EQ(namesOf(coder, {EncodeText("莉子.jpg", TextCoding::Old)}).at(0), "莉子.jpg");

    // Short names tell that they are old, though not in which of two codings.
    coder.enter("/");
    namesOf(coder, {"上映作品"});
    coder.enter("/old");
    EXPECT_EQ(namesOf(coder, {EncodeText("写真", TextCoding::EucJp)}).at(0), "写真");
    EXPECT_EQ(coder.write("番組表"), EncodeText("番組表", TextCoding::EucJp));

    // Another old folder tells nothing of them, and a foreign name that can't be read tells nothing at all.
    NameCoder other;
    other.enter("/");
    namesOf(other, {"index.html"});
    // One folder in UTF-8 and one in the old coding come before the one in EUC-JP.
    for (const std::string& name : {std::string("上映作品"), old}) {
        other.enter("/" + name);
        namesOf(other, {name});
    }
    other.enter("/euc");
    EXPECT_EQ(namesOf(other, {EncodeText("写真", TextCoding::EucJp)}).at(0), "写真");
    coder.enter("/photos");
    // The byte can't be read in the old coding, so the folder gets no coding of its own and new
    // names are written in UTF-8.
    namesOf(coder, {"Z\xFCrich.jpg"});
    EXPECT_EQ(coder.write("番組表"), "番組表");
}

// Read in Shift_JIS, "あ.txt" and "い.txt" in UTF-8 are one name.
TEST(SiteNames, AreNewToWindowsInItsOldPage) {
    NameCoder coder;
    EXPECT_EQ(coder.write("い"), "い");
    // The DOS style marks the server as Windows. The folder's ASCII name tells no coding, so new
    // names take the old page.
    coder.read(ParseListing("01-31-24  03:04PM       <DIR>          photos\r\n", midJune2024));
    EXPECT_EQ(coder.write("い"), EncodeText("い", TextCoding::Old));
    // One UTF-8 name ends this, and the folder of ASCII names after it does not bring the old page
    // back.
    namesOf(coder, {"上映作品"});
    namesOf(coder, {"index.html"});
    EXPECT_EQ(coder.write("い"), "い");
}

// The bytes of "Üb" are a half-width katakana and a kanji in Shift_JIS.
TEST(SiteNames, ThatAreWrittenInUtf8ReadTheSameBesideShiftJis) {
    const std::string old = EncodeText("表", TextCoding::Old);
    NameCoder coder;
    // Sets the coding for writing, and leaves `listed` as it is.
    coder.written = TextCoding::Utf8;
    for (const std::string name : {"Übung.html", "Straße"}) {
        // The name stands beside an old one in the bytes just written, and must come back
        // unchanged.
        EXPECT_EQ(namesOf(coder, {old, coder.write(name).value()}).at(1), name);
        EXPECT_EQ(coder.asListed(name), name);
    }
    EXPECT_EQ(namesOf(coder, {old}).at(0), "表");
}

TEST(SiteNames, InHalfWidthKatakanaAreNotTakenForKanji) {
    const auto in = [](TextCoding coding, std::vector<std::string> names) {
        for (std::string& name : names) name = EncodeText(name, coding);
        return names;
    };
    NameCoder old;
    // In EUC-JP the first would be a kanji, and the others can't be read.
    const std::vector<std::string> names = {"ﾒﾆ.htm", "ｱﾙﾊﾞﾑ.htm", "卒ｱﾙ.jpg"};
    EXPECT_EQ(namesOf(old, in(TextCoding::Old, names)), names);
    EXPECT_EQ(namesOf(old, in(TextCoding::Old, {"ﾊﾝｶｸ"})).at(0), "ﾊﾝｶｸ");
    EXPECT_EQ(old.write("新規"), EncodeText("新規", TextCoding::Old));

    // The opposite case: the bytes of EUC-JP kanji overlap with those of half-width katakana in
    // Shift_JIS, and must not be taken for them.
    NameCoder euc;
    EXPECT_EQ(namesOf(euc, in(TextCoding::EucJp, {"写真"})).at(0), "写真");
    EXPECT_EQ(euc.write("新規"), EncodeText("新規", TextCoding::EucJp));
    EXPECT_EQ(namesOf(euc, in(TextCoding::EucJp, {"写真", "の"})).at(0), "写真");
}

// Chinese and Korean names are pairs as EUC-JP ones are. Who sets their page means them.
TEST(SiteNames, AreEucJpOnlyWhereTheOldPageIsJapanese) {
    constexpr int chinese = 936;
    // With a page other than 932, likelierEucJp gives -1000, which rules out EUC-JP by score.
    WriteProfileInt({"Option", "OldCodePage"}, chinese);
    NameCoder coder;
    EXPECT_EQ(namesOf(coder, {EncodeText("发票.pdf", chinese)}).at(0), "发票.pdf");
    EXPECT_EQ(coder.write("报价单"), EncodeText("报价单", chinese));
    // EXPECT_EQ goes on after a mismatch, so the setting is still removed for the tests that
    // follow.
    DeleteProfileValue({"Option", "OldCodePage"});
}
