#include "engine/frontend/name_code_page.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "common/files/folders.h"
#include "common/text/japanese_coding.h"
#include "common/text/path_words.h"
#include "common/text/utf8_doubt.h"
#include "engine/frontend/european_name.h"
#include "engine/frontend/run.h"
#include "engine/frontend/thai_name.h"

namespace {

constexpr int japanese = 932, eucJp = 51932;

std::mutex lock;

std::map<std::string, int>& chosen() {
    static std::map<std::string, int> pages;
    return pages;
}

// Whether everything beyond ASCII is pairs of EUC-JP. Counts Hiragana and full-width Katakana, which read in the usual
// page would be punctuation.
bool isEucJpText(std::string_view name, size_t& kana) {
    constexpr uint8_t halfWidth = 0x8E, third = 0x8F, hiragana = 0xA4, katakana = 0xA5, first = 0xA1, last = 0xFE;
    for (size_t at = 0; at < name.size(); ++at) {
        if (static_cast<uint8_t>(name[at]) == third && at + 1 < name.size()) ++at;  // "髙" and "﨑" are such a pair
        const auto lead = static_cast<uint8_t>(name[at]);
        if (lead < 0x80) continue;
        const auto second = static_cast<uint8_t>(at + 1 < name.size() ? name[at + 1] : 0);
        if ((lead != halfWidth && (lead < first || lead > last)) || second < first || second > last) return false;
        kana += lead == hiragana || lead == katakana;
        ++at;
    }
    return true;
}

// Whether EUC-JP would begin a word with a small vowel, which in Japanese stands behind another Kana. Such are the
// Korean letters on their own by which dictionaries are divided: "ㄱ-ㅎ" reads as "ぁ-ぞ".
bool hasKoreanLetter(std::string_view name) {
    constexpr char third = '\x8F', hiragana = '\xA4', katakana = '\xA5';
    constexpr std::string_view smallVowels = "\xA1\xA3\xA5\xA7\xA9";
    char before = 0;
    for (size_t at = 0; at + 1 < name.size(); ++at) {
        const char lead = name[at];
        if (lead & 0x80) {
            const bool isVowel = lead == hiragana && smallVowels.find(name[at + 1]) != smallVowels.npos;
            if (isVowel && before != hiragana && before != katakana) return true;
            at += lead == third ? 2 : 1;
        }
        before = lead;
    }
    return false;
}

// Two Japanese syllables in a row. Hardly any other text reads like that.
bool hasKana(std::string_view name) {
    const auto isKana = [&](size_t at) {
        const int letter = static_cast<uint8_t>(name[at]) << 8 | static_cast<uint8_t>(name[at + 1]);
        return (letter >= 0x829F && letter <= 0x82F1) || (letter >= 0x8340 && letter <= 0x8396);
    };
    for (size_t at = 0; at + 3 < name.size(); ++at) {
        if (isKana(at) && isKana(at + 2)) return true;
    }
    return false;
}

// Whether a Chinese or Korean name reads as half-width Katakana by chance, as most short ones do. It is written in
// pairs of bytes, so a Kanji within it may begin in the midst of one. And no Japanese word begins with a small letter,
// a long vowel or a voice mark, ends with a single dot or has a bracket alone.
bool isKatakanaByChance(std::string_view name) {
    constexpr std::string_view neverFirst = "\xA7\xA8\xA9\xAA\xAB\xAC\xAD\xAE\xAF\xB0\xDE\xDF", aroundWords = "./ _-";
    constexpr char open = '\xA2', close = '\xA3', dot = '\xA5';
    const auto isOneOf = [](std::string_view letters, char letter) { return letters.find(letter) != letters.npos; };
    bool isWithinPair = false;
    int brackets = 0;
    char before = '/';
    for (size_t at = 0; at < name.size();) {
        const std::string_view letter = OldJapaneseLetter(name, at);
        at += letter.size();
        const char next = at < name.size() ? name[at] : '/';
        if (letter.size() == 2 && isWithinPair) return true;
        if (isOneOf(aroundWords, before) && isOneOf(neverFirst, letter[0])) return true;
        if (letter[0] == dot && before != dot && isOneOf(aroundWords, next)) return true;
        isWithinPair ^= letter.size() == 1 && (letter[0] & 0x80);
        brackets += letter[0] == open ? 1 : letter[0] == close ? -1 : 0;
        before = letter[0];
    }
    return brackets != 0;
}

// Whether a letter is the "µ" of a Western page, between a number and its unit: "10 µl" and "5µm" read as "10 詬" and
// "5ｵm". Of DOS, "10µF" and "5µV" read as the usual Kanji "襷" and "觀".
bool isMicro(std::string_view name, size_t at) {
    constexpr std::string_view units = "glmsLM", electricUnits = "AFVW", gaps = " _";
    constexpr char ofDos = '\xE6', ofWindowsAndMacs = '\xB5';
    if ((name[at] != ofDos && name[at] != ofWindowsAndMacs) || at + 1 >= name.size()) return false;
    const std::string_view before = name.substr(0, at);
    const size_t number = before.find_last_not_of(gaps);
    const bool isElectric = name[at] == ofWindowsAndMacs && electricUnits.find(name[at + 1]) != electricUnits.npos;
    return (isElectric || units.find(name[at + 1]) != units.npos) && number != before.npos &&
           std::isdigit(static_cast<unsigned char>(before[number]));
}

// Whether a name that reads as a Japanese one is hardly meant so. In names hardly anybody uses the letters that Windows
// lets its users draw.
bool isHardlyJapanese(std::string_view name) {
    constexpr auto isSmall = [](char byte) { return byte >= 'a' && byte <= 'z'; };
    constexpr uint8_t firstDrawn = 0xF0, lastDrawn = 0xF9, dot = 0xA5;
    bool isInWord = false;
    for (size_t at = 0; at < name.size();) {
        const auto lead = static_cast<uint8_t>(name[at]);
        if ((lead >= firstDrawn && lead <= lastDrawn) || isMicro(name, at)) return true;
        const size_t size = OldJapaneseLetter(name, at).size();
        at += size;
        // One half-width letter within a Latin word, as many Chinese names have it.
        if (isInWord && size == 1 && lead > 0x80 && lead != dot && at < name.size() && isSmall(name[at])) return true;
        isInWord = isSmall(static_cast<char>(lead));
    }
    return LikelierEuropeanPage(name).has_value() || IsThaiName(name);
}

// Whether a name was written in UTF-8 and only its last letter is not whole: some programs cut long names to a number
// of bytes and put the extension behind. So many whole letters before it are no chance.
bool isCutUtf8(std::string_view name) {
    constexpr auto isLead = [](char byte) { return static_cast<uint8_t>(byte) >= 0xE0; };
    constexpr int fewestLetters = 4;
    size_t cut = name.size();
    while (cut > 0 && !isLead(name[cut - 1])) --cut;
    if (cut == 0) return false;
    size_t end = cut;
    while (end < name.size() && (name[end] & 0xC0) == 0x80) ++end;
    const std::string_view before = name.substr(0, cut - 1);
    return end - cut < 3 && IsAscii(name.substr(end)) && IsValidUtf8(before) &&
           std::ranges::count_if(before, isLead) >= fewestLetters;
}

// Whether one part of a path that is no UTF-8 as a whole was still written in UTF-8: files from an old computer lie in
// folders of the new one, and new files in old folders. A letter of three bytes that the page lacks has come about by
// chance when it is the only such one and the first beyond ASCII, though not in a Latin word as "Việt": so a rare Kanji
// reads with what stands behind it.
bool isUtf8Part(std::string_view part, int codePage) {
    constexpr auto isBeyondAscii = [](char byte) { return (byte & 0x80) != 0; };
    constexpr auto isLeadOfThree = [](char byte) { return (byte & 0xF0) == 0xE0; };
    if (!IsValidUtf8(part)) return isCutUtf8(part);
    if (IsAscii(part) || Utf8Doubt(part).exists) return false;
    const auto first = std::ranges::find_if(part, isBeyondAscii);
    const bool isInWord = first != part.begin() && std::isalpha(static_cast<unsigned char>(first[-1]));
    if (std::ranges::count_if(part, isLeadOfThree) != 1 || !isLeadOfThree(*first) || isInWord) return true;
    // A Kanji of the page takes two of its bytes, and its third one begins the next Kanji.
    const auto third = static_cast<uint8_t>(first[2]),
               next = static_cast<uint8_t>(first + 3 < part.end() ? first[3] : 0);
    if (third < 0x81 || third > 0x9F || next < 0x40) return true;
    bool lossy = false;
    EncodeText(part, codePage, &lossy);
    return !lossy;
}

// Hands over the parts of a path, each with the slash behind it.
void eachPart(std::string_view path, const std::function<void(std::string_view part)>& take) {
    while (!path.empty()) {
        const size_t slash = path.find('/');
        const std::string_view part = path.substr(0, slash == path.npos ? slash : slash + 1);
        take(part);
        path.remove_prefix(part.size());
    }
}

// Nothing, when the page does not explain the name. What is no EUC-JP would give control characters.
std::optional<std::string> readIn(int codePage, std::string_view name) {
    size_t kana = 0;
    bool lossy = codePage == eucJp && !isEucJpText(name, kana);
    std::string decoded = DecodeText(name, codePage, &lossy);
    return lossy ? std::nullopt : std::optional(std::move(decoded));
}

std::optional<std::string> readPart(std::string_view part, int codePage) {
    return isUtf8Part(part, codePage) ? std::string(part) : readIn(codePage, part);
}

std::string withoutUtf8Parts(std::string_view path, int codePage) {
    std::string rest;
    eachPart(path, [&](std::string_view part) {
        if (!isUtf8Part(part, codePage)) rest += part;
    });
    return rest;
}

int usualPage(const NameCoding& coding) {
    return coding.isEucJp() ? eucJp : OldCodePage();
}

int likeliestPage(const NameCoding& coding) {
    return coding.isPerhapsEucJp() ? eucJp : usualPage(coding);
}

// The pages of Western Europe explain any bytes, so who has chosen one in the options would never be asked about
// Japanese names. But two Kana in a row are nothing that these languages write.
bool isWestern(int page) {
    constexpr int pages[] = {437, 850, 858, 860, 863, 865, 1252};
    return std::ranges::find(pages, page) != std::end(pages);
}

// Whether an archive has other old names, and the usual page explains these. Then they are Japanese ones, to which
// foreign files have been added.
bool areUsualWithout(const std::set<std::string_view>& foreign, const EachName& each) {
    bool hasOthers = false;
    NameCoding others;
    each([&](std::string_view name) {
        if (IsValidUtf8(name) || foreign.contains(name)) return;
        hasOthers = true;
        others.look(name);
    });
    return hasOthers && (others.unexplained().empty() || others.isEucJp());
}

// The files below a command's folder, by the entries that they would become. Each is looked up once.
class SourceFiles {
public:
    explicit SourceFiles(const ArcCommand& command)
        : m_place(command.outputFolder.empty() ? "" : command.outputFolder + "/"), m_folder(command.baseFolder + "/") {}

