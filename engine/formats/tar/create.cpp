/*
 * Creates a tar archive, plain or compressed, or compresses a single file without tar around it.
 * CreateTar settles the kind, and Job::all plans the items, opens the new file and calls packTree
 * or packFile. Contents go from read() through a TarWriter, an encoder or both into ArchiveSink,
 * which writes them to disk. The new file is committed only after packing went well, with the
 * newest write time that was met on the way.
 */
#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <optional>

#include "common/base/last_error.h"
#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/formats/tar/tar_header.h"
#include "engine/formats/tar/tar_sources.h"
#include "engine/frontend/new_archive_file.h"
#include "engine/frontend/read_source.h"

namespace {

constexpr size_t pieceSize = 1024 * 1024;

// The new archive's bytes on their way to disk. An encoder may write long after it got its last byte, so the user's
// wish to stop is asked for here, too.
class ArchiveSink : public ByteSink {
public:
    ArchiveSink(EngineRun& run, NewArchiveFile& file) : m_run(run), m_file(file) {}
    bool write(std::string_view bytes) override { return !m_run.cancelledLately() && m_file.write(bytes); }

private:
    EngineRun& m_run;
    NewArchiveFile& m_file;
};

class Job {
public:
    Job(EngineRun& run, TarArchiveKind kind)
        : m_run(run),
          m_kind(kind),
          m_threads(WorkerCount(run.number("-mmt=", GetProfileInt({"Tar32", "CpuThread"})))),
          m_keepsHardLinks(GetProfileInt({"Tar32", "HardLnk"}) != 0) {}

    int all() {
        const std::string& archive = m_run.command.archive;
        // A single compressed stream has no entry that could describe a link, so links are
        // followed to their contents there.
        const bool keepsLinks = !isSingleStream(m_kind) && (m_run.has("-ol") || GetProfileInt({"Tar32", "SymLnk"}));
        const ChangePlan plan = planAdding(m_run, {}, keepsLinks ? LinksAs::Links : LinksAs::Contents);
        if (m_run.cancelled()) return m_run.outcome();
        if (plan.fresh.empty()) {
            m_run.failed(archive, GetText(Str::NothingToCompress));
            return ArcFailed;
        }
        NewArchiveFile file(m_run);
        if (!file.open()) return ArcFailed;
        uint64_t size = 0;
        for (const NewItem& item : plan.fresh) size += item.size;
        m_run.start(size, static_cast<uint32_t>(plan.fresh.size()), EngineRun::ItemWork);
        m_run.log("Creating archive: " + archive + "\n");
        ArchiveSink sink(m_run, file);
        const bool isOneFile = isSingleStream(m_kind);
        TarSources sources(plan.fresh, m_run.has("-g") && !isOneFile, m_threads);
        const bool written =
            isOneFile ? packFile(file, sink, sources, plan.fresh) : packTree(sink, sources, plan.fresh, size);
        return written ? file.commit(m_newest) : m_run.failure();
    }

private:
    EncoderOptions options() const {
        EncoderOptions options;
        // Values outside are moved to the nearest end: -mx=30 works as 22.
        options.level = static_cast<int>(std::clamp<int64_t>(m_run.number("-mx=", options.level), 0, 22));
        options.threads = m_threads;
        options.zopfli = GetProfileInt({"Tar32", "Zopfli"}) != 0;
        options.isStopped = [this] { return m_run.cancelledLately(); };
        return options;
    }

    bool packTree(ByteSink& sink, TarSources& sources, const std::vector<NewItem>& items, uint64_t size) {
        std::unique_ptr<ByteSink> encoder;
        if (const std::optional<StreamCoding> coding = StreamCodingOf(m_kind)) {
            EncoderOptions how = options();
            // An estimate: each item may take a header block and up to one block of filling. With
            // tar's blocks of 512 bytes, 3 items of 10000 bytes together give 10000 + 3 * 1024 =
            // 13072.
            how.expected = static_cast<int64_t>(size + TarBlockSize * 2 * items.size());
            encoder = MakeEncoder(*coding, sink, how);
        }
        TarWriter writer(encoder ? *encoder : sink);
        for (const NewItem& item : items) {
            // One source for each item, in the same order, so next() must be called even for items
            // that are then left out.
            std::optional<TarSource> source = sources.next();
            if (m_run.cancelled()) return false;
            m_run.item(item.path);
            if (const std::error_code trouble = whyUnreadable(*source))
                leaveOut(item, trouble);
            else if (!store(writer, *source))
                return false;
        }
        return writer.finish();
    }

