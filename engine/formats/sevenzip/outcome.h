#pragma once

#include <cstdint>
#include <string>

namespace sz {

// What the 7-Zip engine says of an item's contents once it has read them.
enum Outcome : int32_t {
    Good = 0,
    UnsupportedMethod = 1,
    DataDamaged = 2,
    SumWrong = 3,
    DataUnavailable = 4,
    WrongKey = 9
};

const char* OutcomeWords(int32_t outcome);                     // for the log, as the engine's own program puts it
std::string OutcomeReason(int32_t outcome, bool isEncrypted);  // for the user

}  // namespace sz
