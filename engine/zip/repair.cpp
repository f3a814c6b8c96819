/*
 * Rebuilds a damaged ZIP archive from the entries that SalvageZipEntries() finds in it. RepairZip
 * first turns away what can't or needn't be repaired, then hands the entries to Rebuilding. That
 * copies their data as it is, behind newly made local headers, and collects the central headers in
 * memory, to be written with the end records behind the last entry.
 */
#include <algorithm>

#include "common/archives/bytes.h"
#include "common/text/texts.h"
#include "engine/frontend/new_archive_file.h"
#include "engine/zip/header_check.h"
#include "engine/zip/salvage.h"
#include "engine/zip/zip_handler.h"

namespace {

// The well-formed fields, without that of ZIP64, which is made anew, and as far as there is room beside it.
std::string soundFields(std::string_view extra) {
    // Leaves 32 bytes for a ZIP64 field at its longest: 4 for number and length, 24 for two sizes
    // and the header's place, 4 for the disk.
    constexpr size_t most = UINT16_MAX - 32;
    ByteReader fields(extra);
    ByteWriter kept;
    while (fields.left() >= 4) {
        const uint16_t id = fields.u16(), size = fields.u16();
        const std::string_view field = fields.text(size);
        // A field that claims more bytes than are left fails ok() and is dropped. One that is too
        // long for the room is skipped, but shorter ones behind it may still fit.
        if (fields.ok() && id != ZipField::Zip64 && kept.bytes.size() + 4 + size <= most)
            kept.u16(id).u16(size).text(field);
    }
    return kept.bytes;
}

class Rebuilding {
public:
    Rebuilding(EngineRun& run, const ZipDirectory& old) : m_run(run), m_old(old), m_file(run) {}

    int all(std::vector<SalvagedEntry> entries) {
        const bool hasAny =
            std::ranges::any_of(entries, [](const auto& each) { return each.state != SalvagedEntry::Lost; });
        // Without a single entry to save no new file is opened; the loop then only reports the
        // losses.
        if (hasAny && !m_file.open()) return ArcFailed;
        for (SalvagedEntry& entry : entries) {
            // Has to come before keep(), which changes the record.
            tell(entry);
            if (entry.state != SalvagedEntry::Lost && !keep(entry)) return m_run.outcome();
        }
        if (!hasAny) {
            m_run.failed(m_run.command.archive, GetText(Str::ZipRepairFailed));
            return ArcFailed;
        }
        // The directory isn't written yet, so the file's position is where it will begin. Its size
        // is passed by value, before the end records make the string longer.
        AppendEndRecords(m_directory, m_kept, m_file.position(), m_directory.size(), m_old.comment());
        return m_file.write(m_directory) ? m_file.commit(NoTime) : m_run.outcome();
    }

private:
    void tell(const SalvagedEntry& salvaged) {
        std::string room;
        const ZipEntry entry = ZipEntryOf(salvaged.record, room);
        const std::string_view path = m_names.path(entry);
        if (salvaged.state == SalvagedEntry::Lost)
            return m_run.refused({"Lost       ", path}, "データが破損しているか欠けているため、復元できませんでした。");
        const bool isChecked = salvaged.state == SalvagedEntry::Sound;
        const std::string method = isChecked ? "" : "    (" + std::string(ZipMethodText(entry)) + ")";
        // The fuzz test searches the log for "Unchecked", so a new wording must be changed there
        // too.
        m_run.done({isChecked ? "Recovered  " : "Unchecked  ", path, method},
                   entry.isFolder() ? EngineRun::Kind::Folder : EngineRun::Kind::File, entry.size);
    }

    bool keep(SalvagedEntry& entry) {
        ZipRecord& record = entry.record;
        // With the traditional encryption this flag says how the password is proved.
        if (!(record.flags & ZipFlagEncrypted)) record.flags &= static_cast<uint16_t>(~ZipFlagDescriptor);
        record.localExtra = soundFields(record.localExtra);
        record.centralExtra = soundFields(record.centralExtra);
        for (std::string* extra : {&record.localExtra, &record.centralExtra}) AddUnicodeName(*extra, record);
        // Goes by the extra field, which must therefore have passed through soundFields() before.
        if (FindZipField(record.localExtra, ZipField::Aes)) record.method = ZipMethodAes;  // it may be damaged
        record.headerAt = m_file.position();
        std::string header, descriptor;
        AppendLocalHeader(header, record);
        if (record.sizesFollow()) AppendDescriptor(descriptor, record);
        AppendCentralHeader(m_directory, record);
        ++m_kept;
        // The data is copied without unpacking, and the first failure skips the rest. The central
        // header is in memory by then, but all() gives up without writing it.
        return m_file.write(header) && m_file.copy(m_old.file(), entry.dataAt, entry.dataAt + record.packedSize) &&
               m_file.write(descriptor);
    }

    EngineRun& m_run;
    const ZipDirectory& m_old;
    NewArchiveFile m_file;
    ZipNames m_names;
    std::string m_directory;
    uint64_t m_kept = 0;
};

}  // namespace

int RepairZip(EngineRun& run) {
    const std::string& path = run.command.archive;
    const auto refuse = [&](const std::string& reason) {
        run.failed(path, reason);
        return ArcImpossible;
    };
    if (run.file().container == ArcFile::SelfExtractor) return refuse(GetText(Str::SelfExtractorNotRepairable));
    ZipDirectory old;
    std::error_code reason;
    if (!old.open(path, reason)) return refuse(SystemErrorText(reason));
    // A failed read is no reason to stop, as entries are searched for in any case; it only rules
    // out that there is nothing to do.
    const bool isRead = old.read([&] { return run.cancelledLately(); });
    if (old.volumes() > 1) return refuse(GetText(Str::IsMultiVolumeArchive));
    const bool isAlone = !old.followsAnother() && !old.precedesAnother();
    if (isRead && isAlone && CheckZipHeaders(old) == 0) return ArcNothingToDo;
    // Comes after the check above, so an Office file with sound headers gives ArcNothingToDo and
    // only others are refused.
    if (run.file().container == ArcFile::Office) return refuse(GetText(Str::OfficeFilesNotRepairable));

    run.log("Repairing archive : " + path + "\n");
    run.status(GetText(Str::RepairingZip), true);
    run.start(2 * old.fileSize(), 0);  // checked, then copied
    SalvagedZip salvaged = SalvageZipEntries(run, old);
    if (run.cancelled()) return run.outcome();
    if (!salvaged.isEndKnown)
        run.log("書庫の末尾が欠けています。そこに他の項目があったとしても、名前もわかりません。\n");
    const int code = Rebuilding(run, old).all(std::move(salvaged.entries));
    // Even when all found entries were saved, a missing end means there may have been more, so
    // full success is not claimed.
    return code == ArcDone && !salvaged.isEndKnown ? ArcSomeFailed : code;
}
