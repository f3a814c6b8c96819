/*
 * Changes the encryption of a whole ZIP archive while its packed data stays packed. EncryptZip and
 * DecryptZip each run one Recrypting, whose all() plans units of entries, lets workers build the
 * small ones in memory with make(), and has take() write them in their old order. Larger entries
 * bypass the memory: take() streams them straight to the new archive. Both ways lead through
 * recode(), which proves the password of an encrypted entry, strips the old cipher and puts on the
 * new one. commit() comes last and is not reached after a failure or cancel.
 */
#include <algorithm>
#include <functional>
#include <memory>

#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/codecs/in_order.h"
#include "engine/codecs/inflate.h"
#include "engine/zip/encrypt.h"
#include "engine/zip/passwords.h"
#include "engine/zip/write_entries.h"

namespace {

constexpr size_t pieceSize = 1 << 20;
constexpr uint32_t mostTogether = 64;  // entries; making a key for each costs more than the rest

// Encrypts all entries of an archive, decrypts them, or does both in one pass; what is packed stays packed.
class Recrypting {
public:
    // Members are set up in the order of their declaration, so m_encrypts asks wanted() before
    // m_encryption takes the parameter's contents by move. Declared the other way round, it would
    // ask an object already moved from.
    Recrypting(EngineRun& run, bool decrypts, ZipEncryption encryption)
        : m_run(run),
          m_zip(run),
          m_decrypts(decrypts),
          m_encrypts(encryption.wanted()),
          m_encryption(std::move(encryption)),
          m_threads(WorkerCount(GetProfileInt({"Zip32", "CpuThread"}))) {}

    int all() {
        if (!m_zip.open()) return ArcFailed;
        if (!plan()) return ArcFailed;
        if (m_wanted == 0) return ArcNothingToDo;
        m_run.log((m_encrypts ? "Encrypting archive : " : "Decrypting archive : ") + m_run.command.archive + "\n");
        m_run.start(m_bytes, m_wanted);
        m_run.status(GetText(m_encrypts ? Str::ConvertingToEncryptedZip : Str::RemovingEncryption), true);
        if (!m_zip.begin()) return ArcFailed;
        for (unsigned i = 0; i < m_threads + 1; ++i) m_workers.push_back(std::make_unique<Worker>(*this));
        // Unit n uses piece n % ahead, so take() has to be done with a unit before make() starts
        // on the one `ahead` places later. With 4 threads there are 12 pieces, and unit 12 reuses
        // the piece of unit 0.
        const size_t ahead = 3 * m_threads;
        std::vector<Piece> pieces(ahead);
        bool whole = true;
        RunInOrder(
            m_units.size(), m_threads, ahead,
            [&](size_t unit, unsigned worker) { make(m_units[unit], *m_workers[worker], pieces[unit % ahead]); },
            [&](size_t unit) { return whole = !m_run.cancelled() && take(m_units[unit], pieces[unit % ahead]); });
        if (!whole || m_run.cancelled()) return m_run.failure();
        return m_changed ? m_zip.commit() : m_run.outcome();
    }

private:
    struct Worker {
        explicit Worker(Recrypting& job)
            : reader(job.m_zip.old()), passwords(job.m_run, reader), cipher(job.m_encryption) {}
        ZipReader reader;
        ZipPasswords passwords;
        ZipEntryCipher cipher;
        ZipNames names;
    };
    // Kept entries go over unchanged through NewZip::keep(), Made ones get a new header, and
    // Damaged ends the run, also when writing failed or the user cancelled.
    enum class Fate : uint8_t { Kept, Made, Damaged };
    struct Item {
        Fate fate = Fate::Kept;
        ZipRecord record;
        size_t from = 0, to = 0;  // in the piece's bytes
    };
    struct Piece {
        std::string bytes;
        std::vector<Item> items;
    };
    struct Unit {
        uint32_t from, to;
        bool large;
    };
    using Out = std::function<bool(std::string_view)>;

    // Splits the entries into units and adds up the work. When nothing is to be decrypted, a
    // single encrypted entry ends the run here, before m_zip.begin().
    bool plan() {
        uint64_t together = 0;
        for (uint32_t index = 0; index < m_zip.oldCount(); ++index) {
            const ZipEntry entry = m_zip.oldEntry(index);
            if (!m_decrypts && entry.encrypted()) {
                const std::string path(m_names.path(entry));
                m_run.failed(path, FormatText(Str::EntryAlreadyEncrypted, path));
                return false;
            }
            const bool large = std::max(entry.packedSize, entry.size) > ZipReader::Small;
            // The sum is tested before the entry is added, so a unit may exceed pieceSize by its
            // last entry: at 1048575 bytes one more still joins, at 1048576 none does. The index
            // test allows at most 64 entries, and a large entry stays alone.
            const bool joins = !m_units.empty() && !m_units.back().large && !large && together < pieceSize &&
                               index - m_units.back().from < mostTogether;
            if (joins)
                m_units.back().to = index + 1;
            else
                m_units.push_back({index, index + 1, large});
            together = (joins ? together : 0) + entry.packedSize;
            m_bytes += m_zip.oldLength(index);
            m_wanted += concerns(entry);
        }
        return true;
    }

