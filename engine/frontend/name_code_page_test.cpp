#include "engine/frontend/name_code_page.h"

#include <algorithm>

#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "engine/frontend/tried_archive.h"

namespace {

constexpr int korean = 949;

class NameCodePage : public TriedArchive {
protected:
    NameCodePage() : TriedArchive(ArchiveTypeCode::Zip) {}

    // Of the two Korean names, the first could as well be Japanese.
    void make(ArchiveTypeCode type, const std::string& names = "주문서.txt 한국어.txt", int page = korean) {
        command.type = type;
        ForgetNameCodePage(archive);
        std::ofstream(folder / "make.py") << R"(
import sys, tarfile, zipfile
def pack(path, add):
    for name in sys.argv[4:]: add(name.encode('cp' + sys.argv[3]).decode('latin1'))
if sys.argv[1] == 'tar':
    with tarfile.open(sys.argv[2], 'w', format=tarfile.GNU_FORMAT, encoding='latin1') as out:
        pack(out, lambda name: out.addfile(tarfile.TarInfo(name)))
else:
    zipfile.ZipInfo._encodeFilenameFlags = lambda info: (info.filename.encode('latin1'), 0)
    with zipfile.ZipFile(sys.argv[2], 'w') as out:
        pack(out, lambda name: out.writestr(zipfile.ZipInfo(name), ''))
)";
        const std::string kind = type == ArchiveTypeCode::Tar ? "tar" : "zip";
        const std::string line = "python3 '" + (folder / "make.py").string() + "' " + kind + " '" + archive.string();
        ASSERT_EQ(std::system((line + "' " + std::to_string(page) + " " + names).c_str()), 0);
    }

    void answer(int page) {
        answered = page;
        asked = 0;
        host.codePage = [](void*, const char*, size_t) { return ++asked, answered; };
    }

    static inline int answered = 0, asked = 0;
};

}  // namespace

TEST_F(NameCodePage, IsAskedOnceForEachArchive) {
    for (const ArchiveTypeCode type : {ArchiveTypeCode::Zip, ArchiveTypeCode::Tar}) {
        make(type);
        answer(korean);
        const std::string names = list();
        EXPECT_TRUE(names.ends_with("한국어.txt=0")) << names;
        EXPECT_TRUE(type == ArchiveTypeCode::Tar || names.starts_with("주문서.txt=0")) << names;
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_TRUE(std::filesystem::exists(out / "한국어.txt"));
        EXPECT_EQ(asked, 1);
        ForgetNameCodePage(archive);
        list();
        EXPECT_EQ(asked, 2);
    }
}

TEST_F(NameCodePage, WithoutAnAnswerTheUsualOneHolds) {
    WriteProfileInt({"Option", "OldCodePage"}, korean);
    for (const ArchiveTypeCode type : {ArchiveTypeCode::Zip, ArchiveTypeCode::Tar}) {
        make(type);
        host.codePage = nullptr;
        EXPECT_EQ(list(), "주문서.txt=0 한국어.txt=0");
        answer(0);
        EXPECT_EQ(list(), "주문서.txt=0 한국어.txt=0");
    }
    DeleteProfileValue({"Option", "OldCodePage"});
}

// Who has chosen it in the options would be asked for each tar archive. What comes from Windows is still asked for.
TEST_F(NameCodePage, EucJpThatIsChosenInTheOptionsIsTakenWhereItExplainsTheNames) {
    constexpr int japanese = 932;
    WriteProfileInt({"Option", "OldCodePage"}, 51932);
    for (const ArchiveTypeCode type : {ArchiveTypeCode::Zip, ArchiveTypeCode::Tar}) {
        make(type);
        answer(korean);
        list();
        EXPECT_EQ(asked, 0);
        make(type, "メモ.txt", japanese);
        answer(japanese);
        EXPECT_EQ(list(), "メモ.txt=0");
        EXPECT_EQ(asked, 1);
    }
    DeleteProfileValue({"Option", "OldCodePage"});
}

// Who works with old English archives in Japan has chosen their page, which explains any bytes.
TEST_F(NameCodePage, JapaneseNamesAreReadThoughAWesternPageIsChosenInTheOptions) {
    constexpr int japanese = 932;
    for (const int western : {437, 850, 1252}) {
        WriteProfileInt({"Option", "OldCodePage"}, western);
        make(ArchiveTypeCode::Zip, "予定表.txt テスト.txt", japanese);
        EXPECT_EQ(list(), "予定表.txt=0 テスト.txt=0") << western;
        make(ArchiveTypeCode::Zip, "Noël.txt Château.txt", western);
        EXPECT_EQ(list(), "Noël.txt=0 Château.txt=0") << western;
    }
    DeleteProfileValue({"Option", "OldCodePage"});
}