    bool contain(const std::string& entry) {
        if (!entry.starts_with(m_place)) return false;
        const std::string file = m_folder + entry.substr(m_place.size());
        return isThere(FolderOf(file)) && isThere(file);
    }

private:
    bool isThere(const std::string& path) {
        const auto [at, isNew] = m_known.try_emplace(path);
        if (isNew) at->second = IsThere(path);
        return at->second;
    }

    const std::string m_place, m_folder;
    std::map<std::string, bool> m_known;
};

// Who adds the newer states of entries from a shell is not asked, and would get a second entry of each. But the files
// tell the page: in that one the entries have the names of their files. Where a file is called as its entry reads
// without an answer, it came out of the archive so.
void learnFromFiles(const EngineRun& run, const std::string& archive, const NameCoding& coding, const EachName& each) {
    constexpr int pages[] = {850, 1252, 852, 1250, 866, 1251, 936, 950, 949, 857, 1254, 737, 1253, 874, 720, 1256, 862};
    constexpr size_t mostNames = 50;  // the disk may be slow
    const ArcCommand& command = run.command;
    if (command.letter != 'a' || command.baseFolder.empty()) return;
    std::vector<std::string> names;
    each([&](std::string_view name) {
        if (names.size() < mostNames && !IsValidUtf8(name)) names.emplace_back(name);
    });
    SourceFiles sources(command);
    NameCoding reading = coding;
    reading.useCodePage(likeliestPage(coding));
    if (std::ranges::any_of(names, [&](const std::string& name) { return sources.contain(reading.text(name)); }))
        return;
    std::vector<NameCoding> likeliest;
    std::set<std::string_view> found;  // in one of these pages
    size_t most = 1;
    for (const int page : pages) {
        reading.useCodePage(page);
        std::set<std::string_view> files;
        for (const std::string& name : names) {
            const std::optional<std::string> path = reading.read(name);
            if (path && sources.contain(*path)) files.insert(name);
        }
        if (files.size() < most) continue;
        if (files.size() > most) {
            likeliest.clear();
            found.clear();
        }
        most = files.size();
        likeliest.push_back(reading);
        found.merge(files);
    }
    if (likeliest.empty() || areUsualWithout(found, each)) return;
    // German names are the same in the pages of Western and Central Europe, but others in the archive may not be.
    bool isSure = true;
    each([&](std::string_view name) {
        for (const NameCoding& other : likeliest) isSure = isSure && other.text(name) == likeliest.front().text(name);
    });
    const std::lock_guard hold(lock);
    if (isSure) chosen().insert_or_assign(archive, likeliest.front().codePage());
}

}  // namespace

