/*
 * Carries out the commands that alter an LZH archive, and creates one when files are added and
 * none exists. The old headers are first read into one list. Then either a plan of additions,
 * deletions and new names, or an edit of comments, attributes and times, turns them into the list
 * of members that WriteLzh gets. Members point into the old headers and into the plan, so both
 * must stay in place until the writing is done. A separate entry at the end tests at which offset
 * of a file an archive starts.
 */
#include <sys/stat.h>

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

class Change {
public:
    explicit Change(EngineRun& run) : m_run(run), m_letter(run.command.letter) {}

    int all() {
        const std::string& path = m_run.command.archive;
        // An empty file counts as no archive: 'a' then creates one there, and the other letters
        // have nothing to do.
        const bool hasOld = m_run.hasArchive() && !m_run.file().isEmpty;
        if (hasOld && !readOld()) return m_run.outcome() == ArcCancelled ? ArcCancelled : ArcFailed;
        if (!hasOld && m_letter != 'a') return ArcNothingToDo;
        m_run.log((m_letter == 'd' ? "Deleting from archive : "
                   : hasOld        ? "Updating archive : "
                                   : "Creating archive : ") +
                  path + "\n");
        m_run.status(FormatText(hasOld ? Str::UpdatingArchiveKind : Str::CreatingArchiveKind, "LHA"), true);
        if (m_letter == 'd' && m_run.command.names.empty()) {
            m_run.failed(path, "No files given in argument, do nothing.");
            return ArcFailed;
        }
        const bool changes = m_letter == 'c' || m_letter == 'A' ? edit() : follow(hasOld);
        // After a cancel edit() leaves its loop with a list that is too short. Writing it would
        // drop the members not yet reached, so this check must stand before WriteLzh.
        if (m_run.cancelled()) return m_run.outcome();
        if (changes) return WriteLzh(m_run, hasOld ? &m_archive : nullptr, m_members);
        if (!hasOld && m_run.outcome() == ArcDone) m_run.failed(path, GetText(Str::NothingToCompress));
        return m_run.outcome() == ArcDone ? ArcNothingToDo : m_run.outcome();
    }

private:
    // An archive with a damaged place, or with something else behind its end, would lose all that stands there.
    bool readOld() {
        if (!OpenLzh(m_run, m_archive)) return false;
        LzhHeader header;
        while (m_archive.next(header)) m_old.push_back(std::move(header));
        const bool isFollowed = m_archive.end() == LzhArchive::End::Followed;
        if (m_archive.endText().empty() && !isFollowed) return true;
        m_run.failed(m_run.command.archive, isFollowed ? DataBehindText : m_archive.endText());
        return false;
    }

    // A folder's path ends in a slash, which planning and selection do without; renamed() puts it
    // back. The view points into m_old.
    std::string_view plainPath(size_t index) const { return WithoutSlash(std::string_view(m_old[index].path)); }

    // The lambda looks the facts up in m_old when it is asked, so the result must not outlive this
    // object.
    OldEntries oldEntries() const {
        OldEntries entries{{}, [this](uint32_t index) { return LzhFacts(m_old[index], index); }};
        for (uint32_t i = 0; i < m_old.size(); ++i) {
            entries.paths.emplace_back(plainPath(i));
            if (!m_old[i].unmarked.empty()) entries.unmarked.emplace_back(i, m_old[i].unmarked);
        }
        return entries;
    }

    // Adding, deleting and renaming are planned alike in all families.
    bool follow(bool hasOld) {
        const OldEntries entries = oldEntries();
        m_plan = m_letter == 'd'   ? planDeleting(m_run, entries, "Deleted  ")
                 : m_letter == 'n' ? planRenaming(m_run, entries)
                                   : planAdding(m_run, entries, LinksAs::Contents);
        for (const ChangePlan::Item& item : m_plan.items) {
            // An item with new data names its old member in `replaced`, one without new data in
            // `old`. None means that the member is new to the archive.
            const uint32_t before = item.fresh == ChangePlan::None ? item.old : item.replaced;
            LzhMember member;
            if (before != ChangePlan::None) member.old = &m_old[before];
            if (item.fresh != ChangePlan::None) {
                member.fresh = &m_plan.fresh[item.fresh];
                for (const uint32_t old : member.fresh->namesakes) member.namesakes.push_back(&m_old[old]);
            }
            if (item.renamed != ChangePlan::None) member.changed = renamed(m_old[before], m_plan.paths[item.renamed]);
            m_members.push_back(std::move(member));
        }
        // Deleting the last member leaves an empty list that still has to be written; without an
        // old archive an empty list means that there is nothing to create.
        return m_plan.changes && (hasOld || !m_members.empty());
    }

