#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/sfx_settings.h"
#include "engine/codecs/stream.h"
#include "sfx/stub/own_file.h"

struct StubEntry {
    enum Kind { File, Folder, Link };
    Kind kind = File;
    std::string path;    // as the archive has it: not to be trusted
    std::string target;  // of a link; empty where the contents hold it
    uint64_t size = 0;
    FileFacts facts;
    bool encrypted = false;
};

enum class Unpacked { Good, Damaged, Unsupported, WrongPassword, Stopped };
using StubSink = std::function<bool(std::string_view)>;  // false: stop

// The archive behind a self-extractor.
class StubArchive {
public:
    virtual ~StubArchive() = default;
    // Gives the sink no more than the entry's size. Fastest in the order of the entries.
    virtual Unpacked unpack(size_t index, std::string_view password, const StubSink& sink) = 0;

    std::vector<StubEntry> entries;
};

// Null when its directory is damaged or cut. The input must stay as long as the archive.
std::unique_ptr<StubArchive> OpenStubArchive(SfxFormat format, const Stretch& bytes);

// --- for the three readers

std::unique_ptr<StubArchive> OpenStubZip(const Stretch& bytes);
std::unique_ptr<StubArchive> OpenStubLzh(const Stretch& bytes);
std::unique_ptr<StubArchive> OpenStubCab(const Stretch& bytes);

constexpr uint32_t ModeType = 0170000, ModeFolder = 0040000, ModeLink = 0120000;

int64_t SecondsOfDosTime(uint32_t dateAndTime);  // which is local time

class StretchSource : public ByteSource {
public:
    explicit StretchSource(const Stretch& bytes) : m_rest(bytes) {}
    ptrdiff_t read(char* buffer, size_t room) override;

private:
    Stretch m_rest;
};
