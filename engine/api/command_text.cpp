/*
 * Turns the text of an archiver command into a TextCommand. The text is cut into words; the first
 * gives the command letter, switches among the others take effect at once in their order, and the
 * rest are kept as places. Only when all words are read are the places shared out as archive,
 * folder and names, since their meaning depends on the letter and on switches such as the output
 * folder. The letters and switches known come from the language of the archive type. For adding,
 * the names are finally replaced by the sources found on disk.
 */
#include "engine/api/command_text.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "common/files/whole_file.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "engine/api/command_words.h"
#include "engine/frontend/source_names.h"

namespace fs = std::filesystem;

namespace {

// `quoted` tells that the word began with a quote. A switch with a quoted value does not count:
// -p"a b" becomes the word "-pa b", not quoted.
struct Word {
    std::string text;
    bool quoted;
};

// Blanks and double quotes separate. A switch that waits for its value, like -p or -sfx=, takes the quoted text behind
// it.
std::vector<Word> splitWords(std::string_view text) {
    std::vector<Word> words;
    // find_first_not_of gives npos when only blanks are left, which ends the loop.
    for (size_t at = text.find_first_not_of(" \t\r\n"); at < text.size(); at = text.find_first_not_of(" \t\r\n", at)) {
        const bool quoted = text[at] == '"';
        std::string word;
        if (!quoted) {
            const size_t end = std::min(text.find_first_of(" \t\r\n\"", at), text.size());
            word = text.substr(at, end - at);
            at = end;
            const bool waits = word == "-p" || word == "-P" || word == "-w" || word == "-h" || word == "-o" ||
                               word == "-sfx" || word == "@" || word == "?" || word.ends_with('=');
            // Without a wait, the quote begins the next word: a"b c" gives "a" and "b c".
            if (at == text.size() || text[at] != '"' || !waits) {
                words.push_back({word, false});
                continue;
            }
        }
        // When the closing quote is missing, the word runs to the end of the text.
        const size_t end = std::min(text.find('"', at + 1), text.size());
        word += text.substr(at + 1, end - at - 1);
        words.push_back({word, quoted});
        at = std::min(end + 1, text.size());
    }
    return words;
}

// With the error code a path that is missing or cannot be read gives false instead of an
// exception.
bool isFolder(const std::string& path) {
    std::error_code reason;
    return fs::is_directory(path, reason);
}

// An empty path stays empty, which the parser reads as "not given". Others are completed from the
// current folder and need not exist.
std::string fullPath(const std::string& path) {
    std::error_code reason;
    return path.empty() ? path : fs::absolute(WithoutSlashButRoot(path), reason).string();
}

// What a tar command's word behind "-cvf" stands for; ".gz" and the like without a tar inside hold one bare file.
TarArchiveKind kindToMake(std::string_view packer, std::string_view archive) {
    const std::string name = FoldCase(archive);
    // The name without its last extension: "a.tar.gz" leaves "a.tar" and is a packed tar, "a.gz"
    // leaves "a" and is a single file.
    const std::string_view inner = std::string_view(name).substr(0, name.rfind('.'));
    const bool single =
        !inner.ends_with(".tar") && (name.ends_with(".gz") || name.ends_with(".bz2") || name.ends_with(".xz") ||
                                     name.ends_with(".lzma") || name.ends_with(".zst"));
    // "Zs" must be asked for before "Z", or it would be taken for TarZ.
    if (packer.starts_with("Zs")) return single ? TarArchiveKind::Zst : TarArchiveKind::TarZst;
    if (packer.starts_with("Gz")) return TarArchiveKind::Gz;
    if (packer.starts_with('z')) return single ? TarArchiveKind::Gz : TarArchiveKind::TarGz;
    if (packer.starts_with('B')) return single ? TarArchiveKind::Bz2 : TarArchiveKind::TarBz2;
    if (packer.starts_with('J')) return single ? TarArchiveKind::Xz : TarArchiveKind::TarXz;
    if (packer.starts_with('L')) return single ? TarArchiveKind::Lzma : TarArchiveKind::TarLzma;
    if (packer.starts_with('Z')) return TarArchiveKind::TarZ;
    // An empty packer ends here, too, as after "-c".
    return TarArchiveKind::Tar;
}

// Serves one command only, since parse moves the result out. The language must outlive it.
class Parser {
public:
    Parser(ArchiveTypeCode type, const CommandLanguage& language) : m_language(language) {
        m_command.type = type;
        m_command.overwrite = language.overwrites ? Overwrite::All : Overwrite::Ask;
        // Stands in the list before any word is read, so a switch with the effect Without can take
        // it out again.
        if (!language.standing.empty()) m_command.switches.emplace_back(language.standing);
    }

