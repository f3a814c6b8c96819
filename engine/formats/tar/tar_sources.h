#pragma once

#include <deque>
#include <future>
#include <map>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "common/base/descriptor.h"
#include "engine/codecs/task_queue.h"
#include "engine/formats/tar/tar_writer.h"
#include "engine/frontend/change_plan.h"

// One item on disk, ready to be stored.
struct TarSource {
    TarItem item;
    std::error_code trouble;  // it cannot be stored
    uint64_t device = 0, inode = 0;
    uint32_t names = 1;    // hard links to the file
    std::string contents;  // of a small file; a larger one is open
    Descriptor file;
};

// Gives the sources of a new archive in order. The small ones are read ahead on several threads.
class TarSources {
public:
    TarSources(const std::vector<NewItem>& items, bool plainModes, unsigned threads);
    std::optional<TarSource> next();

private:
    TarSource load(const NewItem& source) const;

    const std::vector<NewItem>& m_items;
    const bool m_plainModes;
    std::map<uint32_t, std::string> m_userNames, m_groupNames;  // by their numbers, as far as met
    size_t m_begun = 0;
    std::deque<std::future<TarSource>> m_waiting;
    TaskQueue m_tasks;  // last: they use all of the above
};
