#pragma once

#include <optional>
#include <string>

#include "common/archives/host.h"

// The one password that the exports keep for other hosts between their calls.
std::optional<std::string>& KeptPassword();
// The archive that it has opened; empty when the host has given it by itself.
std::string& ArchiveOfKeptPassword();

// Makes the password that opens an item during this host's command the kept one. The host is told as before.
void KeepAcceptedPassword(ZelborHost& host);
