/*
 * Cuts each source into pieces of at most 1 MiB, packs them on several threads and hands them to
 * `take` in their old order. The places are laid out first, source by source; threads then fill a
 * ring of slots, each thread with its own Worker, and the ordered step empties them. A piece that
 * could not be read carries its error in `trouble` and still goes to `take`.
 */
#include "engine/formats/lzh/pack_files.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "common/archives/crc16.h"
#include "common/base/descriptor.h"
#include "common/process/parallel.h"
#include "engine/codecs/file_part.h"
#include "engine/codecs/in_order.h"
#include "engine/formats/lzh/encoder.h"
#include "engine/frontend/read_source.h"

namespace {

constexpr uint64_t pieceSize = 1 << 20;
constexpr size_t ahead = 4;  // pieces for each thread that may wait for an earlier one

struct Place {
    size_t source;
    uint64_t at;
};

// One for each thread.
class Worker {
public:
    LzhPiece make(EngineRun& run, const LzhSource& source, const Place& place) {
        LzhPiece piece;
        piece.source = place.source;
        piece.isFirst = place.at == 0;
        piece.length = std::min(pieceSize, source.size - place.at);
        piece.isLast = place.at + piece.length == source.size;
        // The encoder gets up to 64 KiB from before the piece, so that matches can reach back over
        // the cut. The piece at 1 MiB is thus read from 960 KiB on.
        const uint64_t before = source.method == LzhMethod::Stored ? 0 : std::min<uint64_t>(place.at, 1 << 16);
        std::string bytes(before + piece.length, '\0');
        const Descriptor file(open(source.path.c_str(), O_RDONLY | O_CLOEXEC));
        char first = 0;  // a large file would be fetched anew for each piece
        if (file && source.size <= pieceSize) ReadSource(run, file.get(), 0, &first, 1);
        errno = 0;
        if (!file || !ReadAt(file.get(), place.at - before, bytes.data(), bytes.size())) {
            piece.trouble = {errno ? errno : EIO, std::generic_category()};  // EIO: it has become shorter
            return piece;
        }
        if (piece.isFirst && piece.isLast) piece.isChanged = GoesOnAt(file.get(), source.size);
        const std::string_view own = std::string_view(bytes).substr(before);
        piece.crc = Crc16(0, own);
        if (source.method != LzhMethod::Stored)
            encoder(source.method).pack(std::string_view(bytes).substr(0, before), own, piece.bits);
        // There is no history in either case, as a small file's only piece is at 0. The move comes
        // last because `own` looks into `bytes`.
        if (source.method == LzhMethod::Stored || source.size <= pieceSize) piece.plain = std::move(bytes);
        return piece;
    }

private:
    LzhEncoder& encoder(LzhMethod method) {
        if (!m_packer)
            m_packer = std::make_unique<LzhEncoder>(method == LzhMethod::Lh7 ? 16 : method == LzhMethod::Lh6 ? 15 : 13);
        return *m_packer;
    }
    std::unique_ptr<LzhEncoder> m_packer;  // all files of a run have the same method, or are stored
};

}  // namespace

void PackLzhFiles(EngineRun& run, const std::vector<LzhSource>& sources, const std::function<bool(LzhPiece&&)>& take) {
    std::vector<Place> places;
    for (size_t source = 0; source < sources.size(); ++source) {
        uint64_t at = 0;
        // The body runs before the test so that an empty file gets its one piece. 2.5 MiB give
        // places at 0, 1 and 2 MiB, exactly 1 MiB only the one at 0.
        do places.push_back({source, at});
        while ((at += pieceSize) < sources[source].size);
    }
    const unsigned threads = WorkerCount();
    std::vector<Worker> workers(threads);
    std::vector<LzhPiece> pieces(threads * ahead);
    RunInOrder(
        places.size(), threads, pieces.size(),
        [&](size_t place, unsigned worker) {
            // With 8 threads there are 32 slots, and place 35 reuses that of place 3, so work must
            // not run further ahead of `take` than the ring is long.
            LzhPiece& piece = pieces[place % pieces.size()];
            piece = {};
            if (run.cancelled()) return;
            piece = workers[worker].make(run, sources[places[place].source], places[place]);
            run.advance(piece.length);
        },
        [&](size_t place) {
            // Workers leave blank pieces once the run is cancelled; these must not reach `take`.
            if (run.cancelled()) return false;
            LzhPiece& piece = pieces[place % pieces.size()];
            const LzhSource& source = sources[piece.source];
            // Other threads may have read earlier pieces later than the last one, but by now all are there.
            if (piece.isLast && !piece.isFirst) piece.isChanged = IsChanged(source.path, source.size, source.writeTime);
            return take(std::move(piece));
        });
}
