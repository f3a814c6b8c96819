/*
 * Brings a command up to date whose names carry places from an earlier listing. The archive is
 * listed once more, and collect() gathers the entries whose paths are asked for. Each name with a
 * place is then matched against its namesakes and gets the present index and stamp, or becomes a
 * failure. Names without a place pass through unchanged.
 */
#include "engine/frontend/settle_names.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <unordered_map>

#include "common/archives/meant_entry.h"

namespace {

bool hasPlace(const ArcName& name) {
    return name.kind == ArcName::Entry && name.index < MadeUpEntry && name.listed != FileStamp{};
}

// What is added is named as it lies on disk; its place is that of the entry which it replaces.
std::string pathOf(const ArcCommand& command, size_t at) {
    const ArcName& name = command.names[at];
    if (command.letter != 'a' && command.letter != 'f') return name.path;
    // A target of its own goes before the output folder. Without one, "a.txt" added to "docs" is
    // looked for as "docs/a.txt".
    if (at < command.targets.size() && !command.targets[at].empty()) return command.targets[at];
    return command.outputFolder.empty() ? name.path : command.outputFolder + "/" + name.path;
}

using Namesakes = std::unordered_map<std::string, std::vector<ArcEntry>>;

int collect(void* owner, const ArcListItem* items, uint32_t count) {
    Namesakes& known = *static_cast<Namesakes*>(owner);
    for (const ArcListItem& item : std::span(items, count)) {
        // Only paths that SettleNames() entered beforehand are kept, so a large archive costs no
        // memory for the rest.
        const auto wanted = known.find(std::string(item.path));
        if (wanted != known.end()) wanted->second.push_back(item.facts);
    }
    return 0;
}

// Only questions: this listing is no command of its own.
ZelborHost questionsOf(const ZelborHost* host) {
    ZelborHost asked{};
    // The caller's structure may be shorter or longer than ours: only the common part is copied,
    // and what the caller lacks stays null.
    if (host) memcpy(&asked, host, std::min<size_t>(host->size, sizeof asked));
    asked.size = sizeof asked;
    asked.started = nullptr;
    asked.name = nullptr;
    asked.comment = nullptr;
    return asked;
}

}  // namespace

bool NamesOlderState(const ArcCommand& command) {
    // Without places there is nothing to compare, and the archive's stamp need not be read.
    if (std::ranges::none_of(command.names, hasPlace)) return false;
    const FileStamp now = fileStamp(command.archive);
    return std::ranges::any_of(command.names,
                               [&](const ArcName& name) { return hasPlace(name) && name.listed != now; });
}

int SettleNames(const ArcHandler& handler, const ArcFile& file, const ZelborHost* host, ArcCommand& command,
                ArcResult& result) {
    const FileStamp now = fileStamp(command.archive);
    Namesakes namesakes;
    for (size_t at = 0; at < command.names.size(); ++at) {
        if (hasPlace(command.names[at])) namesakes.try_emplace(pathOf(command, at));
    }
    const ZelborHost asked = questionsOf(host);
    // The listing reports into a result of its own, which reaches the caller's only if the listing
    // fails. A damaged archive still goes on with the entries that were found.
    ArcResult listed;
    EngineRun run(command, &asked, listed, file);
    EntryBatch batch(run, &namesakes, collect);
    const int code = file.isEmpty ? ArcDone : handler.list(run, batch);
    // The last entries may still wait in the batch; they must reach `namesakes` before it is read.
    batch.flush();
    if (run.cancelled()) return ArcCancelled;
    if (code != ArcDone && code != ArcDamaged) {
        result.failures = std::move(listed.failures);
        return code;
    }

    // Who reads wants what has that path now, as long as there is no doubt which.
    const bool onlyReads = command.letter == 'x' || command.letter == 't';
    std::vector<ArcName> names;
    std::vector<std::string> targets;
    for (size_t at = 0; at < command.names.size(); ++at) {
        ArcName name = command.names[at];
        if (hasPlace(name)) {
            std::vector<ArcEntry>& known = namesakes[pathOf(command, at)];
            std::optional<size_t> found = FindNamedEntry(name, now, known);
            // With two namesakes left it would be a guess, so the name fails. Commands that change
            // the archive do not get even this much leeway.
            if (!found && onlyReads && known.size() == 1) found = 0;
            if (!found) {
                result.failures.push_back({name.path, "この項目は、一覧を表示した後に変更または削除されています。"});
                continue;
            }
            name = NameOfEntry(std::move(name.path), known[*found], now);
            name.kind = ArcName::Entry;
            // If "a.txt" is named twice and stands at 3 and 7, the name that took 3 leaves only 7
            // to the other.
            known.erase(known.begin() + static_cast<std::ptrdiff_t>(*found));  // the next of that path is another one
        }
        names.push_back(std::move(name));
        // Targets belong to names by position and may be fewer, so a dropped name must take its
        // target along.
        if (at < command.targets.size()) targets.push_back(command.targets[at]);
    }
    command.names = std::move(names);
    command.targets = std::move(targets);
    return ArcDone;
}