// Nearly every German name can be read as a Japanese one, and many others, as half of the short Chinese ones.
TEST(NameCoding, DoubtsNamesThatAreHardlyJapanese) {
    constexpr int japanese = 932, macRoman = 10000;
    const struct {
        const char* name;
        int page;
        bool isDoubted;
    } cases[] = {
        {"Erklärung.txt", 850, true},
        {"présent.txt", 850, true},
        {"Versuch 3/Lösung.txt", 850, true},
        {"Müller.txt", 850, true},
        {"Übung.txt", 850, true},
        {"Köln.txt", macRoman, true},
        {"Plan (Öffnung).txt", 850, true},
        {"Gerät.txt", 850, true},
        {"Mémoire.txt", 850, true},
        {"Référence.txt", 850, true},
        {"Câblage.txt", 850, true},
        {"10 µl.csv", 850, true},
        {"5µm.csv", 1252, true},
        {"100µF.csv", 1252, true},
        {"Prüfung für Größe.txt", 850, true},
        {"Prüfung.txt", 850, true},
        {"Größe.txt", 850, true},
        {"Año.txt", 850, true},
        {"Chaîne.txt", 850, true},
        {"Sánchez.txt", 1252, true},
        {"Österreich.txt", 1252, true},
        {"München.txt", macRoman, true},
        {"Gdańsk.txt", 852, true},
        {"Łódź.txt", 1250, true},
        {"Yazıcı.txt", 857, true},
        {"Договор.txt", 866, true},
        {"urządzeń.txt", 1250, true},
        {"Настроить.txt", 1251, true},
        {"Infos über uns.doc", 850, true},
        {"Änderungen.xls", 850, true},
        {"École.jpg", 850, true},
        {"Foton för mormor.jpg", 850, true},
        {"Błąd.txt", 852, true},
        {"صور.jpg", 1256, true},
        {"تقرير.doc", 1256, true},
        {"รายงาน/เอกสารประกอบ 2.docx", 874, true},
        {"พจนานุกรม.txt", 874, true},
        {"ﾓｳ､ﾀﾞﾒ｡.txt", japanese, false},
        {"茱萸.txt", japanese, false},
        {"ﾀｰﾐﾅﾙｴﾐｭﾚｰﾀｰ.txt", japanese, false},
        {"webデザインab.txt", japanese, false},
        {"Home ｜ Map.html", japanese, false},
        {"年始data.csv", japanese, false},
        {"ヂトab.txt", japanese, false},
        {"3年B組taro.txt", japanese, false},
        {"Aﾁab ｶa.txt", japanese, false},
        {"Angela’s.txt", japanese, false},
        {"web･mail.txt", japanese, false},
        {"髙橋①.txt", japanese, false},
        {"song（live）.mp3", japanese, false},
        {"mac用font.txt", japanese, false},
        {"linux系tool.txt", japanese, false},
        {"cd付book.txt", japanese, false},
        {"W杯final.jpg", japanese, false},
        {"P波data.csv", japanese, false},
        {"Ｅxcel表.txt", japanese, false},
        {"AのＷord.doc", japanese, false},
        {"Tシャツdesign.ai", japanese, false},
        {"比喩list.txt", japanese, false},
        {"凛photo.jpg", japanese, false},
        {"［CD］disc.txt", japanese, false},
        {"iPhone人map.txt", japanese, false},
        {"photo枠.jpg", japanese, false},
        {"d’amour.mp3", japanese, false},
        {"(･∀･)(ﾟдﾟ).gif", japanese, false},
        {"装箱单.xlsx", 936, true},
        {"发票.pdf", 936, true},
        {"报价单 5.xls", 936, true},
        {"계약서.pdf", korean, true},
        {"국어사전/ㄱ-ㅎ.txt", korean, true},
        {"ｺﾋﾟｰﾘｽﾄ.txt", japanese, false},
        {"ﾋﾛｴｷﾏｴ.txt", japanese, false},
        {"珈琲ﾒﾆｭｰ.txt", japanese, false},
        {"｢ﾒﾓ｣ﾃｽﾄ･1.txt", japanese, false},
        {"ｻﾖﾅﾗ･･.mp3", japanese, false},
        {"1ｰﾛ.txt", japanese, false},
        {"2 ｵｵﾊｼ.txt", japanese, false},
        {"10訃報.txt", japanese, false},
        {"2襷.txt", japanese, false},
    };
    for (const auto& each : cases) {
        NameCoding coding(japanese);
        coding.look(EncodeText(each.name, each.page));
        EXPECT_EQ(!coding.isEucJp() && !coding.unexplained().empty(), each.isDoubted) << each.name;
    }
    // Among Japanese names it is one of theirs.
    NameCoding coding(japanese);
    for (const char* name : {"cプロb.txt", "aドb.txt", "まとめ.txt"}) coding.look(EncodeText(name, japanese));
    EXPECT_EQ(coding.unexplained(), "");
    // So are half-width ones beside a Kanji that no pair of EUC is.
    NameCoding cut(japanese);
    for (const char* name : {"｢ﾒﾓ.txt", "会議.txt"}) cut.look(EncodeText(name, japanese));
    EXPECT_EQ(cut.unexplained(), "");
}

