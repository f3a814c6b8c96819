/*
 * Cuts a finished cabinet into volumes without packing anything anew. Splitter first reads the
 * packed size of each block, and from these sizes alone Layout plans which blocks, or parts of
 * blocks, go into which volume. The volumes are then written in order, by copying the packed bytes
 * and building new tables around them. Nothing is written before the whole plan stands and its
 * paths are found free. Layout counts the bytes of headers, names and blocks itself, so its
 * constants must agree with what write really puts out.
 */
#include "engine/formats/cab/volumes.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <utility>

#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/text/texts.h"
#include "engine/formats/cab/blocks.h"
#include "engine/formats/cab/tables.h"

namespace fs = std::filesystem;

namespace {

constexpr uint16_t setNumber = 20028;
constexpr uint16_t fromPrevious = 0xFFFD, toNext = 0xFFFE, throughout = 0xFFFF;
// The 1 in fileSize is the zero byte that ends a name: a name of 5 bytes takes 16 + 1 + 5 = 22
// bytes.
constexpr size_t headerSize = 36, folderSize = 8, blockHeader = 8, fileSize = 16 + 1;

// The part of a folder that one volume holds. Readers expect that a block lies across each border, so the last block is
// split when the folder goes on.
struct Slice {
    uint32_t folder;
    // Both are numbers within the folder and both are included. A split block is the last one of
    // its slice and the first one of the next.
    size_t firstBlock, lastBlock;
    size_t skipped = 0;  // bytes of the first block that the volume before has
    size_t split = 0;    // bytes of the last block that are here; 0: all
    bool isEmpty = false;
};

struct Volume {
    std::vector<Slice> slices;
    size_t size = 0;
};

// Decides what goes into which volume.
class Layout {
public:
    // The lists point into the cabinet's own files, so it must outlive the layout, and each file's
    // folder number must be below the count of folders. The size is taken from the member because
    // the parameter has been moved from by then.
    Layout(const Cabinet& cabinet, std::vector<std::vector<uint16_t>> blocks, size_t limit, size_t emptySize)
        : m_blocks(std::move(blocks)), m_limit(limit), m_emptySize(emptySize), m_folderFiles(this->m_blocks.size()) {
        for (const CabFile& file : cabinet.files()) m_folderFiles[file.folder].push_back(&file);
        for (auto& files : m_folderFiles) {
            std::stable_sort(files.begin(), files.end(),
                             [](const CabFile* a, const CabFile* b) { return a->offset < b->offset; });
        }
    }

    // False when a volume cannot even hold the names of the files that lie in one block.
    bool make() {
        begin();
        for (uint32_t folder = 0; folder < m_blocks.size(); ++folder) {
            if (!addFolder(folder)) return false;
        }
        return true;
    }

    std::vector<Volume> volumes;
    const std::vector<const CabFile*>& filesOf(uint32_t folder) const { return m_folderFiles[folder]; }

    static size_t firstBlockOf(const CabFile& file) { return file.offset / CabBlockSize; }
    // The last byte counts, not the end: with blocks of 32768 bytes, a file of 32768 bytes at
    // offset 0 ends in block 0, and one of 5000 bytes at 30000 ends in block 1. The sum is made in
    // 64 bits so that it cannot wrap.
    static size_t lastBlockOf(const CabFile& file) {
        return file.size ? (uint64_t{file.offset} + file.size - 1) / CabBlockSize : firstBlockOf(file);
    }
    // An empty file at the end of a folder has no block of its own and goes with the last one.
    bool isIn(const CabFile& file, const Slice& slice) const {
        // A folder without blocks is treated as if it had a block 0, which is also what addEmpty
        // writes into its slice.
        const size_t last = m_blocks[slice.folder].empty() ? 0 : m_blocks[slice.folder].size() - 1;
        return std::min(firstBlockOf(file), last) <= slice.lastBlock &&
               std::min(lastBlockOf(file), last) >= slice.firstBlock;
    }

private:
    void begin() { volumes.push_back({{}, m_emptySize}); }
    // Gives 0 instead of wrapping round when the volume is already over the limit, as happens when
    // the limit is below the empty size.
    size_t left() const { return m_limit - std::min(m_limit, volumes.back().size); }

