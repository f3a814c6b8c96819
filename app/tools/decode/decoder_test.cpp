/*
 * Checks decoding at three levels: Base64 alone, the two readers of CDecode in memory, and whole
 * calls that take files or the clipboard and write to disk. The tables run each text through
 * decoded(), which puts files, broken names and names left out into one string to compare. The
 * tests on Decoding work in a folder of their own, with a scripted user who gives the answers and
 * keeps what was said. Within such a test the files on disk, the settings and the messages carry
 * over from one step to the next, so the steps cannot change places.
 */
#include "app/tools/decode/decoder.h"

#include <gtest/gtest.h>

#include <QClipboard>
#include <QGuiApplication>
#include <random>

#include "app/core/scripted_user.h"
#include "app/tools/decode/base64.h"
#include "app/tools/decode/decode_text.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"

namespace {

// "name=bytes|" for each file, then "!name|" for each broken one and "?name|" for each that is left out.
std::string decoded(const std::string& text) {
    CDecode decoder;
    // Neither reader gets a watcher, so nothing stops them and both have to return true. ScanFile
    // runs first, which puts uuencoded files in front of the Base64 ones: a uuencoded a and a
    // Base64 d give "a=abc|d=abc|".
    EXPECT_TRUE(decoder.ScanFile(text) && decoder.DecodeFile(text));
    std::string found;
    for (const auto& [name, bytes] : decoder.files()) found += name + "=" + bytes + "|";
    for (const std::string& name : decoder.broken()) found += "!" + name + "|";
    for (const std::string& name : decoder.leftOut()) found += "?" + name + "|";
    return found;
}

// One part of a message, from its boundary to the closing one. With empty data the closing
// boundary comes while data is still awaited, which MimeReader takes for an empty file.
std::string attachment(const std::string& name, const std::string& data, const std::string& encoding = "base64",
                       const std::string& boundary = "x") {
    // No header declares the boundary here, so MimeReader does not know it. A case that depends on
    // a known boundary has to put a header with "boundary=" in front.
    return "--" + boundary + "\nContent-Type: a/b; name=" + name + "\nContent-Transfer-Encoding: " + encoding + "\n\n" +
           data + "\n--" + boundary + "--\n";
}

class Decoding : public FolderTest {
protected:
    void SetUp() override {
        // The tests look for their results below this folder, in a subfolder named after the text
        // that was decoded.
        WriteProfileString({"Folders", "ExtractDir"}, (folder / "out").native());
        for (const SettingName name : {SettingName("BrowseFolder"), SettingName("ExplorfromExt")})
            WriteProfileInt({"Option", name}, 0);
    }
};

}  // namespace

TEST(Base64, ReadsWholeGroups) {
    // Four letters carry three bytes, so one, two and three bytes cover two padding signs, one and
    // none.
    for (const auto& [bytes, text] : {std::pair("", ""), {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}})
        EXPECT_EQ(Base64Decode(text), bytes);
    // A foreign character in front leaves nothing to read, although a whole group follows it.
    EXPECT_EQ(Base64Decode("*YWJj"), "");
    // The blank is passed over, which makes the group YWJj. The YQ behind it is no whole group and
    // adds nothing.
    EXPECT_EQ(Base64Decode("YW JjYQ"), "abc");
}

