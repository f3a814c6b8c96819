#include "app/shellops/hand_over.h"

#include <algorithm>

#include "common/archives/probe.h"
#include "common/instances/instances.h"
#include "common/settings/profile.h"

namespace {

bool isArchive(const std::string& path) {
    std::error_code trouble;
    return probeArchive(path, ProbeDepth::Quick, trouble).type != ArchiveTypeCode::Unknown && !trouble;
}

bool isTaken(const std::optional<QCborMap>& answer) {
    const QString result = answer ? answer->value(QLatin1String("answer")).toString() : QString();
    return result == "opened" || result == "waiting";
}

}  // namespace

bool HandOverArchives(StartWishes& wishes) {
    constexpr int64_t severalWindows = 1, tabs = 2;
    std::vector<std::string>& archives = wishes.archives;
    const int64_t mode = GetProfileInt("Option", "ManyInstance");
    if (archives.empty() || wishes.ownWindow || mode == severalWindows) return false;
    if (archives.size() > 1 && (mode != tabs || !std::ranges::all_of(archives, isArchive))) return false;
    const std::vector<Instance> others = OtherInstances();
    if (others.empty()) return false;
    const bool several = archives.size() > 1;
    const std::string first = archives.front(), inside = wishes.inside;
    HandOverMode how = HandOverMode::Plain;
    while (!archives.empty() && isTaken(HandOver(others.front(), archives.front(), wishes.inside, how))) {
        archives.erase(archives.begin());
        wishes.inside.clear();
        how = HandOverMode::Tab;
    }
    // The first one is to be seen in the end, also when the window was busy and opens them one after another.
    if (archives.empty() && several) HandOver(others.front(), first, inside, HandOverMode::Plain);
    return archives.empty();
}
