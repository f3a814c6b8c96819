#include "engine/frontend/entry_sink.h"

#include <sys/stat.h>

#include <algorithm>
#include <memory>

#include "common/text/texts.h"

namespace {

constexpr uint64_t mostInMemory = 1024 * 1024;  // of one file
constexpr size_t fullBatch = 512 * 1024, mostTogether = 128;

}  // namespace

EntrySink::EntrySink(EngineRun& run, const EntryWords& words, unsigned writers, SamePath meaning)
    : run(run), words(words), testing(run.command.letter == 't'), writerCount(writers), meaning(meaning) {}

bool EntrySink::begin() {
    if (testing) return true;
    output.emplace(run, words, meaning);
    if (output->ready() && writerCount) writers.emplace(writerCount);
    return output->ready();
}

bool EntrySink::expect(std::string_view path) {
    if (!output || !output->expect(path)) return false;
    if (meaning == SamePath::NewerState) catchUp();
    return true;
}

// What came so far is on the disk afterwards, but for the symbolic links.
void EntrySink::catchUp() {
    if (writers) {
        handOver();
        writers->wait();
    }
    output->makeHardLinks();
}

void EntrySink::folder(const OutputItem& item) {
    if (output && meaning == SamePath::NewerState && output->isExpected(item.path)) catchUp();  // it was a file
    if (output) return output->folder(item);
    run.done({words.tested, item.path, item.path.ends_with('/') ? "" : "/", item.index}, EngineRun::Kind::Folder, 0);
}

void EntrySink::link(const OutputItem& item, std::string target) {
    if (output) return output->link(item, std::move(target));
    tested(item, 0);
}

void EntrySink::hardLink(const OutputItem& item, std::string otherEntry) {
    if (output) return output->hardLink(item, std::move(otherEntry));
    tested(item, 0);
}

void EntrySink::special(const OutputItem& item) {
    const EntryLine line{words.skipped, item.path, "  (デバイスまたはパイプ)", item.index};
    if (testing || run.contentsTaker)
        run.told(line);
    else
        run.refused(line, "デバイスまたはパイプのため、解凍しませんでした。");
}

void EntrySink::whole(const OutputItem& item, std::string_view contents) {
    if (output)
        output->store(item, contents);
    else
        tested(item, contents.size());
}

void EntrySink::tested(const OutputItem& item, uint64_t bytes) {
    run.done({words.tested, item.path, item.remark, item.index}, EngineRun::Kind::File, bytes);
}

void EntrySink::damaged(const OutputItem& item, std::string_view reason, std::string_view before,
                        std::string_view after) {
    run.refused({before, item.path, after, item.index}, reason);
}

void EntrySink::store(OutputItem item, std::string contents) {
    if (!writers || (item.comesAgain && meaning == SamePath::NewerState)) return whole(item, contents);
    batchBytes += contents.size();
    batch.emplace_back(std::move(item), std::move(contents));
    if (batchBytes >= fullBatch || batch.size() >= mostTogether) handOver();
}

void EntrySink::handOver() {
    if (batch.empty()) return;
    batchBytes = 0;
    writers->add([this, files = std::make_shared<const decltype(batch)>(std::exchange(batch, {}))] {
        for (const auto& [item, contents] : *files) {
            if (run.cancelled()) return;
            output->store(item, contents);
        }
    });
}

void EntrySink::finish() {
    if (writers) {
        handOver();
        writers->finish();
    }
    if (output) output->finish();
    run.settleLog();
}

bool EntrySink::File::isSmall(size_t more) const {
    return !file && item.size <= static_cast<int64_t>(mostInMemory) && contents.size() + more <= mostInMemory;
}

void EntrySink::File::fail(const std::error_code& reason) {
    leftOut = true;
    if (!sink.run.cancelled()) sink.damaged(item, SystemErrorText(reason), sink.words.skipped);
    file.reset();
}

bool EntrySink::File::open() {
    if (sink.testing || file || leftOut) return !leftOut;
    if (S_ISLNK(item.mode))
        fail(std::make_error_code(std::errc::filename_too_long));
    else if (auto made = sink.output->create(item))
        file.emplace(std::move(*made));
    else
        leftOut = true;
    return !leftOut;
}

bool EntrySink::File::write(std::string_view bytes) {
    if (sink.run.cancelled() || leftOut) return false;
    length += bytes.size();
    if (sink.testing) return true;
    if (isSmall(bytes.size())) {
        if (contents.empty()) contents.reserve(std::max<size_t>(bytes.size(), std::max<int64_t>(item.size, 0)));
        contents += bytes;
        return true;
    }
    if (!open()) return false;
    std::error_code reason;
    for (const std::string_view part : {std::string_view(contents), bytes}) {
        if (part.empty() || file->write(part, reason)) continue;
        fail(reason);
        return false;
    }
    contents = {};
    return true;
}

bool EntrySink::File::hole(uint64_t zeros) {
    if (sink.run.cancelled() || leftOut) return false;
    length += zeros;
    if (sink.testing) return true;
    if (!open()) return false;
    std::error_code reason;
    const bool isMade = (contents.empty() || file->write(contents, reason)) && file->hole(zeros, reason);
    contents = {};
    if (!isMade) fail(reason);
    return isMade;
}

void EntrySink::File::restart() {
    file.reset();
    contents.clear();
    length = 0;
}

void EntrySink::File::keep(const char* remark) {
    if (leftOut || sink.run.cancelled()) return;
    if (*remark) item.remark = remark;
    if (sink.testing) {
        sink.tested(item, length);
    } else if (!file && S_ISLNK(item.mode)) {
        sink.link(item, std::move(contents));
    } else if (!file) {
        sink.store(std::move(item), std::move(contents));
    } else if (std::error_code reason; !file->keep(reason) && reason) {
        fail(reason);
    }
}