TEST(Decoder, FindsWholeFilesUnderSafeNames) {
    // The first letter of a uuencoded line is its byte count plus 32: # is 35, so three bytes. The
    // others carry six bits each in the same way: 86)C gives 24, 22, 9 and 35, which together are
    // "abc". Likewise #9&5F is "def" and #9VAI is "ghi".
    const std::string one = "f part 1/3\nBEGIN\nbegin 644 f\n#86)C\nEND\n", two = "f part2/3\nBEGIN--\n#9&5F\nEND--\n",
                      three = "f part 3/3\nBEGIN\n#9VAI\n`\nend\nEND\n";
    // Goes on with headers that a case has begun and ends them, so the text in front of it must
    // not contain the empty line yet.
    const std::string coded = "Content-Transfer-Encoding: base64\n\nYWJj\n--x--\n";
    // The case with 1MK7X is xxencode, whose letters run from + and - over the digits to A-Z and
    // a-z: 1 stands for 3 bytes, and M, K, 7 and X for 24, 22, 9 and 35, again "abc". In the case
    // of three + one + one + two the parts come out of order and one comes twice, yet each counts
    // once. The last case has a data line that looks like a header with "name=": it stays data, as
    // MimeReader tests for Base64 before it keeps a line as a header.
    const std::pair<std::string, std::string> cases[] = {
        {"hello\r\nbegin 644 dir/sub/a.txt \r\n#86)C\r\n`\r\nend", "a.txt=abc|"},
        {"begin 644 x\n1MK7X\n+\nend\n", "x=abc|"},
        {"begin 644 checked\n#86)CF\n#86)CF\nend\n", "checked=abcabc|"},
        {"begin 644 lettered\n#86)Cz\n#9&5Fy\nend\n", "lettered=abcdef|"},
        {"begin 644 \xBC\xAD\xBD\xF1.csv\n#86)C\n`\nend\n", "辞書.csv=abc|"},  // from a Unix host in Japan
        {"begin 644 cut\n#86)C\n", "!cut|"},
        {" begin 644 indented\n#86)C\nend\n", ""},
        {"begin 644 a\n#86)C\nEND\nnoise\nBEGIN\n#9&5F\nend\n", "a=abcdef|"},
        {three + one + "\n" + one + two, "f=abcdefghi|"},
        {one + three, "!f|"},
        {"f part 2/4000000000\nBEGIN\n#86)C\nEND\n", "!f|"},
        {"begin 644 ..\n#86)C\nend\n", "!..|"},
        {"begin-base64 664 b\nYWJj\nZA==\n====\nYWJj\n", "b=abcd|"},
        {attachment("\"../../up\"", "YWJj"), "up=abc|"},
        {attachment("/etc/root; x=1", "YWJj"), "root=abc|"},
        {attachment("\"=?ISO-2022-JP?B?GyRCRnxLXBsoQg==?=\"", "YWJj"), "日本=abc|"},
        {attachment("\"=?iso-2022-jp?B?Li4vYVxi?=\"", "YWJj"), "b=abc|"},  // "../a\b"
        {attachment("\"=?UTF-8?B?5pel?=\n =?UTF-8?Q?=E6=9C=AC_1.txt?=\"", "YWJj"), "日本 1.txt=abc|"},
        {attachment("\"=?iso-8859-1?q?R=E9sum=E9=2Epdf?=\"", "YWJj"), "Résumé.pdf=abc|"},
        {attachment("\"=?windows-1251?b?0e/o8e7qMi50eHQ=?=\"", "YWJj"), "Список2.txt=abc|"},
        {attachment("\"=?gb18030?b?t63S6y50eHQ=?=\"", "YWJj"), "翻译.txt=abc|"},
        {attachment("\"No. 1 =?utf-8?b?5pel?= =?utf-8?b?5pys?= a=?.txt\"", "YWJj"), "No. 1 日本 a=?.txt=abc|"},
        {attachment("\"=?tis-620?b?4bvFLnR4dA==?=\"", "YWJj"), "แปล.txt=abc|"},
        {attachment("\"=?iso-8859-8-i?b?+vji5e0udHh0?=\"", "YWJj"), "תרגום.txt=abc|"},
        {"--x\nContent-Disposition: attachment; filename*=gb2312''%CE%C4%BC%FE.txt\n" + coded, "文件.txt=abc|"},
        {"--x\nContent-Disposition: attachment; filename=\"_.txt\"; filename*=utf-8'ja'%E6%97%A5%27.txt\n" + coded,
         "日'.txt=abc|"},
        {"--x\nContent-Disposition: attachment;\n filename*0*=UTF-8''%E6%97%A5; filename*1=\"it's.txt\"\n" + coded,
         "日it's.txt=abc|"},
        {"--x\nCONTENT-TYPE: A/B; NAME=\"K1.PDF\"\nCONTENT-TRANSFER-ENCODING: BASE64\n\nYWJj\n--x--\n", "K1.PDF=abc|"},
        {"--x\nContent-Disposition: ATTACHMENT; FILENAME=K2.PDF\n\nHello\n--x--\n", "?K2.PDF|"},
        {"--x\nContent-Type: text/plain\n\n[Desktop Entry]\nName=Foo\nTest\n--x--\n", ""},
        {attachment("empty.txt", ""), "empty.txt=|"},
        {"--x\nContent-Type: text/html\n\n<meta name=\"viewport\">\nThanks\n--x--\n", ""},
        {attachment("\"\x95\x5C\x82\xA0\x82\xA2\"", "YWJj"), "表あい=abc|"},
        {attachment("odd", "YWJj\nYWJ"), "!odd|"},
        {attachment("plain", "Test", "7bit"), "?plain|"},
        {"--x\nContent-Disposition: attachment; filename=plain\n\nHello, Bob.\n\nTest\n\n--x--\n", "?plain|"},
        {attachment("\"the \\\"new\\\" one.txt\"; x=\"y\"", "YWJj"), "the \"new\" one.txt=abc|"},
        {attachment("m", "YWJname=\nYWJj"), "m=" + Base64Decode("YWJname=") + "abc|"},
    };
    // The cases have no names, so a failure prints the text it came from.
    for (const auto& [text, expected] : cases) EXPECT_EQ(decoded(text), expected) << text;
}

