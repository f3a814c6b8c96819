#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/text/coding.h"
#include "ftp/client/listing.h"

// Judges one name by its bytes alone. ASCII, and what is nothing else, is Old.
TextCoding DetectNameEncoding(std::string_view bytes);

// A listed item under the name that users see. The server is always given its own bytes back.
struct SiteEntry {
    std::string name;
    TextCoding coding = TextCoding::Old;  // from which the name was converted
    RemoteItem item;
};

// Whether a name is the same in every coding.
bool IsPrintableAscii(std::string_view name);

// The names of one site in both directions.
class NameCoder {
public:
    TextCoding listed = TextCoding::Guess;   // of the names that the server has
    TextCoding written = TextCoding::Guess;  // of new names; Guess: as the names that the site has, else UTF-8
    // Whose server reads all names in its old page. Several in UTF-8 can become one there, so that is the guess then.
    bool isWindows = false;
    bool isAgreedUtf8 = false;  // that server has agreed to read them in UTF-8, and lists them so

    bool mayBeUtf8() const;  // unless the user has chosen another coding

    // Before the folder's names are read, and again before it gets new ones when others were read meanwhile.
    void enter(const std::string& folder);
    // No two entries get the same name: one that cannot be converted, or would take another's name, keeps its bytes.
    std::vector<SiteEntry> read(std::vector<RemoteItem> items);
    std::string readPath(std::string_view bytes) const;  // part by part

    TextCoding codingOfNewNames() const;
    // Nothing for a name with control characters, or with letters that the coding lacks.
    std::optional<std::string> write(const std::string& name) const;
    // The name that an item gets in the site's list when it is written as `name`. Shift_JIS and EUC-JP have one letter
    // for both waves, "〜" and "～", and for both kinds of some other signs.
    std::string asListed(const std::string& name) const;

private:
    TextCoding codingOf(std::string_view bytes) const;
    TextCoding detect(std::string_view bytes) const;  // by the name alone, but never one in which it can't be read
    int likelierEucJp(std::string_view bytes) const;  // by how many bits, where the old page is Japanese, too
    // Short names in Shift_JIS and EUC-JP can often be read in both.
    bool isUnclear(std::string_view bytes, TextCoding detected) const;
    TextCoding oldCoding(std::string_view bytes) const;  // EUC-JP or the old page
    std::optional<std::string> decode(std::string_view bytes, TextCoding coding) const;

    // What new and doubtful names go by. Where the site has names in UTF-8, too, an old folder tells nothing of others.
    std::optional<TextCoding> usual() const {
        return m_hasUtf8 && m_seen != TextCoding::Utf8 && !m_isClear ? std::nullopt : m_seen;
    }

    std::optional<TextCoding> m_seen;  // of the site's names that leave no doubt
    bool m_hasUtf8 = false;            // among them, in whatever folder
    bool m_isClear = false;            // the folder has names in one of the codings
    std::string m_folder;
    std::map<std::string, std::optional<TextCoding>> m_codings;  // by folder: that of its names, if they are clear
    int m_oldCodePage = OldCodePage();
};