NameCoding::NameCoding(int codePage) : m_page(codePage), m_mayBeEucJp(OldCodePage() == japanese) {}

bool NameCoding::isSettled() const {
    return m_hasUtf8 || (m_hasOther && !m_hasDoubted && (!m_mayBeEucJp || m_hasOtherThanEuc || isEucJp()));
}

bool NameCoding::isFirstInDoubt(std::string_view path) const {
    if (m_hasUtf8 || m_hasDoubted || IsAscii(path) || !IsValidUtf8(path)) return false;
    const Utf8Doubt doubt(path);
    return doubt.exists && !doubt.isUnusual;
}

// One foreign name, as "latin\xE9.txt", is no reason to read "α Lyr" in a page that doesn't explain that name either.
bool NameCoding::isOldInDoubt(std::string_view name) const {
    if (m_hasUtf8 || IsAscii(name)) return false;
    const Utf8Doubt doubt(name);
    const bool isAsOthers = m_hasOther && (m_isExplained || m_page != OldCodePage());
    return doubt.exists && (doubt.isUnusual || m_hasUnusualLetters || isAsOthers);
}

void NameCoding::look(std::string_view path) {
    if (IsAscii(path)) return;
    if (IsValidUtf8(path)) {
        const Utf8Doubt doubt(path);
        (!doubt.exists ? m_hasUtf8 : doubt.isUnusual ? m_hasUnusualLetters : m_hasDoubted) = true;
        return;
    }
    m_hasOther = true;
    const std::string name = withoutUtf8Parts(path, m_page);
    m_isExplained = m_isExplained || (!IsAscii(name) && readIn(OldCodePage(), name) &&
                                      !(OldCodePage() == japanese && isHardlyJapanese(name)));
    size_t kana = 0;
    m_hasOtherThanEuc |= !isEucJpText(name, kana);
    if (m_strange.empty() && !readIn(m_page, name)) m_strange = name;
    const int likelierEucJp = LikelierEucJp(name);
    m_likelierEucJp += likelierEucJp;
    // The dots in "ｴｲ･ｱｲ･ｴｽ" begin letters like Kana, too.
    if (likelierEucJp > 0) m_eucKana += kana;
    const bool isKorean = hasKoreanLetter(name);
    m_hasKoreanLetter |= isKorean;
    if (m_page != japanese || m_hasKana) return;
    m_hasKana = hasKana(name);
    if (m_hasKana) return;
    if (m_doubted.empty() && isHardlyJapanese(name)) m_doubted = name;
    if (m_byChance.empty() && (isKorean || likelierEucJp > clearlyEucJp || isKatakanaByChance(name))) m_byChance = name;
}

