#include "engine/formats/lzh/new_archive.h"

#include <fcntl.h>

#include <algorithm>

#include "common/archives/crc16.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/lzh/pack_files.h"
#include "engine/frontend/new_archive_file.h"

namespace {

std::string_view idOf(LzhMethod method) {
    switch (method) {
        case LzhMethod::Lh5:
            return "-lh5-";
        case LzhMethod::Lh6:
            return "-lh6-";
        case LzhMethod::Lh7:
            return "-lh7-";
        default:
            return "-lh0-";
    }
}

class Writer {
public:
    Writer(EngineRun& run, const LzhArchive* old, const std::vector<LzhMember>& members)
        : run(run),
          old(old),
          members(members),
          file(run),
          changes(run.command.letter == 'd' || run.command.letter == 'n') {
        const std::string method = run.value("-mm=").value_or("lh5");
        packing = method == "lh0"   ? LzhMethod::Stored
                  : method == "lh6" ? LzhMethod::Lh6
                  : method == "lh7" ? LzhMethod::Lh7
                                    : LzhMethod::Lh5;
        stored = StoredPatterns(run);
        level = static_cast<uint8_t>(std::clamp<int64_t>(run.number("-h=", 2), 0, 3));
    }

    int all() {
        if (!file.open()) return ArcFailed;
        if (old && old->begin() && !file.copy(old->file(), 0, old->begin())) return run.outcome();
        std::vector<LzhSource> sources;
        uint64_t bytes = 0;
        for (size_t i = 0; i < members.size(); ++i) {
            const NewItem* item = members[i].fresh;
            if (!item) bytes += members[i].old->end() - members[i].old->at;
            if (!item || item->isFolder || item->source.empty()) continue;
            places.push_back(i);
            sources.push_back({item->source, item->size, methodFor(*item)});
            bytes += item->size;
        }
        run.start(bytes, static_cast<uint32_t>(sources.size()));
        PackLzhFiles(run, sources, [&](LzhPiece&& piece) { return take(sources[piece.source], std::move(piece)); });
        if (run.cancelled() || !writeUpTo(members.size())) {
            run.log("\naborted.");
            return run.outcome();
        }
        if (kept == 0) return finishEmpty();
        if (!changes) return run.outcome();
        if (!file.write(std::string_view("\0", 1)) || !file.clearSignature()) return run.outcome();
        return file.commit(newest);
    }

private:
    LzhMethod methodFor(const NewItem& item) const {
        return MatchAnyPattern(LastPart(item.path), stored) ? LzhMethod::Stored : packing;
    }

    // Members that need no packing, up to this one.
    bool writeUpTo(size_t end) {
        for (; next < end; ++next) {
            const LzhMember& member = members[next];
            bool written;
            if (member.fresh) {
                written = file.write(MakeLzhHeader(headerOf(*member.fresh, LzhMethod::Stored)));
                added(*member.fresh, 0);
            } else {
                written = keep(member);
            }
            if (!written) return false;
        }
        return true;
    }

    bool keep(const LzhMember& member) {
        const LzhHeader& header = *member.old;
        ++kept;
        newest = std::max(newest, member.changed ? member.changed->writeTime : header.writeTime);
        if (!member.changed) return file.copy(old->file(), header.at, header.end());
        changes = true;
        return file.write(MakeLzhHeader(*member.changed)) && file.copy(old->file(), header.dataAt, header.end());
    }

    LzhHeader headerOf(const NewItem& item, LzhMethod method) const {
        constexpr uint32_t hasUnixMode = 0x8000;
        LzhHeader header;
        header.method = item.isFolder ? "-lhd-" : idOf(method);
        header.path = item.path + (item.isFolder ? "/" : "");
        header.size = item.isFolder ? 0 : item.size;
        header.level = level;
        header.attributes = item.attributes & 0x37;
        header.mode = item.attributes & hasUnixMode ? item.attributes >> 16 : 0;
        header.writeTime = item.writeTime;
        header.createTime = item.createTime == NoTime ? item.writeTime : item.createTime;
        header.readTime = item.writeTime;
        return header;
    }

