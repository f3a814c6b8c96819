#include <sys/stat.h>

#include <algorithm>
#include <optional>

#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/codecs/parallel.h"
#include "engine/formats/disc/disc_handler.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/selection.h"

namespace {

constexpr uint64_t pieceSize = 128 * 1024;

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
        const unsigned threads = WorkerCount();
        std::vector<std::string> pieces(threads);
        RunParallel(chosen.size(), threads, [&](size_t item, unsigned worker) {
            read(chosen[item], pieces[worker]);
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

    void read(uint32_t index, std::string& piece) {
        const DiscEntry& entry = contents.entries[index];
        OutputItem item;
        item.path = contents.path(entry);
        item.index = index;
        item.size = static_cast<int64_t>(std::min<uint64_t>(entry.size, INT64_MAX));
        item.writeTime = entry.writeTime;
        // A disc cannot be written to, so most makers take that right away from everything. Here it is wanted again.
        item.mode = entry.mode ? entry.mode | S_IWUSR : 0;
        item.attributes = entry.isHidden ? AttributeHidden : 0;
        run.item(item.path, index);
        const std::string line = (testing          ? "Testing     "
                                  : entry.isFolder ? "CreateDir   "
                                                   : "Extracting  ") +
                                 item.path;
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
        } else if (!extract(entry, item, piece)) {
            return;
        }
        run.log(line);
    }

    bool extract(const DiscEntry& entry, const OutputItem& item, std::string& piece) {
        const DiscExtent* extents = contents.extents.data() + entry.firstExtent;
        if (entry.size <= pieceSize && entry.extents <= 1 && (!entry.extents || extents->isStored)) {
            if (!load(extents, 0, entry.size, piece)) return unreadable(item);
            return output->store(item, piece);
        }
        std::optional<OutputFile> file = output->create(item);
        if (!file) return false;
        std::error_code reason;
        for (uint32_t number = 0; number < entry.extents && !reason; ++number) {
            const DiscExtent& extent = extents[number];
            if (!extent.isStored) {
                file->hole(extent.length, reason);
                continue;
            }
            for (uint64_t done = 0; done < extent.length && !reason; done += piece.size()) {
                if (!load(&extent, done, std::min(pieceSize, extent.length - done), piece)) return unreadable(item);
                if (run.cancelled()) return false;
                file->write(piece, reason);
            }
        }
        if (!reason && file->keep(reason)) return true;
        if (reason && !run.cancelled()) run.failed(item.path, SystemErrorText(reason));
        return false;
    }

    bool load(const DiscExtent* extent, uint64_t from, uint64_t length, std::string& piece) {
        piece.resize(length);
        run.advance(length);
        return length == 0 || ReadAt(image.bytes().descriptor(), extent->at + from, piece.data(), piece.size());
    }

    bool unreadable(const OutputItem& item) {
        run.failed(item.path, GetText(Str::ArchiveIsBroken));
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
