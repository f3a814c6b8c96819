#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "common/files/file_stamp.h"
#include "common/files/folders.h"
#include "common/files/open_below.h"
#include "common/files/sqlite_files.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"
#include "common/text/spellings.h"
#include "common/text/texts.h"
#include "engine/frontend/change_plan.h"
#include "engine/frontend/coming_items.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/name_code_page.h"
#include "engine/frontend/newer_state.h"

namespace {

constexpr const char* SeveralDocumentsText =
    "内容の異なる同じ名前の項目が書庫に複数あるため、置き換えませんでした。別の名前で追加してください。";

bool isEmptyFolder(const NewItem& item) {
    std::error_code unknown;
    return item.isFolder && (std::filesystem::is_empty(item.source, unknown) || unknown);
}

bool isSqliteDatabase(const NewItem& item) {
    std::error_code unknown;
    const Descriptor file = OpenFoundFile(item.source, item.followed, unknown);
    return file && IsSqliteDatabase(file.get());
}

// What the entry that goes had, when it had any. A file that takes a link's place is none, and the other way round.
uint32_t joinedAttributes(const ArcEntry& entry, bool isLink, uint32_t otherwise) {
    constexpr uint32_t hasUnixMode = 0x8000;
    if (S_ISLNK(entry.mode) != isLink) return otherwise;
    if (entry.mode) return entry.attributes | hasUnixMode | entry.mode << 16;
    return entry.attributes ? entry.attributes : otherwise;
}

class Adding {
public:
    Adding(EngineRun& run, const OldEntries& old, LinksAs links)
        : m_run(run), m_old(old), m_links(links), m_overwrite(run.command.overwrite) {}

    ChangePlan all() {
        const bool onlyKnown = m_run.command.letter == 'f';
        m_plan.fresh = FindComingItems(m_run, m_old.paths, m_links);
        m_plan.items.reserve(m_old.paths.size() + m_plan.fresh.size());
        m_places.reserve(m_plan.items.capacity());
        for (uint32_t index = 0; index < m_old.paths.size(); ++index) {
            m_plan.items.push_back({.old = index});
            const std::string& path = m_old.paths[index];
            m_places.emplace(path, index);
            m_folders.add(path, false);
            m_spellings.add(path);
        }
        nameAsKnown();
        for (NewItem& item : m_plan.fresh) {
            if (m_run.cancelled()) break;
            if (item.path.empty() || (item.isFolder && m_run.has("-j"))) continue;
            if (m_overwrite == Overwrite::Changed) makeRoomFor(item);
            const auto known = m_places.find(item.path);
            if (meansOne(item))
                meet(item, item.meant);
            else if (hasOtherKind(item.path, item.isFolder))
                refuse(item);
            else if (known != m_places.end())
                meet(item, known->second);
            else if (!onlyKnown)
                append(item);
        }
        m_plan.fresh.resize(m_taken);
        std::erase_if(m_plan.items,
                      [](const ChangePlan::Item& item) { return item.old == None && item.fresh == None; });
        placeJournals();
        return std::move(m_plan);
    }

private:
    static constexpr uint32_t None = ChangePlan::None;

    // Not every format keeps a name that is no UTF-8: then its entry is listed under what it reads. That is a file of
    // its own where the disk or the archive has another one of that name. `coding` comes from all names that go in.
    std::string asListed(const NewItem& item, const NameCoding& coding) {
        if (IsValidUtf8(item.path) || m_places.contains(item.path)) return item.path;
        const bool isAsOthers = m_places.contains(coding.text(item.path));
        const NameCoding own =
            isAsOthers ? coding : JudgeNames("", nullptr, [&](const auto& look) { look(item.path); });
        const std::string listed = own.text(item.path);
        if (!m_places.contains(listed)) return item.path;
        // The folder that holds all may have a name in UTF-8.
        const std::string& base = m_run.command.baseFolder;
        const size_t start = item.source.starts_with(base) ? base.size() : 0;
        const bool hasTwin = IsThere(item.source.substr(0, start) + own.text(item.source.substr(start)));
        if (hasTwin || m_places.count(listed) > 1) setApart(listed, item.path);
        return hasTwin || m_places.contains(item.path) ? item.path : listed;
    }

