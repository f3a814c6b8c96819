#pragma once

#include <cstdint>
#include <functional>
#include <vector>

class ArcEntryMap;
struct TabData;

// The last changes of an SQLite database that was packed while in use lie beside it. Without them it is an older one,
// or damaged, so they come along with a database that was chosen by itself.

// The journals in the archive whose databases are chosen.
std::vector<uint32_t> JournalsOf(const ArcEntryMap& entries, const std::function<bool(uint32_t database)>& isChosen);

// The chosen entries, behind the journals of those that are databases. A site's may be in use just now, and are left as
// they are.
std::vector<uint32_t> WithJournals(const TabData& tab, const std::vector<uint32_t>& chosen);
