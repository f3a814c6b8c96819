#include <algorithm>

#include "common/text/names.h"
#include "engine/frontend/change_plan.h"
#include "engine/zip/packer.h"
#include "engine/zip/passwords.h"
#include "engine/zip/write_entries.h"

namespace {

// Servers refuse an H5P package that has entries for folders: they take them for files of a kind that isn't allowed.
// Every folder with something in it is known by that.
void leaveFoldersOutOfH5p(ChangePlan& plan, const OldEntries& old) {
    const auto pathOf = [&](const ChangePlan::Item& item) -> const std::string& {
        if (item.fresh != ChangePlan::None) return plan.fresh[item.fresh].path;
        return item.renamed != ChangePlan::None ? plan.paths[item.renamed] : old.paths[item.old];
    };
    for (const char* const needed : {"h5p.json", "content/content.json"})
        if (std::ranges::find(plan.items, needed, pathOf) == plan.items.end()) return;
    KnownFolders filled;
    for (const ChangePlan::Item& item : plan.items) filled.add(pathOf(item), false);
    std::erase_if(plan.items, [&](const ChangePlan::Item& item) {
        if (!filled.contains(pathOf(item))) return false;
        return item.fresh != ChangePlan::None ? plan.fresh[item.fresh].isFolder
                                              : (old.facts(item.old).kind & EntryFolder) != 0;
    });
}

class Adding {
public:
    Adding(EngineRun& run, ZipPacking packing) : m_run(run), m_zip(run), m_packing(std::move(packing)) {}

    int all() {
        if (!m_zip.open()) return m_run.cancelled() ? m_run.outcome() : ArcFailed;
        const OldEntries old = ZipOldEntries(m_zip);
        ChangePlan plan = planAdding(m_run, old, m_packing.links ? LinksAs::Links : LinksAs::ContentsOrLinks);
        leaveFoldersOutOfH5p(plan, old);
        take(std::move(plan));
        if (m_run.cancelled()) return m_run.outcome();
        if (m_sources.empty()) return m_run.outcome() == ArcDone ? ArcNothingToDo : ArcFailed;
        if (!takeOldPassword()) return m_run.failure();
        return write();
    }

private:
    void take(ChangePlan plan) {
        m_steps.reserve(plan.items.size());
        m_sources.reserve(plan.fresh.size());
        for (const ChangePlan::Item& item : plan.items) {
            if (item.fresh == ChangePlan::None) {
                if (item.renamed != ChangePlan::None) m_zip.rename(item.old, plan.paths[item.renamed]);
                m_steps.push_back({.keep = item.old});
                continue;
            }
            if (item.replaced != ChangePlan::None && plan.fresh[item.fresh].meant == item.replaced)
                m_edited = item.replaced;
            m_steps.push_back({.source = static_cast<uint32_t>(m_sources.size())});
            m_sources.push_back(sourceOf(std::move(plan.fresh[item.fresh]), item.replaced));
        }
        if (m_zip.oldCount() == 0) putFirst();
    }

    // What tells about the whole archive stands in front, whatever the order of the names is: the kind of a document,
    // and the manifest of a Java archive with its signatures. Who reads that as a stream looks for them nowhere else.
    void putFirst() {
        enum Place { Kind, Manifest, Signature, Other };
        const auto place = [this](const ZipStep& step) {
            const std::string_view name = m_sources[step.source].name;
            if (name == ZipKindEntry) return Kind;
            if (!name.starts_with("META-INF/")) return Other;
            if (name == "META-INF/MANIFEST.MF") return Manifest;
            return MatchAnyPattern(name, "*.SF;*.RSA;*.DSA;*.EC;") ? Signature : Other;
        };
        const auto isFirst = [&](const ZipStep& step) { return place(step) != Other; };
        const auto others = std::stable_partition(m_steps.begin(), m_steps.end(), isFirst);
        std::ranges::stable_sort(m_steps.begin(), others, {}, place);
    }

    ZipSource sourceOf(NewItem item, uint32_t replaced) const {
        constexpr uint32_t hasUnixMode = 0x8000;
        ZipSource source;
        source.path = std::move(item.source);
        source.followed = item.followed;
        source.name = std::move(item.path);
        if (source.path.empty()) source.kind = item.isFolder ? ArcName::NewFolder : ArcName::NewFile;
        source.size = item.linkTarget.empty() ? item.size : 0;
        source.written = item.writeTime;
        source.isLink = !item.linkTarget.empty();
        source.folder = item.isFolder;
        source.replaces = replaced;
        source.namesakes = std::move(item.namesakes);
        source.isStored = mustBeStored(source.name, replaced);
        source.isAligned = m_isForAndroid && source.isStored && replaced != ChangePlan::None && source.size > 0;
        source.comment = std::move(item.comment);
        if (source.comment.empty() && replaced != ChangePlan::None) source.comment = m_zip.oldComment(replaced);
        // One mark tells for the name and the comment that they are UTF-8.
        if (!item.storedName.empty() && IsAscii(source.comment)) {
            source.madeBy = m_zip.oldEntry(item.namedLike).madeBy;
            source.storedName = std::move(item.storedName);
        }
        // An entry that is only written back keeps its own.
        if (!m_packing.attributes && item.attributes & hasUnixMode) source.external = item.attributes & ~hasUnixMode;
        return source;
    }

