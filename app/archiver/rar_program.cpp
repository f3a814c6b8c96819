/*
 * Runs the program "rar" to add, delete, rename or repair, with the user's archive kept out of its
 * reach until a result is finished. The old archive is listed into a sorted table and linked or
 * copied into a work folder, and the program changes that second name. Decisions about clashing
 * names, passwords and missing entries are made from the table before the program is called.
 * Finished files are then moved over the old archive or beside it, after a check that nobody else
 * has changed it. A lock is held from before the first stamp of the archive until the work folder
 * is gone.
 */
#include "app/archiver/rar_program.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <map>
#include <set>

#include "app/archiver/engine.h"
#include "app/archiver/rar_console.h"
#include "common/archives/backup_copy.h"
#include "common/archives/meant_entry.h"
#include "common/archives/probe.h"
#include "common/files/change_lock.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/move_file.h"
#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// The program adds to and changes the name that it is given, so it always gets this one.
constexpr std::string_view workStem = "archive";
// Has to begin with workStem, because madeFiles() finds results by that beginning and placeOf()
// cuts it off.
constexpr const char* workName = "archive.rar";
constexpr const char* secondNames = "beside";  // a folder

// How the program names the result of a repair: with a recovery record, and without one.
constexpr std::array repairedBeginnings = {"fixed.", "rebuilt."};

using Table = std::map<std::string, ArcEntry>;

// Receives the entries from the engine's listing; `owner` is the table. A path that is listed
// twice keeps the facts of its later entry.
int addToTable(void* owner, const ArcListItem* items, uint32_t count) {
    for (uint32_t at = 0; at < count; ++at)
        static_cast<Table*>(owner)->insert_or_assign(std::string(items[at].path), items[at].facts);
    return 0;
}

// What a file of the program is called beside the user's archive: "archive.part2.rar" is "photos.part2.rar".
fs::path placeOf(const fs::path& made, const fs::path& archive) {
    // The stem of "archive.part2.rar" is "archive.part2", which leaves ".part2". The name must
    // begin with workStem, as those from madeFiles() do.
    const std::string part = made.stem().string().substr(workStem.size());
    if (part.empty()) return archive;
    // Of a self-extracting set only the first volume is a program: for "photos.exe",
    // "archive.part1.exe" becomes "photos.part1.exe", but "archive.part2.rar" becomes
    // "photos.part2.rar". In other cases the user's own extension is kept.
    const bool followsProgram = made.extension() == ".rar" && archive.extension() == ".exe";
    return fs::path(archive).replace_extension().string() + part +
           (followsProgram ? made : archive).extension().string();
}

// Carries out one command and is used once: the table, the counts and the delivered volumes belong
// to a single run. The steps return an Arc code, and anything but ArcDone ends the run; the
// reasons collect in the failures of the result.
class RarRun {
public:
    // The stamp is taken here, before the archive is read, so a change at any later moment shows
    // up when isUnchanged() compares.
    RarRun(const ArcCommand& command, const ZelborHost& host, std::atomic<bool>& cancel, ArcResult& result)
        : m_command(command),
          m_host(host),
          m_cancel(cancel),
          m_result(result),
          m_console(command, host, cancel),
          m_before(FreshFileStamp(command.archive)),
          m_overwrite(command.overwrite) {}

    int run() {
        if (m_command.letter == 'F') return repair();
        std::error_code reason;
        // Links are resolved so that the final move replaces the file itself and not a link to it.
        // An archive that is yet to be made cannot be resolved and keeps its name as given.
        m_archive = IsThere(m_command.archive) ? fs::canonical(m_command.archive, reason) : fs::path(m_command.archive);
        if (!reason) m_work.emplace(m_archive, reason);
        if (reason) return refuse(m_command.archive, SystemErrorText(reason));
        m_result.log += (m_before.size ? "Updating archive : " : "Creating archive : ") + m_command.archive + "\n\n";
        // A missing archive and one of zero bytes are both treated as new: there is nothing to
        // list or to copy.
        int code = m_before.size == 0 ? ArcDone : takeOld();
        if (code == ArcDone) code = change();
        if (code == ArcDone) code = finish();
        if (code == ArcDone) return m_result.failures.empty() ? ArcDone : ArcSomeFailed;
        // Volumes that were already moved out are worthless without the rest of their set. The old
        // archive is never in this list, so it cannot be removed here.
        for (const fs::path& volume : m_delivered) fs::remove(volume, reason);
        return code;
    }

private:
    int refuse(const std::string& path, const std::string& reason) {
        m_result.failures.push_back({path, reason});
        return ArcFailed;
    }

