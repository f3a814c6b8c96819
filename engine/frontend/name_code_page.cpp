#include "engine/frontend/name_code_page.h"

#include <map>
#include <mutex>

#include "common/text/coding.h"

namespace {

std::mutex lock;

std::map<std::string, int>& chosen() {
    static std::map<std::string, int> pages;
    return pages;
}

}  // namespace

int ChooseNameCodePage(EngineRun& run, std::string_view bytes) {
    const std::string& archive = run.command.archive;
    if (const std::optional<int> known = ChosenNameCodePage(archive)) return *known;
    const int answer = run.codePage(bytes);
    if (answer < 0) return OldCodePage();  // a later command may have somebody to ask
    const std::lock_guard hold(lock);
    return chosen().insert_or_assign(archive, answer ? answer : OldCodePage()).first->second;
}

std::optional<int> ChosenNameCodePage(const std::string& archive) {
    const std::lock_guard hold(lock);
    const auto found = chosen().find(archive);
    return found == chosen().end() ? std::nullopt : std::optional(found->second);
}

void ForgetNameCodePage(const std::string& archive) {
    const std::lock_guard hold(lock);
    chosen().erase(archive);
}

std::string NameDecoder::text(std::string_view bytes) {
    if (IsValidUtf8(bytes)) return std::string(bytes);
    std::optional<std::string> name = decoded(bytes);
    if (!name && !asked) {
        asked = true;
        codePage = ChooseNameCodePage(run, bytes);
        name = decoded(bytes);
    }
    return name ? *name : std::string(bytes);  // what no page explains keeps its bytes
}

std::optional<std::string> NameDecoder::decoded(std::string_view bytes) const {
    bool lossy = false;
    std::string name = DecodeText(bytes, codePage, &lossy);
    return lossy ? std::nullopt : std::optional(std::move(name));
}