// Damage may cost the whole file, but must not yield a wrong one: where a case expects "!a|", no
// bytes of a come out beside it.
TEST(Decoder, TellsDamageFromWhatMailersDo) {
    // M is 77, and 77 - 32 = 45 bytes, which take 60 letters. A blank stands for zero, so the
    // second line holds 45 zero bytes.
    const std::string full = "M" + std::string(60, '!') + "\n", zeros = "M" + std::string(60, ' ') + "\n";
    // In uuencode ! has the value 1, as B has in Base64. Sixty of either therefore give the same
    // 45 bytes, and the expected value does not depend on the uuencode reader.
    const std::string fullBytes = Base64Decode(std::string(60, 'B')), zeroBytes(45, '\0');
    // Sixty letters are the fewest that takeData counts as a full line, behind which data may go
    // on after an empty line. YWJj is shorter and counts as the last. Unlike its namesake in the
    // test above, `coded` has no closing boundary, so another part can follow.
    const std::string coded = "Content-Transfer-Encoding: base64\n\nYWJj\n", fullLine(60, 'B'),
                      headers = "Content-Type: a/b; name=c\nContent-Transfer-Encoding: base64\n\n";
    // The line with one blank in `tail` is the count of zero that ends the data. `multipart` makes
    // the boundary x known: from then on a missing "--x--" means that the message was cut.
    const std::string head = "begin 644 a\n", tail = "#86)C\n \nend\n", multipart = "Content-Type: x/y; boundary=x\n\n";
    // With a text and its signature, as most mails are.
    const std::string inner =
        "Content-Type: x/y; boundary=\"y\"\n\n--y\n\nHello\n-- \nMe\n" + attachment("c", "YWJj", "base64", "y");
    std::string changed = full;
    // The value would be 126 - 32 = 94, beyond the 64 that six bits can hold. The length stays
    // right, so only this letter tells of the damage.
    changed[30] = '~';
    // Subjects that jump from 1/3 to 3/3 tell of a lost part, while "week 1/3" is the same in both
    // and must not. $86)C announces four bytes but has letters for three: blanks lost at the end
    // count as zero, hence "abc" and a zero byte. Behind a full Base64 line and a gap, "Thanks"
    // makes the file wait: the known boundary "--x--" then makes it whole, but the end of the text
    // or a new message makes it broken.
    const std::pair<std::string, std::string> cases[] = {
        {head + full + tail, "a=" + fullBytes + "abc|"},
        {head + changed + tail, "!a|"},
        {head + full + changed + tail, "!a|"},
        {head + "#86)CF\n#9&5FA\n#86)CF\nend\n", "!a|"},  // a check character that does not fit
        {head + full + changed + "\nend\n", "!a|"},
        {head + full + "From x\nSubject: part 2\n\n" + full + tail, "a=" + fullBytes + fullBytes + "abc|"},
        {"Subject: a (1/3)\n\n" + head + full + "\nSubject: Re: a (1/3)\n\nSubject: a (2/3)\n\n" + full +
             "\nSubject: a (3/3)\n\n" + tail,
         "a=" + fullBytes + fullBytes + "abc|"},
        {"Subject: a (1/3)\n\n" + head + full + "\nSubject: a (3/3)\n\n" + tail, "!a|"},
        {"Subject: v1: a (part 01/03)\n\n" + head + full + "\nSubject: v3: a (part 03/03)\n\n" + tail, "!a|"},
        {"Subject: v1: a, Part01/03\n\n" + head + full + "\nSubject: v3: a, Part03/03\n\n" + tail, "!a|"},
        {"Subject: a part 1 of 3\n\n" + head + full + "\nSubject: a part 3 of 3\n\n" + tail, "!a|"},
        {"Subject: [1/9] a (1/3) [uu]\n\n" + head + full + "\nSubject: [1/9] a\n (3/3) [uu]\n\n" + tail, "!a|"},
        {"Subject: =?utf-8?q?=C3=A0_=281/3=29?=\n\n" + head + full + "\nSubject: =?utf-8?q?=C3=A0_=283/3=29?=\n\n" +
             tail,
         "!a|"},
        {"Subject: week 1/3, a\n\n" + head + full + "\nSubject: week 1/3, a, the rest\n\n" + tail,
         "a=" + fullBytes + "abc|"},
        {"Subject: a (1/2)\n\n" + head + full + "\nSubject: b.jpg (2/2)\n\n" + tail, "!a|"},
        {"Subject: a.001 (1/2)\n\nbegin 644 a.001\n" + full + "\nSubject: a.002 (2/2)\n\n" + tail, "!a.001|"},
        {"Subject: v1.2 (3.4.2026), a (1/2)\n\n" + head + full + "\nSubject: v1.2 (3.4.2026), (2/2)\n\n" + tail,
         "a=" + fullBytes + "abc|"},
        {"Subject: a (1/2)\n\n" + head + full + "\nSubject: the rest (2/2)\n\n" + tail, "a=" + fullBytes + "abc|"},
        {"Subject: a b.c (1/2)\n\nbegin 644 a b.c\n" + full + "\nSubject: a\n\tb.c (2/2)\n\n" + tail,
         "a b.c=" + fullBytes + "abc|"},
        {head + full + "\nSubject: (0/0)\n\n" + tail, "a=" + fullBytes + "abc|"},
        {"_=_ Part 001 of 003 of file a\n\n" + head + full + "\n_=_ Part 003 of 003 of file a\n\n" + tail, "!a|"},
        {"Subject: one of two [1/2]\n\n" + head + full + tail + "Subject: the other [2/2]\n\n" + head + tail,
         "a=" + fullBytes + "abc|a=abc|"},
        {head + "M\n" + full + "$86)C\n\nend\n", "a=" + zeroBytes + fullBytes + std::string("abc\0", 4) + "|"},
        {head + zeros + "#86)C  \n  \nend \n", "a=" + zeroBytes + "abc|"},
        {"We begin.\nbegin 7 days after the release.\nThanks\n", ""},
        {"begin 7 days before the event, please.\nJ. D.\n\n" + head + tail, "a=abc|"},
        {"begin 7 days before.\n" + attachment("c", "YWJj\nQUJD"), "c=abcABC|"},
        {"begin-base64 664 b\nYWJj \n====\n", "b=abc|"},
        {"begin-base64 664 b\nYWJj\n", "!b|"},
        {"begin-base64 664 b\n\nYWJj\n\nQUJD\n\n====\n", "b=abcABC|"},
        {"begin-base64 664 b\n\nYWJj\n\n", "!b|"},
        {multipart + attachment("c", fullLine + "\n\nQUJD"), "c=" + fullBytes + "ABC|"},
        {headers + fullLine + "\n\n" + fullLine + "\n\nQUJD\n\nFree\n", "c=" + fullBytes + fullBytes + "ABC|"},
        {multipart + attachment("c", fullLine + "\n\nThanks\nQUJD"), "c=" + fullBytes + "|"},
        {multipart + attachment("c", "YWJj\n\nFree"), "c=abc|"},
        {multipart + attachment("c", fullLine + "\n\nThanks\n-- \nThe list"), "c=" + fullBytes + "|"},
        {multipart + "--x\n" + headers + fullLine + "\n\n[The rest was removed.]\n", "!c|"},
        {multipart + "--x\n" + headers + fullLine + "\n\nFrom d@e\n" + multipart + attachment("d", "YWJj"),
         "d=abc|!c|"},
        {multipart + "--x\n" + headers + fullLine + "\n\n", "!c|"},
        {headers + fullLine + "\n" + std::string(60, 'B') + "QQ==\n\nFree\n", "c=" + fullBytes + fullBytes + "A|"},
        {"begin-base64 664 b\nYW*j\nYWJj\n====\n" + attachment("c", "YWJj"), "c=abc|!b|"},
        {attachment("c", "YWJj\nYW*j\nYWJj"), "!c|"},
        {attachment("c", "YW*j\nYWJj"), "!c|"},
        {multipart + attachment("c", "YWJj"), "c=abc|"},
        {multipart + "--x\nContent-Type: a/b; name=c\nContent-Transfer-Encoding: base64\n\nYWJj\n", "!c|"},
        {multipart + "--x\n" + inner + "\n--x\n" + inner.substr(0, inner.find("--y--")), "c=abc|!c|"},
        {"--x\nContent-Disposition: attachment\n\nYWJj\n--x--\n", "?|"},
        {attachment("c", head + tail, "x-uuencode") + attachment("d", "YWJj"), "a=abc|d=abc|"},
        {attachment("c", "YWJj", "x-uuencode") + attachment("d", "YWJj"), "d=abc|?c|"},
        {"--x\nContent-Type: image/png\n" + coded + attachment("c", "YWJj"), "c=abc|?|"},
        {"--x\nContent-Type: text/html\n" + coded + attachment("c", "YWJj"), "c=abc|"},
        {"--x\nContent-ID: <a>\nContent-Type: image/png\n" + coded +
             "--x\nContent-Type: application/pkcs7-signature\n" + coded + attachment("c", "YWJj"),
         "c=abc|"},
        {"--x\nContent-ID: <a>\nContent-Type: text/html\n" + coded + "--x\nContent-Type: image/png\n" + coded, "?|"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(decoded(text), expected) << text;
}

// Its own files come out. Nobody may believe that a letter came out which has none.
TEST(Decoder, AnAttachedMailIsLeftOutOnlyWithoutFiles) {
    // Stops within the headers of the inner mail, so that a case can either end them or add a
    // Content-Type.
    const std::string begin =
        "--x\nContent-Type: message/rfc822; name=m.eml\nContent-Disposition: attachment\n"
        "Content-Transfer-Encoding: 7bit\n\nSubject: inner\n";
    // `letter` holds no file, while `full` has one in a multipart of its own, whose boundary y
    // differs from the outer x.
    const std::string letter = begin + "\nHello\n", file = attachment("c", "YWJj", "base64", "y"),
                      full = begin + "Content-Type: multipart/mixed; boundary=y\n\n--y\n\nHello\n" + file;
    std::string within = letter;
    // Moves the mail into the inner multipart under the name n.eml. Both replacements keep the
    // length, and the second relies on the text beginning with "--x".
    within.replace(within.find("m.eml"), 1, "n").replace(0, 3, "--y");
    // A mail remembers how many names had been told when it began, and is left out if the number
    // is the same at its end. In full + within, m.eml begins at 0 and n.eml at 1, behind c.
    // Nothing is added before "--y--", so n.eml is left out; by "--x--" the count is 2, so m.eml
    // is not. Coded in Base64, a mail is a file like others.
    const std::pair<std::string, std::string> cases[] = {
        {full + "--x--\n", "c=abc|"},
        {full + letter + "--x--\n", "c=abc|?m.eml|"},
        {letter + full + "--x--\n", "c=abc|?m.eml|"},
        {full + within + "--y--\n--x--\n", "c=abc|?n.eml|"},
        {letter + attachment("c", "YWJj"), "c=abc|?m.eml|"},
        {letter, "?m.eml|"},
        {"--x\nContent-Type: message/rfc822; name=m.eml\nContent-Transfer-Encoding: base64\n\nYWJj\n--x--\n",
         "m.eml=abc|"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(decoded(text), expected) << text;
}

// In front of a file stands what the Mac keeps beside it, mostly under the same name.
TEST(Decoder, AFileFromAMacKeepsItsName) {
    // The outer part calls itself an attachment, but has no data of its own. It must not show up
    // as one that was left out.
    const std::string begin =
        "--x\nContent-Disposition: attachment\nContent-Type: multipart/appledouble;\n\tboundary=y\n\n";
    // Content-Type comes last and without a line end, so that a case can add a name to it.
    const std::string beside = "--y\nContent-Transfer-Encoding: base64\nContent-Type: application/applefile",
                      file = attachment("score.pdf", "YWJj", "base64", "y") + "--x--\n";
    // Whether the part beside the file calls itself an attachment must make no difference.
    for (const std::string disposition : {"", "\nContent-Disposition: attachment"}) {
        EXPECT_EQ(decoded(begin + beside + "; name=score.pdf" + disposition + "\n\nQUJD\n" + file),
                  "._score.pdf=ABC|score.pdf=abc|");
        // Without a name the part is dropped with its data, and is not reported either.
        EXPECT_EQ(decoded(begin + beside + disposition + "\n\nQUJD\n" + file), "score.pdf=abc|");
    }
    // No multipart/appledouble came before, so m_macFile stays None and the name gets no "._" in
    // front.
    EXPECT_EQ(decoded(beside + "; name=a\n\nQUJD\n--y--\n"), "a=ABC|") << "alone it has the contents, too";
}

TEST_F(Decoding, ReadsWhatOtherProgramsWrite) {
    // 50,001 is 1,111 lines of 45 bytes and one of 6, so uuencode ends with a short line. It is
    // also 3 times 16,667, so Base64 needs no padding.
    std::string bytes(50'001, '\0');
    // Without a seed of its own the generator gives the same bytes in every run.
    std::mt19937 random;
    for (char& byte : bytes) byte = static_cast<char>(random());
    write(folder / "data.bin", bytes);
    // Needs uuencode and mpack on the machine. With the limit of 30,000 the 66,668 letters of
    // Base64 take three parts, p.01 to p.03.
    const std::string make =
        "cd '" + folder.string() +
        "' && uuencode data.bin data.bin >uu.txt && uuencode -m data.bin data.bin >m.txt"
        " && mpack -s s -c image/png -o mail.txt data.bin && mpack -s s -c image/png -m 30000 -o p data.bin";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ScriptedUser user;
    for (const std::string name : {"uu", "m", "mail"}) {
        EXPECT_TRUE(DecodeTextFiles(nullptr, {folder / (name + ".txt")})) << name;
        // Comparing to a plain true or false keeps the raw bytes out of the message of a failure.
        EXPECT_TRUE(read(folder / "out" / name / "data.bin") == bytes) << name;
    }
    // Two parts of three make joined() return nothing, so there is no file to write and not even
    // the folder may appear.
    EXPECT_FALSE(DecodeTextFiles(nullptr, {folder / "p.01", folder / "p.03"}));
    EXPECT_FALSE(std::filesystem::exists(folder / "out/p"));
    // The numbers in the headers decide, not the order in which the files are given.
    EXPECT_TRUE(DecodeTextFiles(nullptr, {folder / "p.03", folder / "p.01", folder / "p.02"}));
    EXPECT_TRUE(read(folder / "out/p/data.bin") == bytes);
    // Only the call that lacked a part had something to say.
    EXPECT_EQ(user.said.size(), 1u);
}

TEST_F(Decoding, ReadsPartsInTheOrderOfTheirNumbers) {
    const std::string line = "#86)C\n";  // "abc"
    write(folder / "p1.uue", "begin 644 a\n" + line);
    write(folder / "p2.uue", line);
    write(folder / "p10.uue", "`\nend\n");
    ScriptedUser user;
    // Sorted as text, p10 stands in front of p2, and the "end" in it would cut off the second
    // line.
    EXPECT_TRUE(DecodeTextFiles(nullptr, {folder / "p1.uue", folder / "p10.uue", folder / "p2.uue"}));
    EXPECT_EQ(read(folder / "out/p1/a"), "abcabc");
    EXPECT_TRUE(DecodeTextFiles(nullptr, {folder / "p2.uue", folder / "p10.uue", folder / "p1.uue"}));
    // The folder is named after the first file given, here p2, even though p1 is read first.
    EXPECT_EQ(read(folder / "out/p2/a"), "abcabc") << "as a disk lists them";
    for (const std::string kind : {"", ".txt"}) {
        const std::string first = folder / ("uu.aa" + kind), second = folder / ("uu.ab" + kind),
                          last = folder / ("uu.ac" + kind);
        write(first, read(folder / "p1.uue"));
        write(second, line);
        write(last, "`\nend\n");
        // The first file given names the folder again, without its last extension: uu.ac gives uu,
        // and uu.ac.txt gives uu.ac.
        EXPECT_TRUE(DecodeTextFiles(nullptr, {last, first, second, last}));
        EXPECT_EQ(read(folder / "out" / (kind.empty() ? "uu" : "uu.ac") / "a"), "abcabc")
            << "of `split`, and one of them named twice";
    }

    write(folder / "p3.uue", "#9&5F\n");
    EXPECT_TRUE(
        DecodeTextFiles(nullptr, {folder / "p1.uue", folder / "p3.uue", folder / "p10.uue", folder / "p2.uue"}));
    // The file a from the first call is still in out/p1, so this one goes beside it.
    EXPECT_EQ(read(folder / "out/p1/a (1)"), "abcabcdef") << "as a disk lists them, with the first one in front";

    // Now p4 holds the "begin" line. By number, p2 and p3 would come before it and their data
    // would be lost.
    std::filesystem::rename(folder / "p1.uue", folder / "p4.uue");
    EXPECT_TRUE(
        DecodeTextFiles(nullptr, {folder / "p4.uue", folder / "p3.uue", folder / "p2.uue", folder / "p10.uue"}));
    EXPECT_EQ(read(folder / "out/p4/a"), "abcdefabc") << "the user's own order, as the numbers mean something else";

    const std::string whole = read(folder / "uu.aa") + line + "`\nend\n";
    // The first cut leaves "#86)" at the end of one file and "C" at the start of the next; the
    // second falls just in front of the line end. Joining the pieces must not put a line end
    // between them.
    for (const size_t cut : {whole.rfind('C'), whole.rfind('C') + 1}) {
        write(folder / "xaa", whole.substr(0, cut));
        write(folder / "xab", whole.substr(cut));
        EXPECT_TRUE(DecodeTextFiles(nullptr, {folder / "xaa", folder / "xab"})) << "as `split -b` cuts: " << cut;
    }

    const std::string texts[][2] = {
        {"part_I", "begin 644 a\n" + line}, {"part_II", line}, {"part_III", "#9&5F\n"}, {"part_IV", "`\nend\n"}};
    std::vector<std::string> given;
    // emplace_back returns the new path, so each file is written and noted in the order of the
    // table.
    for (const auto& [name, text] : texts) write(given.emplace_back(folder / name), text);
    EXPECT_TRUE(DecodeTextFiles(nullptr, given));
    EXPECT_EQ(read(folder / "out/part_I/a"), "abcabcdef") << "names that tell no order keep the given one";
}

TEST_F(Decoding, ReplacesNothingAndTellsWhatFails) {
    ScriptedUser user;
    QGuiApplication::clipboard()->setText("nothing here");
    EXPECT_FALSE(DecodeClipboardText(nullptr));
    // Text from the clipboard goes to the folder "encode", where a file of the same name now
    // waits.
    write(folder / "out/encode/a.txt", "mine");
    QGuiApplication::clipboard()->setText("begin 644 a.txt\n#86)C\nend\n");
    EXPECT_TRUE(DecodeClipboardText(nullptr));
    // Read together, the two show that the old file kept its contents and the new one went beside
    // it.
    EXPECT_EQ(read(folder / "out/encode/a.txt") + read(folder / "out/encode/a (1).txt"), "mineabc");

    // Linux lets nobody create files in /proc, not even root. The clipboard still holds good text,
    // so only the writing can fail.
    WriteProfileString({"Folders", "ExtractDir"}, "/proc");
    WriteProfileInt({"Option", "MkDirfromExt"}, 0);
    EXPECT_FALSE(DecodeClipboardText(nullptr));
    // Stops here if the count differs, as the lines below read both entries.
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_EQ(user.said[0], Tr(Str::ClipboardNotUuOrMime));
    EXPECT_TRUE(user.said[1].startsWith(Tr(Str::CouldNotExpand)));
}

TEST_F(Decoding, JisTextBecomesShiftJis) {
    write(folder / "mail.txt", "\x1B$BF|K\\\x1B(B!");
    ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
    EXPECT_FALSE(ConvertJisFile(nullptr, folder / "mail.txt"));
    // From here on nobody can be asked, so the result goes to the standard output, in Shift_JIS.
    SetHasDisplay(false);
    testing::internal::CaptureStdout();
    EXPECT_TRUE(ConvertJisFile(nullptr, folder / "mail.txt"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "\x93\xFA\x96\x7B!");
}

TEST_F(Decoding, LosesNoLettersUnasked) {
    // The two bytes at the end are é in UTF-8, a letter that Shift_JIS lacks.
    const std::string text = "日本 \xC3\xA9\n";
    write(folder / "a.txt", text);
    ScriptedUser user({{Button::No}, {Button::No}});
    EXPECT_FALSE(ConvertJisFile(nullptr, folder / "a.txt"));
    ASSERT_EQ(user.said.size(), 2u);
    // The second question has to name the sign that would replace the lost letter.
    EXPECT_TRUE(user.said[1].contains("'_'"));
    EXPECT_EQ(read(folder / "a.txt"), text);

    SetHasDisplay(false);
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    // False although text was written: the loss has to reach a script through the result and the
    // error output.
    EXPECT_FALSE(ConvertJisFile(nullptr, folder / "a.txt"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "\x93\xFA\x96\x7B _\n");
    EXPECT_NE(testing::internal::GetCapturedStderr(), "");
}