    std::optional<TextCommand> parse(const std::vector<Word>& words) {
        // The letter comes first because it may change the type to Tar, on which the reading of
        // the switches depends.
        if (words.empty() || !takeLetter(words[0].text)) return std::nullopt;
        // When renaming in these types, a quoted word is a name even if it looks like a switch
        // with a folder.
        const bool anyName = m_command.letter == 'n' &&
                             (m_command.type == ArchiveTypeCode::Lzh || m_command.type == ArchiveTypeCode::Zip);
        for (size_t i = 1; i < words.size(); ++i) {
            const auto& [text, quoted] = words[i];
            // Behind the archive a quoted text is a name, whatever it begins with, unless it names a folder to use.
            const bool isSwitch =
                text.size() > 1 && text[0] == '-' && (!quoted || (!anyName && (m_places.empty() || namesFolder(text))));
            // A lone "-" is too short for a switch and becomes a place. An empty quoted text is
            // dropped.
            if (isSwitch)
                takeSwitches(text);
            else if (!text.empty())
                m_places.push_back(text);
        }
        if (m_places.empty()) return std::nullopt;
        takePlaces();
        return std::move(m_result);
    }

private:
    bool takeLetter(const std::string& word) {
        // Also serves as the index of the letter: "a" and "-a" both give 'a', while "-" and an
        // empty word give 0.
        const bool dash = word.starts_with('-');
        const char first = word.size() > dash ? word[dash] : 0;
        if (isSevenZip()) {
            if (word.starts_with("-cvf") || word == "-c") {
                m_command.letter = 'a';
                m_command.type = ArchiveTypeCode::Tar;
                m_packer = word == "-c" ? "" : word.substr(4);
                // "-cvfz9" leaves the packer "z9" and adds the switch "-mx=9".
                if (const size_t level = m_packer.find_first_of("0123456789"); level != std::string::npos) {
                    m_command.switches.push_back("-mx=" + m_packer.substr(level));
                }
                return true;
            }
            if (word.starts_with("-tvf")) {
                m_command.letter = 'l';
                return true;
            }
        }
        const auto known = std::find_if(m_language.letters.begin(), m_language.letters.end(),
                                        [&](const LetterWord& l) { return l.text == first; });
        if (known == m_language.letters.end()) {
            // A change that the family does not know must not end as a successful list.
            const bool changes = first && std::string_view("acdfmnuA").find(first) != std::string_view::npos;
            m_command.letter = m_language.otherLetter;
            // Fails, too, when the language has no letter for other words.
            return m_language.otherLetter && !changes;
        }
        m_command.letter = known->letter;
        // "newer" is no switch but a rule for overwriting; anything else in `adds` is passed on as
        // a switch.
        if (known->adds == "newer")
            m_command.overwrite = Overwrite::Newer;
        else if (!known->adds.empty())
            m_command.switches.emplace_back(known->adds);
        return true;
    }

    bool isSevenZip() const {
        return m_command.type == ArchiveTypeCode::SevenZip || m_command.type == ArchiveTypeCode::Tar;
    }

    // An output folder need not exist yet, but a folder for work must, or the quoted text is a
    // name.
    bool namesFolder(const std::string& text) const {
        if (text.starts_with("-o/")) return isSevenZip();
        return (text.starts_with("-w/") || text.starts_with("-h/")) && isFolder(text.substr(2));
    }

    // In the language of LZH each "-" begins a switch, but for one in a name: "-jm2-h3".
    void takeSwitches(const std::string& text) {
        const bool hasName = text.starts_with("-z") || text.starts_with("--") || text.find('/') != text.npos;
        // The search starts behind the switch's own dash. "-jm2-h3" is taken as "-jm2" and "-h3",
        // while "-w/a-b" stays whole because of its slash.
        size_t end = m_command.type == ArchiveTypeCode::Lzh && !hasName ? text.find('-', 1) : text.npos;
        takeSwitch(text.substr(0, end));
        if (end != text.npos) takeSwitches(text.substr(end));
    }

