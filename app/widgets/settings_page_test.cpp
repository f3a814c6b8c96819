/*
 * Takes one spin box through a refused save, a reload and an accepted save, and compares the
 * profile and the change mark after each.
 */
#include "app/widgets/settings_page.h"

#include <gtest/gtest.h>

#include "common/settings/profile.h"

TEST(SettingsPage, WritesOnlyWhatItsChecksAccept) {
    constexpr int anyNumber = 1, mostTabs = 50;
    WriteProfileInt({"Option", "MaxTab"}, 5);
    SettingsPage page;
    QSpinBox* tabs = page.spin(anyNumber, {"Option", "MaxTab"}, 2, mostTabs);
    page.place(SettingsPage::Left, tabs);
    page.onCheck([&]() -> std::optional<SettingsPage::Refusal> {
        if (tabs->value() == mostTabs) return SettingsPage::Refusal{"too many", tabs};
        return std::nullopt;
    });
    EXPECT_FALSE(page.isChanged());

    tabs->setValue(mostTabs);
    // The refused 50 must leave the stored 5 alone and the page marked as changed.
    EXPECT_EQ(page.save().value().control, tabs);
    EXPECT_TRUE(page.isChanged());
    EXPECT_EQ(GetProfileInt({"Option", "MaxTab"}), 5);

    page.load();
    EXPECT_EQ(tabs->value(), 5);
    EXPECT_FALSE(page.isChanged());

    // 7 passes the check, so save() returns no refusal.
    tabs->setValue(7);
    EXPECT_FALSE(page.save());
    EXPECT_FALSE(page.isChanged());
    EXPECT_EQ(GetProfileInt({"Option", "MaxTab"}), 7);
}
