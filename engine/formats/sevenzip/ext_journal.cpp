/*
 * Reads the journal of an ext3 or ext4 image and lays the blocks of its finished transactions over
 * the places where they belong. The constructor of Journal follows the journal's inode and lists
 * the journal's own blocks. read() then walks the log from its starting block, one transaction
 * after the other, and drops what was revoked later. It uses up the position in the log, so it
 * serves once for each Journal. Where there is nothing to replay, the result is empty.
 */
#include "engine/formats/sevenzip/ext_journal.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "common/archives/placed_bytes.h"
#include "engine/formats/sevenzip/other_blocks.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

namespace {

constexpr uint32_t journalMark = 0xC03B3998;

// `stored` tells where in the journal the newer contents are. The transaction is kept to weigh the
// block against revocations.
struct NewerBlock {
    OtherBlock stored;
    uint32_t transaction = 0;
};
using NewerBlocks = std::map<uint64_t, NewerBlock>;  // by the places where they belong

uint32_t bigEndian(const Bytes& bytes, size_t offset) {
    return __builtin_bswap32(bytes.u32(offset));
}

class Journal {
public:
    explicit Journal(InStream& image) : m_image(image) {
        constexpr uint64_t superblockAt = 1024, smallestBlock = 1024;
        constexpr uint32_t needsJournal = 4, haveUpper = 0x80, largestShift = 6, inode = 8;
        const std::string start = BytesAt(image, superblockAt, 1024);
        const Bytes superblock(start);
        const uint32_t features = superblock.u32(96), shift = superblock.u32(24);
        // Without the flag there is nothing to replay: m_blocks stays empty, and read() returns at
        // once. The limit on the shift allows blocks up to 1024 << 6 = 65536 bytes.
        if (!(features & needsJournal) || shift > largestShift) return;
        m_blockSize = smallestBlock << shift;
        uint64_t imageSize = 0;
        image.Seek(0, SEEK_END, &imageSize);
        m_mostBlocks = std::min<uint64_t>(imageSize / m_blockSize, 10'240'000);  // no journal is longer
        const std::string groups = block(superblock.u32(20) + 1);
        const Bytes group(groups);
        const uint64_t inodes = group.u32(8) | (features & haveUpper ? uint64_t{group.u32(40)} << 32 : 0);
        // Inodes are counted from 1, so the eighth lies seven sizes into the table of the first
        // group: with inodes of 256 bytes, 1792 bytes behind its start.
        const std::string found = BytesAt(image, inodes * m_blockSize + (inode - 1) * superblock.u16(88), 128);
        const Bytes places = Bytes(found).from(40);
        if (places.u16(0) == extentsMark) {
            addExtents(places, 1);
        } else {
            // Twelve places of 4 bytes fill the first 48 bytes. The place at 48 leads to a block
            // of places, the one at 52 to a block of places of such blocks.
            addListed(places, 12, 0);
            addListed(places.from(48), 1, 1);
            addListed(places.from(52), 1, 2);
        }
    }

    uint64_t blockSize() const { return m_blockSize; }

    // The blocks that are newer there than in their places.
    OtherBlocks read() {
        if (m_blocks.empty()) return {};
        constexpr uint32_t hasFastCommits = 0x20, usualLength = 256;
        const std::string start = block(m_blocks[0]);
        const Bytes head(start);
        m_features = bigEndian(head, 40);
        m_first = bigEndian(head, 20);
        m_at = bigEndian(head, 28);
        uint64_t count = bigEndian(head, 16);
        const uint32_t fastCommits = bigEndian(head, 84);
        // Fast commits take the end of the journal, which is not part of the log. A told length of
        // 0 means 256 blocks, so 8192 become 7936. The inner minimum keeps the unsigned count from
        // falling below 0.
        if (m_features & hasFastCommits) count -= std::min<uint64_t>(count, fastCommits ? fastCommits : usualLength);
        if (bigEndian(head, 0) != journalMark || m_at == 0) return {};
        // Cut to the log's length, because next() goes back to the start of the log at the end of
        // this vector.
        m_blocks.resize(std::min<uint64_t>(m_blocks.size(), count));
        // next() uses both as indexes without a test, so they must lie within the list. An empty
        // list ends here as well.
        if (std::max(m_first, m_at) >= m_blocks.size()) return {};
        // Transactions are numbered without gaps. The first one that is unfinished or has another
        // number ends the log.
        for (uint32_t transaction = bigEndian(head, 24); readTransaction(transaction); ++transaction) continue;
        OtherBlocks counted;
        for (const auto& [place, block] : m_newer) {
            const auto revoked = m_revoked.find(place);
            // A block counts only if it was written after the last transaction that revoked its
            // place. Written in 7 and revoked in 8, it is dropped; written again in 9, it counts.
            // Within the same transaction the revocation wins.
            if (revoked == m_revoked.end() || block.transaction > revoked->second) counted[place] = block.stored;
        }
        return counted;
    }

private:
    static constexpr uint16_t extentsMark = 0xF30A;

    std::string block(uint64_t place) const { return BytesAt(m_image, place * m_blockSize, m_blockSize); }

    // A forged one may name the same blocks again and again, which would take all memory.
    bool isFull() const { return m_blocks.size() >= m_mostBlocks; }
    void add(uint64_t place) {
        if (!isFull()) m_blocks.push_back(place);
    }