    // The switches handled here go before those of the language.
    void takeSwitch(const std::string& text) {
        // "-h" needs the slash here, since "-h3" is a switch of another kind. A folder that does
        // not exist clears one given earlier.
        if (text.starts_with("-w") || text.starts_with("-h/")) {
            m_command.workFolder = isFolder(text.substr(2)) ? text.substr(2) : "";
            return;
        }
        if (text == "--ZoneID") return m_command.switches.push_back(text);
        if (text.starts_with("--lzma=")) {
            // Not being empty, the packer makes takePlaces set the kind of tar later.
            m_packer = "L";
            return m_command.switches.push_back("-mx=" + text.substr(7));
        }
        if (isSevenZip() && text.starts_with("-o") && text.size() > 2) {
            m_command.outputFolder = fullPath(text.substr(2));
            return;
        }
        // The first word that the text begins with wins, so in the table a longer word must stand
        // before a shorter one that begins it.
        for (const SwitchWord& word : m_language.switches) {
            if (text.starts_with(word.text)) return apply(word, text.substr(word.text.size()));
        }
        // A switch that is not known is otherwise dropped without an error.
        if (m_language.passesSwitches) m_command.switches.push_back(text);
    }

    // `rest` is what follows the known word in the switch, and may be empty.
    void apply(const SwitchWord& word, const std::string& rest) {
        std::vector<std::string>& switches = m_command.switches;
        switch (word.effect) {
            case Effect::Nothing:
                break;
            case Effect::Switch:
                switches.emplace_back(word.gives);
                break;
            case Effect::SwitchWithRest:
                switches.push_back(std::string(word.gives) + rest);
                break;
            case Effect::Without:
                // Removes only switches that are equal to `gives`, wherever they stand so far; one
                // that comes later is added again.
                std::erase(switches, word.gives);
                break;
            case Effect::All:
                m_command.overwrite = Overwrite::All;
                break;
            case Effect::Ask:
                m_command.overwrite = Overwrite::Ask;
                break;
            case Effect::AskUpdate:
                // Takes back Newer only: All stays as it is.
                if (m_command.overwrite == Overwrite::Newer) m_command.overwrite = Overwrite::Ask;
                break;
            case Effect::Trees:
                m_trees = true;
                break;
            case Effect::Password:
                // A switch without a password keeps the one given before.
                if (!rest.empty()) m_command.password = rest;
                break;
            case Effect::TellPassword:
                m_result.tellsPassword = true;
                break;
            case Effect::NoMessages:
                m_result.noMessages = true;
                break;
            case Effect::NoProgress:
            case Effect::Progress:
                m_result.noProgress = word.effect == Effect::NoProgress;
                break;
            case Effect::Lzx:
                switches.insert(switches.end(), {"-mm=LZX", "-mx=" + rest});
                break;
            case Effect::Method: {
                // No digit counts as 2, so it means lh5. For other digits, such as 1, no method is
                // added.
                const char digit = rest.empty() ? '2' : rest[0];
                const char* method = digit == '0'   ? "lh0"
                                     : digit == '2' ? "lh5"
                                     : digit == '3' ? "lh6"
                                     : digit == '4' ? "lh7"
                                                    : nullptr;
                if (method) switches.push_back(std::string("-mm=") + method);
                break;
            }
            case Effect::Store: {  // one word for each extension
                // The words gather in one switch: ".jpg" and then ".png" give "-z=*.jpg;*.png;".
                const auto list = std::find_if(switches.begin(), switches.end(),
                                               [](const std::string& s) { return s.starts_with("-z="); });
                if (list == switches.end())
                    switches.push_back("-z=*" + rest + ";");
                else
                    *list += "*" + rest + ";";
                break;
            }
        }
    }

    // Archive, then for some letters a folder, then names or a list of them.
    void takePlaces() {
        m_command.archive = fullPath(m_places[0]);
        // The archive's full path must be set by now, as its extension helps to choose the kind.
        if (!m_packer.empty() || (m_command.type == ArchiveTypeCode::Tar && m_command.letter == 'a')) {
            m_command.tarKind = kindToMake(m_packer, m_command.archive);
        }
        // The first place that is not used up yet; the branches below move it past a folder.
        size_t next = 1;
        const std::string second = m_places.size() > 1 ? m_places[1] : "";
        const bool isList = second.starts_with('@') || second.starts_with('?');
        // If a switch has already given the output folder, the second place is a name. Otherwise
        // it is the folder, and without one the current folder is used.
        if (m_command.letter == 'x' && m_command.outputFolder.empty()) {
            m_command.outputFolder = fullPath(second.empty() || isList ? "." : second);
            if (!second.empty() && !isList) ++next;
        } else if (m_command.letter == 't' && second.starts_with('/')) {
            // An absolute path behind the archive is passed over here and does not become a name
            // to test.
            ++next;
        } else if (m_command.letter == 'a' && m_places.size() > 2 && isFolder(second)) {
            // A folder is the base only if more places follow: "a x.zip /data" adds /data itself,
            // "a x.zip /data b.txt" adds b.txt from it.
            m_command.baseFolder = fullPath(second);
            ++next;
        }
        if (m_command.letter == 'n') return takeRenaming();
        // The check of the size keeps an archive whose own name begins with "@" from being read as
        // a list.
        const bool endsWithList =
            m_places.size() > next && (m_places.back().starts_with('@') || m_places.back().starts_with('?'));
        // endsWithList counts as 1 here and so keeps the list itself out of the names.
        for (; next + endsWithList < m_places.size(); ++next) m_command.names.push_back(typed(m_places[next]));
        if (endsWithList) {
            const std::string list = fullPath(m_places.back().substr(1));
            // A list that cannot be read does not end the parsing; the caller finds its path in
            // the result.
            if (!readNameList(list, m_command.names)) m_result.missingList = list;
        }
        for (ArcName& name : m_command.names) {
            // Entry comes only from lists, as typed names are patterns or trees. Patterns stay
            // patterns.
            if (m_trees && name.kind == ArcName::Entry) name.kind = ArcName::Tree;
        }
        // Whoever tests an LZH archive this way means all of it.
        if (m_command.type == ArchiveTypeCode::Lzh && m_command.letter == 't') m_command.names.clear();
        if (m_command.letter != 'a') return;
        // Must be settled before the search, which starts from this folder.
        if (m_command.baseFolder.empty()) m_command.baseFolder = fullPath(".");
        m_command.names = findSources(m_command.baseFolder, m_command.names, FolderLinksIn(m_command.type));
    }

