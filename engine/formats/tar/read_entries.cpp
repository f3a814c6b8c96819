#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "engine/codecs/task_queue.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/formats/tar/tar_names.h"
#include "engine/formats/tar/tar_reader.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/selection.h"

namespace {

constexpr int64_t smallFile = 256 * 1024;  // files up to here are written by other threads, many at a time
constexpr size_t batchBytes = 512 * 1024, batchFiles = 128;

struct Batch {
    struct File {
        OutputItem item;
        size_t at, length;
    };
    std::string bytes;
    std::vector<File> files;
};

class Job {
public:
    Job(EngineRun& run, TarArchive& archive)
        : run(run),
          archive(archive),
          testing(run.command.letter == 't'),
          names(run),
          reader(archive.stream()),
          selection(run.command.names),
          batch(std::make_shared<Batch>()) {}

    int all() {
        run.start(archive.size(), static_cast<uint32_t>(run.command.names.size()));
        if (!testing) {
            output.emplace(run);
            if (!output->ready()) return ArcFailed;
            writers.emplace(WorkerCount(GetProfileInt({"Tar32", "CpuThread"})));
        }
        TarEntry entry;
        while (!run.cancelled() && reader.next(entry)) {
            archive.tellProgress();
            const std::string path = names.path(entry.name);
            if (path.empty() || (!testing && names.isLeftOut(path)) || !selection.wants(path, entry.index)) continue;
            run.item(path);
            if (testing)
                test(entry, path);
            else
                extract(reader, entry, path);
        }
        const bool sound = archive.finish() && !reader.damaged();
        if (sound && !linksAlone.empty()) readForLinks();
        if (output) {
            handOver();
            writers->finish();
            output->finish();
        }
        if (!sound) return TarDamaged(run, archive);
        for (const std::string& name : selection.notFound()) run.failed(name, FormatText(Str::NamedItemNotFound, name));
        return run.outcome();
    }

private:
    void test(const TarEntry& entry, const std::string& path) {
        const auto pass = [](const auto&) { return true; };
        if (entry.type == TarEntry::File && !reader.expand(entry, pass, pass)) return;
        run.log("Testing     " + path);
        run.count(entry.type == TarEntry::Folder, static_cast<uint64_t>(entry.size));
    }

    void extract(TarReader& from, const TarEntry& entry, const std::string& path) {
        OutputItem item;
        item.path = path;
        item.index = entry.index;
        item.size = entry.size;
        item.writeTime = entry.writeTime;
        item.mode = entry.mode;
        item.timeKind = TimeUnix;
        switch (entry.type) {
            case TarEntry::Folder:
                output->folder(item);
                break;
            case TarEntry::Link:
                output->link(item, names.text(entry.target));
                break;
            case TarEntry::HardLink: {
                const std::string file = names.path(entry.target);
                if (!selection.everything() && !files.contains(file)) {
                    linksAlone[file].push_back({path, entry.index});
                    return;
                }
                output->hardLink(item, file);
                break;
            }
            case TarEntry::File:
                if (!selection.everything()) files.insert(path);
                if (entry.size <= smallFile && !entry.sparse)
                    readSmall(from, entry, std::move(item));
                else
                    writeLarge(from, entry, item);
                return;
        }
        run.log("Extracting  " + path);
    }

    // Links whose file is not wanted itself get its contents, which lie before them.
    void readForLinks() {
        TarArchive again(run);
        if (!again.open(false)) return;
        TarReader from(again.stream());
        TarEntry entry;
        while (!linksAlone.empty() && !run.cancelled() && from.next(entry)) {
            const auto found = linksAlone.find(names.path(entry.name));
            if (found == linksAlone.end() || entry.type != TarEntry::File) continue;
            const std::vector<Link> links = std::move(found->second);
            linksAlone.erase(found);
            for (const Link& other : std::span(links).subspan(1)) {
                output->hardLink({.path = other.path, .index = other.index}, links[0].path);
            }
            entry.index = links[0].index;
            extract(from, entry, links[0].path);
        }
        for (const auto& [file, links] : linksAlone) {
            for (const Link& link : links) output->hardLink({.path = link.path, .index = link.index}, file);
        }
    }

    void readSmall(TarReader& from, const TarEntry& entry, OutputItem item) {
        const size_t begin = batch->bytes.size();
        const auto keep = [this](std::string_view bytes) {
            batch->bytes += bytes;
            return true;
        };
        if (!from.expand(entry, keep, [](int64_t) { return true; })) {
            batch->bytes.resize(begin);
            return;
        }
        batch->files.push_back({std::move(item), begin, batch->bytes.size() - begin});
        if (batch->bytes.size() >= batchBytes || batch->files.size() >= batchFiles) handOver();
    }

    void handOver() {
        if (batch->files.empty()) return;
        writers->add([this, files = std::move(batch)] {
            for (const Batch::File& file : files->files) {
                if (run.cancelled()) return;
                const std::string_view contents = std::string_view(files->bytes).substr(file.at, file.length);
                run.log((output->store(file.item, contents) ? "Extracting  " : "Skipping    ") + file.item.path);
            }
        });
        batch = std::make_shared<Batch>();
        batch->bytes.reserve(batchBytes + smallFile);
    }

    void writeLarge(TarReader& from, const TarEntry& entry, const OutputItem& item) {
        std::optional<OutputFile> file = output->create(item);
        if (!file) return run.log("Skipping    " + item.path);
        std::error_code reason;
        const bool whole = from.expand(
            entry,
            [&](std::string_view bytes) {
                archive.tellProgress();
                return !run.cancelled() && file->write(bytes, reason);
            },
            [&](int64_t length) { return file->hole(static_cast<uint64_t>(length), reason); });
        if (whole && file->keep(reason)) run.log("Extracting  " + item.path);
        if (reason && !run.cancelled()) run.failed(item.path, SystemErrorText(reason));
    }

    struct Link {
        std::string path;
        uint32_t index;
    };

    EngineRun& run;
    TarArchive& archive;
    const bool testing;
    TarNames names;
    TarReader reader;
    Selection selection;
    std::unordered_set<std::string> files;                          // extracted, when not everything is
    std::unordered_map<std::string, std::vector<Link>> linksAlone;  // by the file that they are names of
    std::shared_ptr<Batch> batch;
    std::optional<Extraction> output;
    std::optional<TaskQueue> writers;  // last: they use all of the above
};

}  // namespace

int ReadTarEntries(EngineRun& run) {
    TarArchive archive(run);
    if (!archive.open(false)) return ArcFailed;
    run.log("Processing archive: " + run.command.archive + "\n");
    return archive.isSingle() ? ReadPackedFile(run, archive) : Job(run, archive).all();
}
