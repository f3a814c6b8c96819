#pragma once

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

WriteSettings sevenZipSettings(const EngineRun& run, bool encryptNames, bool createTimes);
WriteSettings zipSettings(const EngineRun& run, bool encrypt);
WriteSettings readingSettings(const EngineRun& run);  // of a 7z archive

}  // namespace sz
