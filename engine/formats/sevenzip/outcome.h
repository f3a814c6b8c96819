#pragma once

#include <cstdint>
#include <string>

#include "engine/bridge/interfaces.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

// What the 7-Zip engine says of an item's contents once it has read them.
enum Outcome : int32_t {
    Good = 0,
    UnsupportedMethod = 1,
    DataDamaged = 2,
    SumWrong = 3,
    DataUnavailable = 4,
    DataFollow = 6,
    WrongKey = 9
};

const char* OutcomeWords(int32_t outcome);                     // for the log, as the engine's own program puts it
std::string OutcomeReason(int32_t outcome, bool isEncrypted);  // for the user

// Whether the engine has noticed that the archive's headers are damaged or break off.
bool HasBrokenHeaders(InArchive& archive);
// The reader of ARJ archives takes any damaged header for the end. Behind the true one may stand whatever a transfer by
// modem has filled up its last block with.
bool IsCutOff(InArchive& archive, FileReader& file);

}  // namespace sz
