/*
 * Carries the download origin of an archive over to the files that come out of it. The constructor
 * settles everything: the setting, the switch, the archive's own attribute and perhaps a question
 * to the user. What it leaves in m_origin, put only writes, and an empty origin means no mark.
 */
#include "engine/frontend/origin_mark.h"

#include <sys/xattr.h>

#include <mutex>
#include <optional>

#include "common/files/file_attribute.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

constexpr const char* attribute = "user.xdg.origin.url";
constexpr uint32_t withoutAsking = 0xFFFF;  // settings above it

// An attribute that is missing, empty or longer than 4096 bytes gives an empty string, which
// counts as no origin.
std::string originOf(const std::string& path) {
    char room[4096];
    const ssize_t length = getxattr(path.c_str(), attribute, room, sizeof room);
    return length > 0 ? std::string(room, static_cast<size_t>(length)) : std::string();
}

// As the user decided once. When nobody answers, the mark is put: it does no harm.
bool isWanted(EngineRun& run) {
    static std::mutex lock;
    static std::optional<bool> decided;
    // Held while the question is open, so that a second run waits for the answer instead of asking
    // too.
    const std::lock_guard hold(lock);
    if (decided) return *decided;
    constexpr int informationWithYesNoCancel = 0x43, cancel = 2, yes = 6, no = 7;
    const int answer = run.message(informationWithYesNoCancel, GetText(Str::ArchiveFromOtherComputer), "NTFSZONEID.htm",
                                   GetText(Str::BlockButton), GetText(Str::UnblockButton));
    // Cancel or no answer is not remembered: the next archive with an origin asks again.
    if (answer == yes || answer == no) decided = answer == yes;
    if (answer == cancel) run.cancel();
    return answer != no && answer != cancel;
}

}  // namespace

OriginMark::OriginMark(EngineRun& run) {
    const auto setting = static_cast<uint32_t>(GetProfileInt({"Zelbor\\Settings", "NTFSZoneId"}));
    if (setting == 0 || run.has("--ZoneID")) return;
    std::string found = originOf(run.command.archive);
    // The origin is tested first, so nobody is asked about an archive without one. Settings 1 to
    // 0xFFFF ask, 0x10000 does not.
    if (!found.empty() && (setting > withoutAsking || isWanted(run))) m_origin = std::move(found);
}

void OriginMark::put(int file) const {
    if (!m_origin.empty()) SetFileAttribute(file, attribute, m_origin);
}
