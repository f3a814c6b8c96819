#include "app/archiver/rar_program.h"

#include <algorithm>
#include <filesystem>
#include <unordered_map>

#include "app/archiver/engine.h"
#include "common/archives/probe.h"
#include "common/files/change_lock.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

struct Stored {
    uint64_t size;
    FileTime writeTime;
    bool isFolder;
};
using Table = std::unordered_map<std::string, Stored>;

int addToTable(void* owner, const ArcListItem* items, uint32_t count) {
    for (uint32_t at = 0; at < count; ++at) {
        const ArcEntry& facts = items[at].facts;
        static_cast<Table*>(owner)->insert_or_assign(std::string(items[at].path),
                                                     Stored{static_cast<uint64_t>(std::max<int64_t>(facts.size, 0)),
                                                            facts.writeTime, (facts.kind & EntryFolder) != 0});
    }
    return 0;
}

class RarRun {
public:
    RarRun(const ArcCommand& command, const ZelborHost& host, const std::atomic<bool>& cancel, ArcResult& result)
        : command(command), host(host), cancel(cancel), result(result), isNew(!IsThere(command.archive)) {}

    int run() {
        std::error_code reason;
        folder = CreateTempWorkFolder("stage", reason);
        if (reason) return refuse(command.archive, SystemErrorText(reason));
        const int code = work();
        std::error_code ignored;
        RemoveFolderTree(folder, ignored);
        if (code != ArcDone && isNew && (cancel || code == ArcFailed)) fs::remove(command.archive, ignored);
        return code == ArcDone && !result.failures.empty() ? ArcSomeFailed : code;
    }

private:
    int refuse(const std::string& path, const std::string& reason) {
        result.failures.push_back({path, reason});
        return ArcFailed;
    }

    int work() {
        if (!isNew && command.letter != 'F' && !readTable()) return ArcFailed;
        switch (command.letter) {
            case 'a':
            case 'f':
                return add();
            case 'd':
                return remove();
            case 'n':
                return rename();
            case 'F':
                return start({"r"}, {}, fs::path(command.archive).parent_path());
            default:
                return ArcImpossible;
        }
    }

    bool readTable() {
        ArcCommand list{.type = command.type, .archive = command.archive};
        list.password = command.password;
        ArcResult listed;
        if (LoadEngine()->list(&list, &host, &table, addToTable, &listed) == ArcDone) return true;
        refuse(command.archive, GetText(Str::ArchiveIsBroken));
        return false;
    }

    // The program takes "*" and "?" for patterns, and a list has a name a line.
    bool canBeTold(const std::string& name) {
        if (name.find_first_of("*?\r\n") == name.npos) return true;
        refuse(name, "rar プログラムに渡せない文字が名前に含まれています。");
        return false;
    }

    std::string inside(const std::string& name) const {
        const std::string path = name.substr(std::min(name.find_first_not_of('/'), name.size()));
        return command.outputFolder.empty() ? path : command.outputFolder + "/" + path;
    }

    // The questions about names that exist are asked before, since the program could only ask on its terminal.
    bool wants(const ArcName& name) {
        const auto there = table.find(inside(name.path));
        if (there == table.end()) return command.letter != 'f';
        if (there->second.isFolder || overwrite == Overwrite::All || overwrite == Overwrite::Newer) return true;
        int answer = ZelborNo;
        if (overwrite == Overwrite::Ask && host.overwrite) {
            const FileStamp source = fileStamp((fs::path(command.baseFolder) / name.path).string());
            const ZelborItem old{there->first.c_str(), there->second.size, there->second.writeTime};
            const ZelborItem coming{name.path.c_str(), source.size, source.writeTime};
            answer = host.overwrite(host.owner, &old, &coming, nullptr, 0);
        }
        if (answer == ZelborCancel) stopped = true;
        if (answer == ZelborAll) overwrite = Overwrite::All;
        if (answer == ZelborNewer) overwrite = Overwrite::Newer;
        if (answer == ZelborNo) ++result.skipped;
        return answer != ZelborNo && answer != ZelborCancel;
    }

    int add() {
        std::string base = command.baseFolder;
        std::vector<std::string> names;
        overwrite = command.overwrite;
        for (const ArcName& name : command.names) {
            if (!canBeTold(name.path) || !wants(name)) continue;
            if (stopped) return ArcCancelled;
            if (name.kind == ArcName::NewFile || name.kind == ArcName::NewFolder) {
                std::error_code reason;
                base = folder / "new";
                const std::string empty = base + "/" + name.path + (name.kind == ArcName::NewFolder ? "/" : "");
                if (!MakeFolderTree(fs::path(base) / fs::path(name.path).parent_path(), reason) ||
                    !WriteFileOrFolder(empty, std::nullopt, reason)) {
                    return refuse(name.path, SystemErrorText(reason));
                }
            }
            names.push_back(name.path);
        }
        if (stopped) return ArcCancelled;
        if (names.empty()) return result.failures.empty() ? ArcNothingToDo : ArcSomeFailed;
        std::vector<std::string> words = {overwrite == Overwrite::Newer ? "u" : "a", "-r-"};  // the names are complete
        if (!command.outputFolder.empty()) words.push_back("-ap" + command.outputFolder);
        for (const std::string& word : command.switches) {
            words.push_back(word == "-g" ? "-ai" : word == "-stl" ? "-tl" : word == "-j" ? "-ep" : word);
        }
        return start(words, names, base);
    }