    void takeRenaming() {
        // With a name missing, the letter stays 'n' and both lists stay empty.
        if (m_places.size() < 3) return;
        if (m_command.type == ArchiveTypeCode::Zip && m_places[1] == "*" && m_places[2] == "*") {
            m_command.letter = 'U';
            return;
        }
        // The old and the new name stand at the same index in `names` and `targets`.
        m_command.names.push_back({m_places[1], ArcName::Tree});
        m_command.targets.push_back(m_places[2]);
    }

    static ArcName typed(const std::string& name) { return {name, IsPattern(name) ? ArcName::Pattern : ArcName::Tree}; }

    const CommandLanguage& m_language;
    TextCommand m_result;
    // Refers into m_result, so it is declared behind it, and a copied parser would still write to
    // the result of the first.
    ArcCommand& m_command = m_result.command;
    std::vector<std::string> m_places;
    std::string m_packer;
    bool m_trees = false;
};

}  // namespace

// Gives nothing if the type has no command language, the letter is not accepted or no archive is
// named.
std::optional<TextCommand> parseCommandText(std::string_view text, ArchiveTypeCode type) {
    const CommandLanguage* language = commandLanguage(type);
    if (!language) return std::nullopt;
    return Parser(type, *language).parse(splitWords(text));
}

// Adds to the names already there. False means that the list cannot be read or is a folder; an
// empty list is true.
bool readNameList(const std::string& path, std::vector<ArcName>& names) {
    std::error_code ignored;
    if (access(path.c_str(), R_OK) != 0 || std::filesystem::is_directory(path, ignored)) return false;
    std::string text = ReadWhatIsThere(path);  // a shell may give a pipe
    if (text.starts_with("\xFF\xFE")) {
        // The two bytes of the mark do not count, and an odd byte at the end is dropped.
        std::u16string wide((text.size() - 2) / 2, 0);
        // Copied as bytes, since the text need not be aligned for char16_t. The order of the bytes
        // is kept, which suits a little-endian machine.
        std::copy_n(text.data() + 2, wide.size() * 2, reinterpret_cast<char*>(wide.data()));
        text = Utf16ToUtf8(wide);
    } else if (text.starts_with("\xEF\xBB\xBF")) {
        // Otherwise the mark would become part of the first name.
        text.erase(0, 3);
    }
    for (size_t start = 0; start < text.size();) {
        // The last line needs no line end.
        const size_t end = std::min(text.find('\n', start), text.size());
        std::string line = text.substr(start, end - start);
        start = end + 1;
        // Goes before the quotes and endings are looked at, which a "\r" would hide.
        if (line.ends_with('\r')) line.pop_back();
        if (line.starts_with('"'))
            line = line.substr(1, line.rfind('"') == 0 ? std::string::npos : line.rfind('"') - 1);
        if (line.ends_with("/*.*")) line.resize(line.size() - 2);  // a folder's contents, whatever their names
        if (line.empty()) continue;
        // A pattern goes before the slash at the end. Unlike a typed name, a plain line means just
        // that entry, not a tree.
        names.push_back({line, IsPattern(line)       ? ArcName::Pattern
                               : line.ends_with('/') ? ArcName::Tree
                                                     : ArcName::Entry});
    }
    return true;
}
