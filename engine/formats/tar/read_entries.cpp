#include <algorithm>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/formats/tar/tar_names.h"
#include "engine/formats/tar/tar_reader.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/selection.h"

namespace {

constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    "};

class Job {
public:
    Job(EngineRun& run, TarArchive& archive)
        : run(run),
          archive(archive),
          names(run),
          reader(archive.stream()),
          selection(run.command.names),
          sink(run, words, WorkerCount(GetProfileInt({"Tar32", "CpuThread"})), SamePath::NewerState) {}

    int all() {
        run.start(archive.size(), static_cast<uint32_t>(run.command.names.size()));
        if (!sink.begin()) return ArcFailed;
        TarEntry entry;
        while (!run.cancelled()) {
            const bool isThere = reader.next(entry);
            tellSpecialFiles();
            if (!isThere) break;
            archive.tellProgress();
            const std::string path = names.path(entry.name);
            const bool isHidden = path.empty() || (!sink.isTesting() && names.isLeftOut(entry, path));
            if (isHidden || !selection.wants(path, entry.index)) continue;
            run.item(path);
            take(reader, entry, path, entry.type != TarEntry::Folder && sink.expect(path));
        }
        const bool sound = archive.finish() && !reader.damaged();
        if (sound && !linksAlone.empty()) readForLinks();
        sink.finish();
        if (!sound) return TarDamaged(run, archive, reader.endsEarly());
        ReportNotFound(run, selection.notFound());
        return run.outcome();
    }

private:
    void tellSpecialFiles() {
        for (const std::string& name : reader.takeSpecialFiles()) {
            const std::string path = names.path(name);
            if (selection.wants(path, UINT32_MAX)) sink.special({.path = path});
        }
    }

    void take(TarReader& from, const TarEntry& entry, const std::string& path, bool comesAgain) {
        OutputItem item;
        item.path = path;
        item.index = entry.index;
        item.size = entry.size;
        item.writeTime = entry.writeTime;
        item.mode = entry.mode;
        item.timeKind = TimeUnix;
        item.comesAgain = comesAgain;
        switch (entry.type) {
            case TarEntry::Folder:
                return sink.folder(item);
            case TarEntry::Link:
                return sink.link(item, names.text(entry.target));
            case TarEntry::HardLink: {
                const std::string file = names.path(entry.target);
                if (!selection.everything() && !files.contains(file) && !sink.isTesting())
                    linksAlone[file].push_back({path, entry.index});
                else
                    sink.hardLink(item, file);
                return;
            }
            case TarEntry::File:
                if (!selection.everything()) files.insert(path);
                takeContents(from, entry, std::move(item));
        }
    }

    void takeContents(TarReader& from, const TarEntry& entry, OutputItem item) {
        EntrySink::File file(sink, std::move(item));
        const bool whole = from.expand(
            entry,
            [&](std::string_view bytes) {
                archive.tellProgress();
                return file.write(bytes);
            },
            [&](int64_t length) { return file.hole(static_cast<uint64_t>(length)); });
        if (whole) file.keep();
    }

    // Links whose file is not wanted itself get its contents: the last state that lies before them.
    void readForLinks() {
        TarArchive again(run);
        if (!again.open(false)) return;
        uint32_t last = 0;
        for (const auto& [file, links] : linksAlone) last = std::max(last, links[0].index);
        std::unordered_set<std::string> found;
        TarReader from(again.stream());
        for (TarEntry entry; !run.cancelled() && from.next(entry) && entry.index < last;) {
            const std::string file = names.path(entry.name);
            const auto links = linksAlone.find(file);
            if (links == linksAlone.end() || entry.type != TarEntry::File) continue;
            const Link& first = links->second[0];
            if (entry.index > first.index) continue;
            entry.index = first.index;
            take(from, entry, first.path, sink.expect(first.path));
            found.insert(file);
        }
        for (const auto& [file, links] : linksAlone) {
            const bool isThere = found.contains(file);
            for (const Link& link : std::span(links).subspan(isThere))
                sink.hardLink({.path = link.path, .index = link.index}, isThere ? links[0].path : file);
        }
    }

    struct Link {
        std::string path;
        uint32_t index;
    };

    EngineRun& run;
    TarArchive& archive;
    TarNames names;
    TarReader reader;
    Selection selection;
    std::unordered_set<std::string> files;                          // extracted, when not everything is
    std::unordered_map<std::string, std::vector<Link>> linksAlone;  // by the file that they are names of
    EntrySink sink;
};

}  // namespace

int ReadTarEntries(EngineRun& run) {
    TarArchive archive(run);
    if (!archive.open(false)) return ArcFailed;
    run.log("Processing archive: " + run.command.archive + "\n");
    return archive.isSingle() ? ReadPackedFile(run, archive) : Job(run, archive).all();
}
