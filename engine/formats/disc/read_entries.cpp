#include <sys/stat.h>

#include <algorithm>
#include <optional>

#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/formats/disc/disc_handler.h"
#include "engine/frontend/copy_contents.h"
#include "engine/frontend/selection.h"

namespace {

class Job {
public:
    Job(EngineRun& run, const DiscImage& image)
        : run(run), image(image), contents(image.contents()), testing(run.command.letter == 't') {}

    int all() {
        run.log("Processing archive: " + run.command.archive + "\n");
        choose();
        run.start(bytes, static_cast<uint32_t>(chosen.size()));
        if (!testing) {
            output.emplace(run);
            if (!output->ready() || !output->hasRoom(bytes)) return ArcFailed;
        }
        RunParallel(chosen.size(), WorkerCount(), [&](size_t item, unsigned) {
            read(chosen[item]);
            return !run.cancelled();
        });
        if (output) output->finish();
        if (!contents.damaged) return ArcDone;
        run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
        return run.cancelled() ? run.outcome() : testing ? ArcDamaged : ArcDone;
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
        for (const std::string& name : selection.notFound()) run.failed(name, FormatText(Str::NamedItemNotFound, name));
    }

    void read(uint32_t index) {
        const DiscEntry& entry = contents.entries[index];
        OutputItem item;
        item.path = contents.path(entry);
        item.index = index;
        item.size = static_cast<int64_t>(std::min<uint64_t>(entry.size, INT64_MAX));
        item.writeTime = entry.writeTime;
        // A disc cannot be written to, so most makers take that right away from everything. Here it is wanted again.
        item.mode = entry.mode ? entry.mode | S_IWUSR : 0;
        item.attributes = entry.isHidden ? AttributeHidden : 0;
        run.item(item.path);
        const std::string line = (testing ? "Testing     " : "Extracting  ") + item.path + (entry.isFolder ? "/" : "");
        if (entry.isStrange || !image.isSound(entry)) {
            const std::string reason = GetText(entry.isStrange ? Str::FormatNotSupported : Str::ArchiveIsBroken);
            run.log(line + "\t\tError : " + reason);
            run.failed(item.path, reason);
            return;
        }
        if (testing) {
            run.count(entry.isFolder, entry.size);
            run.advance(entry.size);
        } else if (entry.isFolder) {
            output->folder(item);
        } else if (!entry.link.empty()) {
            output->link(item, entry.link);
        } else if (!extract(entry, item)) {
            return;
        }
        run.log(line);
    }

    bool extract(const DiscEntry& entry, const OutputItem& item) {
        std::optional<OutputFile> file = output->create(item);
        std::error_code reason;
        bool isWhole = file.has_value();
        for (uint32_t number = 0; isWhole && number < entry.extents; ++number) {
            const DiscExtent& extent = contents.extents[entry.firstExtent + number];
            isWhole = extent.isStored
                          ? CopyContents(run, image.bytes().descriptor(), extent.at, extent.length, *file, reason)
                          : file->hole(extent.length, reason);
        }
        if (isWhole && file->keep(reason)) return true;
        if (reason && !run.cancelled()) run.failed(item.path, SystemErrorText(reason));
        return false;
    }

    EngineRun& run;
    const DiscImage& image;
    const DiscTree& contents;
    const bool testing;
    std::vector<uint32_t> chosen;
    uint64_t bytes = 0;
    std::optional<Extraction> output;
};

}  // namespace

int ReadDiscEntries(EngineRun& run, const DiscImage& image) {
    return Job(run, image).all();
}
