/*
 * Turns byte counts into text. The scaled form picks its unit from the size alone, while the other
 * two first ask the profile setting whether to show bytes.
 */
#include "common/text/sizes.h"

#include <cstdio>

#include "common/settings/profile.h"

namespace {

constexpr double kilo = 1024, mega = kilo * 1024, giga = mega * 1024, tera = giga * 1024;

std::string withUnit(const char* format, double number) {
    char text[64];
    snprintf(text, sizeof text, format, number);
    return text;
}

std::string wholeKilobytes(uint64_t bytes) {
    // Rounds up, so 1025 bytes are 2 KB and only 0 gives "0 KB". Adding 1023 before dividing would
    // overflow near the largest number.
    return FormatThousands(bytes / 1024 + (bytes % 1024 ? 1 : 0)) + " KB";
}

std::string scaled(double bytes) {
    if (bytes >= tera) return withUnit("%.2f TB", bytes / tera);
    if (bytes >= giga) return withUnit("%.2f GB", bytes / giga);
    if (bytes >= mega) return withUnit("%.2f MB", bytes / mega);
    if (bytes >= kilo) return withUnit("%.2f KB", bytes / kilo);
    return withUnit("%.0f", bytes);
}

}  // namespace

std::string FormatThousands(uint64_t number) {
    std::string text = std::to_string(number);
    // Works from the right, so a comma put in does not shift the places still to come: 1234567
    // becomes "1234,567", then "1,234,567". The signed index ends the loop for short numbers.
    for (int at = static_cast<int>(text.size()) - 3; at > 0; at -= 3) text.insert(at, ",");
    return text;
}

std::string FormatSizeText(uint64_t bytes, SizeForm form) {
    if (form == SizeForm::Scaled) return scaled(static_cast<double>(bytes));
    const bool inBytes = GetProfileInt({"Settings", "fFileSize"}) == 0;
    if (form == SizeForm::Column) return inBytes ? FormatThousands(bytes) : wholeKilobytes(bytes);
    if (inBytes) return FormatThousands(bytes) + " bytes";
    if (static_cast<double>(bytes) >= giga) return withUnit("%0.2f GB", static_cast<double>(bytes) / giga);
    if (static_cast<double>(bytes) >= mega) return withUnit("%0.2f MB", static_cast<double>(bytes) / mega);
    return wholeKilobytes(bytes);
}
