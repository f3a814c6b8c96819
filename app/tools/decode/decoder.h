#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct DecodedFile {
    std::string name;  // one part of a path that leads nowhere else, in UTF-8
    std::string bytes;
};

// Finds the files that were sent as text. It works in memory, so only whole files ever reach the disk, and any text is
// safe to give it.
class CDecode {
public:
    // Learns how many bytes of the text have been read; its false stops the work.
    using Watcher = std::function<bool(size_t bytes)>;

    // Both are false when they were stopped.
    bool ScanFile(std::string_view text, const Watcher& watcher = {});    // uuencode and xxencode, also in parts
    bool DecodeFile(std::string_view text, const Watcher& watcher = {});  // "begin-base64", MIME, partial messages

    const std::vector<DecodedFile>& files() const { return m_files; }
    // Names of files that are damaged, cut or lack parts.
    const std::vector<std::string>& broken() const { return m_broken; }
    // Attachments in an encoding that is not read here. A name may be empty.
    const std::vector<std::string>& leftOut() const { return m_leftOut; }

    // For the two readers. `name` is as the text has it: any path, in any coding.
    void add(std::string_view name, std::string bytes);
    void addBroken(std::string_view name);
    void addLeftOut(std::string_view name);

private:
    std::vector<DecodedFile> m_files;
    std::vector<std::string> m_broken, m_leftOut;
};

// What the first telling line of a text promises.
enum class EncodedText { None = 0, Mime = 0xFFFD, Begin = 0xFFFE };
EncodedText IsEncodedTextFile(std::string_view text);
