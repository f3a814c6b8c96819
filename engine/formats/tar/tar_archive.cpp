/*
 * Turns the command's archive into one stream of bytes for a tar reader and judges afterwards
 * whether they were sound. open() picks the source: a decoded copy kept from before, the plain
 * file, or a decoder that draws on PackedBytes, wrapped in StoppableSource and perhaps a copying
 * source. The caller reads entries from stream() and then calls finish(), which reads on to the
 * end. The questions about damage look at the state that reading leaves behind, so they come after
 * it.
 */
#include "engine/formats/tar/tar_archive.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/volumes.h"
#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "engine/codecs/coder_parts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/tar/tar_header.h"
#include "engine/frontend/program_report.h"

namespace {

// The archive's bytes; reading them moves the progress.
class PackedBytes : public ByteSource {
public:
    // The parameter is already moved from when m_part is set, so the descriptor comes from the
    // member, which has to stay declared before m_part.
    PackedBytes(EngineRun& run, std::shared_ptr<const Descriptor> file, uint64_t size)
        : m_run(run), m_file(std::move(file)), m_part(this->m_file->get(), 0, size) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        if (m_run.cancelled()) return -1;
        const ptrdiff_t got = m_part.read(buffer, room);
        if (got > 0) m_run.advance(static_cast<uint64_t>(got));
        return got;
    }
    std::string trouble() const override { return m_part.trouble(); }

private:
    EngineRun& m_run;
    std::shared_ptr<const Descriptor> m_file;
    FilePart m_part;
};

// Few packed bytes may give gigabytes, so the user's wish to stop is asked for at each piece of them.
class StoppableSource : public ByteSource {
public:
    StoppableSource(EngineRun& run, std::unique_ptr<ByteSource> source) : m_run(run), m_source(std::move(source)) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        m_run.advance(0);
        return m_run.cancelled() ? -1 : m_source->read(buffer, room);
    }
    std::string trouble() const override { return m_source->trouble(); }
    bool isWholeSoFar() const override { return m_source->isWholeSoFar(); }

private:
    EngineRun& m_run;
    std::unique_ptr<ByteSource> m_source;
};

// The kind noted with the file wins over the command's. Both undecided kinds become a plain tar,
// so open() reads such a file without a decoder.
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

// Needs m_what set first. For a TarGz with the setting at 0, no switch gives a single file,
// --inside gives a tar, and --unpacked gives a single file even next to --inside.
TarArchive::TarArchive(EngineRun& run)
    : m_run(run),
      m_what(kindOf(run)),
      m_single(
          isSingleStream(m_what) ||
          (m_what != TarArchiveKind::Tar &&
           (run.has("--unpacked") || (!run.has("--inside") && !GetProfileInt({"Tar32", "ExtractTarInOneStep"}))))) {}

bool TarArchive::open(bool keep) {
    const std::string& path = m_run.command.archive;
    const KnownTar known = FindKnownTar(m_run.file());
    if (known.decoded && !m_single) {
        // A kept copy needs no decoder: m_isPacked stays false, and tellProgress() counts decoded
        // bytes against the decoded size.
        m_total = known.decodedSize;
        m_bytes = std::make_unique<TarFileStream>(known.decoded, m_total);
        return true;
    }
    const auto file = std::make_shared<const Descriptor>(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!*file || fstat(file->get(), &status) != 0) {
        m_run.failed(path, SystemErrorText({errno, std::generic_category()}));
        return false;
    }
    m_total = static_cast<uint64_t>(status.st_size);
    std::optional<StreamCoding> coding = StreamCodingOf(m_what);
    if (!coding) {
        // The type of the first header marks a later volume; trouble() uses this to speak of
        // missing data instead of a broken archive.
        constexpr uint64_t typeAt = 156;
        char type = 0;
        m_isLaterVolume = ReadAt(file->get(), typeAt, &type, 1) && type == TarVolumeGoesOn;
        m_bytes = std::make_unique<TarFileStream>(file, m_total);
        return true;
    }
    // Two old Unix formats share the kind Z: compress files begin with 1F 9D, pack files with 1F
    // 1E.
    char mark[2] = {};
    if (coding == StreamCoding::Compress && ReadAt(file->get(), 0, mark, 2) && mark[1] == '\x1E') {
        coding = StreamCoding::Pack;
    }
    m_isPacked = true;
    // Filled with 'x' so that a failed read does not pass for zeros, since m_mayBeFilledUp looks
    // at the text alone. Ten zeros at the end of a large file are enough for that flag, but
    // m_endsInZeros needs the last 512 bytes to be zero.
    std::string last(std::min<uint64_t>(m_total, TarBlockSize), 'x');
    m_endsInZeros = ReadAt(file->get(), m_total - last.size(), last.data(), last.size()) &&
                    last.find_first_not_of('\0') == last.npos;
    m_mayBeFilledUp = last.ends_with('\0');
    m_packed = std::make_unique<PackedBytes>(m_run, file, m_total);
    std::unique_ptr<ByteSource> source = std::make_unique<StoppableSource>(
        m_run, MakeDecoder(*coding, *m_packed, WorkerCount(GetProfileInt({"Tar32", "CpuThread"}))));
    m_decoder = source.get();
    if (keep && !m_single && !m_run.has("--once")) {
        // m_copy and m_decoder are bare pointers into the chain that m_bytes comes to own, so they
        // are good for as long as m_bytes is.
        auto copying = std::make_unique<CopyingSource>(std::move(source));
        m_copy = copying.get();
        source = std::move(copying);
    }
    m_bytes = std::make_unique<TarDecodedStream>(std::move(source));
    return true;
}

