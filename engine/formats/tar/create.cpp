#include <algorithm>
#include <map>
#include <optional>

#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/formats/tar/tar_header.h"
#include "engine/formats/tar/tar_sources.h"
#include "engine/frontend/new_archive_file.h"

namespace {

constexpr size_t pieceSize = 1024 * 1024;

// The new archive's bytes on their way to disk. An encoder may write long after it got its last byte, so the user's
// wish to stop is asked for here, too.
class ArchiveSink : public ByteSink {
public:
    ArchiveSink(EngineRun& run, NewArchiveFile& file) : run(run), file(file) {}
    bool write(std::string_view bytes) override { return !run.cancelledLately() && file.write(bytes); }

private:
    EngineRun& run;
    NewArchiveFile& file;
};

class Job {
public:
    Job(EngineRun& run, TarArchiveKind kind)
        : run(run),
          kind(kind),
          threads(WorkerCount(run.number("-mmt=", GetProfileInt({"Tar32", "CpuThread"})))),
          keepsHardLinks(GetProfileInt({"Tar32", "HardLnk"}) != 0) {}

    int all() {
        const std::string& archive = run.command.archive;
        const bool keepsLinks = !isSingleStream(kind) && (run.has("-ol") || GetProfileInt({"Tar32", "SymLnk"}));
        const ChangePlan plan = planAdding(run, {}, keepsLinks ? LinksAs::Links : LinksAs::Contents);
        if (run.cancelled()) return run.outcome();
        if (plan.fresh.empty()) {
            run.failed(archive, GetText(Str::NothingToCompress));
            return ArcFailed;
        }
        NewArchiveFile file(run);
        if (!file.open()) return ArcFailed;
        uint64_t size = 0;
        for (const NewItem& item : plan.fresh) size += item.size;
        run.start(size, static_cast<uint32_t>(plan.fresh.size()));
        run.log("Creating archive: " + archive + "\n");
        ArchiveSink sink(run, file);
        TarSources sources(plan.fresh, run.has("-g"), threads);
        const bool written =
            isSingleStream(kind) ? packFile(sink, sources, plan.fresh) : packTree(sink, sources, plan.fresh, size);
        return written ? file.commit(newest) : run.failure();
    }

private:
    EncoderOptions options() const {
        EncoderOptions options;
        options.level = static_cast<int>(std::clamp<int64_t>(run.number("-mx=", options.level), 0, 22));
        options.threads = threads;
        options.zopfli = GetProfileInt({"Tar32", "Zopfli"}) != 0;
        options.isStopped = [this] { return run.cancelledLately(); };
        return options;
    }

    bool packTree(ByteSink& sink, TarSources& sources, const std::vector<NewItem>& items, uint64_t size) {
        std::unique_ptr<ByteSink> encoder;
        if (const std::optional<StreamCoding> coding = StreamCodingOf(kind)) {
            EncoderOptions how = options();
            how.expected = static_cast<int64_t>(size + TarBlockSize * 2 * items.size());
            encoder = MakeEncoder(*coding, sink, how);
        }
        TarWriter writer(encoder ? *encoder : sink);
        for (const NewItem& item : items) {
            std::optional<TarSource> source = sources.next();
            if (run.cancelled()) return false;
            run.item(item.path);
            if (source->trouble)
                leaveOut(item, source->trouble);
            else if (!store(writer, *source))
                return false;
        }
        return writer.finish();
    }

    void leaveOut(const NewItem& item, const std::error_code& trouble) {
        const std::string reason = SystemErrorText(trouble);
        run.refused({" Skipped: ", item.path, "  " + reason}, reason);
    }

    bool store(TarWriter& writer, TarSource& source) {
        TarItem& item = source.item;
        if (keepsHardLinks && item.type == '0' && source.names > 1) {
            const auto [first, isFirst] = linked.try_emplace({source.device, source.inode}, item.name);
            if (!isFirst) {
                item.type = '1';
                item.target = first->second;
                item.size = 0;
            }
        }
        newest = std::max(newest, item.writeTime);
        if (!writer.header(item)) return false;
        if (item.size && !copy(writer, source)) return false;
        run.done({" Adding: ", item.name}, item.type == '5' ? EngineRun::Kind::Folder : EngineRun::Kind::File,
                 static_cast<uint64_t>(item.size));
        return true;
    }

