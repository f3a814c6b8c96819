#include "common/text/password_spellings.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include <algorithm>

#include "common/text/coding.h"

std::vector<std::string> PasswordSpellings(const std::string& password) {
    std::vector<std::string> spellings = {password};
    if (IsAscii(password) || !IsValidUtf8(password)) return spellings;
    UErrorCode status = U_ZERO_ERROR;
    for (const auto* form : {icu::Normalizer2::getNFCInstance(status), icu::Normalizer2::getNFDInstance(status)}) {
        std::string spelling;
        icu::StringByteSink<std::string> sink(&spelling);
        if (U_SUCCESS(status)) form->normalizeUTF8(0, password, sink, nullptr, status);
        if (U_SUCCESS(status) && std::ranges::find(spellings, spelling) == spellings.end())
            spellings.push_back(spelling);
    }
    return spellings;
}
