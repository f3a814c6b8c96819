/*
 * Turns the switches of the command line and the settings of the profile into the ZipPacking that
 * entries are packed with. ZipPackingOf settles the method first, because the range of the level
 * and the use of Zopfli depend on it, and then the names to store, the threads and the encryption.
 * A request that cannot be met is told to the run as a failure of the archive, and the caller gets
 * no packing at all.
 */
#include <algorithm>

#include "common/files/disk_names.h"
#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/texts.h"
#include "engine/zip/ppmd.h"
#include "engine/zip/write_entries.h"

namespace {

constexpr const char* packedAlready = "*.lzh;*.zip;*.cab;*.gz;*.z;*.xz;*.bz2;*.zst;*.rar;*.7z;";
constexpr int defaultLevel = 6;

struct Method {
    const char* name;
    uint16_t number;
};
// Each can be named by its number, too. Deflate64 can only be read.
constexpr Method methods[] = {{"", ZipMethodDeflate},     {"Deflate", ZipMethodDeflate}, {"Copy", ZipMethodStored},
                              {"Store", ZipMethodStored}, {"BZip2", ZipMethodBzip2},     {"LZMA", ZipMethodLzma},
                              {"ZSTD", ZipMethodZstd},    {"XZ", ZipMethodXz},           {"PPMd", ZipMethodPpmd}};

}  // namespace

// 0 means the traditional encryption, 1 to 3 the AES key lengths. A name that is not known counts
// as the strongest, just as a missing switch does.
unsigned ZipStrengthOf(const EngineRun& run) {
    const std::string method = run.value("-mem=").value_or("AES256");
    return EqualNoCase(method, "ZipCrypto") ? 0
           : EqualNoCase(method, "AES128")  ? 1
           : EqualNoCase(method, "AES192")  ? 2
                                            : 3;
}

// Counts bytes, not characters. True means that the failure has been told already, so the caller
// only has to give up.
bool RefuseLongPassword(EngineRun& run, const ZipEncryption& encryption) {
    constexpr size_t longestTraditional = 256;
    const size_t most = encryption.strength ? ZipAesLongestPassword : longestTraditional;
    if (encryption.password.size() <= most) return false;
    run.failed(run.command.archive, "パスワードが長すぎます。");
    return true;
}

std::optional<ZipPacking> ZipPackingOf(EngineRun& run) {
    ZipPacking packing;
    const std::string wanted = run.value("-mm=").value_or("");
    // The first match counts. Without the switch the wanted name is empty and finds the first row,
    // Deflate; "8" finds the same method by its number.
    const auto method = std::ranges::find_if(
        methods, [&](const Method& m) { return EqualNoCase(m.name, wanted) || std::to_string(m.number) == wanted; });
    if (method == std::end(methods)) {
        run.failed(run.command.archive, std::string(GetText(Str::MethodNotSupported)) + " (" + wanted + ")");
        return std::nullopt;
    }
    // Asked before anything is packed, since this coder is in a library that need not be
    // installed.
    if (method->number == ZipMethodPpmd && !HasPpmdCoder()) {
        run.failed(run.command.archive, FormatText(Str::NamedItemNotFound, "7-Zip (p7zip-full)"));
        return std::nullopt;
    }
    packing.method = method->number;
    packing.office = IsOfficeDocumentExt(run.command.archive);
    // Comes after the checks above, so an unknown method is refused even for a document that would
    // not use it.
    if (packing.office) packing.method = ZipMethodDeflate;
    // With -mx=15 Zstandard keeps 15, while the other methods get 9.
    const auto highest = packing.method == ZipMethodZstd ? 22 : 9;
    packing.level =
        packing.office ? 9 : static_cast<int>(std::clamp<int64_t>(run.number("-mx=", defaultLevel), 0, highest));
    if (packing.method == ZipMethodStored) packing.level = 0;
    if (packing.method == ZipMethodDeflate && packing.level > 0) {
        // Level 0 never gets here and so stays 0; with Zopfli a level such as 3 becomes 9.
        packing.zopfli = packing.office ? GetProfileInt({"Option", "use zopfli"}) : GetProfileInt({"Zip32", "Zopfli"});
        if (packing.zopfli) packing.level = 9;
    }
    packing.exactTimes = !run.has("-mtc=off") && !IsWindowsPackageExt(run.command.archive);
    packing.attributes = !run.has("-g");
    packing.links = run.has("-ol") || GetProfileInt({"Zip32", "Symlnk"});
    // A switch without a list stands for the built-in one; without the switch the names stay as
    // they are.
    if (const auto list = run.value("-z="); list && !packing.office)
        packing.storedNames = list->empty() ? packedAlready : *list;
    packing.threads = WorkerCount(GetProfileInt({"Zip32", "CpuThread"}));
    packing.encryption.folders = !GetProfileInt({"Zip32", "NotEncryptDirs"});
    packing.encryption.strength = ZipStrengthOf(run);
    packing.encryption.password = run.command.password.value_or("");
    // Needs the strength and the password set above, as the limit depends on the strength.
    if (RefuseLongPassword(run, packing.encryption)) return std::nullopt;
    return packing;
}