    // The header has promised a size: what is missing of it is filled with zeros, what came later is left out.
    bool copy(TarWriter& writer, const TarSource& source) {
        int64_t left = source.item.size;
        const bool whole = read(source, [&](std::string_view bytes) {
            left -= static_cast<int64_t>(bytes.size());
            return writer.write(bytes);
        });
        if (!whole && run.cancelled()) return false;
        if (left) {
            run.refused({" Changed: ", source.item.name}, SourceChangedText);
            const std::string zeros(pieceSize, '\0');
            for (; left && !run.cancelled(); left -= std::min<int64_t>(left, pieceSize)) {
                if (!writer.write(std::string_view(zeros).substr(0, static_cast<size_t>(left)))) return false;
            }
        }
        return writer.fillBlock();
    }

    // At most the size that the file had when it was opened. False: it has become shorter, or `take` refused.
    template <typename Take>
    bool read(const TarSource& source, Take take) {
        if (!source.file) {
            run.advance(source.contents.size());
            return take(std::string_view(source.contents));
        }
        buffer.resize(pieceSize);
        auto left = static_cast<uint64_t>(source.item.size);
        for (uint64_t at = 0; left;) {
            const ssize_t got =
                pread(source.file.get(), buffer.data(), std::min<uint64_t>(left, pieceSize), static_cast<off_t>(at));
            if (got < 0 && errno == EINTR) continue;
            if (got <= 0 || run.cancelled() || !take(std::string_view(buffer.data(), static_cast<size_t>(got)))) {
                return false;
            }
            at += static_cast<uint64_t>(got);
            left -= static_cast<uint64_t>(got);
            run.advance(static_cast<uint64_t>(got));
        }
        return true;
    }

    bool packFile(ByteSink& sink, TarSources& sources, const std::vector<NewItem>& items) {
        const std::optional<TarSource> source = items.size() == 1 ? sources.next() : std::nullopt;
        if (source && source->trouble) {
            leaveOut(items.front(), source->trouble);
            return false;
        }
        if (!source || source->item.type != '0') {
            run.failed(run.command.archive, "Directories cannot be compressed.");
            return false;
        }
        const TarItem& item = source->item;
        run.item(item.name);
        EncoderOptions how = options();
        how.size = how.expected = item.size;
        how.name = LastPart(item.name);
        how.writeTime = newest = item.writeTime;
        const std::unique_ptr<ByteSink> encoder = MakeEncoder(*StreamCodingOf(kind), sink, how);
        if (!read(*source, [&](std::string_view bytes) { return encoder->write(bytes); }) || !encoder->finish()) {
            if (!run.cancelled()) run.refused({"Compressing  ", item.name, "  *error!!"}, SourceChangedText);
            return false;
        }
        run.done({"Compressing  ", item.name}, EngineRun::Kind::File, static_cast<uint64_t>(item.size));
        return true;
    }

    EngineRun& run;
    const TarArchiveKind kind;
    const unsigned threads;
    const bool keepsHardLinks;
    std::map<std::pair<uint64_t, uint64_t>, std::string> linked;  // the first name of each file that has several
    FileTime newest = NoTime;
    std::vector<char> buffer;
};

}  // namespace

int CreateTar(EngineRun& run) {
    if (run.file().stamp.inode && !run.file().isEmpty) return ArcImpossible;
    TarArchiveKind kind = run.command.tarKind;
    if (kind == TarArchiveKind::TarZ || kind == TarArchiveKind::Z) return ArcImpossible;  // nobody writes it any more
    if (kind != TarArchiveKind::Tar && !StreamCodingOf(kind)) kind = TarArchiveKind::TarXz;
    return Job(run, kind).all();
}
