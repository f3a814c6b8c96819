#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

// An INI file held in memory. It is written as UTF-16LE with a byte-order mark, CR LF and one empty line between
// sections; either byte order and 8-bit text are read. Names of sections and keys are compared without regard to case,
// and the first of two equal ones counts. Unknown keys and comments inside sections are kept. A value may hold any
// bytes: blanks at its ends are protected by quotes, line breaks as common/files/wide_text.h describes.
class IniFile {
public:
    // A missing file is an empty one. Nothing, and the reason, when it cannot be read: it must not be saved over then.
    // What holds something, but neither sections nor text, is an illegal_byte_sequence.
    static std::optional<IniFile> load(const std::filesystem::path& path, std::error_code& reason);
    static IniFile fromBytes(std::string_view bytes);

    bool save(const std::filesystem::path& path, std::error_code& reason) const;  // by one rename
    std::string toBytes() const;

    std::vector<std::string> sections() const;  // in the order of the file
    std::optional<std::string> find(std::string_view section, std::string_view key) const;
    std::string get(std::string_view section, std::string_view key, std::string_view otherwise = {}) const;

    void set(std::string_view section, std::string_view key, std::string_view value);  // new ones go to the end
    bool remove(std::string_view section, std::string_view key);                       // false: it was not there
    void removeSection(std::string_view section);
    void renameSection(std::string_view section, std::string_view name);

private:
    struct Line {
        std::string key;  // empty: a comment, whose text is the value
        std::string value;
    };
    struct Section {
        std::string name;
        std::vector<Line> lines = {};
    };
    static IniFile fromText(std::u16string_view text);
    void readLine(std::u16string_view line);
    size_t indexOf(std::string_view section) const;  // the number of sections when it is not there

    std::vector<Section> m_sections;
};