    // The entries of that path which are stored with these very bytes get them as their path.
    void setApart(const std::string& listed, const std::string& stored) {
        std::vector<std::pair<std::string_view, uint32_t>> own;
        auto [at, last] = m_places.equal_range(listed);
        while (at != last) {
            const auto name =
                std::ranges::lower_bound(m_old.unmarked, at->second, {}, [](const auto& one) { return one.first; });
            const bool isOwn =
                name != m_old.unmarked.end() && name->first == at->second && WithoutSlash(name->second) == stored;
            if (isOwn) own.emplace_back(std::string_view(name->second).substr(0, stored.size()), at->second);
            at = isOwn ? m_places.erase(at) : std::next(at);
        }
        m_places.insert(own.begin(), own.end());
    }

    // Of several entries that are listed under one name, the one that is stored so is the file's own. The others are
    // another computer's, and the file came to lie beside them when nobody could read their names.
    void setOthersApart(const std::string& path) {
        const auto [first, last] = m_places.equal_range(path);
        std::vector<std::string> others;
        for (auto at = first; at != last; ++at) {
            const auto name =
                std::ranges::lower_bound(m_old.unmarked, at->second, {}, [](const auto& one) { return one.first; });
            if (name == m_old.unmarked.end() || name->first != at->second) continue;
            if (std::string stored = WithoutSlash(name->second); stored != path) others.push_back(std::move(stored));
        }
        if (others.size() == m_places.count(path)) return;
        for (const std::string& stored : others) setApart(path, stored);
    }

    std::string asKnown(const std::string& path) const {
        return m_spellings.of(
            path, [this](std::string_view known) { return m_places.contains(known) || m_folders.contains(known); });
    }

    // The path as far as it is known. But where the disk has the known name, too, these are two files, or two folders:
    // from there on the source keeps its own.
    std::string asKnownFor(const std::filesystem::path& source, const std::string& path) const {
        const std::string known = asKnown(path);
        std::string result = known;
        std::string_view own = path, other = known;
        for (std::filesystem::path at = source; own != other && !own.empty(); at = at.parent_path()) {
            const std::filesystem::path twin = at.parent_path() / LastPart(other);
            if (LastPart(own) != LastPart(other) && IsThere(twin) && !IsSameFile(twin, at))
                result = std::string(UpToLastPart(other)) + path.substr(UpToLastPart(own).size());
            own = FolderOf(own);
            other = FolderOf(other);
        }
        return result;
    }

    // Gives files the names of the entries that they replace. Of two files whose names only look alike neither is the
    // other's newer state, so both keep their own.
    void nameAsKnown() {
        std::unordered_set<std::string_view> own;
        for (const NewItem& item : m_plan.fresh) {
            if (!IsAscii(item.path)) own.insert(item.path);
        }
        // As those of the archive were: a short one alone does not tell EUC-JP from Shift_JIS.
        const NameCoding coding = JudgeNames("", nullptr, [&](const auto& look) {
            for (const std::string_view name : own) {
                if (!IsValidUtf8(name)) look(name);
            }
        });
        std::vector<std::pair<NewItem*, std::string>> others;
        for (NewItem& item : m_plan.fresh) {
            if (IsAscii(item.path)) continue;
            std::string known = asKnownFor(item.source, asListed(item, coding));
            if (isByTime() && m_places.count(known) > 1) setOthersApart(known);
            if (!own.contains(known)) others.emplace_back(&item, std::move(known));
        }
        for (auto& [item, known] : others) item->path = std::move(known);
    }

    // What goes in moves up in `fresh`, over what does not, and stays there.
    uint32_t take(NewItem& item) {
        if (&item != &m_plan.fresh[m_taken]) m_plan.fresh[m_taken] = std::move(item);
        m_plan.changes = true;
        return m_taken++;
    }

    bool isFolder(const ChangePlan::Item& item) const {
        return item.fresh != None ? m_plan.fresh[item.fresh].isFolder : (m_old.facts(item.old).kind & EntryFolder) != 0;
    }

    // A folder may have no entry of its own.
    bool hasOtherKind(std::string_view path, bool comesAsFolder) const {
        const auto isFile = [&](std::string_view above) {
            const auto there = m_places.find(above);
            return there != m_places.end() && !isFolder(m_plan.items[there->second]);
        };
        return IsBelow(path, isFile) || (!comesAsFolder && m_folders.contains(path));
    }

    // A folder stands for all that is in it.
    void refuse(const NewItem& item) {
        if (IsBelow(item.path, [&](std::string_view above) { return above == m_refused; })) return;
        // A backup whose disks are all there: the folder to which the link has led was deleted, and its entries stay.
        std::error_code unseen;
        if (m_overwrite == Overwrite::Changed && leadsNowhere(item, unseen) && !unseen) return m_run.skipped();
        if (item.isFolder) m_refused = item.path;
        m_run.failed(item.path, FormatText(Str::CannotAddNameExistsAsOtherKind, item.path));
    }

