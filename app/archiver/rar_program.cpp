#include "app/archiver/rar_program.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "app/archiver/engine.h"
#include "app/archiver/rar_console.h"
#include "common/archives/backup_copy.h"
#include "common/archives/meant_entry.h"
#include "common/archives/probe.h"
#include "common/files/change_lock.h"
#include "common/files/folders.h"
#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// The program adds to and changes the name that it is given, so it always gets this one.
constexpr std::string_view workStem = "archive";
constexpr const char* workName = "archive.rar";

using Table = std::map<std::string, ArcEntry>;

int addToTable(void* owner, const ArcListItem* items, uint32_t count) {
    for (uint32_t at = 0; at < count; ++at)
        static_cast<Table*>(owner)->insert_or_assign(std::string(items[at].path), items[at].facts);
    return 0;
}

// What a file of the program is called beside the user's archive: "archive.part2.rar" is "photos.part2.rar".
fs::path placeOf(const fs::path& made, const fs::path& archive) {
    const std::string part = made.stem().string().substr(workStem.size());
    if (part.empty()) return archive;
    const bool followsProgram = made.extension() == ".rar" && archive.extension() == ".exe";
    return fs::path(archive).replace_extension().string() + part +
           (followsProgram ? made : archive).extension().string();
}

class RarRun {
public:
    RarRun(const ArcCommand& command, const ZelborHost& host, std::atomic<bool>& cancel, ArcResult& result)
        : command(command),
          host(host),
          cancel(cancel),
          result(result),
          console(command, host, cancel),
          before(fileStamp(command.archive)),
          overwrite(command.overwrite) {}

    int run() {
        if (command.letter == 'F') return repair();
        std::error_code reason;
        archive = IsThere(command.archive) ? fs::canonical(command.archive, reason) : fs::path(command.archive);
        if (!reason) work.emplace(archive, reason);
        if (reason) return refuse(command.archive, SystemErrorText(reason));
        result.log += (before.size ? "Updating archive : " : "Creating archive : ") + command.archive + "\n\n";
        int code = before.size == 0 ? ArcDone : takeOld();
        if (code == ArcDone) code = change();
        if (code == ArcDone) code = finish();
        if (code == ArcDone) return result.failures.empty() ? ArcDone : ArcSomeFailed;
        for (const fs::path& volume : delivered) fs::remove(volume, reason);
        return code;
    }

private:
    int refuse(const std::string& path, const std::string& reason) {
        result.failures.push_back({path, reason});
        return ArcFailed;
    }

    int nothingToDo() const { return result.failures.empty() ? ArcNothingToDo : ArcSomeFailed; }

    // The program never writes into an archive but makes a new one of that name, so a second name serves as a copy.
    int takeOld() {
        ArcCommand list{.type = command.type, .archive = command.archive};
        list.password = command.password;
        ArcResult listed;
        const int code = LoadEngine()->list(&list, &host, &table, addToTable, &listed);
        if (code == ArcCancelled || code == ArcPasswordWrong) return code;
        if (code != ArcDone) return refuse(command.archive, GetText(Str::ArchiveIsBroken));
        std::error_code reason;
        const fs::path copy = work->path / workName;
        if (link(archive.c_str(), copy.c_str()) == 0 || CopyFile(archive, copy, reason)) return ArcDone;
        return refuse(command.archive, SystemErrorText(reason));
    }

