/*
 * Lists the byte sequences that can stand for what looks like one password. The given bytes come
 * first, then the composed and the decomposed form, then the same list for the text without white
 * space around it. A password that is not valid UTF-8 yields only itself.
 */
#include "common/text/password_spellings.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <iterator>

#include "common/text/coding.h"

std::string WithoutOuterBlanks(const std::string& password) {
    if (!IsValidUtf8(password)) return password;
    const icu::UnicodeString text = icu::UnicodeString::fromUTF8(password);
    int32_t begin = 0, end = text.length();
    while (begin < end && u_isUWhiteSpace(text[begin])) ++begin;
    while (begin < end && u_isUWhiteSpace(text[end - 1])) --end;
    if (begin == end) return password;
    std::string inner;
    return text.tempSubStringBetween(begin, end).toUTF8String(inner);
}

std::vector<std::string> PasswordSpellings(const std::string& password) {
    std::vector<std::string> spellings = {password};
    if (!IsValidUtf8(password)) return spellings;
    UErrorCode status = U_ZERO_ERROR;
    for (const auto* form : {icu::Normalizer2::getNFCInstance(status), icu::Normalizer2::getNFDInstance(status)}) {
        std::string spelling;
        icu::StringByteSink<std::string> sink(&spelling);
        if (U_SUCCESS(status)) form->normalizeUTF8(0, password, sink, nullptr, status);
        // A form equal to one already listed is dropped, so plain ASCII without outer blanks gives
        // a list of one.
        if (U_SUCCESS(status) && std::ranges::find(spellings, spelling) == spellings.end())
            spellings.push_back(spelling);
    }
    const std::string inner = WithoutOuterBlanks(password);
    // This goes one level deep at most, because the inner text has no outer blanks left to remove.
    if (inner != password) std::ranges::copy(PasswordSpellings(inner), std::back_inserter(spellings));
    return spellings;
}
