/*
 * Answers questions about archives and reads their tables through the engine that LoadEngine
 * provides. ReadArchiveList probes the file and lists it on a worker, where takeItems fills a
 * fresh table; back in the calling thread, file and entries are replaced if the result is usable,
 * and failures are told. FTP addresses go to the site functions instead. Facts found on the way,
 * such as isPlain and the stamp, spare later calls a probe or a question to the engine.
 */
#include "app/archiver/arc.h"

#include <algorithm>

#include "app/archiver/engine.h"
#include "app/archiver/host.h"
#include "app/archiver/messages.h"
#include "app/archiver/missing.h"
#include "app/archiver/site_commands.h"
#include "app/security/arc_passwords.h"
#include "app/sites/site_call.h"
#include "common/archives/program_file.h"
#include "common/look/worker.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {
// The newest state of the file; an archive that was probed and has not changed keeps its facts.
std::error_code probeAgain(ArcFile& file) {
    std::error_code trouble;
    // An unset stamp never counts as unchanged, so a file that has only a path is probed.
    if (file.type != ArchiveTypeCode::Unknown && file.stamp != FileStamp{} && file.stamp == fileStamp(file.path))
        return trouble;
    const ArcFile found = probeArchive(file.path, ProbeDepth::Full, trouble);
    if (!trouble) file = found;
    return trouble;
}

// What takeItems needs on its way through the engine's owner pointer, and what it reports back.
struct Listing {
    ArcEntryMap& entries;
    const ArcOperation& operation;
    bool full = false;  // out of memory
    bool isEncrypted = false;
};

int takeItems(void* owner, const ArcListItem* items, uint32_t count) {
    Listing& listing = *static_cast<Listing*>(owner);
    try {
        for (const ArcListItem& item : std::span(items, count)) {
            listing.entries.add(item.path, item.facts, item.method, item.linkTarget);
            listing.isEncrypted |= item.facts.encryption != EncryptState::None;
        }
    } catch (const std::bad_alloc&) {
        // The exception stops here and does not run through the engine; the flag lets
        // ReadArchiveList report the lack of memory.
        listing.full = true;
        return -1;
    }
    // Anything but 0 asks the engine to stop. The flag is looked at once for each batch of items.
    return listing.operation.cancel ? -1 : 0;
}
}  // namespace

CArc& GetArc() {
    static CArc arc;
    return arc;
}

void CArc::ForgetArchive(const std::string& path) {
    if (IsFtpUrl(path)) return ForgetSite(path);
    const Engine* engine = path.empty() ? nullptr : LoadEngine();
    if (engine) engine->forget(path.c_str());
}

ArcFile CArc::GetArcType(const std::string& path, std::error_code& trouble) {
    return probeArchive(path, ProbeDepth::Full, trouble);
}

int CArc::CheckArchive(const ArcFile& file) {
    constexpr int cannotTell = 0x8000;
    // An empty archive is sound without asking the engine.
    if (file.isEmpty) return 1;
    const bool carriesOurKinds = file.container == ArcFile::SelfExtractor && file.type != ArchiveTypeCode::SevenZip &&
                                 file.type != ArchiveTypeCode::Rar;
    // A Zip self-extractor without a readable block gives 0x8000; one with 7z or RAR contents goes
    // to the engine without this test.
    if (carriesOurKinds && !ReadSfxBlock(file)) return cannotTell;
    const Engine* engine = LoadEngine();
    return engine ? engine->check(file.path.c_str(), static_cast<int>(file.type), 0) : -1;
}

int CArc::IsEncrypted(const ArcFile& file) {
    // isPlain comes from an earlier complete listing and holds only while the stamp is the same.
    if (file.isEmpty || (file.isPlain && file.stamp == fileStamp(file.path))) return 0;
    const Engine* engine = LoadEngine();
    return engine ? engine->encrypted(nullptr, file.path.c_str(), nullptr, static_cast<int>(file.type)) : -1;
}