// Two Kanji can look like one letter of UTF-8 and one of ASCII.
TEST(NameCoding, KnowsShortJapaneseNamesInBothCodings) {
    constexpr int japanese = 932, utf8 = 65001;
    const struct {
        std::vector<const char*> names;
        int page;
    } archives[] = {
        {{"莉子/1.jpg", "2.jpg"}, japanese},
        {{"笙子.jpg", "写真.jpg", "莉子.jpg"}, japanese},
        {{"星A.txt", "1.txt"}, utf8},
        {{"☕Cafe.txt", "Việt.txt", "Angela’s.txt", "2019–May.txt"}, utf8},
        {{"从q.txt", "写真.jpg"}, utf8},
        {{"凛_1.jpg"}, utf8},
        {{"凛A.jpg"}, utf8},
        {{"凛birthday.mov"}, utf8},
        {{"thư.txt", "Hướng.txt"}, utf8},
        {{"کار.pdf"}, utf8},
        {{"ﾕｳﾔｹ.jpg"}, japanese},
        {{"CDﾌｨﾗｰ.txt"}, japanese},
        {{"ﾘｽﾄ表.txt"}, japanese},  // with a slash of Windows behind an Arabic and a Latin letter
        {{"ﾃｽﾄ用.txt", "ﾕｳﾔｹ.txt", "写真.jpg"}, japanese},
        {{"ﾐｰﾃｨﾝｸﾞ表.txt"}, japanese},  // with an Arabic and a Maldivian one
        {{"ދިވެހި_a.txt"}, utf8},
        {{"İş_1.txt"}, utf8},
        {{"úřad.txt", "дай\u0306_1.txt"}, utf8},
        {{"Franc\u0327ais.txt"}, utf8},  // as a Mac writes "ç"
        {{"godzine\u0328.txt"}, utf8},
        {{"Hawai\u02BBi.txt"}, utf8},
    };
    for (const auto& [names, page] : archives) {
        NameCoding coding(japanese);
        for (const char* name : names) coding.look(EncodeText(name, page));
        for (const char* name : names) EXPECT_EQ(coding.text(EncodeText(name, page)), name);
    }
}

// A camera's program on an old Windows writes "-10\xB0C" beside the names of today.
TEST_F(NameCodePage, AForeignNameLeavesGreekLettersGreek) {
    constexpr int western = 1252;  // in which the bytes of "α" in UTF-8 are "Î±"
    const std::pair<const char*, const char*> cases[] = {
        {"Î±Lyr.txt né.txt", "αLyr.txt=0 n\xE9.txt=0"},
        {"né.txt Î±Lyr.txt", "n\xE9.txt=0 αLyr.txt=0"},
        {"Î±Lyr.txt -10°C.txt -20Â°C.txt", "αLyr.txt=0 -10ｰC.txt=0 -20°C.txt=0"},
        {"-10°C.txt Î±Lyr.txt -20Â°C.txt", "-10ｰC.txt=0 αLyr.txt=0 -20°C.txt=0"},
    };
    host.codePage = nullptr;
    for (const ArchiveTypeCode type : {ArchiveTypeCode::Zip, ArchiveTypeCode::Tar}) {
        for (const auto& [stored, names] : cases) {
            make(type, stored, western);
            EXPECT_EQ(list(), names);
        }
    }
}

