#include <algorithm>

#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/codecs/inflate.h"
#include "engine/formats/rar/rar_handler.h"
#include "engine/formats/rar/unrar_library.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace {

constexpr EntryWords words = {"Extracting  ", "Testing    ", "skipped    "};

class Job {
public:
    explicit Job(EngineRun& run) : run(run), sink(run, words, WorkerCount()), testing(sink.isTesting()) {}

    int all() {
        const int code = ReadRarDirectory(run, items, password);
        if (code != ArcDone && code != ArcDamaged) return code;
        accepted = password.has_value();
        isDirectorySound = code == ArcDone;
        run.log((testing ? "Processing archive : " : "Extracting from archive : ") + run.command.archive + "\n");
        if (const std::string note = LeadingDataNote(run.file()); testing && !note.empty()) run.log(note);
        const uint64_t bytes = choose();
        run.start(bytes, static_cast<uint32_t>(std::count(wanted.begin(), wanted.end(), true)));
        if (!sink.begin() || !sink.hasRoom(bytes)) return ArcFailed;
        for (size_t index = 0; index < items.size(); ++index) {
            const RarItem& item = items[index];
            if (wanted[index] && item.isFolder())
                sink.expectFolder(item.path, static_cast<uint32_t>(index), item.facts.mode);
            comesAgain.push_back(wanted[index] && !item.isFolder() && sink.expect(item.path));
        }
        for (size_t first = 0; first < items.size() && !run.cancelled();) first = pass(first);
        sink.finish();
        return finish(code);
    }

private:
    uint64_t choose() {
        Selection selection(run.command.names);
        std::vector<std::string_view> paths;
        for (const RarItem& item : items) paths.push_back(item.path);
        selection.settle(paths);
        uint64_t bytes = 0;
        for (size_t index = 0; index < items.size(); ++index) {
            const RarItem& item = items[index];
            wanted.push_back(!item.isLeftOut && selection.wants(item.path, static_cast<uint32_t>(index)));
            const uint64_t size = static_cast<uint64_t>(std::max<int64_t>(item.facts.size, 0));
            if (wanted[index]) bytes += std::min(size, UINT64_MAX - bytes);
        }
        ReportNotFound(run, selection.notFound());
        return bytes;
    }

    // Reads what is wanted from item `first` on. Answers with the item at which the next pass goes on: a reader that
    // met damage or a wrong password is of no more use.
    size_t pass(size_t first) {
        const auto reader = OpenRar(run, password, RarWalk::Contents);
        RarItem found;
        size_t index = 0;
        // In a solid archive even passing over the rest would take long.
        const auto end = static_cast<size_t>(wanted.rend() - std::find(wanted.rbegin(), wanted.rend(), true));
        for (; reader && index < end && !run.cancelled(); ++index) {
            RarStep step = reader->next(found);
            if (step == RarStep::End || step == RarStep::Damaged) break;
            if (step == RarStep::Good) {
                for (const size_t place = placeOf(found, index); index < place; ++index) miss(index, first);
                if (index < first || !wanted[index]) continue;
                step = take(*reader, found, static_cast<uint32_t>(index));
            }
            const std::string& path = items[index].path;
            const bool mayBeLocked = items[index].isEncrypted() && !accepted;
            if (step == RarStep::Locked || (step == RarStep::Damaged && mayBeLocked))
                return unlock(index) ? index : index + 1;
            if (step == RarStep::Stopped) return index + 1;
            if (step == RarStep::Unsupported) {
                run.lacks("UnRAR64.dll");
                refuse(path, "暗号化されています。");
            }
            if (step != RarStep::Damaged) continue;
            if (lacksDecoder() && items[index].method != RarMethodText(0)) {
                needLibrary(path);
            } else {
                refuse(path, GetText(items[index].isEncrypted() ? Str::BrokenOrWrongPassword : Str::ArchiveIsBroken));
                damaged = true;
            }
            constexpr int mostPasses = 100;
            if (++passes < mostPasses) return index + 1;
            ++index;
            break;
        }
        for (; index < items.size() && !run.cancelled(); ++index) miss(index, first);
        return items.size();
    }

    // What the reader gave stands here in the list, which may have more items.
    size_t placeOf(const RarItem& found, size_t from) const {
        constexpr size_t furthest = 100;
        for (size_t at = from; at < items.size() && at - from < furthest; ++at) {
            if (items[at].path == found.path) return at;
        }
        return from;
    }

