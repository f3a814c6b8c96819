// Build tool: turns a table of texts, settings or commands (tab-separated, first line the headings) into a
// C++ header and source. Called as: make_tables <kind> <table> <output without extension> <name of the header>.

#include <fstream>
#include <functional>
#include <iostream>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace {

using Row = std::vector<std::string>;

std::vector<Row> readTable(const std::string& path) {
    std::ifstream file(path);
    std::vector<Row> rows;
    std::string line;
    std::getline(file, line);
    while (std::getline(file, line)) {
        if (line.empty()) continue;
        Row row;
        std::istringstream cells(line);
        for (std::string cell; std::getline(cells, cell, '\t');) row.push_back(cell);
        row.resize(12);
        rows.push_back(row);
    }
    return rows;
}

// The tables write line ends and tabs as \n, \r and \t and a backslash as \\; quotes stand for themselves.
std::string literal(const std::string& cell) {
    std::string text = "\"";
    for (size_t i = 0; i < cell.size(); ++i) {
        const char c = cell[i];
        if (c == '\\' && i + 1 < cell.size() && std::string("nrt\\").find(cell[i + 1]) != std::string::npos) {
            text += c;
            text += cell[++i];
        } else if (c == '\\' || c == '"') {
            text += '\\';
            text += c;
        } else if (c == '?') {
            text += "\\?";
        } else {
            text += c;
        }
    }
    return text + "\"";
}

void writeStrings(const std::vector<Row>& rows, std::ostream& header, std::ostream& source) {
    std::map<std::string, std::string> texts;
    header << "#include <cstdint>\n\nenum class Str : uint16_t {\n";
    source << "const char* const strTexts[] = {\n";
    for (const Row& row : rows) {
        const std::string& name = row[2];
        const auto [known, isNew] = texts.try_emplace(name, row[3]);
        if (!isNew) {
            if (known->second != row[3]) throw std::runtime_error("two texts for " + name);
            continue;
        }
        header << "    " << name << ",\n";
        source << "    " << literal(row[3]) << ",\n";
    }
    header << "};\n\nextern const char* const strTexts[];\n";
    source << "};\n";
}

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
        const std::string section = row[0] == "Zelbor" ? "Zelbor\\" + row[1] : row[1];
        const std::string name = row[2] == "(unnamed)" ? "" : row[2];
        const std::string type = row[3] == "int"     ? "Int"
                                 : row[3] == "int64" ? "Int64"
                                 : row[3] == "text"  ? "Text"
                                                     : "Binary";
        std::string number = "0", text = row[4];
        if (text.starts_with('"')) {
            text = text.substr(1, text.size() - 2);
        } else if (!text.starts_with('(')) {
            number = text;
            text.clear();
        }
        std::string plainSection;
        for (char c : section) plainSection += c == '\\' ? "\\\\" : std::string(1, c);
        source << "    {\"" << plainSection << "\", " << literal(name) << ", SettingType::" << type << ", " << number
               << ", " << literal(text) << "},\n";
        header << "    {\"" << plainSection << "\", " << literal(name) << "},\n";
    }
    header << "};\n";
    source << "};\n";
}

void writeCommands(const std::vector<Row>& rows, std::ostream& header, std::ostream& source) {
    header << "#include <cstddef>\n\nenum class Cmd : int {\n";
    std::set<std::string> names;
    source << "const CommandRow commandRows[] = {\n";
    for (const Row& row : rows) {
        const size_t dash = row[0].find('-');
        const std::string first = row[0].substr(0, dash);
        const std::string last = dash == std::string::npos ? first : row[0].substr(dash + 1);
        if (!names.insert(row[1]).second) throw std::runtime_error("two commands named " + row[1]);
        header << "    " << row[1] << " = " << first << ",\n";
        source << "    {" << first << ", " << last << ", " << (row[7] == "yes" ? "true" : "false");
        for (int cell : {1, 2, 3, 4, 5, 6, 9}) source << ", " << literal(row[cell]);
        source << "},\n";
    }
    header << "};\n\n// One row of the command table; a command with several numbers stands once, with its range.\n"
              "struct CommandRow {\n    int first, last;\n"
              "    bool isAction;  // of the main window; other menus have numbers and keys of their own\n"
              "    const char *name, *menuText, *prompt, *keys, *icon, *place, "
              "*rule;\n};\n\nextern const CommandRow commandRows[];\nextern const size_t commandRowCount;\n";
    source << "};\nconst size_t commandRowCount = " << rows.size() << ";\n";
}

// Leaves a file alone that already says the same, so that the build compiles nothing anew for it.
bool writeIfChanged(const std::string& path, const std::string& text) {
    std::ifstream old(path, std::ios::binary);
    std::ostringstream known;
    known << old.rdbuf();
    if (old && known.str() == text) return true;
    std::ofstream file(path, std::ios::binary);
    file << text;
    return static_cast<bool>(file.flush());
}

}  // namespace

int main(int count, char** arguments) try {
    if (count != 5) throw std::runtime_error("usage: make_tables <kind> <table> <output> <header name>");
    using Writer = void (*)(const std::vector<Row>&, std::ostream&, std::ostream&);
    const std::map<std::string, Writer> writers = {
        {"strings", writeStrings}, {"settings", writeSettings}, {"commands", writeCommands}};
    const std::vector<Row> rows = readTable(arguments[2]);
    if (rows.empty()) throw std::runtime_error("no rows");
    const std::string output = arguments[3];
    std::ostringstream header, source;
    header << "// Made by the build from a table; change that.\n#pragma once\n\n";
    source << "// Made by the build from a table; change that.\n#include \"" << arguments[4] << ".h\"\n\n";
    writers.at(arguments[1])(rows, header, source);
    return writeIfChanged(output + ".h", header.str()) && writeIfChanged(output + ".cpp", source.str()) ? 0 : 1;
} catch (const std::exception& error) {
    std::cerr << "make_tables: " << (count > 2 ? arguments[2] : "") << ": " << error.what() << "\n";
    return 1;
}