    LzhHeader renamed(const LzhHeader& header, const std::string& path) const {
        LzhHeader changed = header;
        changed.path = path + (header.isFolder() ? "/" : "");
        if (!header.hasCrc) {  // only the oldest form of header can do without
            // The data is unpacked just for its checksum: the sink drops the bytes and returns
            // true to go on, and run() leaves the CRC in changed.crc.
            LzhDecoder decoder;
            FilePart packed(m_archive.file(), header.dataAt, header.packedSize);
            decoder.run(
                LzhMethodOf(header.method), packed, header.size, [](std::string_view) { return true; }, changed.crc);
            changed.hasCrc = true;
        }
        return changed;
    }

    // New comments, or new attributes and times.
    bool edit() {
        Selection selection(m_run.command.names, [this](uint32_t index) { return !m_old[index].isFolder(); });
        std::vector<std::string_view> paths;
        for (size_t i = 0; i < m_old.size(); ++i) paths.push_back(plainPath(i));
        selection.settle(paths);
        bool changes = false, refused = false;
        for (size_t i = 0; i < m_old.size() && !m_run.cancelled(); ++i) {
            LzhMember member;
            member.old = &m_old[i];
            if (selection.wants(paths[i], static_cast<uint32_t>(i))) {
                // exchange() returns false just once, so a hundred members with headers below
                // level 2 cause a single message. They stay in the list unchanged.
                if (m_old[i].level >= 2)
                    member.changed = edited(m_old[i]);
                else if (!std::exchange(refused, true))
                    m_run.failed(m_old[i].path, GetText(Str::OnlyLevel2AttributesChangeable));
            }
            changes |= member.changed.has_value();
            // Unchanged members go in too, as the list stands for the whole new archive. Index i
            // therefore means the same member in m_old and m_members, which keepReadings() relies
            // on.
            m_members.push_back(std::move(member));
        }
        ReportNotFound(m_run, selection.notFound());
        keepReadings(changes);
        return changes;
    }

    // A new header marks its name, which may have told how to read the others.
    void keepReadings(bool changes) {
        ChangePlan plan{.changes = changes};
        // For a member already edited, `renamed` is a mere mark and no index into plan.paths. That
        // is why the loop after KeepReadings looks up a path just for members without a changed
        // header.
        for (uint32_t i = 0; i < m_members.size(); ++i)
            plan.items.push_back({.old = i, .renamed = m_members[i].changed ? i : ChangePlan::None});
        KeepReadings(m_run, oldEntries(), plan);
        for (size_t i = 0; i < m_members.size(); ++i) {
            if (!m_members[i].changed && plan.items[i].renamed != ChangePlan::None)
                m_members[i].changed = renamed(m_old[i], plan.paths[plan.items[i].renamed]);
        }
    }

    std::optional<LzhHeader> edited(const LzhHeader& header) {
        LzhHeader changed = header;
        if (m_letter == 'c') {
            m_run.item(header.path);
            const auto comment = m_run.editComment(header.comment, LongestLzhComment, header.path);
            // Without a result the old header stays, so confirming the same comment does not cause
            // the archive to be written again.
            if (!comment || *comment == header.comment) return std::nullopt;
            changed.comment = *comment;
            return changed;
        }
        const EntryChange change = m_run.command.change.value_or(EntryChange{});
        if (change.attributes) {
            const auto bits = static_cast<uint16_t>(change.attributesFor(header.attributes) & DosAttributes);
            changed.attributes = static_cast<uint16_t>((header.attributes & ~DosAttributes) | bits);
            // The Unix mode follows the read-only bit: setting it turns 0644 into 0444, and
            // clearing it gives the owner the right to write back, 0444 to 0644. A mode of 0 is
            // left alone.
            if (header.mode && bits & AttributeReadOnly)
                changed.mode &= ~0222u;
            else if (header.mode && header.attributes & AttributeReadOnly)
                changed.mode |= 0200u;
        }
        if (change.writeTime) changed.writeTime = *change.writeTime;
        if (change.createTime) changed.createTime = *change.createTime;
        return changed;
    }

    EngineRun& m_run;
    const char m_letter;
    LzhArchive m_archive;
    std::vector<LzhHeader> m_old;
    ChangePlan m_plan;
    std::vector<LzhMember> m_members;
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
