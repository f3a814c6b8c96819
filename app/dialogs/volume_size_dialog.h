#pragma once

#include <cstdint>
#include <optional>

class QWidget;

// The size of each volume of a split archive in KB, kept as VolumeSize of the section "Cab32" or "RAR".
std::optional<uint32_t> AskVolumeSize(QWidget* owner, const char* section);
uint32_t StoredVolumeSize(const char* section);
