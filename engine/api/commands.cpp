#include "engine/api/commands.h"

#include <algorithm>
#include <exception>
#include <new>
#include <utility>

#include "common/archives/probe.h"
#include "common/archives/protection.h"
#include "common/archives/volumes.h"
#include "common/files/change_lock.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/safe_file.h"
#include "common/settings/store.h"
#include "common/text/texts.h"
#include "engine/api/handlers.h"
#include "engine/codecs/coder_parts.h"
#include "engine/frontend/handler.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"
#include "engine/frontend/settle_names.h"

namespace {

int refuse(ArcResult& result, int code, const std::string& archive, const std::string& reason) {
    result.failures.push_back({archive, reason});
    return result.code = code;
}

// Letters that work on an archive which does not exist yet.
bool makesArchive(const ArcCommand& command) {
    return command.letter == 'a' || (command.letter == 'j' && !command.names.empty());
}

// An archive may have no entries, but a file without any bytes is a download that broke off at once.
int readNothing(EngineRun& run) {
    ReportNotFound(run, Selection(run.command.names).notFound());
    if (run.file().size > 0 || run.contentsTaker) return ArcDone;
    run.failed(run.command.archive, "ファイルが空です。");
    return ArcDamaged;
}

// Whoever hears that an archive is sound removes what it was made from, or pulls the stick out. What was tested may
// still be on its way to the disk.
int waitForDisk(EngineRun& run, int code) {
    if (code != ArcEndMarkMissing && (code != ArcDone || run.outcome() != ArcDone)) return code;
    run.status("ディスクに書き込んでいます...", true);
    std::error_code reason;
    const auto isStopped = [&] { return run.cancelledNow(); };
    const auto isOnDisk = [&](const std::string& file) { return FlushContents(file, isStopped, reason); };
    const bool areAllOnDisk = std::ranges::all_of(FilesOfSet(run.file()), isOnDisk);
    run.status("", true);
    if (areAllOnDisk) return code;
    if (run.cancelled()) return ArcCancelled;
    run.failed(run.command.archive, SystemErrorText(reason));
    return ArcFailed;
}

bool onlyReads(char letter) {
    return letter == 'l' || letter == 'x' || letter == 't';
}

// False: the user did not want to wait for another change of the archive.
bool waitForTurn(ChangeLock& lock, const ArcCommand& command, const ZelborHost* host) {
    ArcResult ignored;
    EngineRun waiting(command, host, ignored);
    bool told = false;
    const bool taken = lock.take(command.archive, [&] {
        if (!std::exchange(told, true)) {
            waiting.start(0, 0);  // the progress window opens, from which the user may stop it
            waiting.status("この書庫に対する別の処理が終わるのを待っています...", true);
        }
        return !waiting.cancelledNow();
    });
    if (told) waiting.status("", true);
    return taken;
}

int change(const ArcHandler& handler, EngineRun& run) {
    if (run.command.letter == 'F' && run.file().isEmpty) {
        const int code = readNothing(run);
        return code == ArcDone ? ArcNothingToDo : code;
    }
    // A repair leaves the file as it is; the other two belong to building a self-extractor and to taking one apart.
    const bool isExempt = std::string_view("FJj").find(run.command.letter) != std::string_view::npos;
    const std::optional<std::string> protection = isExempt ? std::nullopt : ProtectionOf(run.file());
    if (!protection) return handler.run(run);
    run.failed(run.command.archive, *protection);
    return ArcImpossible;
}

// The 7-Zip engine only makes new ZIP archives, and another run may have made this one while its turn was awaited: then
// the own writer adds to it, with its own method.
std::optional<ArcCommand> addingToZip(const ArcCommand& command, const ArcFile& file) {
    const bool makesZip = command.letter == 'a' && command.type == ArchiveTypeCode::SevenZip &&
                          std::ranges::count(command.switches, "-tzip") > 0;
    if (!makesZip || file.type != ArchiveTypeCode::Zip || file.isEmpty) return std::nullopt;
    ArcCommand adding = command;
    adding.type = ArchiveTypeCode::Zip;
    std::erase_if(adding.switches, [](const std::string& word) { return word.starts_with("-mm="); });
    return adding;
}

bool isDamage(const ArcFailure& failure) {
    return failure.reason == GetText(Str::ArchiveIsBroken) || failure.reason == GetText(Str::NotRecognisedAsArchive) ||
           failure.reason.starts_with(EarlyEndText) || failure.reason == CutArchiveText ||
           GetText(Str::DataMissingAtEndOrVolume).find(failure.reason) != std::string::npos;
}

// The beginning of a file that was cut into pieces looks like a damaged archive, and is none. A disc image would name
// each file behind its end.
void explainPiece(const ArcCommand& command, ArcResult& result) {
    const bool looksDamaged = result.code == ArcDamaged || result.code == ArcCrcErrors || result.code == ArcFailed ||
                              result.code == ArcSomeFailed;
    const bool isJoined = (command.type == ArchiveTypeCode::SevenZip || command.type == ArchiveTypeCode::Zip) &&
                          !command.archive.ends_with(".000") && !IsNamedBySplit(command.archive);
    if (!looksDamaged || isJoined || !isSplitPiece(command.archive)) return;
    std::erase_if(result.failures, isDamage);
    result.failures.insert(result.failures.begin(), {command.archive, SplitPieceText});
}

// Hosts of the C exports see only the code and the log.
void explainRefusal(ArcResult& result) {
    if (result.code != ArcImpossible || !result.log.empty()) return;
    result.log =
        result.failures.empty() ? "この形式の書庫では、この操作はできません。" : result.failures.front().reason;
    result.log += '\n';
}

template <typename Work>
int runHandler(const ArcCommand& command, const ZelborHost* host, ArcResult& result, Work work) {
    result = {};
    try {
        SettingsStore::get().follow();  // the host writes into the file that counts now, and here they are only read
        const ArcHandler* handler = findHandler(command.type);
        if (!handler) return refuse(result, ArcFailed, command.archive, GetText(Str::NotRecognisedAsArchive));
        ArcFile file{.path = command.archive, .type = command.type};
        if (IsThere(command.archive)) {
            std::error_code trouble;
            // Sets of volumes are read from their beginning, whatever was opened.
            const bool mayBeSet = command.type == ArchiveTypeCode::Rar || command.type == ArchiveTypeCode::Arj ||
                                  command.type == ArchiveTypeCode::SevenZip;
            const std::string path = mayBeSet ? BeginningOfSet(command.archive) : command.archive;
            const FileStamp before = onlyReads(command.letter) ? FileStamp{} : FreshFileStamp(path);
            file = probeArchive(path, ProbeDepth::Full, trouble);
            if (trouble) return refuse(result, ArcFailed, command.archive, SystemErrorText(trouble));
            if (before.inode) file.stamp = before;  // a share makes up times of what was written here a moment ago
        } else if (!makesArchive(command)) {
            return refuse(result, ArcNoSuchFile, command.archive, FormatText(Str::NamedItemNotFound, command.archive));
        }
        std::optional<ArcCommand> settled = addingToZip(command, file);
        if (settled) handler = findHandler(settled->type);
        if (NamesOlderState(command)) {
            settled = command;
            const int code = SettleNames(*handler, file, host, *settled, result);
            if (code != ArcDone) return result.code = code;
            if (settled->names.empty()) return result.code = ArcSomeFailed;  // no names would mean everything
        }
        EngineRun run(settled ? *settled : command, host, result, std::move(file));
        int code = ArcFailed;
        try {
            code = work(*handler, run);
            if (code == ArcDone) code = run.outcome();
            const bool onlyStopped = result.failures.empty() && run.outcome() == ArcCancelled;
            if (code == ArcFailed && onlyStopped) code = ArcCancelled;
            // A full disk stops a handler just as the user does, but has to be told.
            if (code == ArcCancelled && run.outcome() == ArcFailed) code = ArcFailed;
        } catch (const std::bad_alloc&) {
            run.failed(command.archive, GetText(Str::NotEnoughMemory));
        } catch (const std::exception& trouble) {
            run.failed(command.archive, trouble.what());
        }
        run.end(code);
        return result.code = code;
    } catch (...) {  // out of memory, at the worst
        return result.code = ArcFailed;
    }
}

}  // namespace

