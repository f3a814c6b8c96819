#pragma once

#include <cstdint>
#include <string>

#include "common/archives/entry.h"

constexpr uint16_t DosAttributes = AttributeReadOnly | AttributeHidden | AttributeSystem | AttributeArchive;

bool isLink(const ArcEntry& entry);
bool IsDeviceOrPipe(uint32_t mode);

// Four letters: link, folder or archive bit; system; hidden; read-only or writable.
std::string attributeText(const ArcEntry& entry);
uint32_t windowsAttributes(const ArcEntry& entry);
