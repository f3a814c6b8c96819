#include "common/secrets/stored_master_key.h"

#include "common/secrets/cipher.h"
#include "common/settings/profile.h"

namespace {

const Setting keySetting = {"Option", "PassManageMasterKey"}, waySetting = {"Option", "UseWindowHello"};

}  // namespace

MasterKeyState GetMasterKeyState() {
    if (!HasProfileValue(keySetting)) return MasterKeyState::None;
    return GetProfileBinary(keySetting).starts_with(ProtectedKeyMark) ? MasterKeyState::Protected
                                                                      : MasterKeyState::Legacy;
}

bool IsMasterKey(const std::string& text) {
    const std::string value = GetProfileBinary(keySetting);
    return value.starts_with(ProtectedKeyMark) && CallCryptAes(text, value.substr(ProtectedKeyMark.size())) == text;
}

Authentication GetAuthentication() {
    if (GetMasterKeyState() == MasterKeyState::None) return Authentication::None;
    const bool usesGate = GetProfileInt(waySetting) == static_cast<int>(Authentication::IdentityGate);
    return usesGate ? Authentication::IdentityGate : Authentication::MasterPassword;
}
