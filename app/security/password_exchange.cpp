// What the running programs of one user tell each other about passwords. The channel admits only that user, and still
// no message is taken on trust: a key counts only when the stored value confirms it, and a reset only when the stored
// key is gone. Remembered passwords need no message, since they travel through password.dat.

#include "app/security/arc_passwords.h"
#include "common/instances/instances.h"
#include "common/look/worker.h"

namespace {

// "code" in a message: one of these two, or for an offer the size of the key in "data" plus one.
constexpr int keyRequest = -1, resetNotice = 1;
// "result" in an answer: one of these two, or for a key request the size of the key in "data".
constexpr int accepted = 0, refused = -1;

std::string bytesOf(const QCborMap& map, const char* name) {
    return map[QLatin1String(name)].toByteArray().toStdString();
}

std::vector<QCborMap> askOthers(const QCborMap& message) {
    if (OtherInstances().empty()) return {};
    return RunOnWorker([&] { return ExchangePasswordData(message); });
}

}  // namespace

std::optional<std::string> CMemArcPassData::FindArcPasswordAnywhere(const std::string& archive) {
    if (auto here = FindArcPassword(archive)) return here;
    const std::string path = keyOf(archive);
    for (const QCborMap& answer : askOthers(
             {{"archive", QByteArray::fromStdString(path)}, {"digest", QString::fromStdString(ArchiveDigest(path))}})) {
        if (std::string password = bytesOf(answer, "password"); !password.empty()) return password;
    }
    return std::nullopt;
}

bool CMemArcPassData::RequestMasterKey() {
    if (GetMasterKeyState() == MasterKeyState::None) return false;
    if (HasMasterKey()) return true;
    for (const QCborMap& answer : askOthers({{"code", keyRequest}})) {
        if (unlock(bytesOf(answer, "data"))) break;
    }
    return HasMasterKey();
}

void CMemArcPassData::BroadcastPasswordData() {
    const QByteArray key = QByteArray::fromStdString(masterKey());
    askOthers(key.isEmpty() ? QCborMap{{"code", resetNotice}} : QCborMap{{"code", key.size() + 1}, {"data", key}});
}

QCborMap CMemArcPassData::answer(const QCborMap& request) {
    if (!request.contains(QLatin1String("code"))) {
        const auto password =
            find(bytesOf(request, "archive"), request[QLatin1String("digest")].toString().toStdString());
        if (!password) return {{"answer", "none"}};
        return {{"answer", "known"}, {"password", QByteArray::fromStdString(*password)}};
    }
    const qint64 code = request[QLatin1String("code")].toInteger();
    if (code == keyRequest) {
        const QByteArray key = QByteArray::fromStdString(masterKey());
        return {{"result", key.size()}, {"data", key}};
    }
    if (code == resetNotice) {
        if (GetMasterKeyState() == MasterKeyState::None) forgetAll();
        return {{"result", accepted}};
    }
    const std::string offered = bytesOf(request, "data");
    const bool taken = code == static_cast<qint64>(offered.size()) + 1 && unlock(offered);
    return {{"result", taken ? accepted : refused}};
}
