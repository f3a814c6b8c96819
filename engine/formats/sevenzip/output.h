#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/bridge/objects.h"
#include "engine/codecs/task_queue.h"
#include "engine/frontend/extraction.h"

namespace sz {

// Where extracted items go. Small files are put on disk by other threads, many at a time, while the archive is read on.
class Output {
public:
    explicit Output(EngineRun& run);
    bool ready() const { return extraction.ready(); }
    void store(OutputItem item, std::string contents);
    void finish();

    Extraction extraction;

private:
    using Files = std::vector<std::pair<OutputItem, std::string>>;
    void send();

    EngineRun& run;
    Files files;
    size_t bytes = 0;
    TaskQueue writers;  // last: it uses all of the above
};

// Takes the contents of one item: into memory when they are few or a link's target, else to the item's file.
class Destination final : public Served<SequentialOutStream> {
public:
    Destination(EngineRun& run, Output& output, OutputItem item) : run(run), output(output), item(std::move(item)) {}

    bool prepare();  // false: the item is left out, and the result says so
    Result Write(const void* data, uint32_t size, uint32_t* processed) override;
    void keep();  // complete and right

private:
    bool open();

    EngineRun& run;
    Output& output;
    OutputItem item;
    std::optional<OutputFile> file;
    std::string contents;
    std::error_code reason;
    bool isRefused = false;
};

}  // namespace sz
