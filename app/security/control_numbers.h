#pragma once

// The numbers of the controls in this folder's dialogs. A control's number is its objectName, by which tests find it.

namespace PasswordControl {
constexpr int ZipCrypto = 1690, Aes128 = 1692, Aes256 = 1694, Letters = 1955, Digits = 1953, Symbols = 1954,
              Prompt = 1203;
}  // namespace PasswordControl