    // Names that were refused on the way make the difference between "nothing to do" and "some
    // failed".
    int nothingToDo() const { return m_result.failures.empty() ? ArcNothingToDo : ArcSomeFailed; }

    // The program never writes into an archive but makes a new one of that name, so a second name serves as a copy.
    int takeOld() {
        // Fills m_table with the old entries. The listing gets a result of its own, so its log and
        // failures stay out of the user's; a cancel and a wrong password are passed on as they
        // are, and other errors are reported as a broken archive.
        ArcCommand list{.type = m_command.type, .archive = m_command.archive};
        list.password = m_command.password;
        ArcResult listed;
        const int code = LoadEngine()->list(&list, &m_host, &m_table, addToTable, &listed);
        if (code == ArcCancelled || code == ArcPasswordWrong) return code;
        if (code != ArcDone) return refuse(m_command.archive, GetText(Str::ArchiveIsBroken));
        std::error_code reason;
        const fs::path copy = m_work->path / workName;
        // A hard link costs no time or space whatever the size of the archive. Where it cannot be
        // made, the content is copied.
        if (link(m_archive.c_str(), copy.c_str()) == 0 || CopyFile(m_archive, copy, reason)) return ArcDone;
        return refuse(m_command.archive, SystemErrorText(reason));
    }

    // 'a' and 'f' share add(); wants() tells them apart by turning down, for 'f', a name that the
    // archive does not have.
    int change() {
        switch (m_command.letter) {
            case 'a':
            case 'f':
                return add();
            case 'd':
                return remove();
            case 'n':
                return rename();
            default:
                return ArcImpossible;
        }
    }

    // The program would replace whatever has the name of its result.
    int repair() {
        // Results go beside the name the user gave, even if that is a link to another folder,
        // while the content comes from the file behind it. The copy keeps the user's file name,
        // since the program builds the names of its results from it.
        const fs::path archive = m_command.archive, name = archive.filename();
        std::error_code reason;
        const fs::path source = fs::canonical(archive, reason);
        if (!reason) m_work.emplace(archive, reason);
        if (reason) return refuse(archive, SystemErrorText(reason));
        const fs::path copy = m_work->path / name;
        if (link(source.c_str(), copy.c_str()) != 0 && !CopyFile(source, copy, reason))
            return refuse(archive, SystemErrorText(reason));
        if (m_host.started) m_host.started(m_host.owner, m_command.letter, m_before.size, 0);
        const int code =
            codeOf(m_console.run({.words = {"r"}, .archive = name, .folder = m_work->path, .bytes = m_before.size}));
        struct stat old {};
        const bool isKnown = stat(source.c_str(), &old) == 0;
        const std::vector<std::string> places = ResultsOfRarRepair(archive);
        // A result is moved out even if the program reported an error, whose code is still
        // returned. The index pairs each place with its beginning, so both lists must keep one
        // order.
        for (size_t kind = 0; kind < places.size() && !m_cancel; ++kind) {
            const fs::path made = m_work->path / (repairedBeginnings[kind] + name.string());
            if (!IsThere(made)) continue;
            // The mask drops the execute and set-id bits, and the owner may always write: 0555
            // becomes 0644.
            if (isKnown) chmod(made.c_str(), (old.st_mode & 0666) | S_IWUSR);  // no more people can read it than that
            if (!MoveFile(made, places[kind], false, reason)) return refuse(places[kind], SystemErrorText(reason));
        }
        return code;
    }

