#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "common/text/texts.h"
#include "engine/codecs/parallel.h"
#include "engine/codecs/task_queue.h"
#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/selection.h"

namespace sz {

namespace {

enum Outcome : int32_t { Good = 0, UnknownMethod = 1, BadData = 2, BadCrc = 3, WrongPassword = 9 };

const char* outcomeText(int32_t outcome) {
    constexpr const char* texts[] = {"Unsupported Method",
                                     "Data Error",
                                     "CRC Failed",
                                     "Unavailable data",
                                     "Unexpected end of data",
                                     "There are some data after the end of the payload data",
                                     "Is not archive",
                                     "Headers Error",
                                     "Wrong password"};
    return outcome > 0 && outcome <= 9 ? texts[outcome - 1] : "Error";
}

// Takes the contents of one item: into memory when they are few or a link's target, else to the item's file.
class Destination final : public Served<SequentialOutStream> {
public:
    Destination(Extraction& output, OutputItem item) : item(std::move(item)), output(output) {}

    bool isOpen() {
        if (!file) {
            if (auto made = output.create(item)) file.emplace(std::move(*made));
        }
        return file.has_value();
    }

    // A file that cannot take its contents is no reason to keep the others from theirs.
    Result Write(const void* data, uint32_t size, uint32_t* processed) override {
        return guarded([&] {
            if (processed) *processed = size;
            const std::string_view bytes(static_cast<const char*>(data), size);
            if (file && !reason) file->write(bytes, reason);
            if (!file && !isRefused) contents += bytes;
            if (!file && contents.size() > mostInMemory) moveToFile();
            return Ok;
        });
    }

    static constexpr int64_t mostInMemory = 256 * 1024;
    OutputItem item;
    std::optional<OutputFile> file;
    std::string contents;
    std::error_code reason;
    bool isRefused = false;

private:
    void moveToFile() {  // the archive had promised less
        isRefused = S_ISLNK(item.mode) || !isOpen();
        if (file) file->write(contents, reason);
        contents.clear();
    }

    Extraction& output;
};

// Puts small files on disk on other threads, many at a time, while the archive is read on.
class SmallFiles {
public:
    SmallFiles(EngineRun& run, Extraction& output) : run(run), output(output), writers(WorkerCount()) {}

    void add(OutputItem item, std::string contents) {
        bytes += contents.size();
        files.emplace_back(std::move(item), std::move(contents));
        if (files.size() >= 64 || bytes >= 1024 * 1024) send();
    }
    void finish() {
        send();
        writers.finish();
    }

private:
    using Files = std::vector<std::pair<OutputItem, std::string>>;
    void send() {
        bytes = 0;
        writers.add([this, batch = std::make_shared<const Files>(std::exchange(files, {}))] {
            for (const auto& [item, contents] : *batch) {
                run.log((output.store(item, contents) ? "Extracting  " : "Skipping    ") + item.path);
            }
        });
    }

    EngineRun& run;
    Extraction& output;
    Files files;
    size_t bytes = 0;
    TaskQueue writers;  // last: it uses all of the above
};

// What the engine calls while it reads the wanted items; possibly on threads of its own, but for one item at a time.
class Reading final : public Served<ExtractCallback, ReadPassword> {
public:
    Reading(EngineRun& run, Archive& archive, Extraction* output) : run(run), archive(archive), output(output) {
        if (output) smallFiles.emplace(run, *output);
    }

    Result SetTotal(uint64_t bytes) override {
        if (!started) run.start(bytes, wantedItems);
        started = true;
        return state();
    }

    Result SetCompleted(const uint64_t* bytes) override {
        if (bytes && *bytes > completed) {
            run.advance(*bytes - completed);
            completed = *bytes;
        }
        return state();
    }

    Result GetStream(uint32_t index, SequentialOutStream** stream, int32_t mode) override {
        return guarded([&] {
            *stream = nullptr;
            item = {};
            destination = {};
            wanted = mode != Skip;
            if (!wanted || state() != Ok) return state();
            describe(index);
            run.item(item.path, index);
            if (output && !isFolder) prepare(index);
            if (output && isFolder) output->folder(item);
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
            if (outcome != Good && isEncrypted && !accepted) {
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
    uint32_t wantedItems = 0;

private:
    Result state() const { return run.cancelled() ? Aborted : Ok; }

    void describe(uint32_t index) {
        const ArcEntry facts = archive.facts(index);
        item.path = archive.path(index);
        item.index = index;
        item.size = facts.size;
        item.writeTime = facts.writeTime;
        item.mode = facts.mode;
        item.attributes = facts.attributes;
        item.timeKind = facts.timeKind;
        isFolder = facts.kind & EntryFolder;
        isEncrypted = facts.encryption != EncryptState::None;
    }

    void prepare(uint32_t index) {
        const std::string target = archive.linkTarget(index), other = archive.text(index, HardLinkTarget);
        if (!other.empty()) {
            output->hardLink(item, other);
        } else if (!target.empty()) {
            output->link(item, target);
        } else {
            destination = make<Destination>(*output, item);
            const bool isSmall = item.size >= 0 && item.size <= Destination::mostInMemory;
            if (isSmall || S_ISLNK(item.mode) || destination->isOpen()) return;
            destination = {};
        }
        wanted = !target.empty() || !other.empty();
        if (!wanted) run.log("Skipping    " + item.path);
    }

    void finish(int32_t outcome, const Ref<Destination>& written) {
        const std::string line = (output ? isFolder ? "CreateDir   " : "Extracting  " : "Testing     ") + item.path;
        if (outcome != Good) {
            run.log(line + "\t\tError : " + outcomeText(outcome));
            run.failed(item.path, outcomeText(outcome));
            return;
        }
        if (!output) run.count(isFolder, isFolder || item.size < 0 ? 0 : static_cast<uint64_t>(item.size));
        if (written && !written->file && !written->isRefused) {
            if (!S_ISLNK(item.mode)) return smallFiles->add(std::move(item), std::move(written->contents));
            output->link(item, std::move(written->contents));
        }
        run.log(line);
        if (written && written->file && (written->reason || !written->file->keep(written->reason)))
            run.failed(item.path, SystemErrorText(written->reason));
    }

    EngineRun& run;
    Archive& archive;
    Extraction* const output;
    OutputItem item;
    Ref<Destination> destination;
    bool wanted = false, isFolder = false, isEncrypted = false, started = false;
    uint64_t completed = 0;

public:
    std::optional<SmallFiles> smallFiles;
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
    for (const std::string& name : selection.notFound()) run.failed(name, FormatText(Str::NamedItemNotFound, name));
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
    std::vector<uint32_t> items = choose(run, archive);
    std::optional<Extraction> output;
    if (run.command.letter == 'x' && !output.emplace(run).ready()) return ArcFailed;

    const auto reading = make<Reading>(run, archive, output ? &*output : nullptr);
    reading->password = archive.namesPassword();
    reading->accepted = reading->password.has_value();
    reading->wantedItems = static_cast<uint32_t>(items.size());
    const auto isEncrypted = [&](uint32_t index) { return archive.value(index, Encrypted).asTruth(); };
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
            archive->Extract(items.data(), static_cast<uint32_t>(items.size()), !output, reading.get());
        if (!reading->locked) {
            if (result != Ok && !run.cancelled()) run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
            break;
        }
        std::erase_if(items, [&](uint32_t item) { return item < *reading->locked; });  // these are done
    }
    if (output) {
        reading->smallFiles->finish();
        output->finish();
    }
    return ArcDone;
}

}  // namespace sz
