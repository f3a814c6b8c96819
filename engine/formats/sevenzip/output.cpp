#include "engine/formats/sevenzip/output.h"

#include <sys/stat.h>

#include <memory>

#include "common/process/parallel.h"
#include "common/text/texts.h"

namespace sz {

namespace {
constexpr int64_t mostInMemory = 256 * 1024;
}

Output::Output(EngineRun& run) : extraction(run), run(run), writers(WorkerCount()) {}

void Output::store(OutputItem item, std::string contents) {
    bytes += contents.size();
    files.emplace_back(std::move(item), std::move(contents));
    if (files.size() >= 64 || bytes >= 1024 * 1024) send();
}

void Output::send() {
    bytes = 0;
    writers.add([this, batch = std::make_shared<const Files>(std::exchange(files, {}))] {
        for (const auto& [item, contents] : *batch) {
            run.log((extraction.store(item, contents) ? "Extracting  " : "Skipping    ") + item.path);
        }
    });
}

void Output::finish() {
    send();
    writers.finish();
    extraction.finish();
}

bool Destination::open() {
    if (auto made = output.extraction.create(item)) file.emplace(std::move(*made));
    isRefused = !file;
    if (isRefused) run.log("Skipping    " + item.path);
    return file.has_value();
}

bool Destination::prepare() {
    return S_ISLNK(item.mode) || (item.size >= 0 && item.size <= mostInMemory) || open();
}

// A file that cannot take its contents is no reason to keep the others from theirs.
Result Destination::Write(const void* data, uint32_t size, uint32_t* processed) {
    return guarded([&] {
        if (processed) *processed = size;
        const std::string_view bytes(static_cast<const char*>(data), size);
        if (file) {
            if (!reason) file->write(bytes, reason);
        } else if (!isRefused) {
            contents += bytes;
            if (contents.size() <= mostInMemory) return Ok;
            if (S_ISLNK(item.mode)) {  // no target is that long
                isRefused = true;
                run.failed(item.path, GetText(Str::HeaderInvalid));
            } else if (open()) {  // the archive had promised less
                file->write(contents, reason);
            }
            contents.clear();
        }
        return Ok;
    });
}

void Destination::keep() {
    if (isRefused) return;
    if (!file && !S_ISLNK(item.mode)) return output.store(std::move(item), std::move(contents));
    if (!file)
        output.extraction.link(item, std::move(contents));
    else if (reason || !file->keep(reason))
        return run.failed(item.path, SystemErrorText(reason));
    run.log("Extracting  " + item.path);
}

}  // namespace sz