    // Records the refusal itself, so a caller just leaves the name out and goes on with the
    // others.
    bool canBeTold(const std::string& name) {
        if (RarConsole::CanBeListed(name)) return true;
        refuse(name, "rar プログラムに渡せない文字が名前に含まれています。");
        return false;
    }

    bool has(std::string_view word) const {
        return std::ranges::find(m_command.switches, word) != m_command.switches.end();
    }

    // Tells which path a file on the disk gets in the archive. With the output folder "docs",
    // "/home/a.txt" becomes "docs/home/a.txt", and with "-j" it becomes "docs/a.txt". The keys of
    // m_table have this form, so lookups must go through here.
    std::string inside(const std::string& name) const {
        // Without a slash, rfind gives npos, and npos + 1 is 0, so the whole name is kept. A name
        // of slashes alone becomes empty, which the min makes a valid start for substr.
        const size_t begin = has("-j") ? name.rfind('/') + 1 : std::min(name.find_first_not_of('/'), name.size());
        return (m_command.outputFolder.empty() ? "" : m_command.outputFolder + "/") + name.substr(begin);
    }

    // The questions about names that exist are asked before, since the program could only ask on its terminal.
    bool wants(const std::string& name, const FileStamp& source) {
        const auto there = m_table.find(inside(name));
        if (there == m_table.end()) return m_command.letter != 'f';
        const ArcEntry& facts = there->second;
        // A folder has no content to replace, so the user is not asked about it.
        if (facts.kind & EntryFolder) return m_overwrite != Overwrite::Newer;
        // Stays "no" if the host has no way to ask, so the old entry is kept and counted as
        // skipped.
        int answer = ZelborNo;
        if (m_overwrite == Overwrite::Ask && m_host.overwrite) {
            const auto size = static_cast<uint64_t>(std::max<int64_t>(facts.size, 0));
            const ZelborItem old{there->first.c_str(), size, facts.writeTime};
            const ZelborItem coming{name.c_str(), source.size, source.writeTime};
            answer = m_host.overwrite(m_host.owner, &old, &coming, nullptr, 0);
        }
        if (answer == ZelborCancel) m_cancel = true;
        // These two answers also decide about the present name, because m_overwrite is read again
        // below.
        if (answer == ZelborAll) m_overwrite = Overwrite::All;
        if (answer == ZelborNewer) m_overwrite = Overwrite::Newer;
        constexpr FileTime listedPrecision = 100;  // nanoseconds
        // The listing may have cut the time to full units of 100. A file of time 1099 listed as
        // 1000 must not count as newer, and 1099 - 100 is below 1000; from 1100 on it does.
        const bool isNewer = source.writeTime - listedPrecision >= facts.writeTime;
        const bool replaces =
            answer == ZelborYes || m_overwrite == Overwrite::All || (m_overwrite == Overwrite::Newer && isNewer);
        if (!replaces) ++m_result.skipped;
        return replaces;
    }

    bool isKnownFolder(const std::string& path) const {
        const auto there = m_table.find(path);
        return there != m_table.end() && there->second.kind & EntryFolder;
    }

    // The program would keep a file and a folder of one name, of which only one can be extracted.
    bool hasOtherKind(const std::string& path, bool comesAsFolder) const {
        // Folders need not have an entry of their own: "a/b" alone makes "a" a folder. In the
        // sorted table the first key from "a/" on is enough to tell.
        const auto below = m_table.lower_bound(path + "/");
        if (!comesAsFolder && (isKnownFolder(path) || (below != m_table.end() && below->first.starts_with(path + "/"))))
            return true;
        // Looks for a file where a folder is needed. The file "a/b/c" has "a/b" and then "a"
        // checked; a folder is checked itself as well. The test for 0 keeps `end - 1` from
        // wrapping around at a leading slash.
        for (size_t end = comesAsFolder ? path.size() : path.rfind('/'); end != path.npos && end > 0;
             end = path.rfind('/', end - 1)) {
            const std::string above = path.substr(0, end);
            if (m_table.contains(above) && !isKnownFolder(above)) return true;
        }
        return false;
    }

