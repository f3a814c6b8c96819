#include <sys/stat.h>

#include <algorithm>
#include <optional>

#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/formats/sevenzip/outcome.h"
#include "engine/formats/sevenzip/position.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace sz {

namespace {

constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    ", "CreateDir   "};

// Takes the contents of one item. A file that cannot take them is no reason to keep the others from theirs.
class Destination final : public Served<SequentialOutStream> {
public:
    Destination(EntrySink& sink, const OutputItem& item) : file(sink, item) {}
    Result Write(const void* data, uint32_t size, uint32_t* processed) override {
        return guarded([&] {
            if (processed) *processed = size;
            file.write({static_cast<const char*>(data), size});
            return Ok;
        });
    }
    EntrySink::File file;
};

// What the engine calls while it reads the wanted items; possibly on threads of its own, but for one item at a time.
class Reading final : public Served<ExtractCallback, ReadPassword> {
public:
    Reading(EngineRun& run, const Archive& archive, EntrySink& sink, const std::vector<uint32_t>& items)
        : wantedItems(static_cast<uint32_t>(items.size())), run(run), archive(archive), sink(sink) {
        comesAgain.resize(archive.count());
        for (const uint32_t index : items) {
            if (archive.value(index, IsFolder).asTruth())
                sink.expectFolder(archive.path(index), index, archive.facts(index).mode);
            else
                comesAgain[index] = sink.expect(archive.path(index));
        }
    }

    Result SetTotal(uint64_t bytes) override { return position.total(bytes, wantedItems); }
    Result SetCompleted(const uint64_t* bytes) override { return position.reached(bytes); }

    Result GetStream(uint32_t index, SequentialOutStream** stream, int32_t mode) override {
        return guarded([&] {
            *stream = nullptr;
            item = {};
            destination = {};
            wanted = mode != Skip;
            if (!wanted || state() != Ok) return state();
            describe(index);
            run.item(item.path);
            prepare(index);
            *stream = Ref<SequentialOutStream>(destination.get()).release();
            return state();
        });
    }

    Result PrepareOperation(int32_t) override { return state(); }

    Result SetOperationResult(int32_t outcome) override {
        return guarded([&] {
            const Ref<Destination> written = std::exchange(destination, {});
            if (!std::exchange(wanted, false)) return state();
            // Nothing tells a wrong password from damaged data but that another item could be read with it.
            if (outcome != Good && outcome != UnsupportedMethod && isEncrypted && !accepted) {
                locked = item.index;
                return Aborted;
            }
            if (outcome == Good && isEncrypted && !accepted && password && item.size > 0) {
                run.passwordAccepted(*password);
                accepted = true;
            }
            finish(outcome, written);
            return state();
        });
    }

    Result CryptoGetTextPassword(Text* text) override {
        return guarded([&] {
            if (!password) {
                std::string answer;
                if (run.password(item.path, std::nullopt, answer) != EngineRun::Answer::Given) return Aborted;
                password = std::move(answer);
            }
            *text = newText(*password);
            return Ok;
        });
    }

    std::optional<std::string> password;
    bool accepted = false;           // it has opened an item
    std::optional<uint32_t> locked;  // the item that it did not open
    const uint32_t wantedItems;
    uint32_t errors = 0;

private:
    Result state() const { return position.state(); }

    void describe(uint32_t index) {
        const ArcEntry facts = archive.facts(index);
        item.path = archive.path(index);
        item.index = index;
        item.size = facts.size;
        item.writeTime = facts.writeTime;
        item.mode = facts.mode;
        item.attributes = facts.attributes;
        item.timeKind = facts.timeKind;
        item.comesAgain = comesAgain[index];
        isFolder = facts.kind & EntryFolder;
        isEncrypted = facts.encryption != EncryptState::None;
    }

    void prepare(uint32_t index) {
        if (isFolder) return passOver([&] { sink.folder(item); });
        if (sink.isTesting()) return;
        if (S_ISFIFO(item.mode) || S_ISSOCK(item.mode) || S_ISCHR(item.mode) || S_ISBLK(item.mode))
            return passOver([&] { sink.special(item); });
        const std::string target = archive.linkTarget(index), other = archive.hardLinkTarget(index);
        if (!other.empty()) return passOver([&] { sink.hardLink(item, other); });
        if (!target.empty()) return passOver([&] { sink.link(item, target); });
        destination = make<Destination>(sink, item);
        if (!destination->file.begin()) passOver([&] { destination = {}; });
    }

