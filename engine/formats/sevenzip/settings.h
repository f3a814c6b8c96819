#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/bridge/values.h"
#include "engine/frontend/run.h"

namespace sz {

// What the engine is told before it writes or reads. All goes over in one call, because each call begins with the
// defaults.
class WriteSettings {
public:
    template <typename... Type>
    void add(std::string_view name, Type... value) {  // a name may have its value in itself: "d64m"
        m_names.push_back(toWide(name));
        m_values.emplace_back(value...);
    }
    Result apply(Settings& settings) const;

private:
    std::vector<std::wstring> m_names;
    std::vector<OwnValue> m_values;
};

// How LZMA gets along with so much memory: fewer threads first, since a smaller dictionary packs less well. Nothing
// where the level takes no larger one by itself.
struct LzmaSize {
    uint32_t threads;
    std::optional<uint32_t> dictionary;  // its binary logarithm
};
LzmaSize fittingLzma(uint32_t level, uint32_t threads, uint64_t memory);

WriteSettings sevenZipSettings(const EngineRun& run, bool encryptNames, bool createTimes);
WriteSettings zipSettings(const EngineRun& run, bool encrypt);
WriteSettings readingSettings(const EngineRun& run);  // of a 7z archive

}  // namespace sz