    // The program calls an entry as its file is called. So a copy beside an older entry goes in by a second name of the
    // file, which lies in the work folder. Empty: there is none.
    std::string takeBeside(const std::string& name, fs::path source, std::error_code& reason) {
        const std::string plain = name.substr(std::min(name.find_first_not_of('/'), name.size()));
        const std::string folder = UpToLastPart(plain);
        const auto isTaken = [&](const std::string& free) {  // a neighbour may come, too
            return m_table.contains(inside(folder + free)) || IsThere(source.parent_path() / free);
        };
        const std::string other = folder + MakeUniqueName(LastPart(plain), isTaken);
        const fs::path second = m_work->path / secondNames / other;
        // Reserves the new name, so that another file of this run that clashes in the same way
        // gets a different one.
        m_table.emplace(inside(other), ArcEntry{});
        m_result.renamed.push_back({source, inside(other)});
        // Unless links are to be stored as links, the second name must lead to the content and not
        // to the link.
        if (!has("-ol")) source = fs::canonical(source, reason);
        // The folders of the name are rebuilt below the work folder, since the program takes the
        // path in the archive from the path it is given.
        if (reason || !MakeFolderTree(second.parent_path(), reason)) return {};
        return link(source.c_str(), second.c_str()) == 0 || CopyFile(source, second, reason) ? other : std::string();
    }

    // Sorts the names into those that go in as they are and those that need a second name, then
    // calls the program once for each group that is not empty. Questions, refusals and the
    // password come first, so a cancel there costs no packing.
    int add() {
        fs::path base = m_command.baseFolder;
        std::vector<std::string> names, besides;
        for (const ArcName& name : m_command.names) {
            if (m_cancel) return ArcCancelled;
            const bool isEmptyItem = name.kind == ArcName::NewFile || name.kind == ArcName::NewFolder;
            // New empty items do not exist on the disk yet. They are made in the work folder,
            // which then is also the folder the program is called from.
            if (isEmptyItem) base = m_work->path / "new";
            const fs::path source = base / name.path;
            const FileStamp stamp = fileStamp(source);
            std::error_code reason;
            // With "-ol" the link itself counts, so a link to a folder comes as a file and not as
            // a folder.
            const bool comesAsFolder = isEmptyItem ? name.kind == ArcName::NewFolder
                                                   : fs::is_directory(has("-ol") ? fs::symlink_status(source, reason)
                                                                                 : fs::status(source, reason));
            const std::string path = inside(name.path);
            if (!canBeTold(name.path)) continue;
            if (hasOtherKind(path, comesAsFolder)) {
                refuse(path, FormatText(Str::CannotAddNameExistsAsOtherKind, path));
                continue;
            }
            const bool isBeside = m_overwrite == Overwrite::Rename && !comesAsFolder && m_table.contains(path);
            if (!isBeside && !wants(name.path, stamp)) continue;
            const std::string empty = source.string() + (name.kind == ArcName::NewFolder ? "/" : "");
            if (isEmptyItem &&
                !(MakeFolderTree(source.parent_path(), reason) && WriteFileOrFolder(empty, std::nullopt, reason)))
                return refuse(name.path, SystemErrorText(reason));
            if (isBeside) {
                besides.push_back(takeBeside(name.path, source, reason));
                if (besides.back().empty()) return refuse(source, SystemErrorText(reason));
            } else {
                names.push_back(name.path);
            }
            // Counted before the call because codeOf() needs the counts to see whether anything
            // was to be added; the bytes become the 100 % of the progress.
            ++(comesAsFolder ? m_result.folders : m_result.files);
            if (!comesAsFolder) m_result.bytes += stamp.size;
        }
        // A cancel at the question about the last name has no further round of the loop to notice
        // it.
        if (m_cancel) return ArcCancelled;
        if (names.empty() && besides.empty()) return nothingToDo();
        if (const int code = provePassword(); code != ArcDone) return code;
        const int code = names.empty() ? ArcDone : call(addingWords(), names, base);
        // The second call changes the result of the first, as both work on the same archive in the
        // work folder.
        return code != ArcDone || besides.empty() ? code : call(addingWords(), besides, m_work->path / secondNames);
    }

