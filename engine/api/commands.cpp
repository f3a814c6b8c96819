#include "engine/api/commands.h"

#include <exception>

#include "common/archives/probe.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/text/texts.h"
#include "engine/api/handlers.h"
#include "engine/frontend/handler.h"
#include "engine/frontend/selection.h"

namespace {

int refuse(ArcResult& result, int code, const std::string& archive, const std::string& reason) {
    result.failures.push_back({archive, reason});
    return result.code = code;
}

// Letters that work on an archive which does not exist yet.
bool makesArchive(const ArcCommand& command) {
    return command.letter == 'a' || (command.letter == 'j' && !command.names.empty());
}

int readNothing(EngineRun& run) {
    for (const std::string& name : Selection(run.command.names).notFound()) {
        run.failed(name, FormatText(Str::NamedItemNotFound, name));
    }
    return ArcDone;
}

template <typename Work>
int runHandler(const ArcCommand& command, const ZelborHost* host, ArcResult& result, Work work) {
    result = {};
    if (command.layout != ArcCommandLayout) return result.code = ArcFailed;
    try {
        const ArcHandler* handler = findHandler(command.type);
        if (!handler) return refuse(result, ArcFailed, command.archive, GetText(Str::NotRecognisedAsArchive));
        ArcFile file{.path = command.archive, .type = command.type};
        if (IsThere(command.archive)) {
            std::error_code trouble;
            const bool isRar = command.type == ArchiveTypeCode::Rar;  // read from its beginning, whatever was opened
            file =
                probeArchive(isRar ? BeginningOfRarSet(command.archive) : command.archive, ProbeDepth::Full, trouble);
            if (trouble) return refuse(result, ArcFailed, command.archive, SystemErrorText(trouble));
        } else if (!makesArchive(command)) {
            return refuse(result, ArcNoSuchFile, command.archive, FormatText(Str::NamedItemNotFound, command.archive));
        }
        EngineRun run(command, host, result, std::move(file));
        int code = ArcFailed;
        try {
            code = work(*handler, run);
            if (code == ArcDone) code = run.outcome();
            const bool onlyStopped = result.failures.empty() && run.outcome() == ArcCancelled;
            if (code == ArcFailed && onlyStopped) code = ArcCancelled;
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
    return runHandler(command, host, result, [](const ArcHandler& handler, EngineRun& run) {
        const char letter = run.command.letter;
        const bool onlyReads = letter == 'l' || letter == 'x' || letter == 't';
        return run.file().isEmpty && onlyReads ? readNothing(run) : handler.run(run);
    });
}

int listEntries(const ArcCommand& command, const ZelborHost* host, void* owner, ArcListSink sink, ArcResult& result) {
    return runHandler(command, host, result, [&](const ArcHandler& handler, EngineRun& run) -> int {
        if (run.file().isEmpty) return ArcDone;
        EntryBatch batch(run, owner, sink);
        const int code = handler.list(run, batch);
        batch.flush();  // also what was read before a damaged place
        return code;
    });
}
