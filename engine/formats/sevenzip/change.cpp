/*
 * Carries out a command that writes an archive: it makes a new ZIP or 7z when there is no archive
 * yet or its file is empty, and otherwise writes an existing 7z anew with the changes. Both ways
 * keep one order. The plan of items comes first, then the writer's settings, then the new file is
 * opened, writeArchive fills it through its descriptor, and commit ends the work with the newest
 * time among the items. An existing archive must first pass the tests for its form, for damage and
 * for data behind its end.
 */
#include <sys/stat.h>

#include <unordered_map>

#include "common/archives/volumes.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/formats/sevenzip/password_proof.h"
#include "engine/formats/sevenzip/settings.h"
#include "engine/formats/sevenzip/update.h"
#include "engine/frontend/new_archive_file.h"
#include "engine/frontend/selection.h"

namespace sz {

namespace {

// The function for the facts holds a reference to the archive, so the archive has to outlive the
// result. Place i in `paths` belongs to entry i.
OldEntries entriesOf(const Archive& archive) {
    OldEntries old{{}, [&archive](uint32_t index) { return archive.facts(index); }};
    for (uint32_t index = 0; index < archive.count(); ++index) old.paths.push_back(archive.path(index));
    old.hidesMacCompanions = GetProfileInt({"Option", "SkipMacRes"});
    return old;
}

// `old` may be null only if no item comes from an old archive, as in create, which plans without
// old entries. An empty plan gives NoTime.
FileTime newestOf(const Archive* old, const ChangePlan& plan) {
    FileTime time = NoTime;
    for (const ChangePlan::Item& item : plan.items) {
        uint8_t kind = 0;
        time = std::max(time, item.fresh != ChangePlan::None ? plan.fresh[item.fresh].writeTime
                                                             : old->value(item.old, WriteTime).asTime(kind));
    }
    return time;
}

// False with a reason means that the module could not be opened or read. False without one means
// that writing failed, and the caller then adds no message of its own.
bool copyStub(const std::string& module, NewArchiveFile& file, std::error_code& reason) {
    const auto stub = FileReader::open(module, reason);
    if (!stub) return false;
    std::vector<char> piece(1 << 17);
    // A successful read of 0 bytes is the end of the module and the one way to succeed. The loop
    // itself ends only when a read fails.
    for (uint32_t count = 0; stub->Read(piece.data(), piece.size(), &count) == Ok;) {
        if (count == 0) return true;
        if (!file.write({piece.data(), count})) return false;
    }
    reason = stub->trouble();
    return false;
}

int create(EngineRun& run) {
    const std::string& path = run.command.archive;
    const auto refuse = [&](const std::string& reason) {
        run.failed(path, reason);
        return ArcFailed;
    };
    if (run.command.letter == 'f') return ArcNothingToDo;
    if (run.command.letter != 'a') {  // an archive without entries
        // Nothing can match without entries, so the names are reported and no file is made.
        for (const ArcName& name : run.command.names) ReportNotFound(run, {name.path});
        return ArcDone;
    }
    const Library library = Library::find();
    if (!library) return refuse(library.trouble());
    const bool isZip = run.has("-tzip");
    const auto writer = library.object<OutArchive>(isZip ? SevenZipFormatId::Zip : SevenZipFormatId::SevenZip);
    const auto settings = writer.as<Settings>();
    if (!writer || !settings) return refuse(GetText(Str::FormatNotSupported));

    // The modules of 7z self-extractors make an empty file of a link.
    const bool isForModule = run.value("-sfx=") || run.has("-sfx");
    // A ZIP stores links as links only on request, a 7z does so unless a self-extractor is wanted.
    const bool keepsLinks = isZip ? run.has("-ol") : !isForModule;
    ChangePlan plan = planAdding(run, {}, keepsLinks ? LinksAs::Links : LinksAs::ContentsOrLinks);
    if (run.cancelled()) return ArcCancelled;
    if (plan.items.empty()) return refuse(GetText(Str::NothingToCompress));
    std::optional<std::string> password = run.command.password;
    // An empty password counts as none, so that has_value() below does not ask for encryption with
    // it.
    if (password && password->empty()) password.reset();
    if (isZip && !IsAscii(run.command.password.value_or("")))
        return refuse("7z.so で作成する ZIP 書庫のパスワードには、半角の英数字と記号だけを使用できます。");
    const WriteSettings wanted = isZip ? zipSettings(run, password.has_value())
                                       : sevenZipSettings(run, password && run.has("-mhe=on"), run.has("-mtc=on"));
    // Applied before the new file is opened, so a method that the engine refuses leaves no file
    // behind.
    if (wanted.apply(*settings.get()) != Ok) return refuse(GetText(Str::MethodNotSupported));

    NewArchiveFile file(run);
    if (!file.open()) return ArcFailed;
    if (const auto module = run.value("-sfx=")) {
        const auto found = FindArcLibrary(module->empty() ? "7zCon.sfx" : *module);
        if (!found) return refuse(FormatText(Str::NamedItemNotFound, module->empty() ? "7zCon.sfx" : *module));
        std::error_code reason;
        if (!copyStub(found->string(), file, reason)) return reason ? refuse(SystemErrorText(reason)) : ArcFailed;
        // Whoever may read the file may also run it: the read bits, moved right by 2, become the
        // bits for execution. 0644 gives 0444 >> 2 = 0111 and so 0755, and 0600 becomes 0700.
        struct stat status {};
        if (fstat(file.descriptor(), &status) == 0)
            fchmod(file.descriptor(), status.st_mode | (status.st_mode & 0444) >> 2);
    }
    run.status(FormatText(Str::CreatingArchiveKind, isZip ? "ZIP" : "7z"), true);
    // Where the archive begins: behind the copied module, or at 0 without one.
    const uint64_t stubLength = file.position();
    run.log((stubLength ? "Creating self-extractor archive: " : "Processing archive: ") + path + "\n");
    const auto out = make<FileWriter>(file.descriptor(), stubLength);
    if (!writeArchive(run, writer, nullptr, plan, password, out)) return run.cancelled() ? ArcCancelled : ArcFailed;
    return file.commit(newestOf(nullptr, plan));
}

// Only a whole 7z archive at the beginning of its file.
std::optional<std::string> reasonAgainst(const EngineRun& run) {
    const ArcFile& file = run.file();
    // Tested before the format, so that a self-extractor gets the message meant for it.
    if (file.container == ArcFile::SelfExtractor) return GetText(Str::OnlyOwnSelfExtractorsEditable);
    if (file.headerKind != SevenZipFormatId::SevenZip || file.dataOffset != 0 || run.has("-tzip") || run.value("-sfx="))
        return GetText(Str::FormatNotSupported);
    if (hasMoreParts(file.path)) return GetText(Str::IsMultiVolumeArchive);
    return std::nullopt;
}

// By something that the changed archive would lack. Zeros only fill up. The archive's own reader also goes through the
// next one of numbered backups.
bool isFollowed(const Archive& archive, const std::string& path) {
    OwnValue size;
    archive->GetArchiveProperty(ArchiveSize, &size);
    const std::optional<uint64_t> end = size.asNumber();
    std::error_code reason;
    const auto file = FileReader::open(path, reason);
    // In doubt this is false, and the archive counts as followed: when the file cannot be opened,
    // or when reading broke off, which trouble() tells only after the search. An archive of 1000
    // bytes in a file of 1512 passes if the last 512 are zeros. Without a known size the answer is
    // false.
    const bool hasOnlyZeros = file && end && file->hasOnlyZerosFrom(*end) && !file->trouble();
    return end && !hasOnlyZeros;
}

// One entry with the property is enough. It keeps creation times in an archive that has them when
// the command does not ask for them.
bool keepsTimes(const Archive& archive, Property property) {
    for (uint32_t index = 0; index < archive.count(); ++index) {
        if (archive.value(index, property).type != Value::Empty) return true;
    }
    return false;
}

// Who gives an open archive a password says with it whether the names are to be hidden. Others keep their form.
bool hidesNames(const EngineRun& run, const Archive& archive, const std::optional<std::string>& password) {
    if (archive.namesPassword()) return true;
    if (!password || !run.has("-mhe=on")) return false;
    // An encrypted entry shows that the archive had a password before while its names were
    // readable, so they stay readable. Only an archive without such entries takes up the wish to
    // hide them.
    for (uint32_t index = 0; index < archive.count(); ++index) {
        if (archive.value(index, Encrypted).asTruth()) return false;
    }
    return true;
}

}  // namespace

int changeArchive(EngineRun& run) {
    if (!run.hasArchive() || run.file().isEmpty) return create(run);
    if (const auto reason = reasonAgainst(run)) {
        run.failed(run.command.archive, *reason);
        return ArcImpossible;
    }
    Archive archive;
    const int code = archive.open(run);
    if (code != ArcDone) return code;
    if (archive.isDamaged()) {
        run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
        return ArcDamaged;
    }
    // Has to wait until the archive is open, as the archive itself tells where it ends.
    if (isFollowed(archive, run.command.archive)) {
        run.failed(run.command.archive, DataBehindText);
        return ArcFailed;
    }
    run.log("Processing archive: " + run.command.archive + "\n");
    const char letter = run.command.letter;
    const OldEntries old = entriesOf(archive);
    // Letters other than d and n count as adding, so f comes here too once there is an archive.
    ChangePlan plan = letter == 'd'   ? planDeleting(run, old, "Deleting  ")
                      : letter == 'n' ? planRenaming(run, old)
                                      : planAdding(run, old, LinksAs::Links);
    if (run.cancelled()) return ArcCancelled;
    // Without changes there is nothing to write. If planning met a failure, its code is returned
    // in place of ArcNothingToDo.
    if (!plan.changes) return run.outcome() == ArcDone ? ArcNothingToDo : run.outcome();
    std::optional<std::string> password;
    // Comes before the settings and the writing, since both use the password that is filled in
    // here.
    if (!provePassword(run, archive, plan, password)) return run.cancelled() ? run.outcome() : ArcPasswordWrong;

    // The object that reads the old archive also writes the new one.
    const auto writer = archive.as<OutArchive>();
    const auto settings = archive.as<Settings>();
    // Creation times are written if asked for or if any old entry has one. Otherwise a change
    // elsewhere in the archive would drop them.
    const bool createTimes = run.has("-mtc=on") || keepsTimes(archive, CreateTime);
    if (!writer || !settings ||
        sevenZipSettings(run, hidesNames(run, archive, password), createTimes).apply(*settings.get()) != Ok) {
        run.failed(run.command.archive, GetText(Str::MethodNotSupported));
        return ArcFailed;
    }
    // The engine keeps the reader for as long as the archive lives.
    NewArchiveFile file(run, [&] { archive.file().close(); });
    if (!file.open()) return ArcFailed;
    run.status(FormatText(Str::UpdatingArchiveKind, "7z"), true);
    const auto out = make<FileWriter>(file.descriptor(), 0);
    if (!writeArchive(run, writer, &archive, plan, password, out)) return run.cancelled() ? ArcCancelled : ArcFailed;
    // The argument is worked out before commit runs, while the times of kept items can still be
    // read from the old archive.
    return file.commit(newestOf(&archive, plan));
}

}  // namespace sz
