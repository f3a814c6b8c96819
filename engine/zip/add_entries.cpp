#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "common/files/folders.h"
#include "common/text/texts.h"
#include "engine/codecs/parallel.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/source_names.h"
#include "engine/zip/packer.h"
#include "engine/zip/passwords.h"
#include "engine/zip/write_entries.h"
#include "engine/zip/zip_handler.h"

namespace {

std::string_view withoutSlash(std::string_view path) {
    while (path.ends_with('/')) path.remove_suffix(1);
    return path;
}

// The name in the archive: parts joined by "/", none of which leads up.
std::string storedName(std::string_view path, std::string_view folder, bool withoutFolders) {
    path = withoutSlash(path);
    std::string name;
    if (withoutFolders) {
        const size_t slash = path.rfind('/');
        return std::string(slash == path.npos ? path : path.substr(slash + 1));
    }
    name.reserve(folder.size() + path.size() + 1);
    for (std::string_view rest : {folder, path}) {
        while (!rest.empty()) {
            const std::string_view part = rest.substr(0, rest.find('/'));
            rest.remove_prefix(std::min(rest.size(), part.size() + 1));
            if (part.empty() || part == "." || part == "..") continue;
            if (!name.empty()) name += '/';
            name += part;
        }
    }
    return name;
}

class Adding {
public:
    Adding(EngineRun& run, ZipPacking packing)
        : run(run),
          zip(run),
          packing(std::move(packing)),
          freshen(run.command.letter == 'f'),
          rule(run.command.overwrite) {}

