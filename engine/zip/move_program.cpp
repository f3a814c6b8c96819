#include "engine/zip/move_program.h"

#include <filesystem>

#include "common/text/texts.h"
#include "engine/zip/new_archive.h"

namespace {

constexpr int notForSelfExtractors = 3;  // as hosts know it

int keepAll(EngineRun& run, NewZip& zip) {
    run.start(zip.old().dataEnd(), zip.oldCount());
    for (uint32_t index = 0; index < zip.oldCount(); ++index) {
        if (!zip.keep(index)) return run.cancelled() ? ArcCancelled : ArcFailed;
    }
    return zip.commit();
}

std::optional<std::string> reasonAgainstStub(const NewZip& zip, bool readsZip64) {
    bool needsLongNumbers = zip.old().fileSize() > UINT32_MAX || zip.oldCount() >= UINT16_MAX;
    for (uint32_t index = 0; index < zip.oldCount(); ++index) {
        const ZipEntry entry = zip.oldEntry(index);
        if (entry.size != 0 && entry.method != ZipMethodStored && entry.method != ZipMethodDeflate &&
            entry.method != ZipMethodDeflate64)
            return GetText(Str::MethodNotSupported);
        needsLongNumbers |= entry.size >= UINT32_MAX;
    }
    if (needsLongNumbers && !readsZip64) return "not support the creation of self-extracting archives in zip64 format.";
    return std::nullopt;
}

}  // namespace

int AdjustZipOffsets(EngineRun& run) {
    NewZip zip(run);
    if (!zip.openWithAnyPrefix(run.command.archive)) return run.cancelled() ? ArcCancelled : ArcFailed;
    if (const std::optional<std::string> reason = reasonAgainstStub(zip, run.has("--zip64"))) {
        run.failed(run.command.archive, *reason);
        return notForSelfExtractors;
    }
    run.status(GetText(Str::AdjustingOffsets), true);
    run.log("Creating archive : " + run.command.archive + "\n");
    return zip.begin() ? keepAll(run, zip) : ArcFailed;
}

int CutZipProgramOff(EngineRun& run) {
    const ArcCommand& command = run.command;
    const std::string name = command.names.empty() ? command.archive : command.names.front().path;
    NewZip zip(run);
    if (!zip.openWithAnyPrefix(std::filesystem::path(command.names.empty() ? "" : command.baseFolder) / name))
        return run.cancelled() ? ArcCancelled : ArcFailed;
    return zip.out().open() ? keepAll(run, zip) : ArcFailed;
}