    std::vector<std::string> addingWords() const {
        std::vector<std::string> words = {"a", "-r-"};  // the names are complete
        if (!m_command.outputFolder.empty()) words.push_back("-ap" + m_command.outputFolder);
        // Versions without the RAR 4 form would not take its switch, and the dictionary size
        // chosen for it goes with it. The program is asked for its version only if "-ma4" is
        // wanted.
        const bool formIsGone = has("-ma4") && !FormsOfRarProgram("RAR.EXE").rar4;
        for (const std::string& word : m_command.switches) {
            // These are not for the program as they stand: the password switch is set below from
            // what the console knows, call() turns "-stl" into "-tl", and the last one concerns
            // backUp() alone.
            if (word == "-p" || word == "-hp" || word == "-stl" || word == BackedUpSwitch) continue;
            if (formIsGone && (word == "-ma4" || word.starts_with("-md"))) continue;
            words.push_back(word == "-g" ? "-ai" : word == "-j" ? "-ep" : word);
        }
        if (m_console.hasPassword()) words.push_back(has("-hp") ? "-hp" : "-p");  // it asks for it on its terminal
        return words;
    }

    // The program takes any password for new entries and would leave an archive with two.
    int provePassword() {
        // Finds the first encrypted entry in the archive that can prove a password. An empty one
        // has no data to test, and a name with a pattern character could match others, so both get
        // the highest value, which means "unfit".
        const auto cost = [](const Table::value_type& entry) {
            const ArcEntry& facts = entry.second;
            const bool proves = facts.encryption != EncryptState::None && facts.size > 0;
            return proves && RarConsole::CanBeListed(entry.first) ? facts.archiveIndex : UINT32_MAX;
        };
        const auto first = std::ranges::min_element(m_table, {}, cost);
        // A password that is given but empty means that the new entries are to be left
        // unencrypted, so there is nothing to compare.
        const bool staysPlain = m_command.password && m_command.password->empty();
        if (first == m_table.end() || cost(*first) == UINT32_MAX || staysPlain) return ArcDone;
        std::error_code reason;
        const fs::path list = m_work->path / "list";
        if (!WriteFileOrFolder(list, RarConsole::ListOf({first->first}), reason))
            return refuse(list, SystemErrorText(reason));
        // Tests that one entry until a password opens it, the user gives up or the program fails
        // for another reason. The log is dropped, so tests leave no trace in the user's log.
        while (true) {
            auto outcome = m_console.run({.words = {"t"}, .archive = workName, .list = list, .folder = m_work->path});
            outcome.log.clear();
            // RAR 4 cannot tell a wrong password from damage.
            if (m_cancel || (outcome.exit != RarExit::WrongPassword && outcome.exit != RarExit::Damaged))
                return codeOf(outcome);
            if (!m_console.askPassword(true)) return ArcCancelled;
        }
    }

    // A folder stands for everything below it, so each entry is named.
    std::vector<std::string> entriesOf(const ArcName& name) {
        std::vector<std::string> paths;
        const auto itself = m_table.find(name.path);
        // The name may come from a listing of an earlier state of the archive. Then the entry must
        // still be what the user saw, or it counts as not found; an empty stamp means that no
        // listing is known.
        const bool isOld = name.listed != FileStamp{} && name.listed != m_before && name.kind == ArcName::Entry;
        if (itself != m_table.end() && (!isOld || HoldsWhatWasNamed(name, itself->second))) paths.push_back(name.path);
        // Keys with one beginning stand together in the sorted table, so the loop can stop at the
        // first other one. The slash keeps "docs.txt" out of "docs".
        const std::string below = name.path + "/";
        for (auto entry = m_table.lower_bound(below);
             name.kind == ArcName::Tree && entry != m_table.end() && entry->first.starts_with(below); ++entry)
            paths.push_back(entry->first);
        if (paths.empty()) refuse(name.path, FormatText(Str::NamedItemNotFound, name.path));
        // Comes after the check for an empty list, so a name that cannot be told is reported for
        // that reason and not as missing too.
        std::erase_if(paths, [this](const std::string& path) { return !canBeTold(path); });
        return paths;
    }

