#pragma once

#include <cstdint>
#include <optional>

#include "common/settings/setting.h"

class QWidget;

// The size of each volume of a split archive in KB, kept as VolumeSize of the section "Cab32" or "RAR".
std::optional<uint32_t> AskVolumeSize(QWidget* owner, SettingSection section);
uint32_t StoredVolumeSize(SettingSection section);