    // Files of a disk that has gone may still be open, and give nothing. Behind a header they would be zeros.
    std::error_code whyUnreadable(const TarSource& source) {
        char first = 0;
        // Nothing to try: the trouble is known already, there is no open file, or it is empty.
        // Then source.trouble is the answer, and it is unset when all is well.
        const bool isKnown = source.trouble || !source.file || !source.item.size;
        return isKnown || ReadSource(m_run, source.file.get(), 0, &first, 1) >= 0 ? source.trouble : lastError();
    }

    void leaveOut(const NewItem& item, const std::error_code& trouble) {
        const std::string reason = SystemErrorText(trouble);
        m_run.refused({" Skipped: ", item.path, "  " + reason}, reason);
    }

    bool store(TarWriter& writer, TarSource& source) {
        TarItem& item = source.item;
        // Device and inode together identify a file, as inode numbers repeat on other devices. The
        // first name is stored with the contents. A later one becomes type '1', which points to
        // that name and has size 0, so that no data follows its header.
        if (m_keepsHardLinks && item.type == '0' && source.names > 1) {
            const auto [first, isFirst] = m_linked.try_emplace({source.device, source.inode}, item.name);
            if (!isFirst) {
                item.type = '1';
                item.target = first->second;
                item.size = 0;
            }
        }
        m_newest = std::max(m_newest, item.writeTime);
        if (!writer.header(item)) return false;
        if (item.size && !copy(writer, source)) return false;
        m_run.done({" Adding: ", item.name}, item.type == '5' ? EngineRun::Kind::Folder : EngineRun::Kind::File,
                   static_cast<uint64_t>(item.size));
        return true;
    }

    // The header has promised a size: what is missing of it is filled with zeros, what came later is left out.
    bool copy(TarWriter& writer, const TarSource& source) {
        // What the header still lacks. If it promised 3000 bytes and the file gave 1000, then 2000
        // zeros follow, and fillBlock() completes the last block at 3072. Without them, the next
        // header would stand at the wrong place.
        int64_t left = source.item.size;
        const bool whole = read(source, [&](std::string_view bytes) {
            left -= static_cast<int64_t>(bytes.size());
            return writer.write(bytes);
        });
        if (!whole && m_run.cancelled()) return false;
        if (left) {
            // A read error sets m_trouble; a file that has merely become shorter does not.
            m_run.refused({m_trouble ? " Failed: " : " Changed: ", source.item.name}, whyCut());
            const std::string zeros(pieceSize, '\0');
            for (; left && !m_run.cancelled(); left -= std::min<int64_t>(left, pieceSize)) {
                if (!writer.write(std::string_view(zeros).substr(0, static_cast<size_t>(left)))) return false;
            }
        } else {
            tellChange(source);
        }
        return writer.fillBlock();
    }

    // Why reading a source ended before its end.
    std::string whyCut() const { return m_trouble ? SystemErrorText(m_trouble) : SourceChangedText; }

    void tellChange(const TarSource& source) {
        const TarItem& item = source.item;
        // Contents that came from memory have no file left to compare.
        if (!source.file) return;
        const int file = source.file.get();
        // All promised bytes are in the archive by now, so the entry stays and the change is only
        // reported.
        if (IsChanged(file, static_cast<uint64_t>(item.size), item.writeTime) || IsHalfWritten(m_run, file))
            m_run.failed(item.name, SourceChangedText);
    }

