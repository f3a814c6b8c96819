/*
 * Gathers entries in shared buffers and hands them over in batches: add() stores them and calls
 * flush() on a full batch, which builds views for the sink.
 */
#include "engine/frontend/handler.h"

namespace {

constexpr size_t batchSize = 1000;

}  // namespace

bool EntryBatch::add(std::string_view path, std::string_view method, std::string_view linkTarget,
                     const ArcEntry& entry) {
    // Offsets stay valid when m_texts reallocates: after 10 characters, "a/b", "LZMA" and no link
    // give {10, 3, 4, 0}.
    m_places.push_back({m_texts.size(), path.size(), method.size(), linkTarget.size()});
    m_texts.append(path).append(method).append(linkTarget);
    m_facts.push_back(entry);
    return m_facts.size() < batchSize || flush();
}

bool EntryBatch::flush() {
    m_items.clear();
    for (size_t i = 0; i < m_facts.size(); ++i) {
        const Place& place = m_places[i];
        const char* text = m_texts.data() + place.at;
        m_items.push_back({{text, place.path},
                           {text + place.path, place.method},
                           {text + place.path + place.method, place.link},
                           m_facts[i]});
    }
    // The views point into m_texts, so it is cleared only after the sink returns.
    const bool goOn = !m_run.cancelled() &&
                      (m_items.empty() || m_sink(m_owner, m_items.data(), static_cast<uint32_t>(m_items.size())) != -1);
    m_texts.clear();
    m_places.clear();
    m_facts.clear();
    if (!goOn) m_run.cancel();
    return goOn;
}
