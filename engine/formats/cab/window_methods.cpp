#include "engine/formats/cab/window_methods.h"

#include <memory>

#include "common/archives/bytes.h"
#include "common/archives/mspack_files.h"

namespace {

// The library reads whole cabinets only. So it is given one with a single folder and a single file, which is made up of
// our blocks while it reads; its checksums were tested already.
class Bridge : public MspackFiles {
public:
    Bridge(CabBlockReader& blocks, uint16_t type, uint32_t length, const std::function<bool(std::string_view)>& sink)
        : m_blocks(blocks), m_sink(sink), m_wanted((length + CabBlockSize - 1) / CabBlockSize * CabBlockSize) {
        constexpr uint32_t headerSize = 36, folderSize = 8, fileSize = 16 + 2;
        constexpr uint32_t dataAt = headerSize + folderSize + fileSize;
        ByteWriter tables;
        tables.text("MSCF").u32(0).u32(INT32_MAX).u32(0).u32(headerSize + folderSize).u32(0).u16(0x0103);
        tables.u16(1).u16(1).u16(0).u16(0).u16(0);
        tables.u32(dataAt).u16(static_cast<uint16_t>(blocks.total())).u16(type);
        tables.u32(length).u32(0).u16(0).u16(0x21).u16(0).u16(0).text(std::string_view("a\0", 2));
        m_head = std::move(tables.bytes);
    }

    CabData trouble(int error) const {
        if (error == MSPACK_ERR_OK) return CabData::Good;
        if (m_stopped) return CabData::Stopped;
        if (m_state == CabBlockReader::BadChecksum) return CabData::BadChecksum;
        return m_state == CabBlockReader::Cut ? CabData::Cut : CabData::Damaged;
    }

private:
    struct File : MspackFile {
        explicit File(Bridge& owner) : bridge(owner) {}
        int read(char* buffer, size_t room) override {
            size_t done = 0;
            // While the library looks for the end of the name it would read into the data, which passes only once.
            const bool isHead = at < static_cast<off_t>(bridge.m_head.size());
            if (isHead) done = bridge.m_head.copy(buffer, room, static_cast<size_t>(at));
            while (done < room && !isHead) {
                bridge.fill();
                const size_t count = bridge.m_block.copy(buffer + done, room - done, bridge.m_taken);
                bridge.m_taken += count;
                done += count;
            }
            at += static_cast<off_t>(done);
            return static_cast<int>(done);
        }
        bool write(std::string_view bytes) override { return bridge.take(bytes); }

        Bridge& bridge;
    };

    std::unique_ptr<MspackFile> openFile(const char*, int) override { return std::make_unique<File>(*this); }

    // The library reads ahead, beyond the block that it unpacks. The next one may be damaged or in a volume that is not
    // here, which says nothing against this one: zeros stand in its place, and what would be made of them is refused.
    void fill() {
        if (m_taken < m_block.size()) return;
        const bool isWanted = m_known < m_wanted && m_state == CabBlockReader::Good;
        if (isWanted) m_state = m_blocks.next();
        const bool isThere = isWanted && m_state == CabBlockReader::Good;
        const std::string_view packed = isThere ? m_blocks.packed() : m_zeros;
        const auto length = static_cast<uint16_t>(isThere ? m_blocks.length() : CabBlockSize);
        ByteWriter block;
        block.u32(0).u16(static_cast<uint16_t>(packed.size())).u16(length).text(packed);
        m_block = std::move(block.bytes);
        m_taken = 0;
        if (isThere) m_known += length;
    }

    bool take(std::string_view bytes) {
        m_given += bytes.size();
        if (m_given > m_known) return false;
        m_stopped = !m_sink(bytes);
        return !m_stopped;
    }

    CabBlockReader& m_blocks;
    const std::function<bool(std::string_view)>& m_sink;
    std::string m_head, m_block;  // the block with its header, and what was read of it
    size_t m_taken = 0;
    const std::string m_zeros = std::string(CabBlockSize, '\0');
    const uint64_t m_wanted;            // unpacked bytes, in whole blocks
    uint64_t m_known = 0, m_given = 0;  // the same of the sound blocks so far, and those that were unpacked
    CabBlockReader::State m_state = CabBlockReader::Good;
    bool m_stopped = false;
};

}  // namespace

CabData UnpackWindowMethod(CabBlockReader& blocks, uint16_t type, uint64_t length,
                           const std::function<bool(std::string_view)>& sink) {
    constexpr uint64_t longest = uint64_t{CabBlockSize} * UINT16_MAX;  // the library knows no longer folders
    if (length > longest || blocks.total() > UINT16_MAX) return CabData::Unsupported;
    Bridge bridge(blocks, type, static_cast<uint32_t>(length), sink);
    const std::unique_ptr<mscab_decompressor, decltype(&mspack_destroy_cab_decompressor)> library(
        mspack_create_cab_decompressor(&bridge), mspack_destroy_cab_decompressor);
    if (!library) return CabData::Unsupported;
    mscabd_cabinet* const cabinet = library->open(library.get(), "cabinet");
    if (!cabinet) return CabData::Damaged;
    const int error = library->extract(library.get(), cabinet->files, "file");
    const CabData result = bridge.trouble(error);
    library->close(library.get(), cabinet);
    return result;
}
