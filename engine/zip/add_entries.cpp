#include <algorithm>

#include "engine/frontend/change_plan.h"
#include "engine/zip/packer.h"
#include "engine/zip/passwords.h"
#include "engine/zip/write_entries.h"

namespace {

class Adding {
public:
    Adding(EngineRun& run, ZipPacking packing) : run(run), zip(run), packing(std::move(packing)) {}

    int all() {
        if (!zip.open()) return run.cancelled() ? run.outcome() : ArcFailed;
        take(planAdding(run, ZipOldEntries(zip), packing.links ? LinksAs::Links : LinksAs::ContentsOrLinks));
        if (run.cancelled()) return run.outcome();
        if (sources.empty()) return run.outcome() == ArcDone ? ArcNothingToDo : ArcFailed;
        if (!takeOldPassword()) return run.failure();
        return write();
    }

private:
    void take(ChangePlan plan) {
        steps.reserve(plan.items.size());
        sources.reserve(plan.fresh.size());
        for (const ChangePlan::Item& item : plan.items) {
            if (item.fresh == ChangePlan::None) {
                steps.push_back({.keep = item.old});
                continue;
            }
            steps.push_back({.source = static_cast<uint32_t>(sources.size())});
            sources.push_back(sourceOf(std::move(plan.fresh[item.fresh]), item.replaced));
        }
    }

    ZipSource sourceOf(NewItem item, uint32_t replaced) const {
        constexpr uint32_t hasUnixMode = 0x8000;
        ZipSource source;
        source.path = std::move(item.source);
        source.name = std::move(item.path);
        if (source.path.empty()) source.kind = item.isFolder ? ArcName::NewFolder : ArcName::NewFile;
        source.size = item.linkTarget.empty() ? item.size : 0;
        source.isLink = !item.linkTarget.empty();
        source.folder = item.isFolder;
        source.replaces = replaced;
        // An entry that is only written back keeps its own.
        if (!packing.attributes && item.attributes & hasUnixMode) source.external = item.attributes & ~hasUnixMode;
        return source;
    }

    // What joins encrypted entries is encrypted as they are. The password is proved on the smallest of them, so that an
    // archive never gets two.
    bool takeOldPassword() {
        const bool hasContents = std::ranges::any_of(sources, [](const ZipSource& source) { return !source.folder; });
        if (!hasContents || (run.command.password && run.command.password->empty())) return true;
        std::optional<uint32_t> smallest;
        uint64_t size = UINT64_MAX;
        for (uint32_t index = 0; index < zip.oldCount(); ++index) {
            const ZipEntry entry = zip.oldEntry(index);
            const uint64_t proof = entry.size ? entry.size : UINT64_MAX - 1;  // an empty one proves little
            if (!entry.encrypted() || entry.isFolder() || proof >= size) continue;
            smallest = index;
            size = proof;
        }
        if (!smallest) return true;
        const ZipEntry entry = zip.oldEntry(*smallest);
        const std::string path(ZipNames().path(entry));
        ZipReader reader(zip.old());
        ZipPasswords passwords(run, reader);
        const uint64_t end = entry.headerAt + zip.oldLength(*smallest);
        const ZipState state = passwords.read(entry, path, [&] {
            return reader.stream(
                entry, end, [&](std::string_view) { return !run.cancelled(); }, packing.threads);
        });
        if (state != ZipState::Good) {
            if (state != ZipState::Stopped) run.failed(path, ZipStateText(state, entry));
            return false;
        }
        packing.encryption.password = passwords.accepted();
        packing.encryption.strength = entry.hasAes() ? entry.algorithm : 0;
        return true;
    }

    int write() {
        uint64_t bytes = 0;
        for (const ZipStep& step : steps)
            bytes += step.source == ZipStep::None ? zip.oldLength(step.keep) : sources[step.source].size;
        const char* const creating = packing.office ? "Creating archive (for MS Office)  : " : "Creating archive : ";
        run.log((zip.hasOld() ? "Updating archive : " : creating) + run.command.archive + "\n");
        run.start(bytes, static_cast<uint32_t>(sources.size()));
        if (!zip.begin()) return ArcFailed;
        ZipPacker packer(run, zip, packing, sources);
        if (!packer.write(steps)) {
            if (run.outcome() == ArcCancelled) run.log("\naborted.");
            return run.failure();
        }
        if (packer.written() == 0) return ArcFailed;  // nothing could be read: all stays as it was
        return zip.commit();
    }

    EngineRun& run;
    NewZip zip;
    ZipPacking packing;
    std::vector<ZipSource> sources;
    std::vector<ZipStep> steps;
};

}  // namespace

int AddZipEntries(EngineRun& run) {
    auto packing = ZipPackingOf(run);
    return packing ? Adding(run, std::move(*packing)).all() : ArcFailed;
}