    bool getsEncrypted(const ZipEntry& entry) const {
        return m_encrypts && (m_encryption.folders || !entry.isFolder());
    }
    // An encrypted folder concerns us even when folders are to be left out of the new encryption:
    // getsEncrypted() is false for it, so it only loses its old cipher and tell() reports it as
    // decrypted.
    bool concerns(const ZipEntry& entry) const { return entry.encrypted() || getsEncrypted(entry); }

    void make(const Unit& unit, Worker& worker, Piece& piece) {
        piece.bytes.clear();
        // Clears what the former unit of this piece left. For a large unit nothing else happens
        // here; take() fills in its single item.
        piece.items.assign(unit.to - unit.from, {});
        for (uint32_t index = unit.from; index < unit.to && !unit.large && !m_run.cancelled(); ++index) {
            Item& item = piece.items[index - unit.from];
            item.from = piece.bytes.size();
            item.fate = recode(index, worker, item.record, [&](std::string_view made) {
                piece.bytes += made;
                return true;
            });
            item.to = piece.bytes.size();
        }
    }

    bool take(const Unit& unit, Piece& piece) {
        for (uint32_t index = unit.from; index < unit.to; ++index) {
            Item& item = piece.items[index - unit.from];
            // Has to be read before recode(), which writes a large entry at once. Workers build
            // their entries without knowing this position, so headerAt is filled in only here.
            const uint64_t at = m_zip.out().position();
            if (unit.large)
                item.fate = recode(index, *m_workers.back(), item.record,
                                   [&](std::string_view made) { return m_zip.out().write(made); });
            if (item.fate == Fate::Damaged) return false;
            if (item.fate == Fate::Kept) {
                if (!m_zip.keep(index)) return false;
                continue;
            }
            if (!m_zip.out().write(std::string_view(piece.bytes).substr(item.from, item.to - item.from))) return false;
            item.record.headerAt = at;
            m_zip.add(item.record);
            m_changed = true;
            tell(m_zip.oldEntry(index));
        }
        return true;
    }

    void tell(const ZipEntry& entry) {
        m_run.done({getsEncrypted(entry) ? "Encrypted   " : "Decrypted   ", m_names.path(entry)},
                   entry.isFolder() ? EngineRun::Kind::Folder : EngineRun::Kind::File, entry.size);
    }

    // Gives the entry's new header and data to `out`.
    Fate recode(uint32_t index, Worker& worker, ZipRecord& record, const Out& out) {
        const ZipEntry entry = m_zip.oldEntry(index);
        const std::string path(worker.names.path(entry));
        if (!concerns(entry)) return Fate::Kept;
        m_run.item(path);
        NewZip::LocalHeader local;
        if (!m_zip.readLocal(index, local)) return damaged(path, ZipState::Cut, entry);
        record = ZipRecordOf(entry, m_zip.oldRecord(index));
        record.localExtra = withoutCipher(WithoutField(local.extra, ZipField::Zip64));
        // The header can state sizes and CRC itself, so the descriptor goes. Its flag can come
        // back only through cipher->begin(), and then the end of this method writes a descriptor
        // after all.
        record.flags &= static_cast<uint16_t>(~(ZipFlagDescriptor | ZipFlagEncrypted | ZipFlagStrong));
        ZipReader::Data data{local.dataAt, entry.packedSize};
        if (entry.encrypted()) {
            const ZipState state = open(index, worker, entry, path, record.crc);
            if (state == ZipState::Stopped && !m_run.cancelled()) {  // the user left it out
                if (!m_encrypts) return Fate::Kept;
                // A new password for the others would leave an archive that has two.
                m_run.abort(path, "この項目を開けないため、書庫のパスワードは変更していません。");
                return Fate::Damaged;
            }
            if (state != ZipState::Good) return damaged(path, state, entry);
            record.size = worker.reader.sizeRead();
            if (worker.reader.locate(entry, entry.headerAt + m_zip.oldLength(index), data) != ZipState::Good)
                return damaged(path, ZipState::Cut, entry);
            // The size without the additions of the old cipher; those of the new one are added
            // further down.
            record.packedSize = data.size;
            record.method = entry.method;
            record.centralExtra = withoutCipher(record.centralExtra);
        } else if (m_encryption.strength) {  // AES leaves no CRC, so damaged data would pass for sound from now on
            uint32_t crc = 0;
            const ZipState state = open(index, worker, entry, path, crc);
            // Data of an unknown method can't be checked, so such an entry is still encrypted,
            // with the size from its header.
            if (state != ZipState::Good && state != ZipState::UnknownMethod) return damaged(path, state, entry);
            if (state == ZipState::Good) record.size = worker.reader.sizeRead();
        }
        // Must follow the removals above, since they may have emptied an extra block.
        for (std::string* extra : {&record.localExtra, &record.centralExtra}) AddUnicodeName(*extra, record);
        // Readers without AES skip an entry that still asks for the version of its former encryption.
        const bool isLong = std::max(record.size, record.packedSize) >= UINT32_MAX;
        record.neededBy = ZipVersionNeeded(record.method, isLong, entry.isFolder());
        ZipEntryCipher* cipher = getsEncrypted(entry) ? &worker.cipher : nullptr;
        const std::string head = cipher ? cipher->begin(record) : std::string();
        if (cipher && head.empty()) return damaged(path, ZipState::Stopped, entry);
        // The local header states the size with the cipher's own bytes, so this precedes
        // AppendLocalHeader(). copy() goes by data.size and is not affected.
        if (cipher) record.packedSize += cipher->overhead();
        std::string start;
        AppendLocalHeader(start, record);
        if (!out(start + head) || !copy(data, worker.reader, cipher, out)) return damaged(path, ZipState::Cut, entry);
        std::string end = cipher ? cipher->end() : std::string();
        if (record.sizesFollow()) AppendDescriptor(end, record);
        return out(end) ? Fate::Made : Fate::Damaged;
    }

