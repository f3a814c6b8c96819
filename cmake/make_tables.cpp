// Build tool: turns a table of texts, settings or commands (tab-separated, first line the headings) into a
// C++ header and source. Called as: make_tables <kind> <table> <output without extension> <name of the header>, and for
// commands with the source that answers their conditions.

#include <algorithm>
#include <fstream>
#include <iostream>
#include <map>
#include <regex>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

namespace {

// Reads a tab-separated table into rows that remember their line, and writes from them a C++
// header with declarations and a source with the data. The kind of table picks one of three
// writers, which read cells by their position, so the order of columns in a table is fixed. Both
// outputs grow in memory and reach the disk only after the whole table has been accepted; a bad
// row throws, and main() reports it with its line where that is known. Enums and arrays are
// written in matching order, since the one serves as index into the other.
struct Row {
    size_t line;
    std::vector<std::string> cells;
    const std::string& operator[](size_t cell) const { return cells[cell]; }
};

[[noreturn]] void refuse(const Row& row, const std::string& reason) {
    throw std::runtime_error("line " + std::to_string(row.line) + ": " + reason);
}

// Neighbouring separators give empty parts, and an empty text gives one empty part, not none. So
// callers that read lists in a cell must expect an empty entry.
std::vector<std::string> split(const std::string& text, const std::string& separator) {
    std::vector<std::string> parts;
    size_t start = 0;
    for (size_t end; (end = text.find(separator, start)) != std::string::npos; start = end + separator.size())
        parts.push_back(text.substr(start, end - start));
    parts.push_back(text.substr(start));
    return parts;
}

std::vector<Row> readTable(const std::string& path) {
    std::ifstream file(path);
    std::vector<Row> rows;
    std::string line;
    std::getline(file, line);
    // The headings set the number of cells that every row must have.
    const size_t columns = split(line, "\t").size();
    for (size_t number = 2; std::getline(file, line); ++number) {
        if (line.empty()) continue;
        rows.push_back({number, split(line, "\t")});
        if (rows.back().cells.size() != columns) {
            refuse(rows.back(),
                   std::to_string(rows.back().cells.size()) + " cells instead of " + std::to_string(columns));
        }
    }
    return rows;
}

// The tables write line ends and tabs as \n, \r and \t and a backslash as \\; quotes stand for themselves.
std::string literal(const std::string& cell) {
    std::string text = "\"";
    for (size_t i = 0; i < cell.size(); ++i) {
        const char c = cell[i];
        // An escape is copied as a pair, so its second character is not looked at again: in
        // C:\\new the two backslashes go together and the n stays a letter. In C:\dir the
        // backslash starts no known escape and is doubled below.
        if (c == '\\' && i + 1 < cell.size() && std::string("nrt\\").find(cell[i + 1]) != std::string::npos) {
            text += c;
            text += cell[++i];
        } else if (c == '\\' || c == '"') {
            text += '\\';
            text += c;
        } else if (c == '?') {
            // Two question marks in a row could begin a trigraph; escaped, they cannot.
            text += "\\?";
        } else {
            text += c;
        }
    }
    return text + "\"";
}

// Writes an enum and an array of texts side by side, so that the value of a name is the index of
// its text. Both lines of an entry must be written or left out together, or all later names would
// point to wrong texts.
void writeStrings(const std::vector<Row>& rows, std::ostream& header, std::ostream& source) {
    std::map<std::string, std::string> texts;
    header << "#include <cstdint>\n\nenum class Str : uint16_t {\n";
    source << "const char* const strTexts[] = {\n";
    for (const Row& row : rows) {
        const std::string& name = row[2];
        const auto [known, isNew] = texts.try_emplace(name, row[3]);
        if (!isNew) {
            // A name may stand in several rows as long as its text is the same; it is then written
            // once, at its first place.
            if (known->second != row[3]) throw std::runtime_error("two texts for " + name);
            continue;
        }
        header << "    " << name << ",\n";
        source << "    " << literal(row[3]) << ",\n";
    }
    header << "};\n\nextern const char* const strTexts[];\n";
    source << "};\n";
}

// Writes each setting twice in the same order: in full to the source, and its section and name to
// the header as constants that the compiler can search.
void writeSettings(const std::vector<Row>& rows, std::ostream& header, std::ostream& source) {
    header << "#include <cstdint>\n#include <string_view>\n\n"
              "enum class SettingType : uint8_t { Int, Int64, Text, Binary };\n\n"
              "// A stored value. Its default is a number, a text, or something that is worked out (\"(desktop "
              "folder)\").\n"
              "struct SettingRow {\n    const char* section;\n    const char* name;\n    SettingType type;\n"
              "    int64_t number;\n    const char* text;\n};\n\n"
              "extern const SettingRow settingRows[];\n\n"
              "// The names of the same rows in the same order, for the compiler to check against.\n"
              "struct SettingId {\n    std::string_view section, name;\n};\n\ninline constexpr SettingId settingIds[] "
              "= {\n";
    source << "const SettingRow settingRows[] = {\n";
    for (const Row& row : rows) {
        // Rows of this group lie one level deeper: section "Option" becomes "Zelbor\Option".
        const std::string section = row[0] == "Zelbor" ? "Zelbor\\" + row[1] : row[1];
        const std::string name = row[2] == "(unnamed)" ? "" : row[2];
        // Any other word in this cell becomes Binary.
        const std::string type = row[3] == "int"     ? "Int"
                                 : row[3] == "int64" ? "Int64"
                                 : row[3] == "text"  ? "Text"
                                                     : "Binary";
        // The look of the default decides where it goes: "abc" in quotes gives number 0 and text
        // abc, (desktop folder) gives number 0 and keeps its brackets as the mark of a value that
        // is worked out, and 15 gives number 15 and an empty text.
        std::string number = "0", text = row[4];
        if (text.starts_with('"')) {
            text = text.substr(1, text.size() - 2);
        } else if (!text.starts_with('(')) {
            number = text;
            text.clear();
        }
        std::string plainSection;
        // Backslashes separate sections here, so each one is doubled. literal() would take the
        // start of "\recent" for a carriage return.
        for (char c : section) plainSection += c == '\\' ? "\\\\" : std::string(1, c);
        source << "    {\"" << plainSection << "\", " << literal(name) << ", SettingType::" << type << ", " << number
               << ", " << literal(text) << "},\n";
        header << "    {\"" << plainSection << "\", " << literal(name) << "},\n";
    }
    header << "};\n";
    source << "};\n";
}

// The menus and bars in which commands stand, as the table's places name them: "Edit 2.1" is the first command of the
// second group of the Edit menu.
const std::vector<std::string> menus = {
    "File",         "Edit", "View",    "Tools", "Help",
    "Bar",         // the tool bar as a new user sees it
    "Buttons",     // all that the tool bar can show
    "ListEntry",   // the right button in the list: on files or several entries,
    "ListFolder",  // on one folder,
    "ListSpace",   // and beside them
    "TreeFolder",  // the same in the folder tree,
    "TreeSpace",   // where the archive itself belongs to the space,
    "TreeTitle",   // and on its caption
    "Site",        // heads the menus of entries on an FTP site
    "Bars",         "Tab",  "TabList",
    "Dropped",  // after a drag with the right button
    "Notification",
};

// `menu` is an index into `menus`, from which the enum CommandMenu is written too, so sorting by
// it gives the order of that enum.
struct Place {
    size_t menu;
    int group, item;
    std::string command, submenu;
    auto order() const { return std::tuple(menu, group, item); }
};

// "Edit 2.1, submenu Sort" gives menu 1, group 2, item 1 and submenu "Sort". Without the last part
// the submenu is empty. The whole text must fit the pattern, so stray characters are refused as
// well.
Place placeOf(const Row& row, const std::string& text) {
    static const std::regex pattern("(\\w+) (\\d+)\\.(\\d+)(?:, submenu (.+))?");
    std::smatch parts;
    if (!std::regex_match(text, parts, pattern)) refuse(row, "\"" + text + "\" is no place like \"Edit 2.1\"");
    const auto menu = std::find(menus.begin(), menus.end(), parts[1]);
    if (menu == menus.end()) refuse(row, "there is no menu \"" + parts.str(1) + "\"");
    return {static_cast<size_t>(menu - menus.begin()), std::stoi(parts[2]), std::stoi(parts[3]), row[1], parts[4]};
}

// What only one command may have: its name, its number, a key and a place.
class Taken {
public:
    // Names, numbers, keys and places share one map; the words that the caller puts before them
    // keep a number from clashing with a key of the same text. A command that lists the same key
    // twice is refused too, as taken by itself.
    void take(const Row& row, const std::string& what) {
        const auto [owner, isNew] = m_owners.try_emplace(what, row[1]);
        if (!isNew) refuse(row, row[1] + ": " + what + " is taken by " + owner->second);
    }

private:
    std::map<std::string, std::string> m_owners;
};

// Checks and writes the commands in one pass over the rows, gathering their places on the way. The
// places come last because they have to be sorted across all commands first.
void writeCommands(const std::vector<Row>& rows, const std::string& conditions, std::ostream& header,
                   std::ostream& source) {
    Taken taken;
    std::vector<Place> places;
    header << "#include <span>\n\nenum class Cmd : int {\n";
    source << "namespace {\n\nconstexpr CommandRow rows[] = {\n";
    for (const Row& row : rows) {
        // The number is copied into the enum as it stands, so nothing but digits may pass.
        if (row[0].empty() || row[0].find_first_not_of("0123456789") != std::string::npos)
            refuse(row, row[1] + ": \"" + row[0] + "\" is no number");
        taken.take(row, "the name " + row[1]);
        taken.take(row, "the number " + row[0]);
        for (const std::string& key : split(row[4], "; ")) {
            if (!key.empty()) taken.take(row, "the key " + key);
        }
        for (const std::string& place : split(row[6], "; ")) {
            if (place.empty()) continue;
            places.push_back(placeOf(row, place));
            // Cut at the comma, as two commands cannot share "Edit 2.1" even if one of them opens
            // a submenu there.
            taken.take(row, "the place " + place.substr(0, place.find(',')));
        }
        for (const std::string& condition : split(row[7], "; ")) {
            // Looks for the condition as the start of an entry in the given source, such as {"x",
            // for x. An empty cell is not skipped: it needs an entry for the empty text.
            if (conditions.find("{" + literal(condition) + ",") == std::string::npos)
                refuse(row, row[1] + ": conditions.cpp does not answer \"" + condition + "\"");
        }
        header << "    " << row[1] << " = " << row[0] << ",\n";
        source << "    {" << row[0];
        // The order of the fields in CommandRow. Cell 6 is left out, as the places get a table of
        // their own.
        for (int cell : {2, 3, 4, 5, 7}) source << ", " << literal(row[cell]);
        source << "},\n";
    }
    header << "};\n\nenum class CommandMenu {\n";
    for (const std::string& menu : menus) header << "    " << menu << ",\n";
    header
        << "};\n\nstruct CommandRow {\n    int number;\n    const char *menuText, *prompt, *keys, *icon, *rule;\n};\n\n"
           "struct CommandPlace {\n    CommandMenu menu;\n    int group;\n    Cmd command;\n    const char* submenu;\n"
           "};\n\nextern const std::span<const CommandRow> commandRows;\n"
           "extern const std::span<const CommandPlace> commandPlaces;  // in the order of each menu\n";
    // By menu, group and item. The item itself is not written; the position in the table stands
    // for it, while the group stays so that a reader can tell where one ends.
    std::ranges::sort(places, {}, &Place::order);
    source << "};\n\nconstexpr CommandPlace places[] = {\n";
    for (const Place& place : places) {
        source << "    {CommandMenu::" << menus[place.menu] << ", " << place.group << ", Cmd::" << place.command << ", "
               << literal(place.submenu) << "},\n";
    }
    source << "};\n\n}  // namespace\n\nconst std::span<const CommandRow> commandRows = rows;\n"
              "const std::span<const CommandPlace> commandPlaces = places;\n";
}

std::string contentsOf(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Leaves a file alone that already says the same, so that the build compiles nothing anew for it.
bool writeIfChanged(const std::string& path, const std::string& text) {
    // A file that cannot be read counts as empty, so a first build goes on to write it.
    if (contentsOf(path) == text) return true;
    std::ofstream file(path, std::ios::binary);
    file << text;
    // Flushed here because a full disk may show only when the buffer is written out.
    return static_cast<bool>(file.flush());
}

}  // namespace

int main(int count, char** arguments) try {
    if (count < 5) throw std::runtime_error("usage: make_tables <kind> <table> <output> <header name> [conditions]");
    const std::string kind = arguments[1], output = arguments[3];
    const std::vector<Row> rows = readTable(arguments[2]);
    if (rows.empty()) throw std::runtime_error("no rows");
    // The writers fill these and may throw halfway; the files of an earlier build then stay as
    // they were.
    std::ostringstream header, source;
    header << "// Made by the build from a table; change that.\n#pragma once\n\n";
    source << "// Made by the build from a table; change that.\n#include \"" << arguments[4] << ".h\"\n\n";
    if (kind == "strings")
        writeStrings(rows, header, source);
    else if (kind == "settings")
        writeSettings(rows, header, source);
    else
        writeCommands(rows, contentsOf(arguments[5]), header, source);
    // The source is written only if the header could be, and either failure makes the build step
    // fail.
    return writeIfChanged(output + ".h", header.str()) && writeIfChanged(output + ".cpp", source.str()) ? 0 : 1;
} catch (const std::exception& error) {
    std::cerr << "make_tables: " << (count > 2 ? arguments[2] : "") << ": " << error.what() << "\n";
    return 1;
}
