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
    std::string trouble() const override { return source->trouble(); }
    bool hasRoom() const { return file != nullptr; }
    // When the end has been read: everything. Null when there was no room.
    std::shared_ptr<const Descriptor> copy() const { return complete ? file : nullptr; }
    uint64_t size() const { return written; }

private:
    std::unique_ptr<ByteSource> source;
    std::shared_ptr<const Descriptor> file;
    uint64_t written = 0, most = 0;
    bool complete = false;
};