    // At most the size that the file had when it was opened. False: it has become shorter, or `take` refused.
    template <typename Take>
    bool read(const TarSource& source, Take take) {
        if (!source.file) {
            // A source without an open file has its contents in memory, and they are taken in one
            // piece.
            m_run.advance(source.contents.size());
            return take(std::string_view(source.contents));
        }
        m_trouble.clear();
        m_buffer.resize(pieceSize);
        auto left = static_cast<uint64_t>(source.item.size);
        for (uint64_t at = 0; left;) {
            const ptrdiff_t got =
                ReadSource(m_run, source.file.get(), at, m_buffer.data(), std::min<uint64_t>(left, pieceSize));
            // errno is saved before any other call can overwrite it. A result of 0 with bytes
            // still left means that the file has shrunk, and m_trouble stays clear for whyCut().
            if (got < 0) m_trouble = {errno, std::generic_category()};
            if (got <= 0 || m_run.cancelled() || !take(std::string_view(m_buffer.data(), static_cast<size_t>(got)))) {
                return false;
            }
            at += static_cast<uint64_t>(got);
            left -= static_cast<uint64_t>(got);
            // Counted as progress only after `take` has accepted the bytes.
            m_run.advance(static_cast<uint64_t>(got));
        }
        return true;
    }

    // Nobody may read the archive who may not read its one file.
    static void keepPrivate(const NewArchiveFile& archive, const TarItem& item) {
        struct stat made {};
        if (fstat(archive.descriptor(), &made) != 0) return;
        // The owner may always read and write the archive, even when the source was read-only.
        mode_t readers = item.mode | S_IRUSR | S_IWUSR;
        // With another group, the archive's group are strangers to the source, so they get what
        // others had there. A source of 0640 then gives 0600, and one of 0604 gives 0644.
        if (made.st_gid != item.group) readers = (readers & ~S_IRWXG) | (readers & S_IRWXO) << 3;
        // The & only takes rights away, so those the archive was made with are never widened.
        fchmod(archive.descriptor(), made.st_mode & readers);
    }

    bool packFile(const NewArchiveFile& archive, ByteSink& sink, TarSources& sources,
                  const std::vector<NewItem>& items) {
        // Several items leave this empty, which ends in the same message as a folder does.
        const std::optional<TarSource> source = items.size() == 1 ? sources.next() : std::nullopt;
        if (source && source->trouble) {
            leaveOut(items.front(), source->trouble);
            return false;
        }
        if (!source || source->item.type != '0') {
            m_run.failed(m_run.command.archive, "Directories cannot be compressed.");
            return false;
        }
        const TarItem& item = source->item;
        // Done before the first byte is written, so the contents never stand under the wider
        // rights.
        keepPrivate(archive, item);
        m_run.item(item.name);
        EncoderOptions how = options();
        how.size = how.expected = item.size;
        how.name = LastPart(item.name);
        how.writeTime = m_newest = item.writeTime;
        const std::unique_ptr<ByteSink> encoder = MakeEncoder(*StreamCodingOf(m_kind), sink, how);
        // No zeros are filled in here: a file that became shorter than how.size fails as a whole,
        // unlike in a tar archive.
        if (!read(*source, [&](std::string_view bytes) { return encoder->write(bytes); }) || !encoder->finish()) {
            if (!m_run.cancelled()) m_run.refused({"Compressing  ", item.name, "  *error!!"}, whyCut());
            return false;
        }
        m_run.done({"Compressing  ", item.name}, EngineRun::Kind::File, static_cast<uint64_t>(item.size));
        tellChange(*source);
        return true;
    }

    EngineRun& m_run;
    const TarArchiveKind m_kind;
    const unsigned m_threads;
    const bool m_keepsHardLinks;
    // By device and inode.
    std::map<std::pair<uint64_t, uint64_t>, std::string> m_linked;  // the first name of each file that has several
    FileTime m_newest = NoTime;
    std::vector<char> m_buffer;
    std::error_code m_trouble;  // of the source that is read
};

}  // namespace

int CreateTar(EngineRun& run) {
    // Existing archives with contents are not added to; only a new or an empty file is written.
    if (run.file().stamp.inode && !run.file().isEmpty) return ArcImpossible;
    TarArchiveKind kind = run.command.tarKind;
    if (kind == TarArchiveKind::TarZ || kind == TarArchiveKind::Z) return ArcImpossible;  // nobody writes it any more
    // Any other kind without an encoder becomes a tar packed with xz. This also makes sure that
    // packFile finds a coding to dereference.
    if (kind != TarArchiveKind::Tar && !StreamCodingOf(kind)) kind = TarArchiveKind::TarXz;
    return Job(run, kind).all();
}
