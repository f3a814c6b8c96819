#pragma once

#include <functional>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "common/base/descriptor.h"
#include "common/files/file_stamp.h"
#include "engine/bridge/objects.h"
#include "engine/codecs/file_part.h"

namespace sz {

// Fewer at the end of the stream.
std::string BytesAt(InStream& stream, uint64_t place, size_t length);

// A file from `begin` on.
class FileReader final : public Served<InStream, StreamSize> {
public:
    // Null when it cannot be opened.
    static Ref<FileReader> open(const std::string& path, std::error_code& reason, uint64_t begin = 0);
    static Ref<FileReader> of(Descriptor file, std::error_code& reason);
    // "name.001" was opened: "name.002" and so on follow it. The first one that is not there; empty for other names.
    std::string addVolumes(const std::string& first);
    explicit FileReader(uint64_t begin) : m_begin(begin) {}
    void close();  // whoever still holds it finds no bytes
    // What became of a file's contents.
    struct Outcome {
        uint64_t bytes = 0;
        std::error_code trouble = {};
        bool isChanged = false;  // a large one was written to while it was read
    };
    // Notes how far it was read, and whether it still is as it was when that began. What cannot be read counts as its
    // end from now on, and is noted, too. The outcome must stay as long as the reader.
    void noteIn(Outcome& outcome, const FileStamp& begun) {
        m_outcome = &outcome;
        m_begun = begun;
    }
    // For a file whose outcome is noted: called as soon as its last byte has been read.
    void atEnd(std::function<void()> call) { m_atEnd = std::move(call); }

    Result Read(void* data, uint32_t size, uint32_t* processed) override;
    Result Seek(int64_t offset, uint32_t origin, uint64_t* position) override;
    Result GetSize(uint64_t* size) override;
    std::string bytesAt(uint64_t place, size_t length);  // fewer at the end; empty when they cannot be read
    bool hasOnlyZerosFrom(uint64_t place);
    // What the disk cannot read counts as zeros from now on, so that the rest can be saved. Only for contents with
    // sums, which find them.
    void readOn() { m_readsOn = true; }
    const std::error_code& trouble() const { return m_failure; }

private:
    struct Part {
        std::string path;
        Descriptor file;      // the first ones stay open
        uint64_t start, end;  // within the whole
    };
    bool add(const std::string& path, std::error_code& reason);
    bool add(const std::string& path, Descriptor file, std::error_code& reason);
    int fileOf(const Part& part);
    bool mayGoOnBehind(uint64_t place, const Part& part);
    void noteRead(bool isEnd);

    const uint64_t m_begin;
    std::vector<Part> m_parts;
    Descriptor m_other;  // of the part that was read last among those that do not stay open
    uint64_t m_otherStart = 0;
    uint64_t m_whole = 0, m_at = 0;
    Outcome* m_outcome = nullptr;
    FileStamp m_begun;
    std::function<void()> m_atEnd;
    bool m_readsOn = false;
    uint64_t m_gapStart = 0, m_gapEnd = 0;  // the last place that could not be read; all of it counts as zeros
    uint64_t m_lost = 0;                    // the length of all of them
    std::error_code m_failure;
};

class TextReader final : public Served<InStream, StreamSize> {
public:
    explicit TextReader(std::string text) : m_text(std::move(text)) {}
    Result Read(void* data, uint32_t size, uint32_t* processed) override;
    Result Seek(int64_t offset, uint32_t origin, uint64_t* position) override;
    Result GetSize(uint64_t* size) override;

private:
    const std::string m_text;
    uint64_t m_at = 0;
};

// Writes an archive behind what the file already holds.
class FileWriter final : public Served<OutStream> {
public:
    explicit FileWriter(int file, uint64_t begin) : m_file(file), m_begin(begin) {}
    Result Write(const void* data, uint32_t size, uint32_t* processed) override;
    Result Seek(int64_t offset, uint32_t origin, uint64_t* position) override;
    Result SetSize(uint64_t size) override;
    const std::error_code& trouble() const { return m_reason; }

private:
    const int m_file;
    const uint64_t m_begin;
    uint64_t m_at = 0, m_end = 0;
    std::error_code m_reason;
};

}  // namespace sz