int runCommand(const ArcCommand& command, const ZelborHost* host, ArcResult& result) {
    ChangeLock lock;
    const bool changes = !onlyReads(command.letter);
    if (changes && !waitForTurn(lock, command, host)) return (result = {.code = ArcCancelled}).code;
    std::string report;
    runHandler(command, host, result, [&](const ArcHandler& handler, EngineRun& run) -> int {
        if (changes) return change(handler, run);
        if (command.letter == 't') report = ProgramReport(run);
        if (run.cancelled()) return ArcCancelled;
        const int code = run.file().isEmpty ? readNothing(run) : handler.run(run);
        return command.letter == 't' ? waitForDisk(run, code) : code;
    });
    const bool isStored = result.code == ArcDone || result.code == ArcSomeFailed;
    if (changes && !isStored) result.files = result.folders = result.bytes = 0;  // all is as it was
    const size_t title = result.log.find("\n\n");  // the log begins with the archive's name
    result.log.insert(title == std::string::npos ? 0 : title + 2, report);
    if (result.code == ArcCancelled && !result.log.ends_with("aborted.\n")) result.log += "\naborted.\n";
    explainPiece(command, result);
    explainRefusal(result);
    return result.code;
}

int readContents(const ArcCommand& command, const ZelborHost* host, ArcContentsTaker& taker, ArcResult& result) {
    return runHandler(command, host, result, [&](const ArcHandler& handler, EngineRun& run) {
        if (command.letter != 'x') return ArcImpossible;
        run.contentsTaker = &taker;
        return run.file().isEmpty ? readNothing(run) : handler.run(run);
    });
}

int listEntries(const ArcCommand& command, const ZelborHost* host, void* owner, ArcListSink sink, ArcResult& result) {
    runHandler(command, host, result, [&](const ArcHandler& handler, EngineRun& run) -> int {
        if (run.file().isEmpty) return ArcDone;
        EntryBatch batch(run, owner, sink);
        const int code = handler.list(run, batch);
        batch.flush();  // also what was read before a damaged place
        return code;
    });
    explainPiece(command, result);
    return result.code;
}