    // Room for the names of the files that come with this block.
    size_t namesOf(uint32_t folder, size_t block, bool isFirstHere) const {
        const Slice here{folder, block, block};
        const Slice before{folder, block - 1, block - 1};
        size_t size = 0;
        const auto& files = m_folderFiles[folder];
        // The binary search holds only while the last blocks do not fall along the order of
        // offsets.
        auto file = std::partition_point(files.begin(), files.end(),
                                         [&](const CabFile* each) { return lastBlockOf(*each) < block; });
        // One block further is looked at because of empty files at the end: in a folder of 3 full
        // blocks such a file has block number 3, and isIn pulls it back to 2.
        for (; file != files.end() && firstBlockOf(**file) <= block + 1; ++file) {
            const bool isKnown = !isFirstHere && isIn(**file, before);
            if (isIn(**file, here) && !isKnown) size += fileSize + (*file)->stored.size();
        }
        return size;
    }

    // Readers take it that no file begins behind a border in the folder that lies across it. So the border comes after
    // the begin of the last file, and a part of that block must fit here.
    size_t unsplitSize(uint32_t folder) const {
        const size_t last = m_blocks[folder].size() - 1;
        const size_t border =
            m_folderFiles[folder].empty() ? 0 : std::min(firstBlockOf(*m_folderFiles[folder].back()), last);
        size_t size = folderSize + 1;
        for (size_t block = 0; block <= border; ++block) {
            size += namesOf(folder, block, block == 0) + blockHeader;
            if (block < border) size += m_blocks[folder][block];
        }
        return size;
    }

    bool addFolder(uint32_t folder) {
        const size_t count = m_blocks[folder].size();
        if (count == 0) return addEmpty(folder);
        // A folder moves to a new volume only when its unsplittable beginning does not fit here.
        // The second test asks about that new volume; if it is too small as well, no further one
        // would help.
        if (unsplitSize(folder) > left()) begin();
        if (unsplitSize(folder) > left()) return false;
        size_t skipped = 0;
        bool isFirstHere = true;
        for (size_t block = 0; block < count;) {
            Volume& volume = volumes.back();
            const size_t names = namesOf(folder, block, isFirstHere) + (isFirstHere ? folderSize : 0);
            const size_t rest = m_blocks[folder][block] - skipped;
            // Behind a whole block there must be room for a part of the next one.
            const size_t nextPart = block + 1 < count ? blockHeader + 1 + namesOf(folder, block + 1, false) : 0;
            // The block goes in whole only if the next one can at least begin behind it; otherwise
            // this block has to be the split one.
            const bool isWhole = names + blockHeader + rest + nextPart <= left();
            // A split needs room for one byte behind the names and the header, and two bytes to
            // divide, so that each side gets some.
            if (!isWhole && (names + blockHeader >= left() || rest < 2)) return false;
            if (isFirstHere) volume.slices.push_back({folder, block, block, skipped});
            Slice& slice = volume.slices.back();
            slice.lastBlock = block;
            isFirstHere = false;
            volume.size += names + blockHeader;
            if (isWhole) {
                volume.size += rest;
                skipped = 0;
                ++block;
                continue;
            }
            // left() no longer includes the names and the header, which were added just before.
            // One byte is held back at least: with 905 bytes left and a rest of 900, where no next
            // block could begin, 899 go here and 1 into the next volume.
            slice.split = std::min(left(), rest - 1);
            volume.size += slice.split;
            // It adds up, as a block may run through more than two volumes: 2500 bytes with room
            // for 1000 each time are skipped by 1000, then by 2000.
            skipped += slice.split;
            isFirstHere = true;
            // This may move the volumes in memory, so `volume` and `slice` must not be used after
            // it. The loop goes on with the same block.
            begin();
        }
        return true;
    }

    // Such a folder is not divided: its entry and all its names go into one volume, or the plan
    // fails.
    bool addEmpty(uint32_t folder) {
        size_t size = folderSize;
        for (const CabFile* file : m_folderFiles[folder]) size += fileSize + file->stored.size();
        if (size > left()) begin();
        volumes.back().slices.push_back({.folder = folder, .firstBlock = 0, .lastBlock = 0, .isEmpty = true});
        volumes.back().size += size;
        return volumes.back().size <= m_limit;
    }

