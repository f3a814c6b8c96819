/*
 * Writes failures as text for the user, with the path before a reason that lacks it; 12 failures
 * with `most` 10 give ten lines and "… (12)", the total.
 */
#include "common/archives/failures.h"

std::string FailureLines(const std::vector<ArcFailure>& failures, size_t most) {
    std::string text;
    for (size_t at = 0; at < failures.size() && at < most; ++at) {
        const ArcFailure& failure = failures[at];
        if (at) text += '\n';
        const bool isNamed = failure.reason.find(failure.path) != std::string::npos;  // also when there is no name
        text += isNamed ? failure.reason : failure.path + ": " + failure.reason;
    }
    if (failures.size() > most) text += "\n… (" + std::to_string(failures.size()) + ")";
    return text;
}
