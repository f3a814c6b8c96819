#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Who types "加藤 花子" by an input method gets a blank as wide as a kanji, and lists of names have either. So a
// Japanese text is looked for as it was typed and with both. In others, such as programs, the two differ.
std::vector<std::string> WithEitherBlank(const std::string& typed);

// One text, ready to be looked for in files that are UTF-8, UTF-16 with a byte order mark, or in the old code page. All
// threads of a search share it.
class CTextSearch {
public:
    CTextSearch(std::string_view text, bool ignoreCase);  // only ASCII letters have a case here

    size_t shortest() const;  // in bytes: a smaller file cannot hold the text

private:
    friend class TextScan;

    // The text in one coding. A byte of a file fits when it equals ours after `caseBits` has been set in it.
    struct Pattern {
        std::string bytes, caseBits;
        void add(std::string_view character, size_t letterAt, bool isLetter);
        bool isIn(std::string_view data) const;
        bool isAt(const char* place) const;
    };
    void add(std::string_view spelling, bool ignoreCase);

    std::vector<Pattern> m_utf8, m_littleEndian, m_bigEndian;  // one for each spelling
    std::vector<Pattern> m_old;                                // empty when it adds nothing
};

// Looks through one file, which may come in pieces of any size. It keeps no more than a few hundred bytes of them.
class TextScan {
public:
    explicit TextScan(const CTextSearch& search) : m_search(search) {}

    void write(std::string_view bytes);
    bool finish();  // whether the text was there

private:
    void chooseCodings(std::string_view beginning);
    void scan(std::string_view bytes);

    const CTextSearch& m_search;
    std::vector<const CTextSearch::Pattern*> m_patterns;  // empty until the beginning has been seen
    std::string m_kept;  // the beginning until then; afterwards the end of what came last
    bool m_found = false;
};
