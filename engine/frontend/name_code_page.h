#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "common/text/coding.h"

class EngineRun;

// Many archives do not say how the bytes of their names stand for text. Those of one archive are judged together, since
// letters of old code pages can look like UTF-8. Where neither UTF-8 nor the usual page explains them the user is
// asked, once for each archive, and the answer holds until the host forgets the archive.

// How the unmarked names of one archive are read.
class NameCoding {
public:
    explicit NameCoding(int codePage = OldCodePage());

    void look(std::string_view path);  // at each of them, before the first is read
    bool isSettled() const;            // the others will change nothing, unless one of them is the first in doubt
    bool isFirstInDoubt(std::string_view path) const;  // valid UTF-8 that could as well be an old name
    // The first that no usual coding explains. Where others are Japanese beyond doubt, one that only looks odd is, too.
    // Half-width Katakana are doubted only where all names are pairs of bytes, as Chinese and Korean ones are.
    const std::string& unexplained() const;
    bool isEucJp() const { return m_mayBeEucJp && m_eucKana > 1 && !m_hasOtherThanEuc && !m_hasKoreanLetter; }
    // Chinese and Korean names look like that, too. So the user is asked.
    bool isPerhapsEucJp() const { return m_mayBeEucJp && !m_hasOtherThanEuc && m_likelierEucJp > clearlyEucJp; }
    // What the names look like here may be nothing that anybody has written.
    bool isGuessed() const;
    bool isGuessed(std::string_view name) const;                              // and this one is no letters of UTF-8
    bool isSurelyJapanese() const { return m_hasKana && m_strange.empty(); }  // where that page was tried
    bool prefersPage() const { return !m_hasUtf8 && (m_hasOther || m_hasUnusualLetters); }

    int codePage() const { return m_page; }
    void useCodePage(int codePage) { m_page = codePage; }

    std::optional<std::string> read(std::string_view name) const;  // nothing: neither UTF-8 nor in the page
    // The same, but the parts of a path that cannot be read keep their bytes. The folders around them do not: what lies
    // in one folder comes out in one.
    std::string text(std::string_view name) const;
    // Of the archive or an entry. Where no name tells the page, a comment from Europe is known by its own letters.
    std::string comment(std::string_view stored) const;

private:
    static constexpr int clearlyEucJp = 20;  // bits, which half-width words hardly reach by chance

    bool isOldInDoubt(std::string_view name) const;  // of one in valid UTF-8

    int m_page;
    std::string m_strange, m_doubted, m_byChance;
    bool m_mayBeEucJp;  // where the usual page is Japanese, too
    bool m_hasUtf8 = false, m_hasOther = false, m_hasUnusualLetters = false, m_hasOtherThanEuc = false,
         m_hasKana = false, m_hasDoubted = false, m_isExplained = false, m_hasKoreanLetter = false;
    size_t m_eucKana = 0;
    int64_t m_likelierEucJp = 0;
};

// `each` hands all unmarked names over. Without a run nobody is asked.
using EachName = std::function<void(const std::function<void(std::string_view)>& look)>;
NameCoding JudgeNames(const std::string& archive, EngineRun* run, const EachName& each);

// The page for the names of the run's archive; `coding` has met one that it could not read. Without an answer the usual
// one, or EUC-JP when that is likelier.
int ChooseNameCodePage(EngineRun* run, const std::string& archive, const NameCoding& coding);
// The answer of an earlier command.
std::optional<int> ChosenNameCodePage(const std::string& archive);
void ForgetNameCodePage(const std::string& archive);