    // A document's kind is read where its first entry stands, Java loads no libraries that are packed a second time,
    // and Android takes some entries straight from the file.
    bool mustBeStored(std::string_view name, uint32_t replaced) const {
        if (name == ZipKindEntry) return true;
        if (m_isForJava) return MatchAnyPattern(name, "*.jar;");
        if (!m_isForAndroid || replaced == ChangePlan::None) return false;
        const ZipEntry old = m_zip.oldEntry(replaced);
        return old.method == ZipMethodStored && old.size != 0;
    }

    static bool provesPassword(const ZipEntry& entry) {
        return entry.encrypted() && !entry.isFolder() && (entry.size > 0 || entry.hasAes());
    }

    // What joins encrypted entries is encrypted as they are. The password is proved on the smallest of them, so that an
    // archive never gets two. Where it has two already, an edited entry keeps its own: the user may not know the other.
    bool takeOldPassword() {
        if (m_run.command.password && m_run.command.password->empty()) return true;
        std::optional<uint32_t> smallest;
        uint64_t size = UINT64_MAX;
        for (uint32_t index = 0; index < m_zip.oldCount(); ++index) {
            const ZipEntry entry = m_zip.oldEntry(index);
            const uint64_t proof = entry.size ? entry.size : UINT64_MAX - 1;  // an empty one proves little
            if (!entry.encrypted() || entry.isFolder() || proof >= size) continue;
            smallest = index;
            size = proof;
        }
        if (!smallest) return true;
        if (m_edited && provesPassword(m_zip.oldEntry(*m_edited))) smallest = m_edited;
        const ZipEntry entry = m_zip.oldEntry(*smallest);
        m_packing.encryption.strength = entry.hasAes() ? entry.algorithm : 0;
        if (std::ranges::all_of(m_sources, &ZipSource::folder)) return true;  // nobody is asked for those
        const std::string path(ZipNames().path(entry));
        ZipReader reader(m_zip.old());
        ZipPasswords passwords(m_run, reader);
        const uint64_t end = entry.headerAt + m_zip.oldLength(*smallest);
        const ZipState state = passwords.read(entry, path, [&] {
            return reader.stream(
                entry, end, [&](std::string_view) { return !m_run.cancelled(); }, m_packing.threads);
        });
        if (state != ZipState::Good) {
            if (state != ZipState::Stopped) m_run.failed(path, ZipStateText(state, entry));
            return false;
        }
        m_packing.encryption.password = passwords.accepted();
        return true;
    }

    int write() {
        uint64_t bytes = 0;
        for (const ZipStep& step : m_steps)
            bytes += step.source == ZipStep::None ? m_zip.oldLength(step.keep) : m_sources[step.source].size;
        const char* const creating = m_packing.office ? "Creating archive (for MS Office)  : " : "Creating archive : ";
        m_run.log((m_zip.hasOld() ? "Updating archive : " : creating) + m_run.command.archive + "\n");
        m_run.start(bytes, static_cast<uint32_t>(m_sources.size()), EngineRun::ItemWork);
        if (!m_zip.begin()) return ArcFailed;
        ZipPacker packer(m_run, m_zip, m_packing, m_sources);
        if (!packer.write(m_steps)) {
            if (m_run.outcome() == ArcCancelled) m_run.log("\naborted.");
            return m_run.failure();
        }
        if (packer.written() == 0) return ArcFailed;  // nothing could be read: all stays as it was
        return m_zip.commit();
    }

    EngineRun& m_run;
    const bool m_isForJava = MatchAnyPattern(m_run.command.archive, "*.jar;*.war;");
    const bool m_isForAndroid = MatchAnyPattern(m_run.command.archive, "*.apk;");
    NewZip m_zip;
    ZipPacking m_packing;
    std::vector<ZipSource> m_sources;
    std::vector<ZipStep> m_steps;
    std::optional<uint32_t> m_edited;  // the entry whose edited copy comes back
};

}  // namespace

int AddZipEntries(EngineRun& run) {
    auto packing = ZipPackingOf(run);
    return packing ? Adding(run, std::move(*packing)).all() : ArcFailed;
}