    int all() {
        const std::string& base = run.command.baseFolder;
        const Descriptor folder(base.empty() ? -1 : open(base.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!base.empty() && !folder) {
            run.failed(base, SystemErrorText({errno, std::generic_category()}));
            return ArcFailed;
        }
        baseFolder = folder ? folder.get() : AT_FDCWD;
        // The sources are looked up first: the new archive is none of them.
        if (freshen && run.command.names.empty() && !takeOldNames()) return ArcFailed;
        collect();
        if (!measure()) return run.outcome();
        if (!zip.open()) return run.cancelled() ? run.outcome() : ArcFailed;
        if (!takeOldPassword()) return run.outcome() == ArcDone ? ArcFailed : run.outcome();
        if (!choose()) return run.cancelled() ? run.outcome() : ArcFailed;
        if (steps.size() == kept && kept == zip.oldCount())
            return run.outcome() == ArcDone ? ArcNothingToDo : ArcFailed;
        return write();
    }

private:
    // Freshening without names means every file that is still there.
    bool takeOldNames() {
        ZipDirectory directory;
        if (!OpenZip(run, directory)) return false;
        ZipNames names;
        std::string_view rest = directory.headers();
        ZipEntry entry;
        while (directory.next(rest, entry)) {
            const std::string path(names.path(entry));
            struct stat status {};
            if (!entry.isFolder() && fstatat(baseFolder, path.c_str(), &status, 0) == 0) found.push_back({path});
        }
        return true;
    }

    // Names that a user typed may mean whole folders.
    void collect() {
        const bool typed = std::ranges::any_of(run.command.names, [](const ArcName& name) {
            return name.kind == ArcName::Tree || name.kind == ArcName::Pattern;
        });
        if (typed) found = findSources(run.command.baseFolder, run.command.names);
        const std::vector<ArcName>& names = found.empty() ? run.command.names : found;
        sources.reserve(names.size());
        for (const ArcName& name : names) {
            ZipSource& source = sources.emplace_back();
            source.path = name.path;
            source.name = storedName(name.path, run.command.outputFolder, run.has("-j"));
            source.kind = name.kind;
            source.folder = name.kind == ArcName::NewFolder;
        }
        found.clear();
    }

    // Sizes and times of all sources. What cannot be looked at is told here, and what the archive's file itself is
    // goes silently.
    bool measure() {
        struct stat archive {};
        const bool exists = stat(run.command.archive.c_str(), &archive) == 0;
        std::vector<int> troubles(sources.size());
        constexpr size_t stretch = 512;
        RunParallel((sources.size() + stretch - 1) / stretch, packing.threads, [&](size_t piece, unsigned) {
            for (size_t i = piece * stretch; i < std::min(sources.size(), (piece + 1) * stretch); ++i) {
                ZipSource& source = sources[i];
                if (source.kind != ArcName::Entry) continue;
                struct stat status {};
                const char* path = source.path.c_str();
                const bool there = (!packing.links && fstatat(baseFolder, path, &status, 0) == 0) ||
                                   fstatat(baseFolder, path, &status, AT_SYMLINK_NOFOLLOW) == 0;
                if (!there) troubles[i] = errno;
                source.folder = S_ISDIR(status.st_mode);
                source.size = S_ISREG(status.st_mode) ? static_cast<uint64_t>(status.st_size) : 0;
                source.written = there ? WriteTimeOf(status) : NoTime;
                if (exists && there && status.st_dev == archive.st_dev && status.st_ino == archive.st_ino)
                    source.name.clear();
            }
            return !run.cancelled();
        });
        size_t left = 0;
        for (size_t i = 0; i < sources.size(); ++i) {
            if (troubles[i]) run.failed(sources[i].path, SystemErrorText({troubles[i], std::generic_category()}));
            if (troubles[i] || sources[i].name.empty()) continue;
            if (left != i) sources[left] = std::move(sources[i]);
            ++left;
        }
        sources.resize(left);
        return !run.cancelled();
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

    // What becomes of each old entry and of each source.
    bool choose() {
        std::unordered_map<std::string_view, uint32_t> byName;
        byName.reserve(sources.size());
        std::vector<bool> dropped(sources.size());
        for (uint32_t i = 0; i < sources.size(); ++i) {
            const auto [there, isNew] = byName.try_emplace(sources[i].name, i);
            if (isNew) continue;
            dropped[i] = true;
            const ZipSource& first = sources[there->second];
            if (first.path != sources[i].path && !(first.folder && sources[i].folder)) {
                run.failed(sources[i].path, "cannot repeat names in zip file");
                return false;
            }
        }
        ZipNames names;
        std::vector<bool> known(sources.size());
        for (uint32_t index = 0; index < zip.oldCount(); ++index) {
            const ZipEntry entry = zip.oldEntry(index);
            const std::string_view path = names.path(entry);
            const auto match = byName.find(withoutSlash(path));
            if (match == byName.end() || sources[match->second].folder != entry.isFolder()) {
                keep(index);
                continue;
            }
            const uint32_t source = match->second;
            if (known[source]) {  // a second entry with this path shares the first one's fate
                if (sources[source].replaces == ZipStep::None) keep(index);
                continue;
            }
            known[source] = true;
            if (!replaces(sources[source], entry)) {
                if (run.cancelled()) return false;
                keep(index);
                dropped[source] = !renamed;
                continue;
            }
            sources[source].replaces = index;
            if (!packing.attributes && entry.mode()) sources[source].external = entry.external;
            steps.push_back({.source = source});
        }
        for (uint32_t i = 0; i < sources.size(); ++i) {
            if (dropped[i] || sources[i].replaces != ZipStep::None || (freshen && !known[i])) continue;
            steps.push_back({.source = i});
        }
        return true;
    }

    void keep(uint32_t index) {
        steps.push_back({.keep = index});
        ++kept;
    }

    // Whether the source takes the old entry's place. With the rule for other names it gets one instead.
    bool replaces(ZipSource& source, const ZipEntry& entry) {
        renamed = false;
        if (source.folder) return rule == Overwrite::All && source.kind == ArcName::Entry;
        uint8_t kind = TimeDos;
        const FileTime there = times.written(entry, kind);
        if (rule == Overwrite::Ask) {
            const ZelborItem old = {source.name.c_str(), entry.size, there};
            const ZelborItem coming = {source.name.c_str(), source.size, source.written};
            switch (run.overwrite(old, coming, nullptr)) {
                case ZelborYes:
                    return true;
                case ZelborAll:
                    rule = Overwrite::All;
                    return true;
                case ZelborNo:
                case ZelborCancel:
                    run.skipped();
                    return false;
                default:
                    rule = Overwrite::Newer;
            }
        }
        if (rule == Overwrite::All) return true;
        if (rule == Overwrite::Newer && IsLater(source.written, there, there, kind)) return true;
        if (rule == Overwrite::Rename)
            takeOtherName(source);
        else
            run.skipped();
        return false;
    }

    void takeOtherName(ZipSource& source) {
        if (taken.empty()) {
            ZipNames names;
            for (uint32_t i = 0; i < zip.oldCount(); ++i) taken.emplace(withoutSlash(names.path(zip.oldEntry(i))));
            for (const ZipSource& other : sources) taken.insert(other.name);
        }
        const size_t nameAt = source.name.rfind('/') + 1;
        const size_t dot = source.name.rfind('.');
        const size_t end = dot == std::string::npos || dot <= nameAt ? source.name.size() : dot;
        std::string name;
        for (int number = 1; name.empty() || taken.contains(name); ++number)
            name = source.name.substr(0, end) + " (" + std::to_string(number) + ")" + source.name.substr(end);
        taken.insert(name);
        otherNames.emplace_back(&source, std::move(name));
        renamed = true;
    }

    int write() {
        for (auto& [source, name] : otherNames) source->name = std::move(name);
        uint64_t bytes = 0;
        for (const ZipStep& step : steps)
            bytes += step.source == ZipStep::None ? zip.oldLength(step.keep) : sources[step.source].size;
        run.log((zip.hasOld() ? "Updating archive : " : "Creating archive : ") + run.command.archive + "\n");
        run.start(bytes, static_cast<uint32_t>(steps.size() - kept));
        ZipPacker packer(run, zip, packing, sources, baseFolder);
        if (!packer.write(steps)) {
            if (run.outcome() == ArcCancelled) run.log("\naborted.");
            return run.outcome() == ArcDone ? ArcFailed : run.outcome();
        }
        if (packer.written() == 0) return ArcFailed;  // nothing could be read: all stays as it was
        return zip.commit();
    }

    EngineRun& run;
    NewZip zip;
    ZipPacking packing;
    const bool freshen;
    Overwrite rule;
    int baseFolder = AT_FDCWD;
    std::vector<ArcName> found;
    std::vector<ZipSource> sources;
    std::vector<ZipStep> steps;
    size_t kept = 0;
    bool renamed = false;
    std::unordered_set<std::string> taken;
    std::vector<std::pair<ZipSource*, std::string>> otherNames;  // given at the end: the old ones are still looked up
    ZipTimes times;
};

}  // namespace

int AddZipEntries(EngineRun& run) {
    auto packing = ZipPackingOf(run);
    return packing ? Adding(run, std::move(*packing)).all() : ArcFailed;
}