    const std::vector<std::vector<uint16_t>> m_blocks;  // packed sizes
    const size_t m_limit, m_emptySize;
    std::vector<std::vector<const CabFile*>> m_folderFiles;
};

class Splitter {
public:
    Splitter(EngineRun& run, const Cabinet& cabinet) : m_run(run), m_cabinet(cabinet) {}

    int all(uint64_t volumeSize) {
        std::vector<std::vector<uint16_t>> blocks;
        for (const CabFolder& folder : m_cabinet.folders()) {
            CabBlockReader reader(m_cabinet, folder);
            auto& sizes = blocks.emplace_back();
            // Each folder is read to its end for the sizes. Any state but End, such as a bad
            // checksum, stops the work before a volume exists.
            CabBlockReader::State state = reader.next();
            for (; state == CabBlockReader::Good; state = reader.next())
                sizes.push_back(static_cast<uint16_t>(reader.packed().size()));
            if (state != CabBlockReader::End) return fail(m_run.command.archive, GetText(Str::SomeErrorOccurred));
        }
        // How many volumes there will be is not known yet, so room for both neighbours' names is
        // reckoned with a high number. Each volume reserves it, even the first and the last, which
        // have one neighbour at most.
        const size_t names = 2 * (nameOf(100'000).size() + 2);
        Layout layout(m_cabinet, std::move(blocks), static_cast<size_t>(volumeSize), headerSize + names);
        if (!layout.make()) return fail(m_run.command.archive, GetText(Str::SomeErrorOccurred));
        // All paths are tested before the first is written, so a file that is in the way costs no
        // half-made set.
        for (size_t i = 0; i < layout.volumes.size(); ++i) {
            if (IsThere(pathOf(i)))
                return fail(pathOf(i), SystemErrorText(std::make_error_code(std::errc::file_exists)));
        }
        for (size_t i = 0; i < layout.volumes.size(); ++i) {
            std::error_code reason;
            if (!m_run.cancelledNow() && write(layout, i, reason)) continue;
            // The volume that failed is not in this list, since write enters a path only after its
            // commit.
            for (const std::string& path : m_written) unlink(path.c_str());
            return m_run.cancelled() ? m_run.outcome() : fail(pathOf(i), SystemErrorText(reason));
        }
        return m_run.outcome();
    }

private:
    int fail(const std::string& path, const std::string& reason) {
        m_run.abort(path, reason);
        return ArcFailed;
    }

    std::string pathOf(size_t volume) const { return CabVolumePath(m_run.command.archive, volume + 1); }
    std::string nameOf(size_t volume) const { return fs::path(pathOf(volume)).filename(); }

    bool write(const Layout& layout, size_t number, std::error_code& reason) {
        const Volume& volume = layout.volumes[number];
        const bool isLast = number + 1 == layout.volumes.size();
        const std::string header = NewCabHeader(setNumber, static_cast<uint16_t>(number),
                                                {number ? nameOf(number - 1) : "", isLast ? "" : nameOf(number + 1)});
        const std::string path = pathOf(number);
        SafeFile file(path, reason);
        std::string data;
        // The tables stand before the data but hold its offsets, which are not known yet. So they
        // are made once just for their length, zeros keep their place, and the real ones are
        // written over them at the end. Both must come out equally long.
        const size_t tablesSize = tables(layout, volume, header, {}, 0).size();
        if (!file || !file.write(std::string(tablesSize, '\0'), reason)) return false;
        uint64_t size = tablesSize;
        std::vector<uint64_t> starts;
        for (const Slice& slice : volume.slices) {
            // `size` is the running offset in the volume; copy moves it on by what it writes.
            starts.push_back(size);
            if (!slice.isEmpty && !copy(slice, file, size, reason)) return false;
        }
        if (lseek(file.descriptor(), 0, SEEK_SET) != 0 ||
            !file.write(tables(layout, volume, header, starts, size), reason) ||
            !file.commit(reason, SafeFile::Keep, SafeFile::Later))
            return false;
        m_written.push_back(path);
        return true;
    }

    std::string tables(const Layout& layout, const Volume& volume, const std::string& header,
                       const std::vector<uint64_t>& starts, uint64_t size) const {
        CabTables made;
        for (size_t i = 0; i < volume.slices.size(); ++i) {
            const Slice& slice = volume.slices[i];
            // A split block counts in both volumes: blocks 3 to 5 are three here, even if 5 goes
            // on in the next.
            const size_t blocks = slice.isEmpty ? 0 : slice.lastBlock - slice.firstBlock + 1;
            made.addFolder(starts.empty() ? 0 : starts[i], static_cast<uint16_t>(blocks),
                           m_cabinet.folders()[slice.folder].type, {});
            for (const CabFile* file : layout.filesOf(slice.folder)) {
                if (layout.isIn(*file, slice)) made.addFile(*file, placeOf(*file, slice, static_cast<uint16_t>(i)));
            }
        }
        return made.finish(header, size);
    }

    // The folder's number in its volume, or a word for a file that lies across a border.
    static uint16_t placeOf(const CabFile& file, const Slice& slice, uint16_t folder) {
        const size_t first = Layout::firstBlockOf(file), last = Layout::lastBlockOf(file);
        const bool comes = first < slice.firstBlock || (first == slice.firstBlock && slice.skipped);
        const bool goes = last > slice.lastBlock || (last == slice.lastBlock && slice.split);
        return comes && goes ? throughout : comes ? fromPrevious : goes ? toNext : folder;
    }

    bool copy(const Slice& slice, SafeFile& file, uint64_t& size, std::error_code& reason) {
        // The slices follow one another, so each block is read once, or twice when it is split.
        if (!m_reader || m_readFolder != slice.folder) {
            m_reader = std::make_unique<CabBlockReader>(m_cabinet, m_cabinet.folders()[slice.folder]);
            m_readFolder = slice.folder;
            m_reader->next();
        }
        for (size_t block = slice.firstBlock; block <= slice.lastBlock; ++block) {
            if (m_run.cancelledLately()) return false;
            // The loop takes number() to be one ahead of the block at hand: for block 4 it reads
            // until 5. When a split block is wanted again it reads nothing, and packed() still
            // gives the same bytes. The reader only goes forward, so slices must come in order.
            while (m_reader->number() <= block) {
                if (m_reader->next() != CabBlockReader::Good) return false;
            }
            std::string_view bytes = m_reader->packed();
            const bool isSplit = block == slice.lastBlock && slice.split;
            // The front goes first, because `split` counts from behind the skipped bytes. With
            // 1000 skipped and a split of 1000, bytes 1000 to 1999 of the block are written.
            if (block == slice.firstBlock) bytes.remove_prefix(slice.skipped);
            if (isSplit) bytes = bytes.substr(0, slice.split);
            // An unpacked length of 0 tells readers that the block goes on in the next volume; its
            // last part carries the real length.
            const std::string made = MakeCabBlock(bytes, isSplit ? 0 : m_reader->length(), 0);
            if (!file.write(made, reason)) return false;
            size += made.size();
        }
        return true;
    }

    EngineRun& m_run;
    const Cabinet& m_cabinet;
    std::vector<std::string> m_written;
    std::unique_ptr<CabBlockReader> m_reader;
    uint32_t m_readFolder = 0;
};

}  // namespace

uint64_t WantedVolumeSize(const EngineRun& run) {
    // The switch counts in units of 1024 bytes: 1440 gives 1474560. Negative numbers become 0
    // before the cast, which would turn them into huge sizes.
    return static_cast<uint64_t>(std::max<int64_t>(run.number("-v=", 0), 0)) * 1024;
}

int SplitCabinet(EngineRun& run, const NewArchiveFile& cabinet, uint64_t volumeSize) {
    Cabinet whole;
    std::error_code reason;
    // It is locked for its writer: a Windows share lets nobody else read it, not even this program by its name.
    Descriptor written(fcntl(cabinet.descriptor(), F_DUPFD_CLOEXEC, 0));
    const bool isRead = whole.open(cabinet.path(), 0, reason, std::move(written));
    if (!isRead || whole.isDamaged() || whole.isCut()) {
        run.abort(run.command.archive, SystemErrorText(reason ? reason : std::make_error_code(std::errc::io_error)));
        return ArcFailed;
    }
    run.status(GetText(Str::WritingWorkFileBack), true);
    return Splitter(run, whole).all(volumeSize);
}