    template <typename Work>
    void passOver(Work work) {
        work();
        wanted = false;
    }

    void finish(int32_t outcome, const Ref<Destination>& written) {
        if (outcome != Good) {
            sink.damaged(item, OutcomeReason(outcome, isEncrypted), written ? words.extracted : words.tested,
                         std::string("\t\tError : ") + OutcomeWords(outcome));
            ++errors;
        } else if (written) {
            written->file.keep();
        } else {
            sink.tested(item, item.size < 0 ? 0 : static_cast<uint64_t>(item.size));
        }
    }

    EngineRun& run;
    const Archive& archive;
    EntrySink& sink;
    std::vector<bool> comesAgain;
    OutputItem item;
    Ref<Destination> destination;
    bool wanted = false, isFolder = false, isEncrypted = false;
    Position position{run};
};

std::vector<uint32_t> choose(EngineRun& run, const Archive& archive) {
    std::vector<std::string> paths;
    for (uint32_t index = 0; index < archive.count(); ++index) paths.push_back(archive.path(index));
    Selection selection(run.command.names);
    if (!selection.everything()) selection.settle({paths.begin(), paths.end()});
    std::vector<uint32_t> chosen;
    for (uint32_t index = 0; index < archive.count(); ++index) {
        if (archive.isListed(index, paths[index]) && selection.wants(paths[index], index)) chosen.push_back(index);
    }
    ReportNotFound(run, selection.notFound());
    return chosen;
}

}  // namespace

// All items in one call, so that a solid block is decoded once. Only a password that does not fit makes another call,
// which goes on with the item where that showed.
int readItems(EngineRun& run) {
    Archive archive;
    const int code = archive.open(run);
    if (code != ArcDone) return code;
    run.log("Processing archive: " + run.command.archive + "\n");
    if (const std::string note = LeadingDataNote(run.file()); run.command.letter == 't' && !note.empty()) run.log(note);
    std::vector<uint32_t> items = choose(run, archive);
    EntrySink sink(run, words, WorkerCount());
    if (!sink.begin()) return ArcFailed;

    const auto reading = make<Reading>(run, archive, sink, items);
    reading->password = archive.namesPassword();
    reading->accepted = reading->password.has_value();
    const auto isEncrypted = [&](uint32_t index) { return archive.needsPassword(index); };
    if (!reading->password) {
        const auto first = std::find_if(items.begin(), items.end(), isEncrypted);
        if (first != items.end()) reading->locked = *first;
    }
    while (!items.empty() && !run.cancelled()) {
        if (const auto locked = std::exchange(reading->locked, std::nullopt)) {
            std::string next;
            if (run.password(archive.path(*locked), reading->password, next) == EngineRun::Answer::Given) {
                reading->password = std::move(next);
            } else {  // then all encrypted ones are left out; the question has named this one
                for (const uint32_t item : items) {
                    if (run.cancelled() || item == *locked || !isEncrypted(item)) continue;
                    run.skipped();
                    run.failed(archive.path(item), GetText(Str::WrongPassword));
                }
                std::erase_if(items, isEncrypted);
                continue;
            }
        }
        const Result result =
            archive->Extract(items.data(), static_cast<uint32_t>(items.size()), sink.isTesting(), reading.get());
        if (!reading->locked) {
            if (result != Ok && !run.cancelled()) run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
            break;
        }
        std::erase_if(items, [&](uint32_t item) { return item < *reading->locked; });  // these are done
    }
    sink.finish();
    if (reading->errors && !run.cancelled()) run.log("\nErrors: " + std::to_string(reading->errors));
    if (!archive.isDamaged() || run.cancelled()) return ArcDone;
    run.log("\n" + GetText(Str::ArchiveIsBroken));
    run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
    return ArcDamaged;
}

}  // namespace sz
