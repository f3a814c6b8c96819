#include <sys/stat.h>

#include "common/files/folders.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/lzh/decoder.h"
#include "engine/formats/lzh/lzh_handler.h"
#include "engine/formats/lzh/new_archive.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/new_archive_file.h"
#include "engine/frontend/selection.h"

namespace {

constexpr size_t longestComment = 2047;

class Change {
public:
    explicit Change(EngineRun& run) : run(run), letter(run.command.letter) {}

    int all() {
        const std::string& path = run.command.archive;
        const bool hasOld = IsThere(path) && !run.file().isEmpty;
        if (hasOld && !readOld()) return run.outcome() == ArcCancelled ? ArcCancelled : ArcFailed;
        if (!hasOld && letter != 'a') return ArcNothingToDo;
        run.log((letter == 'd' ? "Deleting from archive : "
                 : hasOld      ? "Updating archive : "
                               : "Creating archive : ") +
                path + "\n");
        run.status(FormatText(hasOld ? Str::UpdatingArchiveKind : Str::CreatingArchiveKind, "LHA"), true);
        if (letter == 'd' && run.command.names.empty()) {
            run.failed(path, "No files given in argument, do nothing.");
            return ArcFailed;
        }
        const bool changes = letter == 'c' || letter == 'A' ? edit() : follow(hasOld);
        if (run.cancelled()) return run.outcome();
        if (changes) return WriteLzh(run, hasOld ? &archive : nullptr, members);
        if (!hasOld && run.outcome() == ArcDone) run.failed(path, GetText(Str::NothingToCompress));
        return run.outcome() == ArcDone ? ArcNothingToDo : run.outcome();
    }

private:
    // An archive with a damaged place would lose all that stands behind it.
    bool readOld() {
        if (!OpenLzh(run, archive)) return false;
        LzhHeader header;
        while (archive.next(header)) old.push_back(std::move(header));
        if (archive.endText().empty()) return true;
        run.failed(run.command.archive, archive.endText());
        return false;
    }

    std::string_view plainPath(size_t index) const { return WithoutSlash(std::string_view(old[index].path)); }

    // Adding, deleting and renaming are planned alike in all families.
    bool follow(bool hasOld) {
        OldEntries entries{{}, [this](uint32_t index) { return LzhFacts(old[index], index); }};
        for (size_t i = 0; i < old.size(); ++i) entries.paths.emplace_back(plainPath(i));
        plan = letter == 'd'   ? planDeleting(run, entries, "Deleted  ")
               : letter == 'n' ? planRenaming(run, entries)
                               : planAdding(run, entries, LinksAs::Contents);
        for (const ChangePlan::Item& item : plan.items) {
            const uint32_t before = item.fresh == ChangePlan::None ? item.old : item.replaced;
            LzhMember member;
            if (before != ChangePlan::None) member.old = &old[before];
            if (item.fresh != ChangePlan::None) member.fresh = &plan.fresh[item.fresh];
            if (item.renamed != ChangePlan::None) member.changed = renamed(old[before], plan.paths[item.renamed]);
            members.push_back(std::move(member));
        }
        return plan.changes && (hasOld || !members.empty());
    }

    LzhHeader renamed(const LzhHeader& header, const std::string& path) const {
        LzhHeader changed = header;
        changed.path = path + (header.isFolder() ? "/" : "");
        if (!header.hasCrc) {  // only the oldest form of header can do without
            LzhDecoder decoder;
            FilePart packed(archive.file(), header.dataAt, header.packedSize);
            decoder.run(
                LzhMethodOf(header.method), packed, header.size, [](std::string_view) { return true; }, changed.crc);
            changed.hasCrc = true;
        }
        return changed;
    }

    // New comments, or new attributes and times.
    bool edit() {
        Selection selection(run.command.names);
        std::vector<std::string_view> paths;
        for (size_t i = 0; i < old.size(); ++i) paths.push_back(plainPath(i));
        selection.settle(paths);
        bool changes = false, refused = false;
        for (size_t i = 0; i < old.size() && !run.cancelled(); ++i) {
            LzhMember member;
            member.old = &old[i];
            if (selection.wants(paths[i], static_cast<uint32_t>(i))) {
                if (old[i].level >= 2)
                    member.changed = edited(old[i]);
                else if (!std::exchange(refused, true))
                    run.failed(old[i].path, GetText(Str::OnlyLevel2AttributesChangeable));
            }
            changes |= member.changed.has_value();
            members.push_back(std::move(member));
        }
        ReportNotFound(run, selection.notFound());
        return changes;
    }

    std::optional<LzhHeader> edited(const LzhHeader& header) {
        LzhHeader changed = header;
        if (letter == 'c') {
            run.item(header.path);
            const auto comment = run.editComment(header.comment, longestComment, header.path);
            if (!comment || *comment == header.comment) return std::nullopt;
            changed.comment = *comment;
            return changed;
        }
        const EntryChange change = run.command.change.value_or(EntryChange{});
        if (change.attributes) {
            const auto bits = static_cast<uint16_t>(change.attributesFor(header.attributes) & DosAttributes);
            changed.attributes = static_cast<uint16_t>((header.attributes & ~DosAttributes) | bits);
            if (header.mode && bits & AttributeReadOnly)
                changed.mode &= ~0222u;
            else if (header.mode && header.attributes & AttributeReadOnly)
                changed.mode |= 0200u;
        }
        if (change.writeTime) changed.writeTime = *change.writeTime;
        if (change.createTime) changed.createTime = *change.createTime;
        return changed;
    }

    EngineRun& run;
    const char letter;
    LzhArchive archive;
    std::vector<LzhHeader> old;
    ChangePlan plan;
    std::vector<LzhMember> members;
};

}  // namespace

int ChangeLzh(EngineRun& run) {
    return Change(run).all();
}

int BareLzh(EngineRun& run) {
    return CutProgramOff(run, [](const std::string& path, uint64_t begin) {
        LzhArchive archive;
        std::error_code reason;
        return archive.open(path, reason) && archive.start(begin);
    });
}