    // A backup has the new state: a file or link that has become a folder goes. The other way round nothing does, since
    // nobody else may have what was in the folder. An empty one may have been made because the file was missing.
    void makeRoomFor(const NewItem& item) {
        std::string_view folder = item.path;
        if (!item.isFolder) folder = FolderOf(folder);
        for (; !folder.empty(); folder = FolderOf(folder)) {
            auto [at, last] = m_places.equal_range(folder);
            while (at != last) {
                ChangePlan::Item& there = m_plan.items[at->second];
                const bool isGone = !isFolder(there) && !sourceOf(at->second) &&
                                    (S_ISLNK(m_old.facts(there.old).mode) || !isEmptyFolder(item));
                if (isGone) there = {};
                at = isGone ? m_places.erase(at) : std::next(at);
            }
        }
    }

    void append(NewItem& item) {
        const uint32_t fresh = take(item);
        const std::string& path = m_plan.fresh[fresh].path;
        m_places.emplace(path, static_cast<uint32_t>(m_plan.items.size()));
        m_folders.add(path, m_plan.fresh[fresh].isFolder);
        m_plan.items.push_back({.fresh = fresh});
    }

    void meet(NewItem& item, uint32_t place) {
        const ChangePlan::Item there = m_plan.items[place];
        if (isFolder(there) != item.isFolder) {
            refuse(item);
        } else if (item.isFolder) {
            return;
        } else if (const std::string* first = sourceOf(place)) {  // one may be named twice, two cannot have one place
            if (*first != item.source) m_run.failed(item.source, FormatText(Str::CompressTargetExists, item.path));
        } else if (std::error_code unseen; hasLostContents(item, there.old, unseen)) {
            unseen ? m_run.failed(item.source, SystemErrorText(unseen)) : m_run.skipped();
            m_upToDate.emplace(place, std::move(item.source));
        } else {
            int answer = judge(item, there.old);
            if (answer == ZelborYes && (isByTime() || m_wasAsked) && wouldReplaceOthers(item, place)) {
                if (!m_wasAsked) return m_run.failed(item.path, SeveralDocumentsText);
                if (!mayReplaceAll(item.path)) answer = ZelborNo;
            }
            if (answer == ZelborYes) replace(item, place);
            if (answer == ZelborRename && !isStoredAlready(item)) {
                item.path = freeName(item.path);
                m_run.renamed(item.source, item.path);
                append(item);
            }
            if (answer == ZelborNo) {
                const ArcEntry facts = m_old.facts(there.old);
                const bool isOlder = isByTime() && IsOlderState(item, facts);
                isOlder ? m_run.notNewer(item.path) : m_run.skipped();
            }
            if (answer == ZelborNo && m_overwrite != Overwrite::Ask) m_upToDate.emplace(place, std::move(item.source));
        }
    }

    // Where links are followed, one leads nowhere when its disk is missing or the file is gone. `unseen`: it may still
    // be there, but nobody can look.
    bool leadsNowhere(const NewItem& item, std::error_code& unseen) const {
        return m_links == LinksAs::ContentsOrLinks && !item.linkTarget.empty() &&
               !std::filesystem::exists(item.source, unseen);
    }

    // The archive keeps its copy, as it does of other files that are gone.
    bool hasLostContents(const NewItem& item, uint32_t old, std::error_code& unseen) const {
        const bool mayReplace =
            m_overwrite == Overwrite::All || m_overwrite == Overwrite::Newer || m_overwrite == Overwrite::Changed;
        return mayReplace && !S_ISLNK(m_old.facts(old).mode) && leadsNowhere(item, unseen);
    }

    // The file that this run has put there, or for which it has left the old entry by the rule. Null: it has met none.
    const std::string* sourceOf(uint32_t place) const {
        const uint32_t fresh = m_plan.items[place].fresh;
        if (fresh != None) return &m_plan.fresh[fresh].source;
        const auto current = m_upToDate.find(place);
        return current == m_upToDate.end() ? nullptr : &current->second;
    }

    bool isByTime() const { return m_overwrite == Overwrite::Newer || m_overwrite == Overwrite::Changed; }

