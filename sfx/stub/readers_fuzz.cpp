/*
 * Puts arbitrary bytes through the archive readers and the LZX decoder under libFuzzer, and aborts
 * when a result breaks a rule. The input is wrapped as an in-memory Input and tried as Zip, Lzh
 * and Cab; an archive that opens is unpacked within fixed limits. Input that begins with neither
 * archive mark then goes to the decoder directly, half of it per frame.
 */
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "sfx/stub/archive.h"
#include "sfx/stub/lzx_decoder.h"
#include "sfx/stub/safe_names.h"

namespace {

class MemoryInput : public Input {
public:
    explicit MemoryInput(std::string_view bytes) : m_bytes(bytes) {}
    uint64_t size() const override { return m_bytes.size(); }
    // string_view::copy throws when the place lies past the end, so that is tested first. A read
    // that gets fewer bytes than it asked for counts as failed.
    bool readAt(uint64_t at, char* buffer, size_t length) const override {
        return at <= m_bytes.size() && m_bytes.copy(buffer, length, at) == length;
    }

private:
    std::string_view m_bytes;
};

void unpackAll(StubArchive& archive) {
    constexpr size_t mostEntries = 20, mostBytes = 1 << 20;
    for (size_t index = 0; index < archive.entries.size() && index < mostEntries; ++index) {
        const StubEntry& entry = archive.entries[index];
        for (const bool forWindows : {false, true}) {
            // The slashes around the path let one search find ".." at the start, in the middle and
            // at the end.
            if (("/" + SafeRelativePath(entry.path, forWindows).value_or("") + "/").find("/../") != std::string::npos)
                abort();
        }
        uint64_t given = 0, calls = 0;
        const Unpacked state = archive.unpack(index, "secret", [&](std::string_view piece) {
            return (given += piece.size()) < mostBytes && ++calls < 100;
        });
        // Damaged data may give less than the entry's size, but never more.
        if (given > entry.size || (state == Unpacked::Good && given != entry.size)) abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    const MemoryInput input(bytes);
    PayloadOf(input);
    for (const SfxFormat format : {SfxFormat::Zip, SfxFormat::Lzh, SfxFormat::Cab}) {
        if (const auto archive = OpenStubArchive(format, {input, 0, size})) unpackAll(*archive);
    }
    // In a cabinet the checksums keep most changes away from the decoder.
    if (bytes.starts_with("PK") || bytes.starts_with("MSCF")) return 0;
    LzxDecoder decoder(LzxDecoder::LeastWindowBits);
    if (decoder.frame(bytes.substr(0, size / 2), LzxDecoder::FrameSize)) decoder.frame(bytes.substr(size / 2), 1000);
    return 0;
}
