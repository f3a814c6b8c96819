#include "common/archives/failures.h"

constexpr size_t MostLines = 10;

std::string FailureLines(const std::vector<ArcFailure>& failures) {
    std::string text;
    for (size_t at = 0; at < failures.size() && at < MostLines; ++at) {
        const ArcFailure& failure = failures[at];
        if (at) text += '\n';
        const bool isNamed = failure.reason.find(failure.path) != std::string::npos;  // also when there is no name
        text += isNamed ? failure.reason : failure.path + ": " + failure.reason;
    }
    if (failures.size() > MostLines) text += "\n… (" + std::to_string(failures.size()) + ")";
    return text;
}