    void added(const NewItem& item, uint64_t packed) {
        ++kept;
        changes = true;
        newest = std::max(newest, item.writeTime);
        const double share = item.size ? static_cast<double>(packed) * 100 / static_cast<double>(item.size) : 0;
        const std::string percent = std::to_string(static_cast<int>(std::min(share, 100.0)));
        run.done({"Frozen  => " + std::string(3 - percent.size(), ' ') + percent + "%  ", item.path,
                  item.isFolder ? "/" : ""},
                 item.isFolder ? EngineRun::Kind::Folder : EngineRun::Kind::File, item.size);
    }

    bool take(const LzhSource& source, LzhPiece&& piece) {
        const size_t place = places[piece.source];
        const NewItem& item = *members[place].fresh;
        if (piece.isFirst) {
            if (!writeUpTo(place)) return false;
            run.item(item.path);
            header = headerOf(item, source.method);
            headerAt = file.position();
            failed = false;
            bits = {};
        }
        if (failed) return true;
        if (piece.trouble) return giveUp(place, source.path, piece.trouble);
        header.crc = JoinCrc16(header.crc, piece.crc, piece.length);
        if (piece.isFirst && piece.isLast) return writeWhole(place, std::move(piece));
        if (piece.isFirst && !file.write(MakeLzhHeader(header))) return false;
        if (piece.isFirst) dataAt = file.position();
        if (source.method == LzhMethod::Stored) {
            if (!file.write(piece.plain)) return false;
        } else {
            bits.append(piece.bits);
            if (!file.write(piece.isLast ? bits.finish() : bits.takeBytes())) return false;
        }
        return !piece.isLast || finishLarge(place, source);
    }

    bool writeWhole(size_t place, LzhPiece&& piece) {
        std::string data = piece.bits.finish();
        if (data.empty() || data.size() >= piece.length) {  // packing does not pay
            data = std::move(piece.plain);
            header.method = idOf(LzhMethod::Stored);
        }
        header.packedSize = data.size();
        ++next;
        added(*members[place].fresh, data.size());
        return file.write(MakeLzhHeader(header) + data);
    }

    bool finishLarge(size_t place, const LzhSource& source) {
        header.packedSize = file.position() - dataAt;
        if (header.packedSize >= header.size && source.method != LzhMethod::Stored) {
            std::error_code reason;
            if (!store(source, reason)) return reason ? giveUp(place, source.path, reason) : false;
        }
        ++next;
        added(*members[place].fresh, header.packedSize);
        return file.writeAt(headerAt, MakeLzhHeader(header));
    }

    // Packing did not pay: the file goes in as it is.
    bool store(const LzhSource& source, std::error_code& reason) {
        if (!file.rewind(dataAt)) return false;
        const Descriptor plain(open(source.path.c_str(), O_RDONLY | O_CLOEXEC));
        std::string room(1 << 20, '\0');
        header.crc = 0;
        for (uint64_t at = 0; at < header.size; at += room.size()) {
            room.resize(std::min<uint64_t>(room.size(), header.size - at));
            if (!plain || !ReadAt(plain.get(), at, room.data(), room.size())) {
                reason = std::make_error_code(std::errc::io_error);
                return false;
            }
            header.crc = Crc16(header.crc, room);
            if (run.cancelled() || !file.write(room)) return false;
        }
        header.method = idOf(LzhMethod::Stored);
        header.packedSize = header.size;
        return true;
    }

    // Nothing of the file stays, and what it was to replace does.
    bool giveUp(size_t place, const std::string& source, const std::error_code& reason) {
        run.failed(source, SystemErrorText(reason));
        failed = true;
        ++next;
        if (file.position() != headerAt && !file.rewind(headerAt)) return false;
        return !members[place].old || keep(members[place]);
    }

    int finishEmpty() {
        if (!old) return run.outcome();  // no source could be read
        run.log("\nDeleted '" + run.command.archive + "'");
        return file.removeOld();
    }

    EngineRun& run;
    const LzhArchive* const old;
    const std::vector<LzhMember>& members;
    NewArchiveFile file;
    LzhMethod packing;
    std::string stored;  // patterns of names
    uint8_t level;
    std::vector<size_t> places;  // of the sources in `members`
    size_t next = 0, kept = 0;
    bool changes;  // else the old archive stays
    FileTime newest = NoTime;

    // The member that is being packed.
    LzhHeader header;
    LzhBitString bits;
    uint64_t headerAt = 0, dataAt = 0;
    bool failed = false;
};

}  // namespace

int WriteLzh(EngineRun& run, const LzhArchive* old, const std::vector<LzhMember>& members) {
    return Writer(run, old, members).all();
}