    // The allowed levels fall by one with each step down, so a node that names itself cannot
    // recurse without end. Entries start at i = 1, as the node's head takes the first 12 bytes.
    void addExtents(const Bytes& node, int mostLevels) {
        constexpr size_t size = 12;
        const uint16_t count = node.u16(2), levels = node.u16(6);
        if (node.u16(0) != extentsMark || levels > mostLevels) return;
        for (size_t i = 1; i <= count && node.has(i * size, size) && !isFull(); ++i) {
            const Bytes extent = node.from(i * size);
            if (levels > 0) {
                const std::string next = block(extent.u32(4) | uint64_t{extent.u16(8)} << 32);
                addExtents(Bytes(next), levels - 1);
            } else {
                const uint64_t first = extent.u32(8) | uint64_t{extent.u16(6)} << 32;
                for (uint64_t place = first; place < first + extent.u16(4); ++place) add(place);
            }
        }
    }

    // A place of 0 ends the list at its level.
    void addListed(const Bytes& places, size_t count, int levels) {
        for (size_t i = 0; i < count && places.u32(i * 4) != 0 && !isFull(); ++i) {
            const uint32_t place = places.u32(i * 4);
            if (levels == 0) {
                add(place);
            } else {
                const std::string next = block(place);
                addListed(Bytes(next), m_blockSize / 4, levels - 1);
            }
        }
    }

    // Behind the last block comes the first one of the log.
    uint64_t next() {
        const uint64_t place = m_blocks[m_at];
        if (++m_at == m_blocks.size()) m_at = m_first;
        // Goes on counting past the wrap, so that the callers stop after as many blocks as the log
        // holds and do not go round it again.
        ++m_read;
        return place;
    }

    // Only one with an end counts.
    bool readTransaction(uint32_t number) {
        enum Kind : uint32_t { Places = 1, End = 2, Revoked = 5 };
        NewerBlocks newer;
        std::vector<uint64_t> revoked;
        while (m_read < m_blocks.size()) {
            const std::string stored = block(next());
            const Bytes bytes(stored);
            const uint32_t kind = bigEndian(bytes, 4);
            // A block with another number is usually left from an earlier round of the log.
            if (bigEndian(bytes, 0) != journalMark || bigEndian(bytes, 8) != number) return false;
            if (kind == Places) {
                readPlaces(bytes, number, newer);
            } else if (kind == Revoked) {
                const size_t end = bigEndian(bytes, 12), size = hasLongPlaces() ? 8 : 4;
                // `end` counts from the start of the block and includes its head of 16 bytes. With
                // end = 24 there are two short places, at 16 and 20, or one long one.
                for (size_t at = 16; at + size <= end && bytes.has(at, size); at += size)
                    revoked.push_back(hasLongPlaces() ? __builtin_bswap64(bytes.u64(at)) : bigEndian(bytes, at));
            } else if (kind == End) {
                // Taken over only here, so a transaction that breaks off leaves no trace.
                // Transactions come in rising order, so newer blocks and revocations replace older
                // ones.
                for (const auto& [place, block] : newer) m_newer[place] = block;
                for (const uint64_t place : revoked) m_revoked[place] = number;
                return true;
            } else {
                return false;
            }
        }
        return false;
    }

    void readPlaces(const Bytes& bytes, uint32_t number, NewerBlocks& newer) {
        constexpr uint32_t shortSums = 8, longSums = 0x10;
        constexpr uint32_t lacksMark = 1, sameDisk = 2, isLast = 8;
        constexpr size_t nameOfDisk = 16;
        // Long places with short sums, for example, take 8 + 4 + 2 = 14 bytes.
        const size_t size =
            m_features & longSums ? 16 : 8 + (hasLongPlaces() ? 4 : 0) + (m_features & shortSums ? 2 : 0);
        uint32_t flags = 0;
        for (size_t at = 12; !(flags & isLast) && bytes.has(at, size) && m_read < m_blocks.size(); at += size) {
            flags = bigEndian(bytes, at + 4);
            const uint64_t upper = hasLongPlaces() ? bigEndian(bytes, at + 8) : 0;
            // The contents follow in the log in the order of these entries, so next() has to be
            // called exactly once for each. lacksMark is set where the contents began with the
            // journal's own mark, which is blanked in the log so that the block is not mistaken
            // for one of the journal's.
            newer[bigEndian(bytes, at) | upper << 32] = {{next(), (flags & lacksMark) != 0}, number};
            if (!(flags & sameDisk)) at += nameOfDisk;
        }
    }

    bool hasLongPlaces() const { return m_features & 2; }

    InStream& m_image;
    uint64_t m_blockSize = 0, m_mostBlocks = 0;
    std::vector<uint64_t> m_blocks;  // the places of its own
    uint32_t m_features = 0;
    // Indexes into m_blocks, not places in the image; m_read is the number of blocks taken so far.
    uint64_t m_first = 0, m_at = 0, m_read = 0;
    NewerBlocks m_newer;
    std::map<uint64_t, uint32_t> m_revoked;  // by the last transaction that says so
};

}  // namespace

Ref<InStream> WithJournal(const Ref<InStream>& image) {
    Journal journal(*image.get());
    OtherBlocks newer = journal.read();
    return WithOtherBlocks(image, journal.blockSize(), std::move(newer));
}

}  // namespace sz
