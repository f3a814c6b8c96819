#include "app/archiver/arc.h"

#include <algorithm>

#include "app/archiver/engine.h"
#include "app/archiver/host.h"
#include "app/archiver/messages.h"
#include "app/archiver/passwords.h"
#include "app/core/worker.h"

namespace {
// The newest state of the file; an archive that was probed and has not changed keeps its facts.
std::error_code probeAgain(ArcFile& file) {
    std::error_code trouble;
    if (file.type != ArchiveTypeCode::Unknown && file.stamp != FileStamp{} && file.stamp == fileStamp(file.path)) return trouble;
    const ArcFile found = probeArchive(file.path, ProbeDepth::Full, trouble);
    if (!trouble) file = found;
    return trouble;
}

std::optional<std::string> knownPassword(const std::string& archive, const ArcOperation& operation) {
    return operation.password ? operation.password : RememberedPasswords().recall(archive);
}

struct Listing {
    ArcEntryMap& entries;
    const ArcOperation& operation;
    bool full = false;                           // out of memory
};

int takeItems(void* owner, const ArcListItem* items, uint32_t count) {
    Listing& listing = *static_cast<Listing*>(owner);
    try {
        for (const ArcListItem& item : std::span(items, count)) {
            listing.entries.add(item.path, item.facts, item.method, item.linkTarget);
        }
    } catch (const std::bad_alloc&) {
        listing.full = true;
        return -1;
    }
    return listing.operation.cancel ? -1 : 0;
}
}  // namespace

CArc& GetArc() {
    static CArc arc;
    return arc;
}

ArcFile CArc::GetArcType(const std::string& path, std::error_code& trouble) {
    return probeArchive(path, ProbeDepth::Full, trouble);
}

int CArc::CheckArchive(const ArcFile& file) {
    if (file.isEmpty) return 1;
    const Engine* engine = LoadEngine();
    return engine ? engine->check(file.path.c_str(), static_cast<int>(file.type), 0) : -1;
}

int CArc::IsEncrypted(const ArcFile& file) {
    if (file.isEmpty) return 0;
    const Engine* engine = LoadEngine();
    return engine ? engine->encrypted(nullptr, file.path.c_str(), nullptr, static_cast<int>(file.type)) : -1;
}

bool CArc::IsArcUnicode(const ArcFile& file) {
    const Engine* engine = LoadEngine();
    return engine && engine->unicode(file.path.c_str(), static_cast<int>(file.type)) > 0;
}

int64_t CArc::GetFileCount(const ArcFile& file) {
    if (file.isEmpty) return 0;
    const Engine* engine = LoadEngine();
    return engine ? engine->count(file.path.c_str(), static_cast<int>(file.type)) : -1;
}

int CArc::ReadArchiveList(ArcFile& file, ArcOperation& operation, std::shared_ptr<ArcEntryMap>& entries) {
    ArcFile now = file;
    const auto table = std::make_shared<ArcEntryMap>();
    ArcCommand command;
    command.password = knownPassword(file.path, operation);
    OperationHost host(operation, command.password);
    ArcResult result;
    std::error_code trouble;
    int code = RunOnWorker([&]() -> int {
        trouble = probeAgain(now);
        if (trouble) return ArcFailed;
        if (now.isEmpty) return ArcDone;
        const Engine* engine = LoadEngine();
        if (!engine || !CheckDll(now.type)) return ArcFailed;
        command.type = now.type;
        command.tarKind = now.tarKind;
        command.archive = now.path;
        Listing listing{*table, operation};
        const int code = engine->list(&command, host.record(), &listing, takeItems, &result);
        if (listing.full) trouble = std::make_error_code(std::errc::not_enough_memory);
        table->finish();
        return listing.full ? ArcFailed : operation.cancel ? ArcCancelled : code;
    }, &operation.cancel);
    host.finish();
    operation.log += result.log;
    if (trouble) {
        TellUnreadable(file.path, trouble);
    } else if (code == ArcDone || code == ArcSomeFailed || (code == ArcDamaged && table->size())) {
        file = now;
        entries = table;
        if (code == ArcDamaged) TellDamaged(file.path);
    } else if (code != ArcCancelled && code != ArcPasswordWrong) {
        if (CheckDll(now.type, &operation)) TellUnsupported(file.path);
        code = ArcFailed;
    }
    result.code = code;
    operation.result = std::move(result);
    return code;
}

std::string CArc::RunListCommand(const ArcFile& file, ArcOperation& operation) {
    return Command(MakeCommand(OperationKind::List, file), operation).log;
}

ArcResult CArc::Command(const ArcCommand& wanted, ArcOperation& operation) {
    ArcResult result;
    if (operation.cancel) {                      // Esc during a batch ends what is left of it
        result.code = ArcCancelled;
    } else if (CheckDll(wanted.type, &operation)) {
        ArcCommand command = wanted;
        if (!command.password) command.password = knownPassword(command.archive, operation);
        OperationHost host(operation, command.password);
        result.code = RunOnWorker([&] { return LoadEngine()->run(&command, host.record(), &result); }, &operation.cancel);
        host.finish();
        if (operation.kind != OperationKind::Thumbnails) TellFailures(wanted, result);
    }
    operation.log += result.log;
    operation.result = result;
    return result;
}

bool CArc::CheckDll(ArchiveTypeCode type, ArcOperation* operation) {
    ModuleTrouble trouble = ModuleTrouble::None;
    if (type != ArchiveTypeCode::Ftp && LoadEngine(trouble)) return true;
    if (operation) TellMissingLibrary(type, trouble);
    return false;
}

uint32_t CArc::GetDllVersion(ArchiveTypeCode type) {
    const Engine* engine = type == ArchiveTypeCode::Ftp ? nullptr : LoadEngine();
    return engine ? engine->version() : 0xFFFF;
}