const std::string& NameCoding::unexplained() const {
    if (!m_strange.empty() || m_hasKana) return m_strange;
    return m_doubted.empty() && !m_hasOtherThanEuc ? m_byChance : m_doubted;
}

bool NameCoding::isGuessed() const {
    if (m_hasKana || isEucJp()) return false;
    return !unexplained().empty() || (m_page == eucJp && m_mayBeEucJp);
}

bool NameCoding::isGuessed(std::string_view name) const {
    return isGuessed() && (!IsValidUtf8(name) || Utf8Doubt(name).exists);
}

std::optional<std::string> NameCoding::read(std::string_view name) const {
    if (IsValidUtf8(name)) {
        if (!isOldInDoubt(name)) return std::string(name);
        bool lossy = false;
        std::string decoded = DecodeText(name, m_page, &lossy);
        return lossy ? std::string(name) : decoded;
    }
    std::string decoded;
    bool isWhole = true;
    eachPart(name, [&](std::string_view part) {
        const std::optional<std::string> known = readPart(part, m_page);
        isWhole &= known.has_value();
        if (known) decoded += *known;
    });
    return isWhole ? std::optional(std::move(decoded)) : std::nullopt;
}

std::string NameCoding::text(std::string_view name) const {
    if (std::optional<std::string> known = read(name)) return std::move(*known);
    std::string parts;
    eachPart(name, [&](std::string_view part) { parts += readPart(part, m_page).value_or(std::string(part)); });
    return parts;
}

