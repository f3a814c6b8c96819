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
    Recrypting(EngineRun& run, bool decrypts, ZipEncryption encryption)
        : run(run),
          zip(run),
          decrypts(decrypts),
          encrypts(encryption.wanted()),
          encryption(std::move(encryption)),
          threads(WorkerCount(GetProfileInt({"Zip32", "CpuThread"}))) {}

    int all() {
        if (!zip.open()) return ArcFailed;
        if (!plan()) return ArcFailed;
        if (wanted == 0) return ArcNothingToDo;
        run.log((encrypts ? "Encrypting archive : " : "Decrypting archive : ") + run.command.archive + "\n");
        run.start(bytes, wanted);
        run.status(GetText(encrypts ? Str::ConvertingToEncryptedZip : Str::RemovingEncryption), true);
        if (!zip.begin()) return ArcFailed;
        for (unsigned i = 0; i < threads + 1; ++i) workers.push_back(std::make_unique<Worker>(*this));
        const size_t ahead = 3 * threads;
        std::vector<Piece> pieces(ahead);
        bool whole = true;
        RunInOrder(
            units.size(), threads, ahead,
            [&](size_t unit, unsigned worker) { make(units[unit], *workers[worker], pieces[unit % ahead]); },
            [&](size_t unit) { return whole = !run.cancelled() && take(units[unit], pieces[unit % ahead]); });
        if (!whole || run.cancelled()) return run.failure();
        return changed ? zip.commit() : run.outcome();
    }