std::vector<std::string> CArc::FindSetupEntry(const ArcFile& file, const std::string& patterns) {
    struct Search {
        const std::string& patterns;
        std::vector<std::string> found;
    } search{patterns, {}};
    // Our own installer is no archive to its user.
    const std::string name = FoldCase(LastPart(file.path));
    const Engine* engine = LoadEngine();
    if (!engine || file.isEmpty || (file.type == ArchiveTypeCode::CabSfx && name.starts_with(FoldCase("KAVOR"))))
        return {};
    ArcCommand command{.type = file.type, .tarKind = file.tarKind, .archive = file.path};
    // A remembered password is all there is here: the engine gets no host record through which it
    // could ask.
    command.password = ArcPasswords().FindArcPassword(file.path);
    ArcResult result;
    engine->list(
        &command, nullptr, &search,
        [](void* owner, const ArcListItem* items, uint32_t count) {
            Search& search = *static_cast<Search*>(owner);
            for (const ArcListItem& item : std::span(items, count)) {
                if (item.facts.kind & EntryFolder) continue;
                if (MatchAnyPattern(LastPart(item.path), search.patterns)) search.found.emplace_back(item.path);
            }
            return 0;
        },
        &result);
    // The engine's code is not looked at, so a listing that broke off still gives the entries
    // found until then.
    return search.found;
}

int CArc::ReadArchiveList(ArcFile& file, ArcOperation& operation, std::shared_ptr<ArcEntryMap>& entries,
                          std::vector<std::string> switches) {
    if (IsFtpUrl(file.path)) return ReadSiteList(file, operation, entries);
    // The worker changes this copy; the caller's file stays as it is until the result is known to
    // be usable.
    ArcFile now = file;
    const auto table = std::make_shared<ArcEntryMap>();
    ArcCommand command;
    command.switches = std::move(switches);
    // A password set in the operation goes first, even an empty one; the remembered one is looked
    // up only when none is set.
    command.password = operation.password ? operation.password : ArcPasswords().FindArcPassword(file.path);
    OperationHost host(operation, command.password, file.path);
    host.namesCodePage = file.namesCodePage;
    ArcResult result;
    std::error_code trouble;
    int code = RunOnWorker(
        [&]() -> int {
            trouble = probeAgain(now);
            if (trouble) return ArcFailed;
            std::error_code ignored;
            now.access = CheckFileWritable(now.path, ignored);
            if (now.isEmpty) return ArcDone;
            const Engine* engine = LoadEngine();
            // Without the operation CheckDll tells nobody, as this is the worker. The call after
            // it does the telling.
            if (!engine || !CheckDll(now.type)) return ArcFailed;
            command.type = now.type;
            command.tarKind = now.tarKind;
            command.archive = now.path;
            Listing listing{*table, operation};
            const int code = engine->list(&command, host.record(), &listing, takeItems, &result);
            if (listing.full) trouble = std::make_error_code(std::errc::not_enough_memory);
            table->finish();
            table->stamp = now.stamp;
            // Needs a complete listing: after a broken one an unseen entry might be encrypted.
            now.isPlain = code == ArcDone && !listing.isEncrypted;
            // Lack of memory comes before the cancel, since takeItems stops the engine in the same
            // way for both.
            return listing.full ? ArcFailed : operation.cancel ? ArcCancelled : code;
        },
        &operation.cancel);
    host.finish();
    operation.log += result.log;
    const bool isExtractedNext = operation.kind == OperationKind::ExtractAll;  // which has its own words for the damage
    if (trouble) {
        TellUnreadable(file.path, trouble);
    } else if (code == ArcDone || code == ArcSomeFailed || (code == ArcDamaged && table->size())) {
        file = now;
        file.namesCodePage = host.namesCodePage;
        entries = table;
        if (code == ArcDamaged && !isExtractedNext) TellDamaged(file.path, result.failures);
    } else if (code != ArcCancelled && code != ArcPasswordWrong) {
        if (CheckDll(now.type, &operation) && !isExtractedNext) TellUnsupported(file.path, result.failures);
        code = ArcFailed;
    }
    // The operation keeps ArcSomeFailed, while the caller gets ArcDone for it.
    result.code = code;
    operation.result = std::move(result);
    return code == ArcSomeFailed ? ArcDone : code;  // what can be listed is there
}

std::string CArc::RunListCommand(const ArcFile& file, ArcOperation& operation) {
    return Command(MakeCommand(OperationKind::List, file), operation).log;
}

bool CArc::CheckDll(ArchiveTypeCode type, ArcOperation* operation) {
    const bool writes = operation && operation->changesArchive;
    const std::optional<MissingPart> missing = FindMissingPart(type, writes);
    if (!missing) return true;
    // Once for each operation: the other archives of a batch lack the same.
    if (!operation || std::exchange(operation->missing, missing->text) == missing->text) return false;
    // Looks again after the message, because the user may have installed the part meanwhile.
    return CNotDLLMsg::tell(*missing) && !FindMissingPart(type, writes);
}