// PackedBytes counts for packed archives. Otherwise the step since the last call is told:
// positions 512 and then 2048 give 512 and 1536.
void TarArchive::tellProgress() {
    if (m_isPacked) return;
    m_run.advance(m_bytes->position() - m_told);
    m_told = m_bytes->position();
}

// An early end is known by the decoder's very text, so a decoder has to report EarlyEndText
// unchanged to be told apart from wrong data.
bool TarArchive::isMangled() const {
    const bool hasEnded = m_decoder && m_decoder->trouble() == EarlyEndText;
    return m_isPacked && m_bytes->failed() && !hasEnded && m_packed->trouble().empty() && !isWholeSoFar();
}

bool TarArchive::hasLostTail() const {
    return m_endsInZeros && m_bytes->failed() && !isWholeSoFar();
}

// Zeros that fill up the file are decoded, too, to any length.
bool TarArchive::hasOddLength() const {
    // The position is the full length only after reading to the end: 10240 passes, while 10000
    // leaves 272 bytes over.
    const bool isCompress = m_isPacked && StreamCodingOf(m_what) == StreamCoding::Compress;
    return isCompress && !m_mayBeFilledUp && m_bytes->position() % TarBlockSize != 0;
}

// An empty piece means the end or a failure, so failed() is asked afterwards. A failure still
// passes when the decoder calls the data so far whole.
bool TarArchive::readToEnd() {
    while (m_isPacked && !m_run.cancelled() && !m_bytes->some(UINT64_MAX).empty()) {
    }
    return !m_run.cancelled() && (!m_bytes->failed() || isWholeSoFar()) && !hasOddLength();
}

bool TarArchive::finish(const TarReader& reader) {
    // The result is left unused because finish() is stricter: a failure counts here even when the
    // data before it are whole.
    readToEnd();
    if (m_bytes->failed() || m_run.cancelled() || hasOddLength()) return false;
    // Reached only when decoding went through without failure. It stands before the look at the
    // reader, so a tar with damaged headers is kept as well. The old record is fetched first so
    // that its other fields survive.
    if (m_copy && m_copy->copy()) {
        KnownTar known = FindKnownTar(m_run.file());
        known.decoded = m_copy->copy();
        known.decodedSize = m_copy->size();
        RememberTar(m_run.file(), known);
    }
    if (reader.damaged()) return false;
    // A large one may have been cut into pieces just between two entries.
    return m_what != TarArchiveKind::Tar || !reader.lacksEnd() || !IsCutIntoPieces(m_run.command.archive);
}

// The compress format tells nowhere where its data end, so bytes that fill up the file are read as wrong ones.
bool TarArchive::isOnlyFollowed(const TarReader& reader) const {
    // For compress a failure is forgiven if the packed file itself could be read. Without a
    // decoder m_packed is null and a failure counts.
    const bool isFilledUp = StreamCodingOf(m_what) == StreamCoding::Compress && m_packed && m_packed->trouble().empty();
    return reader.isSoundToEnd() && reader.damaged() && (!m_bytes->failed() || isFilledUp);
}

// The first cause that fits wins: data behind the end, then the reason of the decoder or stream,
// then the general text for a broken archive. The text for missing data is left for an early end
// or a later volume without such a reason.
std::string TarArchive::trouble(const TarReader* reader) const {
    if (reader && isOnlyFollowed(*reader))
        return "書庫の終わりの後ろに、結合された書庫などのデータが続いています。"
               "途中が壊れている可能性もあります。";
    const bool endsEarly = reader && (reader->endsEarly() || reader->lacksEnd());
    const std::string reason = m_decoder ? m_decoder->trouble() : m_bytes->trouble();
    // The failures name only the entry at the damage. What stood behind it has no name any more.
    const bool hasLostMore = endsEarly || (reader && (hasLostTail() || hasOddLength()));
    const std::string loss = hasLostMore ? "\nこの後ろに、ほかにも失われた項目があるかもしれません。"
                             : reader && reader->mayLackEntries() ? std::string("\n") + NamelessLossText
                                                                  : "";
    if (!reason.empty()) return reason + loss;
    if (!endsEarly && !m_isLaterVolume) return GetText(Str::ArchiveIsBroken) + loss;
    const std::string text = GetText(Str::DataMissingAtEndOrVolume);  // a paragraph of a log
    const size_t begin = text.find_first_not_of("\r\n");
    return text.substr(begin, text.find_last_not_of("\r\n") + 1 - begin);
}