    int change() {
        switch (command.letter) {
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

    int repair() {
        if (host.started) host.started(host.owner, command.letter, before.size, 0);
        const fs::path folder = fs::path(command.archive).parent_path();
        return codeOf(
            console.run({.words = {"r"}, .archive = command.archive, .folder = folder, .bytes = before.size}));
    }

    bool canBeTold(const std::string& name) {
        if (RarConsole::CanBeListed(name)) return true;
        refuse(name, "rar プログラムに渡せない文字が名前に含まれています。");
        return false;
    }

    bool has(std::string_view word) const {
        return std::ranges::find(command.switches, word) != command.switches.end();
    }

    std::string inside(const std::string& name) const {
        const size_t begin = has("-j") ? name.rfind('/') + 1 : std::min(name.find_first_not_of('/'), name.size());
        return (command.outputFolder.empty() ? "" : command.outputFolder + "/") + name.substr(begin);
    }

    // The questions about names that exist are asked before, since the program could only ask on its terminal.
    bool wants(const std::string& name, const FileStamp& source) {
        const auto there = table.find(inside(name));
        if (there == table.end()) return command.letter != 'f';
        const ArcEntry& facts = there->second;
        if (facts.kind & EntryFolder) return overwrite != Overwrite::Newer;
        int answer = ZelborNo;
        if (overwrite == Overwrite::Ask && host.overwrite) {
            const auto size = static_cast<uint64_t>(std::max<int64_t>(facts.size, 0));
            const ZelborItem old{there->first.c_str(), size, facts.writeTime};
            const ZelborItem coming{name.c_str(), source.size, source.writeTime};
            answer = host.overwrite(host.owner, &old, &coming, nullptr, 0);
        }
        if (answer == ZelborCancel) cancel = true;
        if (answer == ZelborAll) overwrite = Overwrite::All;
        if (answer == ZelborNewer) overwrite = Overwrite::Newer;
        constexpr FileTime listedPrecision = 100;  // nanoseconds
        const bool isNewer = source.writeTime - listedPrecision >= facts.writeTime;
        const bool replaces =
            answer == ZelborYes || overwrite == Overwrite::All || (overwrite == Overwrite::Newer && isNewer);
        if (!replaces) ++result.skipped;
        return replaces;
    }

    int add() {
        fs::path base = command.baseFolder;
        std::vector<std::string> names;
        for (const ArcName& name : command.names) {
            if (cancel) return ArcCancelled;
            const bool isEmptyItem = name.kind == ArcName::NewFile || name.kind == ArcName::NewFolder;
            if (isEmptyItem) base = work->path / "new";
            const fs::path source = base / name.path;
            const FileStamp stamp = fileStamp(source);
            if (!canBeTold(name.path) || !wants(name.path, stamp)) continue;
            std::error_code reason;
            const std::string empty = source.string() + (name.kind == ArcName::NewFolder ? "/" : "");
            if (isEmptyItem &&
                !(MakeFolderTree(source.parent_path(), reason) && WriteFileOrFolder(empty, std::nullopt, reason)))
                return refuse(name.path, SystemErrorText(reason));
            const bool isFolder = fs::is_directory(source, reason);
            ++(isFolder ? result.folders : result.files);
            if (!isFolder) result.bytes += stamp.size;
            names.push_back(name.path);
        }
        if (cancel) return ArcCancelled;
        if (names.empty()) return nothingToDo();
        if (const int code = provePassword(); code != ArcDone) return code;
        return call(addingWords(), names, base);
    }

    std::vector<std::string> addingWords() const {
        std::vector<std::string> words = {"a", "-r-"};  // the names are complete
        if (!command.outputFolder.empty()) words.push_back("-ap" + command.outputFolder);
        const bool formIsGone = has("-ma4") && !FormsOfRarProgram("RAR.EXE").rar4;
        for (const std::string& word : command.switches) {
            if (word == "-p" || word == "-hp" || word == "-stl") continue;
            if (formIsGone && (word == "-ma4" || word.starts_with("-md"))) continue;
            words.push_back(word == "-g" ? "-ai" : word == "-j" ? "-ep" : word);
        }
        if (console.hasPassword()) words.push_back(has("-hp") ? "-hp" : "-p");  // it asks for it on its terminal
        return words;
    }

    // The program takes any password for new entries and would leave an archive with two.
    int provePassword() {
        const auto cost = [](const Table::value_type& entry) {
            const ArcEntry& facts = entry.second;
            const bool proves = facts.encryption != EncryptState::None && facts.size > 0;
            return proves && RarConsole::CanBeListed(entry.first) ? facts.archiveIndex : UINT32_MAX;
        };
        const auto first = std::ranges::min_element(table, {}, cost);
        const bool staysPlain = command.password && command.password->empty();
        if (first == table.end() || cost(*first) == UINT32_MAX || staysPlain) return ArcDone;
        std::error_code reason;
        const fs::path list = work->path / "list";
        if (!WriteFileOrFolder(list, RarConsole::ListOf({first->first}), reason))
            return refuse(list, SystemErrorText(reason));
        while (true) {
            auto outcome = console.run({.words = {"t"}, .archive = workName, .list = list, .folder = work->path});
            outcome.log.clear();
            // RAR 4 cannot tell a wrong password from damage.
            if (cancel || (outcome.exit != RarExit::WrongPassword && outcome.exit != RarExit::Damaged))
                return codeOf(outcome);
            if (!console.askPassword(true)) return ArcCancelled;
        }
    }

    // A folder stands for everything below it, so each entry is named.
    std::vector<std::string> entriesOf(const ArcName& name) {
        std::vector<std::string> paths;
        const auto itself = table.find(name.path);
        const bool isOld = name.listed != FileStamp{} && name.listed != before && name.kind == ArcName::Entry;
        if (itself != table.end() && (!isOld || HoldsWhatWasNamed(name, itself->second))) paths.push_back(name.path);
        const std::string below = name.path + "/";
        for (auto entry = table.lower_bound(below);
             name.kind == ArcName::Tree && entry != table.end() && entry->first.starts_with(below); ++entry)
            paths.push_back(entry->first);
        if (paths.empty()) refuse(name.path, FormatText(Str::NamedItemNotFound, name.path));
        std::erase_if(paths, [this](const std::string& path) { return !canBeTold(path); });
        return paths;
    }

    int remove() {
        std::vector<std::string> names;
        for (const ArcName& name : command.names) std::ranges::move(entriesOf(name), std::back_inserter(names));
        // The program may take a folder with all that is in it, and not everything there was named.
        const std::set<std::string> all(names.begin(), names.end());
        std::erase_if(names, [&](const std::string& path) {
            const std::string below = path + "/";
            auto entry = table.lower_bound(below);
            while (entry != table.end() && entry->first.starts_with(below) && all.contains(entry->first)) ++entry;
            return entry != table.end() && entry->first.starts_with(below);
        });
        if (names.empty()) return nothingToDo();
        const int code = call({"d", "-r-"}, names, work->path);
        if (code != ArcDone) return code;
        for (const std::string& path : names) ++(table[path].kind & EntryFolder ? result.folders : result.files);
        return code;
    }

    // The program would keep both of two entries that get the same name, so the one in the way is deleted first.
    int rename() {
        std::vector<std::string> pairs, replaced;
        for (size_t at = 0; at < command.names.size() && at < command.targets.size(); ++at) {
            if (!canBeTold(command.targets[at])) continue;
            for (const std::string& path : entriesOf(command.names[at])) {
                const std::string target = command.targets[at] + path.substr(command.names[at].path.size());
                const auto there = table.find(target);
                const bool isFolder = table[path].kind & EntryFolder;
                if (there != table.end() && target != path) {
                    const bool isSameKind = isFolder == ((there->second.kind & EntryFolder) != 0);
                    if (overwrite != Overwrite::All || !isSameKind)
                        return refuse(path, FormatText(Str::CompressTargetExists, target));
                    if (!isFolder) replaced.push_back(target);
                }
                pairs.insert(pairs.end(), {path, target});
            }
        }
        if (pairs.empty()) return nothingToDo();
        for (size_t from = 0; from < pairs.size(); from += 2) std::erase(replaced, pairs[from]);  // it moves on itself
        const int code = replaced.empty() ? ArcDone : call({"d", "-r-"}, replaced, work->path);
        return code == ArcDone ? call({"rn"}, pairs, work->path) : code;
    }

    int call(std::vector<std::string> words, const std::vector<std::string>& names, const fs::path& from) {
        std::error_code reason;
        const fs::path list = work->path / "list";
        if (!WriteFileOrFolder(list, RarConsole::ListOf(names), reason)) return refuse(list, SystemErrorText(reason));
        if (has("-stl"))
            words.push_back("-tl");
        else if (before.size && GetProfileInt({"Option", "PreserveModifiedDate"}))
            words.push_back("-tk");
        words.push_back("-w" + work->path.string());
        const uint64_t bytes = result.bytes ? result.bytes : before.size;
        if (host.started) host.started(host.owner, command.letter, bytes, 0);
        const fs::path named = from == work->path ? fs::path(workName) : work->path / workName;
        return codeOf(console.run({words, named, list, from, bytes, [this] { return deliver(); }}));
    }

    int codeOf(const RarConsole::Outcome& outcome) {
        result.log += outcome.log;
        if (cancel) return failedToDeliver ? ArcFailed : ArcCancelled;
        if (outcome.exit == RarExit::Done) return ArcDone;
        refuse(command.archive, outcome.complaints.empty() ? GetText(Str::SomeErrorOccurred) : outcome.complaints);
        // Sources that could not be read are left out, and the others are in the archive.
        const bool someLeftOut =
            outcome.exit == RarExit::Warning || outcome.exit == RarExit::CannotOpen || outcome.exit == RarExit::NoFiles;
        if (someLeftOut && result.files + result.folders && !madeFiles().empty()) return ArcDone;
        return outcome.exit == RarExit::Damaged         ? ArcDamaged
               : outcome.exit == RarExit::WrongPassword ? ArcPasswordWrong
                                                        : ArcFailed;
    }

    std::vector<fs::path> madeFiles() const {
        std::vector<fs::path> files;
        std::error_code reason;
        for (fs::directory_iterator at(work->path, reason), end; !reason && at != end; at.increment(reason)) {
            if (at->path().stem().string().starts_with(workStem)) files.push_back(at->path());
        }
        return files;
    }

    void backUp() const {
        std::error_code reason;
        if (MakeBackupCopy(archive, reason) || !host.message) return;
        const std::string text = NoBackupText + ("\n\n" + archive.string()) + "\n" + SystemErrorText(reason);
        host.message(host.owner, Box::Warning, text.c_str(), nullptr, nullptr, nullptr);
    }

    // Puts what the program has finished in its place. Only the old archive gives way.
    bool deliver() {
        for (const fs::path& made : madeFiles()) {
            const fs::path place = placeOf(made, archive);
            struct stat old {};
            const bool replaces = place == archive && before.inode && stat(archive.c_str(), &old) == 0;
            if (replaces) {
                backUp();
                std::ignore = chown(made.c_str(), old.st_uid, old.st_gid);  // few users may
                chmod(made.c_str(), old.st_mode);
            }
            std::error_code reason;
            const bool isFlushed = FlushFile(made, reason);  // others may change the archive while the disk writes
            const bool mayReplace = !isFlushed || !replaces || isUnchanged();
            if (!isFlushed || !mayReplace || !MoveFile(made, place, replaces, reason)) {
                if (mayReplace) refuse(place, SystemErrorText(reason));
                failedToDeliver = true;
                return false;
            }
            if (!replaces) delivered.push_back(place);
        }
        return true;
    }

    bool isUnchanged() {
        if (fileStamp(command.archive) == before) return true;
        refuse(command.archive, "処理中に書庫が他のプログラムによって変更されたため、中止しました。");
        return false;
    }

    int finish() {
        if (!isUnchanged()) return ArcFailed;
        console.acceptPassword();
        if (!madeFiles().empty() || !delivered.empty()) return deliver() ? ArcDone : ArcFailed;
        if (command.letter != 'd') return refuse(command.archive, GetText(Str::CouldNotCompress));
        backUp();
        std::error_code reason;  // with the last entry the program has deleted the archive
        result.archiveGone = fs::remove(archive, reason);
        return result.archiveGone ? ArcDone : refuse(command.archive, SystemErrorText(reason));
    }

    const ArcCommand& command;
    const ZelborHost& host;
    std::atomic<bool>& cancel;
    ArcResult& result;
    RarConsole console;
    const FileStamp before;
    Overwrite overwrite;  // an answer for all changes it
    fs::path archive;     // behind all links
    std::optional<NearbyFolder> work;
    Table table;
    std::vector<fs::path> delivered;  // new files, which go again when the set is not finished
    bool failedToDeliver = false;
};

}  // namespace

RarForms FormsOfRarProgram(const std::string& program) {
    constexpr int firstWithRar5 = 5, firstWithoutRar4 = 7;
    const std::string version = VersionToldBy({program, "-iver"});
    if (version.empty()) return {};
    const int major = std::atoi(version.c_str());
    return {.rar4 = major < firstWithoutRar4, .rar5 = major >= firstWithRar5};
}

int RarDictionarySize(bool rar5) {
    constexpr int largestOfRar4 = 6;
    if (!rar5 && !HasProfileValue({"RAR", "DictionarySize"})) return largestOfRar4;
    return static_cast<int>(GetProfileInt({"RAR", "DictionarySize"}));
}

int RunRarProgram(const ArcCommand& command, const ZelborHost& host, std::atomic<bool>& cancel, ArcResult& result) {
    ChangeLock lock;
    if (!lock.take(command.archive, [&] { return !cancel; })) return ArcCancelled;
    return RarRun(command, host, cancel, result).run();
}
