#pragma once

#include <optional>
#include <string>

#include "common/archives/probe.h"

// Whether it is a cabinet or a Windows program that carries a digital signature, valid or not.
bool HasSignature(const ArcFile& file);

// What a change would break although the format allows it, in the user's words: the CRC that a self-extractor checks
// itself with, or a digital signature unless the settings give it up. Nothing when there is neither.
std::optional<std::string> ProtectionOf(const ArcFile& file);

// Whether it is a cabinet that continues another one or goes on in another one.
bool IsCabinetVolume(const ArcFile& file);