// "ﾚｲﾘｱ" would be two rare Arabic letters in UTF-8.
TEST_F(NameCodePage, ATarKeepsHalfWidthNamesThatAreHardlyUtf8) {
    constexpr int western = 1252;
    host.codePage = nullptr;
    make(ArchiveTypeCode::Tar, "Ã½Ä.txt Ú²Ø±.txt nÃ©.txt", western);
    EXPECT_EQ(list(), "ﾃｽﾄ.txt=0 ﾚｲﾘｱ.txt=0 né.txt=0") << "a newer name behind them";
    make(ArchiveTypeCode::Tar, "né.txt Ú²Ø±.txt", western);
    EXPECT_EQ(list(), "n\xE9.txt=0 ﾚｲﾘｱ.txt=0") << "a foreign one in front";
}

// Where nobody answers, the likelier of the two old Japanese codings holds.
TEST(NameCoding, KnowsEucJpByRareLettersAndKanjiAlone) {
    constexpr int eucJp = 51932, japanese = 932;
    const std::pair<int, std::vector<const char*>> archives[] = {
        {eucJp, {"髙橋さんのメモ.txt", "写真.jpg"}},
        {eucJp, {"議事録.txt"}},
        {eucJp, {"住所録.txt", "写真.jpg"}},  // of which the second could be "ｼﾌｿｿ"
        {eucJp, {"写真/運動会.jpg", "桑田.csv"}},
        {eucJp, {"ﾒﾆｭｰの表.txt"}},
        {eucJp, {"会議の資料です.txt", "NPO民.txt"}},  // of which the second could be "NPO" with a mark below
        {japanese, {"ﾀｰﾐﾈｰﾄ.doc"}},
        {japanese, {"ｸﾗｯｸ･ﾊﾞｳ･ﾊｳｽ.doc"}},
        {japanese, {"ﾊﾟｰﾙ･ﾊｰﾊﾞｰ.txt", "ﾅｶﾞｻｷ.txt"}},
    };
    for (const auto& [page, names] : archives) {
        std::vector<std::string> stored;
        for (const char* name : names) stored.push_back(EncodeText(name, page));
        const NameCoding coding =
            JudgeNames("", nullptr, [&](const auto& look) { std::ranges::for_each(stored, look); });
        for (size_t i = 0; i < names.size(); ++i) EXPECT_EQ(coding.text(stored[i]), names[i]);
    }
}

// Files of an old computer lie in folders of the new one, and new files in old folders.
TEST(NameCoding, ReadsEachPartOfAPathInItsOwnCoding) {
    constexpr int japanese = 932;
    const auto old = [](const char* text) { return EncodeText(text, japanese); };
    const std::pair<std::string, const char*> cases[] = {
        {"音楽/CD/" + old("写真.jpg"), "音楽/CD/写真.jpg"},  // in the old coding "音楽" is text, too
        {"画像/" + old("旅行/写真.jpg"), "画像/旅行/写真.jpg"},
        {old("旅行") + "/画像.jpg", "旅行/画像.jpg"},
        {"Pokémon/📷/사진/Hà Nội/" + old("写真.jpg"), "Pokémon/📷/사진/Hà Nội/写真.jpg"},  // the old coding lacks these
        {"Việt/L’été/" + old("写真.jpg"), "Việt/L’été/写真.jpg"},
        {"€/" + old("写真.jpg"), "€/写真.jpg"},
        {"ệ/" + old("写真.jpg"), "ệ/写真.jpg"},
        {old("龜田/写真.jpg"), "龜田/写真.jpg"},               // and "龜田" in UTF-8, by chance
        {old("茗荷谷/写真.jpg"), "茗荷谷/写真.jpg"},           // with a letter of two bytes behind the first
        {"動画の家族\xE6\xB2.jpg", "動画の家族\xE6\xB2.jpg"},  // cut within its last letter
    };
    for (const auto& [stored, path] : cases) {
        NameCoding coding(japanese);
        coding.look(stored);
        EXPECT_EQ(coding.unexplained(), "") << path;
        EXPECT_EQ(coding.text(stored), path);
    }
}

// Some programs cut comments to a number of bytes.
TEST(NameCoding, ACommentWithoutAWholeLastLetterKeepsTheOthers) {
    const std::string stored = EncodeText("98/5 転載自由", 932);
    EXPECT_EQ(NameCoding().comment(stored.substr(0, stored.size() - 1)), "98/5 転載自\uFFFD");
}
