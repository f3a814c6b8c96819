#pragma once

#include <sys/stat.h>

#include <deque>
#include <future>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "common/archives/command.h"
#include "common/base/descriptor.h"
#include "engine/codecs/task_queue.h"
#include "engine/formats/tar/tar_writer.h"

// One item on disk, ready to be stored.
struct TarSource {
    std::string path;  // on disk
    TarItem item;
    std::error_code trouble;  // it cannot be stored
    uint64_t device = 0, inode = 0;
    uint32_t names = 1;    // hard links to the file
    std::string contents;  // of a small file; a larger one is open
    Descriptor file;
};

// Looks at a command's sources in order and reads the small ones ahead on several threads.
class TarSources {
public:
    TarSources(const ArcCommand& command, bool keepsLinks, unsigned threads);  // else what they lead to
    size_t count() const { return names.size(); }
    uint64_t totalSize();  // of what the files hold now
    std::optional<TarSource> next();

private:
    TarSource load(const std::string& name) const;

    const ArcCommand& command;
    const unsigned threads;
    const bool keepsLinks, plainModes;
    std::vector<std::string> names;
    size_t begun = 0;
    std::deque<std::future<TarSource>> waiting;
    TaskQueue tasks;  // last: they use all of the above
};