private:
    struct Worker {
        explicit Worker(Recrypting& job) : reader(job.zip.old()), passwords(job.run, reader), cipher(job.encryption) {}
        ZipReader reader;
        ZipPasswords passwords;
        ZipEntryCipher cipher;
        ZipNames names;
    };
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

    bool plan() {
        uint64_t together = 0;
        for (uint32_t index = 0; index < zip.oldCount(); ++index) {
            const ZipEntry entry = zip.oldEntry(index);
            if (!decrypts && entry.encrypted()) {
                const std::string path(names.path(entry));
                run.failed(path, FormatText(Str::EntryAlreadyEncrypted, path));
                return false;
            }
            const bool large = std::max(entry.packedSize, entry.size) > ZipReader::Small;
            const bool joins = !units.empty() && !units.back().large && !large && together < pieceSize &&
                               index - units.back().from < mostTogether;
            if (joins)
                units.back().to = index + 1;
            else
                units.push_back({index, index + 1, large});
            together = (joins ? together : 0) + entry.packedSize;
            bytes += zip.oldLength(index);
            wanted += concerns(entry);
        }
        return true;
    }

    bool getsEncrypted(const ZipEntry& entry) const { return encrypts && (encryption.folders || !entry.isFolder()); }
    bool concerns(const ZipEntry& entry) const { return entry.encrypted() || getsEncrypted(entry); }

    void make(const Unit& unit, Worker& worker, Piece& piece) {
        piece.bytes.clear();
        piece.items.assign(unit.to - unit.from, {});
        for (uint32_t index = unit.from; index < unit.to && !unit.large && !run.cancelled(); ++index) {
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
            const uint64_t at = zip.out().position();
            if (unit.large)
                item.fate = recode(index, *workers.back(), item.record,
                                   [&](std::string_view made) { return zip.out().write(made); });
            if (item.fate == Fate::Damaged) return false;
            if (item.fate == Fate::Kept) {
                if (!zip.keep(index)) return false;
                continue;
            }
            if (!zip.out().write(std::string_view(piece.bytes).substr(item.from, item.to - item.from))) return false;
            item.record.headerAt = at;
            zip.add(item.record);
            changed = true;
            tell(zip.oldEntry(index));
        }
        return true;
    }

    void tell(const ZipEntry& entry) {
        run.done({getsEncrypted(entry) ? "Encrypted   " : "Decrypted   ", names.path(entry)},
                 entry.isFolder() ? EngineRun::Kind::Folder : EngineRun::Kind::File, entry.size);
    }

    // Gives the entry's new header and data to `out`.
    Fate recode(uint32_t index, Worker& worker, ZipRecord& record, const Out& out) {
        const ZipEntry entry = zip.oldEntry(index);
        const std::string path(worker.names.path(entry));
        if (!concerns(entry)) return Fate::Kept;
        run.item(path);
        NewZip::LocalHeader local;
        if (!zip.readLocal(index, local)) return damaged(path, ZipState::Cut, entry);
        record = ZipRecordOf(entry, zip.oldRecord(index));
        record.localExtra = withoutCipher(WithoutField(local.extra, ZipField::Zip64));
        record.flags &= static_cast<uint16_t>(~(ZipFlagDescriptor | ZipFlagEncrypted | ZipFlagStrong));
        ZipReader::Data data{local.dataAt, entry.packedSize};
        if (entry.encrypted()) {
            const ZipState state = open(index, worker, entry, path, record.crc);
            // The user left it out. With a new password, that would leave an archive that has two.
            if (state == ZipState::Stopped && !run.cancelled() && !encrypts) return Fate::Kept;
            if (state != ZipState::Good) return damaged(path, state, entry);
            if (worker.reader.locate(entry, entry.headerAt + zip.oldLength(index), data) != ZipState::Good)
                return damaged(path, ZipState::Cut, entry);
            record.packedSize = data.size;
            record.method = entry.method;
            record.centralExtra = withoutCipher(record.centralExtra);
        }
        // Readers without AES skip an entry that still asks for the version of its former encryption.
        const bool isLong = std::max(record.size, record.packedSize) >= UINT32_MAX;
        record.neededBy = ZipVersionNeeded(record.method, isLong, entry.isFolder());
        ZipEntryCipher* cipher = getsEncrypted(entry) ? &worker.cipher : nullptr;
        const std::string head = cipher ? cipher->begin(record) : std::string();
        if (cipher && head.empty()) return damaged(path, ZipState::Stopped, entry);
        if (cipher) record.packedSize += cipher->overhead();
        std::string start;
        AppendLocalHeader(start, record);
        if (!out(start + head) || !copy(data, worker.reader, cipher, out)) return damaged(path, ZipState::Cut, entry);
        std::string end = cipher ? cipher->end() : std::string();
        if (record.sizesFollow()) AppendDescriptor(end, record);
        return out(end) ? Fate::Made : Fate::Damaged;
    }

    bool copy(ZipReader::Data data, ZipReader& reader, ZipEntryCipher* cipher, const Out& out) {
        std::string room(std::min<uint64_t>(data.size, pieceSize), 0);
        while (data.size > 0 && !run.cancelled()) {
            const size_t size = std::min<uint64_t>(data.size, room.size());
            if (!ReadAt(zip.old().file(), data.at, room.data(), size)) return false;
            if (data.encrypted) reader.decipher(room.data(), size);
            if (cipher) cipher->encrypt(room.data(), size);
            if (!out({room.data(), size})) return false;
            data.at += size;
            data.size -= size;
            run.advance(size);
        }
        return data.size == 0;
    }

    // Reads the whole entry: proves the password, and gives the CRC that AES entries do not have.
    ZipState open(uint32_t index, Worker& worker, const ZipEntry& entry, const std::string& path, uint32_t& crc) {
        const uint64_t end = entry.headerAt + zip.oldLength(index);
        const bool large = std::max(entry.packedSize, entry.size) > ZipReader::Small;
        return worker.passwords.read(entry, path, [&] {
            crc = 0;
            if (large) {
                return worker.reader.stream(entry, end, [&](std::string_view contents) {
                    crc = Crc32(crc, contents);
                    return !run.cancelled();
                });
            }
            std::string_view contents;
            const ZipState state = worker.reader.contents(entry, end, contents);
            crc = Crc32(0, contents);
            return state;
        });
    }

    Fate damaged(const std::string& path, ZipState state, const ZipEntry& entry) {
        if (!run.cancelled()) run.abort(path, ZipStateText(state, entry));
        return Fate::Damaged;
    }

    static std::string withoutCipher(std::string_view extra) {
        return WithoutField(WithoutField(extra, ZipField::Aes), ZipField::StrongEncryption);
    }

    EngineRun& run;
    NewZip zip;
    const bool decrypts, encrypts;
    const ZipEncryption encryption;
    const unsigned threads;
    ZipNames names;
    std::vector<Unit> units;
    std::vector<std::unique_ptr<Worker>> workers;  // the last one serves the large entries
    uint64_t bytes = 0;
    uint32_t wanted = 0;
    bool changed = false;
};

}  // namespace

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
    return Recrypting(run, true, {}).all();
}
