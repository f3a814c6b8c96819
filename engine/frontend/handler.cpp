#include "engine/frontend/handler.h"

namespace {

constexpr size_t batchSize = 1000;

}  // namespace

bool EntryBatch::add(std::string_view path, std::string_view method, std::string_view linkTarget,
                     const ArcEntry& entry) {
    places.push_back({texts.size(), path.size(), method.size(), linkTarget.size()});
    texts.append(path).append(method).append(linkTarget);
    facts.push_back(entry);
    return facts.size() < batchSize || flush();
}

bool EntryBatch::flush() {
    items.clear();
    for (size_t i = 0; i < facts.size(); ++i) {
        const Place& place = places[i];
        const char* text = texts.data() + place.at;
        items.push_back({{text, place.path},
                         {text + place.path, place.method},
                         {text + place.path + place.method, place.link},
                         facts[i]});
    }
    const bool goOn =
        !run.cancelled() && (items.empty() || sink(owner, items.data(), static_cast<uint32_t>(items.size())) != -1);
    texts.clear();
    places.clear();
    facts.clear();
    if (!goOn) run.cancel();
    return goOn;
}