std::string NameCoding::comment(std::string_view stored) const {
    const bool isAlone = m_page == japanese && !m_hasOther && !IsValidUtf8(stored);
    std::optional<std::string> known = isAlone ? EuropeanComment(stored) : std::nullopt;
    if (!known) known = read(stored);
    return known ? std::move(*known) : DecodeText(stored, m_page);
}

NameCoding JudgeNames(const std::string& archive, EngineRun* run, const EachName& each) {
    const std::optional<int> known = ChosenNameCodePage(archive);
    NameCoding coding(known ? *known : OldCodePage());
    each([&](std::string_view name) { coding.look(name); });
    if (!known && isWestern(coding.codePage())) {
        NameCoding inJapanese(japanese);
        each([&](std::string_view name) { inJapanese.look(name); });
        if (inJapanese.isSurelyJapanese()) return inJapanese;
    }
    if (!known && coding.isEucJp())
        coding.useCodePage(eucJp);
    else if (!known && !coding.unexplained().empty()) {
        if (run) learnFromFiles(*run, archive, coding, each);
        coding.useCodePage(ChooseNameCodePage(run, archive, coding));
    }
    return coding;
}

int ChooseNameCodePage(EngineRun* run, const std::string& archive, const NameCoding& coding) {
    if (const std::optional<int> known = ChosenNameCodePage(archive)) return *known;
    const std::string& name = coding.unexplained();
    const int answer = run && !coding.isEucJp() && !name.empty() ? run->codePage(name) : -1;
    // A later command may have somebody to ask. A search never has, and looks through what the usual page gives.
    if (answer < 0) return run ? usualPage(coding) : likeliestPage(coding);
    const std::lock_guard hold(lock);
    return chosen().insert_or_assign(archive, answer ? answer : likeliestPage(coding)).first->second;
}

std::optional<int> ChosenNameCodePage(const std::string& archive) {
    const std::lock_guard hold(lock);
    const auto found = chosen().find(archive);
    return found == chosen().end() ? std::nullopt : std::optional(found->second);
}

void ForgetNameCodePage(const std::string& archive) {
    const std::lock_guard hold(lock);
    chosen().erase(archive);
}
