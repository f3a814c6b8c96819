#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "common/archives/command.h"
#include "engine/frontend/run.h"

// Collects listed entries and hands them to the caller in batches. The last one is flushed when the handler is done.
class EntryBatch {
public:
    EntryBatch(EngineRun& run, void* owner, ArcListSink sink) : m_run(run), m_owner(owner), m_sink(sink) {}
    // Copies the texts. False: the listing is to stop.
    bool add(std::string_view path, std::string_view method, std::string_view linkTarget, const ArcEntry& facts);
    bool flush();

private:
    struct Place {
        size_t at, path, method, link;  // the texts stand one after another
    };
    EngineRun& m_run;
    void* m_owner;
    ArcListSink m_sink;
    std::string m_texts;
    std::vector<Place> m_places;
    std::vector<ArcEntry> m_facts;
    std::vector<ArcListItem> m_items;
};

// What serves one family of archives. The functions answer with an ArcResult code; after ArcDone the run's own
// outcome() counts. The archive exists unless the letter can make it, and a list is never asked of an empty one.
struct ArcHandler {
    int (*list)(EngineRun&, EntryBatch&);  // entries in archive order
    int (*run)(EngineRun&);                // every letter; ArcImpossible for those the family does not know
    static constexpr int CannotBeChecked = 0x8000;
    static constexpr uint16_t BrokenHeader = 8;  // a `kind`
    // 1 sound, 0 header errors (`kind` is what GetErrType answers), CannotBeChecked, -1 not of this type
    int (*check)(const ArcFile&, uint16_t& kind);
};