    // Works through the packed bytes in parts of at most 1 MiB, each deciphered before it is
    // encrypted in the same buffer. An empty entry gives true without any read; after a cancel,
    // bytes are left over and the result is false.
    bool copy(ZipReader::Data data, ZipReader& reader, ZipEntryCipher* cipher, const Out& out) {
        std::string room(std::min<uint64_t>(data.size, pieceSize), 0);
        while (data.size > 0 && !m_run.cancelled()) {
            const size_t size = std::min<uint64_t>(data.size, room.size());
            if (!ReadAt(m_zip.old().file(), data.at, room.data(), size)) return false;
            if (data.encrypted) reader.decipher(room.data(), size);
            if (cipher) cipher->encrypt(room.data(), size);
            if (!out({room.data(), size})) return false;
            data.at += size;
            data.size -= size;
            m_run.advance(size);
        }
        return data.size == 0;
    }

    // Reads the whole entry: proves its data and password, and gives the CRC that AES entries do not have.
    ZipState open(uint32_t index, Worker& worker, const ZipEntry& entry, const std::string& path, uint32_t& crc) {
        const uint64_t end = entry.headerAt + m_zip.oldLength(index);
        // The same test as in plan(), so only the entries that take() handles, one at a time, are
        // streamed with m_threads threads.
        const bool large = std::max(entry.packedSize, entry.size) > ZipReader::Small;
        return worker.passwords.read(entry, path, [&] {
            // Starts the sum anew in each call, so that another try could not continue the CRC of
            // a former one.
            crc = 0;
            if (large) {
                const auto take = [&](std::string_view contents) {
                    crc = Crc32(crc, contents);
                    return !m_run.cancelledLately();
                };
                return worker.reader.stream(entry, end, take, m_threads);
            }
            std::string_view contents;
            const ZipState state = worker.reader.contents(entry, end, contents);
            crc = Crc32(0, contents);
            return state;
        });
    }

    Fate damaged(const std::string& path, ZipState state, const ZipEntry& entry) {
        if (!m_run.cancelled()) m_run.abort(path, ZipStateText(state, entry));
        return Fate::Damaged;
    }

    static std::string withoutCipher(std::string_view extra) {
        return WithoutField(WithoutField(extra, ZipField::Aes), ZipField::StrongEncryption);
    }

    EngineRun& m_run;
    NewZip m_zip;
    const bool m_decrypts, m_encrypts;
    const ZipEncryption m_encryption;
    const unsigned m_threads;
    // For plan() and tell(). recode() uses the names of its worker, as several workers may run at
    // once.
    ZipNames m_names;
    std::vector<Unit> m_units;
    std::vector<std::unique_ptr<Worker>> m_workers;  // the last one serves the large entries
    uint64_t m_bytes = 0;
    uint32_t m_wanted = 0;
    bool m_changed = false;
};

}  // namespace

// With a new password, encrypted entries are opened and then encrypted again with it. Without one,
// the command's password is the one to set, and plan() refuses an archive that already has
// encrypted entries.
int EncryptZip(EngineRun& run) {
    ZipEncryption encryption;
    encryption.strength = ZipStrengthOf(run);
    encryption.password = run.command.newPassword.value_or(run.command.password.value_or(""));
    encryption.folders = !GetProfileInt({"Zip32", "NotEncryptDirs"});
    if (!encryption.wanted()) {
        run.failed(run.command.archive, "パスワードが必要です。");
        return ArcPasswordWrong;
    }
    if (RefuseLongPassword(run, encryption)) return ArcFailed;
    return Recrypting(run, run.command.newPassword.has_value(), encryption).all();
}

int DecryptZip(EngineRun& run) {
    // Relies on wanted() being false for an empty ZipEncryption: recode() then leaves out the new
    // cipher.
    return Recrypting(run, true, {}).all();
}
