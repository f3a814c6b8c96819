#include "engine/api/kept_password.h"

#include <utility>

#include "common/files/folders.h"

std::optional<std::string>& KeptPassword() {
    static std::optional<std::string> kept;
    return kept;
}

std::string& ArchiveOfKeptPassword() {
    static std::string archive;
    return archive;
}

// Other hosts run one command at a time, so there is one callback to remember.
void KeepAcceptedPassword(ZelborHost& host) {
    static decltype(host.passwordAccepted) hostsOwn = nullptr;
    hostsOwn = std::exchange(host.passwordAccepted, [](void* owner, const char* archive, const char* password) {
        if (KeptPassword() != password) KeptPassword() = password;
        ArchiveOfKeptPassword() = FullPath(archive);
        if (hostsOwn) hostsOwn(owner, archive, password);
    });
}