    int remove() {
        std::vector<std::string> names;
        for (const ArcName& name : m_command.names) std::ranges::move(entriesOf(name), std::back_inserter(names));
        // The program may take a folder with all that is in it, and not everything there was named.
        const std::set<std::string> all(names.begin(), names.end());
        // Lets finish() tell an archive that was emptied on purpose from a result that got lost.
        // Folders left over do not count as content.
        m_deletesAll = std::ranges::all_of(m_table, [&](const Table::value_type& entry) {
            return entry.second.kind & EntryFolder || all.contains(entry.first);
        });
        // Takes out folders that still hold something unnamed. If "docs" and "docs/a" are named
        // but "docs/b" exists, the walk stops at "docs/b" and "docs" is dropped, while "docs/a" is
        // still deleted.
        std::erase_if(names, [&](const std::string& path) {
            const std::string below = path + "/";
            auto entry = m_table.lower_bound(below);
            while (entry != m_table.end() && entry->first.starts_with(below) && all.contains(entry->first)) ++entry;
            return entry != m_table.end() && entry->first.starts_with(below);
        });
        if (names.empty()) return nothingToDo();
        const int code = call({"d", "-r-"}, names, m_work->path);
        if (code != ArcDone) return code;
        // The names come from the table, so the lookup adds no entries.
        for (const std::string& path : names) ++(m_table[path].kind & EntryFolder ? m_result.folders : m_result.files);
        return code;
    }

    // The program would keep both of two entries that get the same name, so the one in the way is deleted first.
    int rename() {
        // `pairs` holds old and new names in turn, one to a line in the list. Nothing is changed
        // before all pairs are known, so a refusal leaves no half-done renaming.
        std::vector<std::string> pairs, replaced;
        for (size_t at = 0; at < m_command.names.size() && at < m_command.targets.size(); ++at) {
            if (!canBeTold(m_command.targets[at])) continue;
            for (const std::string& path : entriesOf(m_command.names[at])) {
                // Moves whole trees: for "docs" to "texts", the entry "docs/a.txt" keeps its
                // "/a.txt" and becomes "texts/a.txt".
                const std::string target = m_command.targets[at] + path.substr(m_command.names[at].path.size());
                const auto there = m_table.find(target);
                const bool isFolder = m_table[path].kind & EntryFolder;
                if (there != m_table.end() && target != path) {
                    const bool isSameKind = isFolder == ((there->second.kind & EntryFolder) != 0);
                    if (m_overwrite != Overwrite::All || !isSameKind)
                        return refuse(path, FormatText(Str::CompressTargetExists, target));
                    // An existing folder is not deleted, as that could take its other entries
                    // along; the two are merged.
                    if (!isFolder) replaced.push_back(target);
                }
                pairs.insert(pairs.end(), {path, target});
            }
        }
        if (pairs.empty()) return nothingToDo();
        // With a to b and b to c, b is a target in the way but also a source. Deleting it first
        // would lose what is to become c.
        for (size_t from = 0; from < pairs.size(); from += 2) std::erase(replaced, pairs[from]);  // it moves on itself
        const int code = replaced.empty() ? ArcDone : call({"d", "-r-"}, replaced, m_work->path);
        return code == ArcDone ? call({"rn"}, pairs, m_work->path) : code;
    }

