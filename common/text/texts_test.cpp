/*
 * Checks patterns against values that fit them, do not fit them or are missing, and then the texts
 * for system errors, both those in the table and an unknown one.
 */
#include "common/text/texts.h"

#include <gtest/gtest.h>

namespace {

TEST(Texts, ValuesTakeThePlacesInOrder) {
    // Too large for an int, so it turns negative, as such error numbers do when they arrive.
    const int refused = static_cast<int>(0x80004005);
    struct Case {
        const char* pattern;
        std::vector<TextValue> values;
        const char* wanted;
    };
    // 7.25 is exact in binary and lies halfway, so it is rounded to the even digit, 7.2.
    const Case cases[] = {
        {"%s.%03d 100%%", {textValue("a%s%n"), textValue(7)}, "a%s%n.007 100%"},
        {"%02d:%02d", {textValue(5), textValue(123u)}, "05:123"},
        {"%4.1f%%|%0.0f%%", {textValue(7.25), textValue(99.6)}, " 7.2%|100%"},
        {"BUD%c%c%c-SFX", {textValue('Z'), textValue('I'), textValue('P')}, "BUDZIP-SFX"},
        {"0x%08X", {textValue(refused)}, "0x80004005"},
        {"%d %s", {textValue("1,234"), textValue(5)}, "1,234 5"},
        {"(%temp%) %d", {textValue(uint64_t{1} << 63)}, "(%temp%) 9223372036854775808"},
        {"%Y-%m-%d %H%M%S %a", {}, "%Y-%m-%d %H%M%S %a"},
        {"%s and %s", {textValue("one")}, "one and %s"},
    };
    for (const Case& c : cases) EXPECT_EQ(FormatTextValues(c.pattern, c.values), c.wanted);
}

TEST(Texts, Reasons) {
    const auto known = SystemErrorText(std::make_error_code(std::errc::no_space_on_device));
    EXPECT_EQ(known, "ディスクの空き容量が足りません。");
    EXPECT_EQ(SystemErrorText({ENOSPC, std::system_category()}), known);
    // The Japanese full stop at the end shows that the text came from the table and not from the
    // library.
    for (const int error : {ENOSYS, ENOTCONN, ESTALE, EHOSTDOWN, ENODEV})
        EXPECT_TRUE(SystemErrorText({error, std::generic_category()}).ends_with("。")) << error;
    EXPECT_EQ(SystemErrorText({99999, std::system_category()}), "Unknown error 99999");
}

}  // namespace