    // A folder stands for everything below it, so each entry is named.
    template <typename Use>
    void eachEntry(const ArcName& name, Use use) {
        bool found = false;
        for (const auto& [path, facts] : table) {
            const bool below = name.kind == ArcName::Tree && path.starts_with(name.path + "/");
            if (path != name.path && !below) continue;
            found = true;
            if (canBeTold(path)) use(path);
        }
        if (!found) refuse(name.path, FormatText(Str::NamedItemNotFound, name.path));
    }

    int remove() {
        std::vector<std::string> names;
        for (const ArcName& name : command.names)
            eachEntry(name, [&](const std::string& path) { names.push_back(path); });
        return names.empty() ? ArcSomeFailed : start({"d", "-r-"}, names, folder);
    }

    int rename() {
        std::vector<std::string> pairs;
        for (size_t at = 0; at < command.names.size() && at < command.targets.size(); ++at) {
            const std::string& from = command.names[at].path;
            if (!canBeTold(command.targets[at])) continue;
            eachEntry(command.names[at], [&](const std::string& path) {
                const std::string target = command.targets[at] + path.substr(from.size());
                if (table.contains(target) && command.overwrite != Overwrite::All) {
                    refuse(path, FormatText(Str::CompressTargetExists, target));
                } else {
                    pairs.insert(pairs.end(), {path, target});
                }
            });
        }
        return pairs.empty() ? ArcSomeFailed : start({"rn"}, pairs, folder);
    }

    int start(std::vector<std::string> words, const std::vector<std::string>& names, const fs::path& from) {
        std::vector<std::string> arguments = {"RAR.EXE"};
        const auto asksForPassword = [](const std::string& word) { return word == "-p" || word == "-hp"; };
        const bool encrypted = command.password && !command.password->empty();
        if (!encrypted)
            std::erase_if(words, asksForPassword);
        else if (std::none_of(words.begin(), words.end(), asksForPassword))
            words.push_back("-p");
        arguments.insert(arguments.end(), words.begin(), words.end());
        arguments.insert(arguments.end(), {"-y", "-idc", "-scfl", "--", command.archive});
        if (!names.empty()) {
            std::string lines;
            for (const std::string& name : names) lines += name + "\n";
            std::error_code reason;
            const fs::path list = folder / "list";
            if (!WriteFileOrFolder(list, lines, reason)) return refuse(list, SystemErrorText(reason));
            arguments.push_back("@" + list.string());
        }
        if (host.started) host.started(host.owner, command.letter, 100, static_cast<uint32_t>(names.size()));
        ConsoleOptions options{.folder = from, .cancel = &cancel, .environment = {{"LC_ALL", "C.UTF-8"}}};
        options.output = [&](std::string_view text) { tellProgress(text); };
        options.answers = [&](std::string_view text) { return answer(text); };
        std::error_code reason;
        const ConsoleResult ended = RunConsoleTool(arguments, options, reason);
        result.log += ended.output;
        if (cancel) return ArcCancelled;
        if (reason) return refuse("rar", SystemErrorText(reason));
        return codeOf(ended);
    }

    void tellProgress(std::string_view text) {
        const size_t sign = text.rfind('%');
        if (sign == text.npos || !host.position) return;
        size_t begin = sign;
        while (begin > 0 && isdigit(static_cast<unsigned char>(text[begin - 1]))) --begin;
        if (begin < sign)
            host.position(host.owner,
                          static_cast<uint64_t>(std::atoi(std::string(text.substr(begin, sign - begin)).c_str())));
    }

    // It asks for a new password twice, and for nothing else after "-y".
    std::string answer(std::string_view text) const {
        const bool asks = text.find("assword") != text.npos && text.find_last_of(':') != text.npos &&
                          text.find_last_of(':') > text.rfind("assword");
        return asks ? command.password.value_or("") : std::string();
    }

    int codeOf(const ConsoleResult& ended) {
        switch (ended.exitCode) {
            case 0:
                return ArcDone;
            case 1:
                return ArcSomeFailed;
            case 3:
                return ArcDamaged;
            case 10:
                return ArcNothingToDo;
            case 11:
                return ArcPasswordWrong;
            case 255:
                return ArcCancelled;
            default:
                break;
        }
        const std::string& said = ended.output;
        const size_t end = said.find_last_not_of("\r\n ");
        const size_t line = end == said.npos ? said.npos : said.find_last_of("\r\n", end);
        return refuse(command.archive, end == said.npos ? GetText(Str::CouldNotCompress)
                                                        : said.substr(line == said.npos ? 0 : line + 1,
                                                                      end - (line == said.npos ? 0 : line + 1) + 1));
    }

    const ArcCommand& command;
    const ZelborHost& host;
    const std::atomic<bool>& cancel;
    ArcResult& result;
    const bool isNew;
    fs::path folder;  // for lists and empty items
    Table table;
    Overwrite overwrite = Overwrite::All;
    bool stopped = false;
};

}  // namespace

int RarDictionarySize(bool rar5) {
    if (!rar5 && !HasProfileValue({"RAR", "DictionarySize"})) return 6;
    return static_cast<int>(GetProfileInt({"RAR", "DictionarySize"}));
}

int RunRarProgram(const ArcCommand& command, const ZelborHost& host, const std::atomic<bool>& cancel,
                  ArcResult& result) {
    ChangeLock lock;
    if (!lock.take(command.archive, [&] { return !cancel; })) return ArcCancelled;
    return RarRun(command, host, cancel, result).run();
}
