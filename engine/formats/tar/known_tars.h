#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "common/archives/probe.h"
#include "common/base/descriptor.h"
#include "engine/codecs/stream.h"

// What the engine remembers of packed tar archives between two commands: the decoded data of one that was listed, in a
// file without a name. It holds for one state of the archive and until the host forgets the archive. Packages with
// packed contents are remembered here, too.
struct KnownTar {
    std::shared_ptr<const Descriptor> decoded;  // null: none
    uint64_t decodedSize = 0;
};
KnownTar FindKnownTar(const ArcFile& file);
void RememberTar(const ArcFile& file, const KnownTar& known);
void ForgetTar(const std::string& path);

// Passes a decoder's bytes on and writes them into a file without a name, as long as there is room.
class CopyingSource : public ByteSource {
public:
    explicit CopyingSource(std::unique_ptr<ByteSource> source);
    ptrdiff_t read(char* buffer, size_t room) override;
    std::string trouble() const override { return m_source->trouble(); }
    bool hasRoom() const { return m_file != nullptr; }
    // When the end has been read: everything. Null when there was no room.
    std::shared_ptr<const Descriptor> copy() const { return m_complete ? m_file : nullptr; }
    std::shared_ptr<const Descriptor> soFar() const { return m_file; }  // also of data that breaks off
    uint64_t size() const { return m_written; }

private:
    std::unique_ptr<ByteSource> m_source;
    std::shared_ptr<const Descriptor> m_file;
    uint64_t m_written = 0, m_most = 0;
    bool m_complete = false;
};