    int judge(NewItem& item, uint32_t index) {
        const ArcEntry facts = m_old.facts(index);
        if (m_wasAsked) lookAgain(item);
        if (m_overwrite == Overwrite::Ask) {
            const ZelborItem there{m_old.paths[index].c_str(), static_cast<uint64_t>(std::max<int64_t>(facts.size, 0)),
                                   facts.writeTime};
            const ZelborItem coming{item.source.c_str(), item.size, item.writeTime};
            const int answer = m_run.overwrite(there, coming, nullptr);
            m_wasAsked = true;
            lookAgain(item);
            if (answer == ZelborAll) m_overwrite = Overwrite::All;
            if (answer == ZelborNewer) m_overwrite = Overwrite::Newer;
            if (answer == ZelborRenameAll) m_overwrite = Overwrite::Rename;
            if (m_overwrite == Overwrite::Ask) return answer;
        }
        if (isByTime()) {
            // In a backup, a file that was touched since may be its entry's next state although the time has stayed.
            // Where somebody puts albums together whose service has dated all pictures 1980, it is another picture.
            const bool isUndated = m_wasAsked && ToDosTime(facts.writeTime) == FirstDosTime;
            const FileTime touchedSince = isUndated ? item.changeTime : m_archiveBegun;
            const bool replaces = IsNewerState(item, facts, touchedSince, m_run) ||
                                  (m_overwrite == Overwrite::Changed && WasPutBack(item, facts));
            return replaces ? ZelborYes : ZelborNo;
        }
        return m_overwrite == Overwrite::All ? ZelborYes : m_overwrite == Overwrite::Rename ? ZelborRename : ZelborNo;
    }

    // A question may have waited for long, and the user has worked on meanwhile.
    static void lookAgain(NewItem& item) {
        const FileStamp now = item.linkTarget.empty() ? fileStamp(item.source) : FileStamp{};
        if (now == FileStamp{}) return;
        item.size = now.size;
        item.writeTime = now.writeTime;
    }

    bool meansOne(const NewItem& item) const {
        return item.meant < m_old.paths.size() && m_old.paths[item.meant] == item.path;
    }

    // Some scanners and mail programs give all documents of an archive one name. That one file is newer does not mean
    // that it is the next state of them all.
    bool wouldReplaceOthers(const NewItem& item, uint32_t place) const {
        if (meansOne(item) || m_places.count(item.path) < 2) return false;
        const ArcEntry one = m_old.facts(m_plan.items[place].old);
        const auto [first, last] = m_places.equal_range(item.path);
        return std::any_of(first, last, [&](const auto& known) {
            const uint32_t old = m_plan.items[known.second].old;
            if (known.second == place || old == None) return false;
            const ArcEntry other = m_old.facts(old);
            return other.size != one.size || other.crc != one.crc || (other.crc == 0 && other.size != 0);
        });
    }

    // The question about a file tells the size and time of only one entry.
    bool mayReplaceAll(const std::string& path) const {
        return m_run.confirm(path + "\n\nこの名前の項目は " + std::to_string(m_places.count(path)) +
                                 " 個あり、内容が異なります。すべてをこのファイルで置き換えますか？",
                             EngineRun::StandsOn::No);
    }

    // In the place of the entry that is meant, else of the first one with that path, and then the others go.
    void replace(NewItem& item, uint32_t place) {
        auto [first, last] = m_places.equal_range(item.path);
        if (meansOne(item)) first = last;
        for (auto at = first; at != last; ++at) place = std::min(place, at->second);
        for (auto at = first; at != last; ++at) {
            if (at->second != place) {
                if (m_plan.items[at->second].old != None) item.namesakes.push_back(at->second);
                m_plan.items[at->second] = {};
            }
            at->second = place;
        }
        dropJournals(item);
        if (m_run.has("-g"))
            item.attributes = joinedAttributes(m_old.facts(place), !item.linkTarget.empty(), item.attributes);
        item.replaces = true;
        m_plan.items[place] = {.fresh = take(item), .replaced = place};
    }

    // Those of the older database must not come out beside the newer one. They are this one's own where they still lie
    // beside it, or have come by a call of their own, as when each file is moved: then they are no older, and it was
    // left alone since.
    void dropJournals(NewItem& item) {
        for (const std::string_view ending : SqliteJournalEndings) {
            const auto at = m_places.find(std::string(item.path).append(ending));
            if (at == m_places.end() || sourceOf(at->second) || !isSqliteDatabase(item)) continue;
            ChangePlan::Item& journal = m_plan.items[at->second];
            const auto last = std::to_address(m_plan.fresh.end());
            const bool isComing = std::ranges::find(&item, last, at->first, &NewItem::path) != last;
            if (isComing || isFolder(journal)) continue;
            const ArcEntry there = m_old.facts(journal.old);
            const auto isLater = [&](FileTime time) {
                return IsLater(time, there.writeTime, there.writeTime, there.timeKind);
            };
            const FileStamp beside = fileStamp(std::string(item.source).append(ending));
            const bool isSame = beside != FileStamp{} && !isLater(beside.writeTime);
            if (isSame || (!isLater(item.writeTime) && item.changeTime <= m_archiveWritten)) continue;
            item.namesakes.push_back(journal.old);
            journal = {};
            m_places.erase(at);
        }
    }

