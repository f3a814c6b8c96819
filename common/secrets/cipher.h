#pragma once

#include <optional>
#include <string>
#include <string_view>

// The one encipherment of stored secrets; the engine does it. A block is a count of two bytes, then salt, verifier,
// cipher text and authentication code as in an AES entry of a ZIP archive. Keys of 48 characters or more give AES-256;
// keys of more than 128 are refused. Any thread may call.

// Whether the engine is there to do it. Without it both calls below give nothing.
bool CipherIsAvailable();

std::optional<std::string> CryptAesBuffer(const std::string& key, std::string_view text);

// Nothing for a wrong key or a damaged block. The block is read by its own size, since the count holds only 16 bits.
std::optional<std::string> CallCryptAes(const std::string& key, std::string_view block);

// 256 random bits as 64 hexadecimal digits; empty when the system has no random numbers.
std::string MakeRandomKey();

// A block in a setting that holds text: "0x" and two upper-case digits for each byte.
std::string BlockToText(std::string_view block);
std::optional<std::string> BlockFromText(std::string_view text);

// Overwrites a secret before its memory is given back, and leaves it empty.
void Cleanse(std::string& secret);
