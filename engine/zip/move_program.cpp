/*
 * Rewrites an archive whose start has changed, either because a program now stands in front or
 * because it is to be removed. Both commands open the old archive with any prefix, begin the new
 * file in their own way and give keepAll a function that keeps one entry. NewZip records each
 * entry's new place, and commit() writes the directory with them.
 */
#include "engine/zip/move_program.h"

#include <filesystem>

#include "common/archives/program_file.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/zip/new_archive.h"

namespace {

constexpr int notForSelfExtractors = 3;  // as hosts know it

int keepAll(EngineRun& run, NewZip& zip, const std::function<bool(uint32_t)>& keep) {
    run.start(zip.old().dataEnd(), zip.oldCount());
    for (uint32_t index = 0; index < zip.oldCount(); ++index) {
        // The first failure ends the loop before commit(), so a half-made archive is not put in
        // place.
        if (!keep(index)) return run.cancelled() ? ArcCancelled : ArcFailed;
    }
    return zip.commit();
}

// A stub takes names without a mark for UTF-8 or Japanese. Those that it would misread become UTF-8, and what was
// packed from a pipe gets the name that we show.
ZipHeaderChange changeForStub(const NewZip& zip, const ZipEntry& entry) {
    constexpr int japanese = 932;
    if (entry.rawName.empty()) return {std::string(entry.unicodeName)};
    const bool isMarked = !entry.unicodeName.empty() || entry.flags & ZipFlagUtf8;
    if (isMarked || IsAscii(entry.rawName)) return {};
    std::string name = zip.old().names().text(entry.rawName);
    // Names that read the same in code page 932 stay as they are; the others are handed over as
    // text, which keep() marks as UTF-8.
    return name == NameCoding(japanese).text(entry.rawName) ? ZipHeaderChange() : ZipHeaderChange{std::move(name)};
}

std::optional<std::string> reasonAgainstStub(const NewZip& zip, bool readsZip64) {
    // 65,535 entries already count as too many, because that value in the short field refers to
    // the ZIP64 record. The same holds for sizes of UINT32_MAX below.
    bool needsLongNumbers = zip.old().fileSize() > UINT32_MAX || zip.oldCount() >= UINT16_MAX;
    for (uint32_t index = 0; index < zip.oldCount(); ++index) {
        const ZipEntry entry = zip.oldEntry(index);
        const bool isKnown =
            entry.method == ZipMethodStored || entry.method == ZipMethodDeflate || entry.method == ZipMethodDeflate64;
        // Empty entries pass whatever their method, as there is nothing to unpack.
        if (entry.size != 0 && (!isKnown || entry.hasStrongEncryption())) return GetText(Str::MethodNotSupported);
        needsLongNumbers |= entry.size >= UINT32_MAX;
    }
    if (needsLongNumbers && !readsZip64) return "not support the creation of self-extracting archives in zip64 format.";
    return std::nullopt;
}

}  // namespace

int AdjustZipOffsets(EngineRun& run) {
    NewZip zip(run);
    if (!zip.openWithAnyPrefix(run.command.archive)) return run.cancelled() ? ArcCancelled : ArcFailed;
    const std::vector<ArcName>& source = run.command.names;
    // Must come before names are read, which changeForStub does for each entry.
    zip.judgeNames(source.empty() ? run.command.archive : source.front().path);
    if (const std::optional<std::string> reason = reasonAgainstStub(zip, run.has("--zip64"))) {
        run.failed(run.command.archive, *reason);
        return notForSelfExtractors;
    }
    run.status(GetText(Str::AdjustingOffsets), true);
    run.log("Creating archive : " + run.command.archive + "\n");
    const auto keep = [&](uint32_t index) {
        const ZipHeaderChange change = changeForStub(zip, zip.oldEntry(index));
        // Without a new name, the shorter keep() can copy header and data in one piece.
        return change.name ? zip.keep(index, change) : zip.keep(index);
    };
    // Entries that were deleted only from the directory may have left their data in front of the first one, where a
    // stub would take them for damage.
    const bool isBegun = ReadSfxBlock(run.file())
                             ? zip.out().open() && zip.out().copy(zip.old().file(), 0, run.file().dataOffset)
                             : zip.begin();
    return isBegun ? keepAll(run, zip, keep) : ArcFailed;
}

int CutZipProgramOff(EngineRun& run) {
    const ArcCommand& command = run.command;
    const std::string name = command.names.empty() ? command.archive : command.names.front().path;
    NewZip zip(run);
    if (!zip.openWithAnyPrefix(std::filesystem::path(command.names.empty() ? "" : command.baseFolder) / name))
        return run.cancelled() ? ArcCancelled : ArcFailed;
    // Opens the new file without begin(), which would copy what stands before the first entry,
    // here the program.
    return zip.out().open() ? keepAll(run, zip, [&](uint32_t index) { return zip.keep(index); }) : ArcFailed;
}