    // A database and its last changes fit each other only when they are read one right after the other. Where the
    // archive has the database already, all other new files would come between them. Where that is not read again, its
    // changes come before all others: SQLite may put them into it soon, and begin their file anew.
    void placeJournals() {
        const auto sourceOf = [&](const ChangePlan::Item& item) {
            return item.fresh == None ? std::string_view() : std::string_view(m_plan.fresh[item.fresh].source);
        };
        if (std::ranges::none_of(m_plan.items, IsSqliteJournal, sourceOf)) return;
        std::unordered_map<std::string_view, size_t> places;
        size_t first = m_plan.items.size();  // of those that are read
        for (size_t at = m_plan.items.size(); at-- > 0;) {
            if (m_plan.items[at].fresh == None) continue;
            places[sourceOf(m_plan.items[at])] = first = at;
        }
        enum Order { Before, Own, Behind };
        std::multimap<std::pair<size_t, Order>, ChangePlan::Item> inOrder;
        for (size_t at = 0; at < m_plan.items.size(); ++at) {
            const std::string_view source = sourceOf(m_plan.items[at]);
            const bool isJournal = IsSqliteJournal(source);
            const auto database = isJournal ? places.find(source.substr(0, source.rfind('-'))) : places.end();
            std::pair place(at, Own);
            if (database != places.end())
                place = {database->second, Behind};
            else if (isJournal && !DatabaseBeside(std::string(source)).empty())
                place = {first, Before};
            inOrder.emplace(place, m_plan.items[at]);
        }
        auto next = m_plan.items.begin();
        for (const auto& [place, item] : inOrder) *next++ = item;
    }

    // Under its own name or one that an earlier run gave it.
    bool isStoredAlready(const NewItem& item) {
        if (!m_run.has("--states")) return false;
        std::string path = item.path;
        for (int number = 1; m_places.contains(path); ++number) {
            const ChangePlan::Item& there = m_plan.items[m_places.find(path)->second];
            const bool isOne = m_places.count(path) == 1 && there.old != None && !isFolder(there);
            if (isOne && IsSameState(item, m_old.facts(there.old), m_run)) {
                m_run.skipped();
                m_run.renamed(item.source, path);
                return true;
            }
            path = asKnown(numberedName(item.path, number));
        }
        return false;
    }

    static std::string numberedName(const std::string& path, int number) {
        const std::string name = LastPart(path);
        const size_t dot = name.rfind('.') == 0 ? name.npos : name.rfind('.');
        const size_t cut = path.size() - name.size() + std::min(dot, name.size());
        return path.substr(0, cut) + " (" + std::to_string(number) + ")" + path.substr(cut);
    }

    std::string freeName(const std::string& path) {
        for (int number = 1;; ++number) {
            std::string other = numberedName(path, number);
            if (!m_places.contains(asKnown(other))) return other;
        }
    }

    EngineRun& m_run;
    const OldEntries& m_old;
    const LinksAs m_links;
    Overwrite m_overwrite;
    const FileTime m_archiveWritten = ArchiveWritten(m_run);
    const FileTime m_archiveBegun = ArchiveBegun(m_run);
    bool m_wasAsked = false;
    ChangePlan m_plan;
    uint32_t m_taken = 0;                                          // of plan.fresh
    std::unordered_multimap<std::string_view, uint32_t> m_places;  // in plan.items, by the path of an old or taken one
    std::unordered_map<uint32_t, std::string> m_upToDate;          // sources whose old entry stays, by its place
    KnownFolders m_folders;
    Spellings m_spellings;
    std::string m_refused;  // the last folder that could not go in
};

}  // namespace

ChangePlan planAdding(EngineRun& run, const OldEntries& old, LinksAs links) {
    ChangePlan plan = Adding(run, old, links).all();
    KeepReadings(run, old, plan);
    return plan;
}

std::string StoredPatterns(const EngineRun& run) {
    return "*.lzh;*.lzs;*.zip;*.pak;*.arc;*.zoo;*.arj;*.cab;*.gz;*.z;*.rar;*.gca;*.7z;" + run.value("-z=").value_or("");
}
