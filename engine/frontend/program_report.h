#pragma once

#include <string>

#include "engine/frontend/run.h"

// What a test tells of the command's file apart from its entries, whatever the format: the verdict on its signature
// and its signer, and of a program what it is, its version texts and its SHA-256. Empty for a plain archive.
std::string ProgramReport(EngineRun& run);

// The line for other bytes in front of an archive; empty when there are none, or when they are a program.
std::string LeadingDataNote(const ArcFile& file);

// Why an archive that is followed by another one does not come out as a whole.
inline constexpr const char* UnreadBehindText = "後ろに続くデータ (別の書庫など) は読み込めません。";

// Of a damaged archive. The failures name only entries whose headers are there; perhaps there are none of these.
inline constexpr const char* NamelessLossText = "名前のわからない項目が失われている可能性があります。";
