/*
 * Extracts or tests the chosen entries of an opened disc image through an EntrySink. Job first
 * chooses the entries and adds up their sizes, then tells the sink their paths in the order of the
 * entries, and last reads them in parallel. An entry goes to the sink as damaged, a folder, a
 * link, a special file or contents made of extents. Choosing and announcing run on one thread and
 * fill the vectors which the workers afterwards only read. Damage in the image as a whole is
 * reported once at the end, against the archive itself.
 */
#include <sys/stat.h>

#include <algorithm>

#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/formats/disc/disc_handler.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/copy_contents.h"
#include "engine/frontend/selection.h"

namespace {

constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    "};

// A disc cannot be written to, so most makers take that right away from everything. Here it is wanted again.
uint32_t modeOf(const DiscEntry& entry) {
    constexpr uint32_t permissions = 0777;
    // 0555 becomes 0755. A mode without any permission bit stays as it is, so that one that tells
    // nothing about permissions does not become one that grants only writing.
    return entry.mode & permissions ? entry.mode | S_IWUSR : entry.mode;
}

class Job {
public:
    Job(EngineRun& run, const DiscImage& image)
        : m_run(run), m_image(image), m_contents(image.contents()), m_sink(run, words) {}

    int all() {
        m_run.log("Processing archive: " + m_run.command.archive + "\n");
        choose();
        m_run.start(m_bytes, static_cast<uint32_t>(m_chosen.size()));
        if (!m_sink.begin() || !m_sink.hasRoom(m_bytes)) return ArcFailed;
        // Filled before the threads start: neighbouring bits of this vector share a byte, so that
        // several threads may read it together but not write it.
        m_comesAgain.resize(m_contents.entries.size());
        for (const uint32_t index : m_chosen) {
            const DiscEntry& entry = m_contents.entries[index];
            if (entry.isFolder)
                m_sink.expectFolder(m_contents.path(entry), index, modeOf(entry));
            else
                m_comesAgain[index] = m_sink.expect(m_contents.path(entry));
        }
        RunParallel(m_chosen.size(), isInDrive() ? 1 : m_sink.readers(WorkerCount()), [&](size_t item, unsigned) {
            read(m_chosen[item]);
            return !m_run.cancelled();
        });
        m_sink.finish();
        // A disc in its drive has sectors behind the volume, but nothing was added to it on the way.
        const bool hasMoved = m_image.lacksBytes() || (!isInDrive() && m_image.hasAddedBytes());
        if (!m_contents.damaged && !hasMoved) return ArcDone;
        m_run.failed(m_run.command.archive, GetText(Str::ArchiveIsBroken));
        // The report is made in both cases, but only a test turns it into ArcDamaged; an
        // extraction still answers ArcDone.
        return m_run.cancelled() ? m_run.outcome() : m_sink.isTesting() ? ArcDamaged : ArcDone;
    }

private:
    // There each thread would send the laser to another place all the time.
    bool isInDrive() const {
        // When fstat fails, the image counts as an ordinary file.
        struct stat status {};
        return fstat(m_image.bytes().descriptor(), &status) == 0 && S_ISBLK(status.st_mode);
    }

    void choose() {
        Selection selection(m_run.command.names,
                            [this](uint32_t index) { return !m_contents.entries[index].isFolder; });
        std::vector<std::string> paths;
        // Paths are needed only to match names. Without a choice the vector stays empty, and the
        // condition in the loop below must not get as far as paths[index].
        if (!selection.everything()) {
            for (const DiscEntry& entry : m_contents.entries) paths.push_back(m_contents.path(entry));
            selection.settle({paths.begin(), paths.end()});
        }
        for (uint32_t index = 0; index < m_contents.entries.size(); ++index) {
            if (!selection.everything() && !selection.wants(paths[index], index)) continue;
            m_chosen.push_back(index);
            // Sizes come from the image and may be absurd, so the sum stops at UINT64_MAX: with 10
            // left up to there, a size of 100 adds 10.
            m_bytes += std::min(m_contents.entries[index].size, UINT64_MAX - m_bytes);
        }
        ReportNotFound(m_run, selection.notFound());
    }

    void read(uint32_t index) {
        const DiscEntry& entry = m_contents.entries[index];
        OutputItem item;
        item.path = m_contents.path(entry);
        item.index = index;
        item.size = static_cast<int64_t>(std::min<uint64_t>(entry.size, INT64_MAX));
        item.writeTime = entry.writeTime;
        item.mode = modeOf(entry);
        item.attributes = entry.isHidden ? AttributeHidden : 0;
        item.comesAgain = m_comesAgain[index];
        m_run.item(item.path);
        // Asked before the kind of entry, so that a folder or link with a damaged description is
        // not made either.
        if (entry.isStrange || !m_image.isSound(entry)) {
            const std::string reason = GetText(entry.isStrange ? Str::FormatNotSupported : Str::ArchiveIsBroken);
            m_sink.damaged(item, reason, m_sink.isTesting() ? words.tested : words.extracted, "\t\tError : " + reason);
        } else if (entry.isFolder) {
            m_sink.folder(item);
        } else if (!entry.link.empty()) {
            m_sink.link(item, entry.link);
        } else if (IsDeviceOrPipe(entry.mode)) {
            m_sink.special(item);
        } else {
            readContents(entry, item);
        }
    }

    // A disc has no checksums: a test shows whether all of it can be read.
    void readContents(const DiscEntry& entry, const OutputItem& item) {
        EntrySink::File file(m_sink, item);
        bool isWhole = true;
        // The first extent that fails ends the file, and keep() is not reached. An empty file has
        // no extents and is kept at once.
        for (uint32_t number = 0; isWhole && number < entry.extents; ++number) {
            const DiscExtent& extent = m_contents.extents[entry.firstExtent + number];
            const uint64_t at = m_image.bytes().begin() + extent.at;
            isWhole = extent.isStored ? CopyContents(m_run, m_image.bytes().descriptor(), at, extent.length, file)
                                      : file.hole(extent.length);
        }
        if (isWhole) file.keep();
    }

    EngineRun& m_run;
    const DiscImage& m_image;
    const DiscTree& m_contents;
    EntrySink m_sink;
    std::vector<uint32_t> m_chosen;
    std::vector<bool> m_comesAgain;  // of every entry
    uint64_t m_bytes = 0;
};

}  // namespace

int ReadDiscEntries(EngineRun& run, const DiscImage& image) {
    return Job(run, image).all();
}