    void miss(size_t index, size_t first) {
        if (index < first || !wanted[index]) return;
        if (lacksDecoder()) return needLibrary(items[index].path);
        refuse(items[index].path, GetText(Str::ArchiveIsBroken));
        damaged = true;
    }

    // libarchive knows only a part of RAR's methods, and fails for the others as it does for damage.
    bool lacksDecoder() const { return isDirectorySound && !UnrarLibrary::find(); }

    void needLibrary(const std::string& path) {
        run.lacks("UnRAR64.dll");
        refuse(path, "UnRAR ライブラリがないため、展開も破損の確認もできません。");
    }

    // Another password, or everything encrypted is left out from here on.
    bool unlock(size_t index) {
        std::string next;
        if (run.password(items[index].path, password, next) == EngineRun::Answer::Given) {
            password = std::move(next);
            return true;
        }
        for (size_t other = index + 1; other < items.size() && !run.cancelled(); ++other) {
            if (!wanted[other] || !items[other].isEncrypted()) continue;
            wanted[other] = false;
            run.skipped();
            run.failed(items[other].path, GetText(Str::WrongPassword));
        }
        return false;
    }

    void refuse(const std::string& path, const std::string& reason) {
        run.refused({"Error !  ", path, "  " + reason}, reason);
    }

    OutputItem describe(uint32_t index) const {
        const RarItem& item = items[index];
        OutputItem described;
        described.path = item.path;
        described.index = index;
        described.size = item.facts.size;
        described.writeTime = item.facts.writeTime;
        described.timeKind = item.facts.timeKind;
        described.mode = item.facts.mode;
        described.attributes = item.facts.attributes;
        described.comesAgain = comesAgain[index];
        return described;
    }

    RarStep take(RarReader& reader, const RarItem& found, uint32_t index) {
        const RarItem& item = items[index];
        OutputItem described = describe(index);
        described.isCopy = item.isCopy;
        run.item(item.path);
        if (item.isFolder()) {
            sink.folder(described);
            return RarStep::Good;
        }
        // Links of older archives are known by only one of the two.
        const RarItem& link = item.link.empty() ? found : item;
        if (link.link.empty()) return takeContents(reader, item, described);
        if (link.isHardLink)
            sink.hardLink(described, link.link);
        else
            sink.link(described, link.link);
        return RarStep::Good;
    }

    // The reader has to pass also what is left out.
    RarStep takeContents(RarReader& reader, const RarItem& item, const OutputItem& described) {
        EntrySink::File file(sink, described);
        uint64_t length = 0;
        uint32_t crc = 0;
        const RarStep step = reader.read([&](std::string_view piece) {
            run.advance(piece.size());
            length += piece.size();
            if (!reader.checksContents()) crc = Crc32(crc, piece);
            return file.write(piece) || !run.cancelled();
        });
        if (step != RarStep::Good) return step;
        if (!reader.checksContents() && !isWhole(item, length, crc)) return RarStep::Damaged;
        // Older archives take any password for an empty item.
        if (length > 0 && item.isEncrypted() && password && !std::exchange(accepted, true))
            run.passwordAccepted(*password);
        file.keep();
        return RarStep::Good;
    }

    // Also false when a volume of a set is missing.
    static bool isWhole(const RarItem& item, uint64_t length, uint32_t crc) {
        const ArcEntry& facts = item.facts;
        return (facts.size < 0 || length == static_cast<uint64_t>(facts.size)) && (facts.crc == 0 || crc == facts.crc);
    }

    int finish(int code) {
        const int outcome = run.outcome();
        if (outcome == ArcCancelled) run.log("\naborted.");
        if (outcome == ArcPasswordWrong) run.log("\n" + GetText(Str::WrongPassword));
        if (!testing && outcome == ArcDone && !isDirectorySound) {  // files behind the damage are not even known
            run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
            return ArcDamaged;
        }
        if (!testing || outcome == ArcCancelled || outcome == ArcPasswordWrong) return outcome;
        if (damaged || code == ArcDamaged) {
            run.log("\n" + GetText(isDirectorySound ? Str::ArchiveIsBroken : Str::HeaderBroken));
            return ArcDamaged;
        }
        if (outcome == ArcDone) run.log("\n" + GetText(Str::NoErrors));
        return outcome;
    }

    EngineRun& run;
    EntrySink sink;
    const bool testing;
    std::vector<RarItem> items;
    std::vector<bool> wanted, comesAgain;
    std::optional<std::string> password;
    bool accepted = false;  // the password has opened something
    bool isDirectorySound = true, damaged = false;
    int passes = 0;
};

}  // namespace

int ReadRarItems(EngineRun& run) {
    return Job(run).all();
}