    // Runs the program once in the folder `from`, to which the names in the list are relative. The
    // list file is written anew each time, so calls must follow one another.
    int call(std::vector<std::string> words, const std::vector<std::string>& names, const fs::path& from) {
        std::error_code reason;
        const fs::path list = m_work->path / "list";
        if (!WriteFileOrFolder(list, RarConsole::ListOf(names), reason)) return refuse(list, SystemErrorText(reason));
        if (has("-stl"))
            words.push_back("-tl");
        else if (m_before.size && GetProfileInt({"Option", "PreserveModifiedDate"}))
            words.push_back("-tk");
        words.push_back("-w" + m_work->path.string());
        // Deleting and renaming have no bytes to add, so the size of the old archive serves as the
        // measure.
        const uint64_t bytes = m_result.bytes ? m_result.bytes : m_before.size;
        if (m_host.started) m_host.started(m_host.owner, m_command.letter, bytes, 0);
        // Outside the work folder the archive needs its full path, since the program would look
        // for a bare name in `from`.
        const fs::path named = from == m_work->path ? fs::path(workName) : m_work->path / workName;
        // Finished volumes are moved out while the program waits, before the user is asked about
        // the next one.
        return codeOf(m_console.run({words, named, list, from, bytes, [this] { return deliver(); }}));
    }

    int codeOf(const RarConsole::Outcome& outcome) {
        m_result.log += outcome.log;
        // A delivery that failed during the run has left its reason in the failures, and must not
        // look like a cancel by the user.
        if (m_cancel) return m_failedToDeliver ? ArcFailed : ArcCancelled;
        if (outcome.exit == RarExit::Done) return ArcDone;
        refuse(m_command.archive, outcome.complaints.empty() ? GetText(Str::SomeErrorOccurred) : outcome.complaints);
        // Sources that could not be read are left out, and the others are in the archive.
        const bool someLeftOut =
            outcome.exit == RarExit::Warning || outcome.exit == RarExit::CannotOpen || outcome.exit == RarExit::NoFiles;
        // The refusal above stays recorded, so run() still reports that some failed. Only add()
        // counts before its call, so no other command gets past this test.
        if (someLeftOut && m_result.files + m_result.folders && !madeFiles().empty()) return ArcDone;
        return outcome.exit == RarExit::Damaged         ? ArcDamaged
               : outcome.exit == RarExit::WrongPassword ? ArcPasswordWrong
                                                        : ArcFailed;
    }

    std::vector<fs::path> madeFiles() const {
        std::vector<fs::path> files;
        std::error_code reason;
        for (fs::directory_iterator at(m_work->path, reason), end; !reason && at != end; at.increment(reason)) {
            // The work folder also holds "list", "new" and "beside", which do not begin with the
            // stem.
            if (at->path().stem().string().starts_with(workStem)) files.push_back(at->path());
        }
        return files;
    }

    // A backup that fails does not stop the change; the user is only warned.
    void backUp() const {
        std::error_code reason;
        if (has(BackedUpSwitch) || MakeBackupCopy(m_archive, reason) || !m_host.message) return;
        const std::string text = NoBackupText + ("\n\n" + m_archive.string()) + "\n" + SystemErrorText(reason);
        m_host.message(m_host.owner, Box::Warning, text.c_str(), nullptr, nullptr, nullptr);
    }

    // Puts what the program has finished in its place. Only the old archive gives way.
    bool deliver() {
        for (const fs::path& made : madeFiles()) {
            const fs::path place = placeOf(made, m_archive);
            struct stat old {};
            // Anything else that has the name of a result was not there as the old archive, so the
            // move is made without leave to replace.
            const bool replaces = place == m_archive && m_before.inode && stat(m_archive.c_str(), &old) == 0;
            if (replaces) {
                backUp();
                // The owner comes before the mode, because a change of owner can clear the set-id
                // bits.
                std::ignore = chown(made.c_str(), old.st_uid, old.st_gid);  // few users may
                chmod(made.c_str(), old.st_mode);
            }
            std::error_code reason;
            const bool isFlushed = FlushFile(made, reason);  // others may change the archive while the disk writes
            // The comparison comes after the slow flush and right before the move, to keep the
            // time between them short. It is left out where nothing is replaced.
            const bool mayReplace = !isFlushed || !replaces || isUnchanged();
            // Until the rename is on the disk, too, a power cut brings back the old archive without its changes.
            if (!isFlushed || !mayReplace || !MoveFile(made, place, replaces, reason) ||
                (replaces && !FlushFile(place, reason))) {
                // isUnchanged() has already reported its own reason.
                if (mayReplace) refuse(place, SystemErrorText(reason));
                m_failedToDeliver = true;
                return false;
            }
            if (!replaces) m_delivered.push_back(place);
        }
        return true;
    }

