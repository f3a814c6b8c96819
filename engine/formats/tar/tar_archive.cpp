#include "engine/formats/tar/tar_archive.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/tar/tar_header.h"

namespace {

// The archive's bytes; reading them moves the progress.
class PackedBytes : public ByteSource {
public:
    PackedBytes(EngineRun& run, std::shared_ptr<const Descriptor> file, uint64_t size)
        : run(run), file(std::move(file)), part(this->file->get(), 0, size) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        if (run.cancelled()) return -1;
        const ptrdiff_t got = part.read(buffer, room);
        if (got > 0) run.advance(static_cast<uint64_t>(got));
        return got;
    }
    std::string trouble() const override { return part.trouble(); }

private:
    EngineRun& run;
    std::shared_ptr<const Descriptor> file;
    FilePart part;
};

// Few packed bytes may give gigabytes, so the user's wish to stop is asked for at each piece of them.
class StoppableSource : public ByteSource {
public:
    StoppableSource(EngineRun& run, std::unique_ptr<ByteSource> source) : run(run), source(std::move(source)) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        run.advance(0);
        return run.cancelled() ? -1 : source->read(buffer, room);
    }
    std::string trouble() const override { return source->trouble(); }
    bool isWholeSoFar() const override { return source->isWholeSoFar(); }

private:
    EngineRun& run;
    std::unique_ptr<ByteSource> source;
};

TarArchiveKind kindOf(const EngineRun& run) {
    const ArcFile& file = run.file();
    const TarArchiveKind kind = file.type == ArchiveTypeCode::Tar ? file.tarKind : run.command.tarKind;
    return kind == TarArchiveKind::Unknown || kind == TarArchiveKind::Undetected ? TarArchiveKind::Tar : kind;
}

}  // namespace

std::optional<StreamCoding> StreamCodingOf(TarArchiveKind kind) {
    switch (kind) {
        case TarArchiveKind::Gz:
        case TarArchiveKind::TarGz:
            return StreamCoding::Gzip;
        case TarArchiveKind::Bz2:
        case TarArchiveKind::TarBz2:
            return StreamCoding::Bzip2;
        case TarArchiveKind::Xz:
        case TarArchiveKind::TarXz:
            return StreamCoding::Xz;
        case TarArchiveKind::Lzma:
        case TarArchiveKind::TarLzma:
            return StreamCoding::Lzma;
        case TarArchiveKind::Zst:
        case TarArchiveKind::TarZst:
            return StreamCoding::Zstd;
        case TarArchiveKind::Z:
        case TarArchiveKind::TarZ:
            return StreamCoding::Compress;
        default:
            return std::nullopt;
    }
}

TarArchive::TarArchive(EngineRun& run)
    : run(run),
      what(kindOf(run)),
      single(isSingleStream(what) ||
             (what != TarArchiveKind::Tar && !GetProfileInt({"Tar32", "ExtractTarInOneStep"}))) {}

bool TarArchive::open(bool keep) {
    const std::string& path = run.command.archive;
    const KnownTar known = FindKnownTar(run.file());
    if (known.decoded && !single) {
        total = known.decodedSize;
        bytes = std::make_unique<TarFileStream>(known.decoded, total);
        return true;
    }
    const auto file = std::make_shared<const Descriptor>(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!*file || fstat(file->get(), &status) != 0) {
        run.failed(path, SystemErrorText({errno, std::generic_category()}));
        return false;
    }
    total = static_cast<uint64_t>(status.st_size);
    std::optional<StreamCoding> coding = StreamCodingOf(what);
    if (!coding) {
        constexpr uint64_t typeAt = 156;
        char type = 0;
        isLaterVolume = ReadAt(file->get(), typeAt, &type, 1) && type == TarVolumeGoesOn;
        bytes = std::make_unique<TarFileStream>(file, total);
        return true;
    }
    char mark[2] = {};
    if (coding == StreamCoding::Compress && ReadAt(file->get(), 0, mark, 2) && mark[1] == '\x1E') {
        coding = StreamCoding::Pack;
    }
    isPacked = true;
    packed = std::make_unique<PackedBytes>(run, file, total);
    std::unique_ptr<ByteSource> source = std::make_unique<StoppableSource>(
        run, MakeDecoder(*coding, *packed, WorkerCount(GetProfileInt({"Tar32", "CpuThread"}))));
    decoder = source.get();
    if (keep && !single && !run.has("--once")) {
        auto copying = std::make_unique<CopyingSource>(std::move(source));
        copy = copying.get();
        source = std::move(copying);
    }
    bytes = std::make_unique<TarDecodedStream>(std::move(source));
    return true;
}

void TarArchive::tellProgress() {
    if (isPacked) return;
    run.advance(bytes->position() - told);
    told = bytes->position();
}

bool TarArchive::finish() {
    while (isPacked && !run.cancelled() && !bytes->some(UINT64_MAX).empty()) {
    }
    if (bytes->failed() || run.cancelled()) return false;
    if (copy && copy->copy()) {
        KnownTar known = FindKnownTar(run.file());
        known.decoded = copy->copy();
        known.decodedSize = copy->size();
        RememberTar(run.file(), known);
    }
    return true;
}

std::string TarArchive::trouble(bool endsEarly) const {
    const std::string reason = decoder ? decoder->trouble() : bytes->trouble();
    if (!reason.empty()) return reason;
    if (!endsEarly && !isLaterVolume) return GetText(Str::ArchiveIsBroken);
    const std::string text = GetText(Str::DataMissingAtEndOrVolume);  // a paragraph of a log
    const size_t begin = text.find_first_not_of("\r\n");
    return text.substr(begin, text.find_last_not_of("\r\n") + 1 - begin);
}
