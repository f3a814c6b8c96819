#include <sys/stat.h>

#include <algorithm>

#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/formats/disc/disc_handler.h"
#include "engine/frontend/copy_contents.h"
#include "engine/frontend/selection.h"

namespace {

constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    "};

// A disc cannot be written to, so most makers take that right away from everything. Here it is wanted again.
uint32_t modeOf(const DiscEntry& entry) {
    constexpr uint32_t permissions = 0777;
    return entry.mode & permissions ? entry.mode | S_IWUSR : entry.mode;
}

class Job {
public:
    Job(EngineRun& run, const DiscImage& image)
        : run(run), image(image), contents(image.contents()), sink(run, words) {}

    int all() {
        run.log("Processing archive: " + run.command.archive + "\n");
        choose();
        run.start(bytes, static_cast<uint32_t>(chosen.size()));
        if (!sink.begin() || !sink.hasRoom(bytes)) return ArcFailed;
        comesAgain.resize(contents.entries.size());
        for (const uint32_t index : chosen) {
            const DiscEntry& entry = contents.entries[index];
            if (entry.isFolder)
                sink.expectFolder(contents.path(entry), index, modeOf(entry));
            else
                comesAgain[index] = sink.expect(contents.path(entry));
        }
        RunParallel(chosen.size(), WorkerCount(), [&](size_t item, unsigned) {
            read(chosen[item]);
            return !run.cancelled();
        });
        sink.finish();
        if (!contents.damaged) return ArcDone;
        run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
        return run.cancelled() ? run.outcome() : sink.isTesting() ? ArcDamaged : ArcDone;
    }

private:
    void choose() {
        Selection selection(run.command.names);
        std::vector<std::string> paths;
        if (!selection.everything()) {
            for (const DiscEntry& entry : contents.entries) paths.push_back(contents.path(entry));
            selection.settle({paths.begin(), paths.end()});
        }
        for (uint32_t index = 0; index < contents.entries.size(); ++index) {
            if (!selection.everything() && !selection.wants(paths[index], index)) continue;
            chosen.push_back(index);
            bytes += std::min(contents.entries[index].size, UINT64_MAX - bytes);
        }
        ReportNotFound(run, selection.notFound());
    }

    void read(uint32_t index) {
        const DiscEntry& entry = contents.entries[index];
        OutputItem item;
        item.path = contents.path(entry);
        item.index = index;
        item.size = static_cast<int64_t>(std::min<uint64_t>(entry.size, INT64_MAX));
        item.writeTime = entry.writeTime;
        item.mode = modeOf(entry);
        item.attributes = entry.isHidden ? AttributeHidden : 0;
        item.comesAgain = comesAgain[index];
        run.item(item.path);
        if (entry.isStrange || !image.isSound(entry)) {
            const std::string reason = GetText(entry.isStrange ? Str::FormatNotSupported : Str::ArchiveIsBroken);
            sink.damaged(item, reason, sink.isTesting() ? words.tested : words.extracted, "\t\tError : " + reason);
        } else if (entry.isFolder) {
            sink.folder(item);
        } else if (!entry.link.empty()) {
            sink.link(item, entry.link);
        } else if (sink.isTesting()) {  // a disc has no checksums
            sink.tested(item, entry.size);
            run.advance(entry.size);
        } else {
            extract(entry, item);
        }
    }

    void extract(const DiscEntry& entry, const OutputItem& item) {
        EntrySink::File file(sink, item);
        bool isWhole = true;
        for (uint32_t number = 0; isWhole && number < entry.extents; ++number) {
            const DiscExtent& extent = contents.extents[entry.firstExtent + number];
            isWhole = extent.isStored ? CopyContents(run, image.bytes().descriptor(), extent.at, extent.length, file)
                                      : file.hole(extent.length);
        }
        if (isWhole) file.keep();
    }

    EngineRun& run;
    const DiscImage& image;
    const DiscTree& contents;
    EntrySink sink;
    std::vector<uint32_t> chosen;
    std::vector<bool> comesAgain;  // of every entry
    uint64_t bytes = 0;
};

}  // namespace

int ReadDiscEntries(EngineRun& run, const DiscImage& image) {
    return Job(run, image).all();
}