    bool isUnchanged() {
        if (IsFileUnchanged(m_command.archive, m_before)) return true;
        refuse(m_command.archive, "処理中に書庫が他のプログラムによって変更されたため、中止しました。");
        return false;
    }

    int finish() {
        if (!isUnchanged()) return ArcFailed;
        m_console.acceptPassword();
        // With volumes, the files may all have been moved during the run; deliver() then finds
        // none and succeeds.
        if (!madeFiles().empty() || !m_delivered.empty()) return deliver() ? ArcDone : ArcFailed;
        // With the last entry the program has deleted the archive. Otherwise its private folder must have been emptied.
        if (!m_deletesAll) return refuse(m_command.archive, GetText(Str::CouldNotCompress));
        backUp();
        if (!isUnchanged()) return ArcFailed;  // a large backup takes its time
        std::error_code reason;
        m_result.archiveGone = fs::remove(m_archive, reason);
        return m_result.archiveGone ? ArcDone : refuse(m_command.archive, SystemErrorText(reason));
    }

    const ArcCommand& m_command;
    const ZelborHost& m_host;
    std::atomic<bool>& m_cancel;
    ArcResult& m_result;
    RarConsole m_console;
    // The state that all later checks compare with. Its size also decides between updating and
    // creating.
    const FileStamp m_before;
    Overwrite m_overwrite;  // an answer for all changes it
    fs::path m_archive;     // behind all links
    // Empty until run() or repair() makes it, because that can fail with a reason to report.
    std::optional<NearbyFolder> m_work;
    // Sorted by path, which the searches below a folder rely on. takeBeside() adds names that are
    // not in the archive yet.
    Table m_table;
    std::vector<fs::path> m_delivered;  // new files, which go again when the set is not finished
    bool m_failedToDeliver = false, m_deletesAll = false;
};

}  // namespace

// Reads the number before the first dot: "4.20" gives RAR 4 only, "6.24" both forms and "7.01" RAR
// 5 only. If no version is told, the defaults of RarForms are returned.
RarForms FormsOfRarProgram(const std::string& program) {
    constexpr int firstWithRar5 = 5, firstWithoutRar4 = 7;
    const std::string version = VersionToldBy({program, "-iver"});
    if (version.empty()) return {};
    const int major = std::atoi(version.c_str());
    return {.rar4 = major < firstWithoutRar4, .rar5 = major >= firstWithRar5};
}

// Gives the places in the order of repairedBeginnings, which repair() relies on:
// "fixed.photos.rar" and then "rebuilt.photos.rar", or a free name if one is taken.
std::vector<std::string> ResultsOfRarRepair(const fs::path& archive) {
    std::vector<std::string> places;
    for (const char* beginning : repairedBeginnings) {
        const fs::path folder = archive.parent_path();
        places.push_back(folder / MakeUniqueName(folder, beginning + archive.filename().string()));
    }
    return places;
}

// A size in the user's settings counts for both forms. Without one, only RAR 4 gets its value
// here.
int RarDictionarySize(bool rar5) {
    constexpr int largestOfRar4 = 6;
    if (!rar5 && !HasProfileValue({"RAR", "DictionarySize"})) return largestOfRar4;
    return static_cast<int>(GetProfileInt({"RAR", "DictionarySize"}));
}

// The lock must be held before RarRun takes its stamp. The run is a temporary, so its work folder
// is cleaned up before the lock is released. Waiting for the lock ends when the user cancels.
int RunRarProgram(const ArcCommand& command, const ZelborHost& host, std::atomic<bool>& cancel, ArcResult& result) {
    ChangeLock lock;
    if (!lock.take(command.archive, [&] { return !cancel; })) return ArcCancelled;
    return RarRun(command, host, cancel, result).run();
}
