/*
 * Checks the naming rules and the step from selected entries to a command against one small table.
 * The first test runs a list of names through ValidateEntryName and compares both the verdict and
 * the message a scripted user received. The second looks at the names and the encryption state
 * that a selection yields.
 */
#include "app/views/entry_names.h"

#include <gtest/gtest.h>

#include "app/core/scripted_user.h"

namespace {

// "docs" and "docs/deep" are not added themselves; they come from the path of the third file, and
// the second test relies on finding "docs".
ArcEntryMap sample() {
    ArcEntryMap table;
    ArcEntry plain{}, secret{};
    secret.encryption = EncryptState::Encrypted;
    table.add("a.txt", plain);
    table.add("b.txt", plain);
    table.add("docs/deep/secret.txt", secret);
    table.finish();
    return table;
}

}  // namespace

TEST(EntryNames, RefusesWhatOtherSystemsCannotHold) {
    const ArcEntryMap table = sample();
    constexpr const char* forbidden = "ファイル名には";
    constexpr const char* wanted = "ファイル名を入力";
    const struct {
        std::string name;
        NameUse use;
        bool accepted;
        const char* said;  // how the message begins; empty: none
    } cases[] = {
        {"new.txt", NameUse::File, true, ""},
        {"CONFIG", NameUse::File, true, ""},
        {"COM10", NameUse::File, true, ""},
        {"", NameUse::File, false, wanted},
        {"a:b", NameUse::File, false, forbidden},
        {"Con.txt", NameUse::File, false, forbidden},
        {"com1.log", NameUse::File, false, forbidden},
        {" x", NameUse::File, false, ""},
        {"..", NameUse::File, false, wanted},
        {"a.", NameUse::File, true, ""},
        {"a.", NameUse::Folder, false, wanted},
        {std::string(1024, 'x'), NameUse::File, false, "パス名が長すぎます"},
        {"A.TXT", NameUse::File, false, "名前の変更はできません"},
        {"A.TXT", NameUse::Archive, true, ""},
        {"B.txt", NameUse::File, true, ""},  // its own name in other letters
    };
    for (const auto& one : cases) {
        // A new user for each case, so that the messages counted below belong to this name alone.
        ScriptedUser user;
        // The entry being renamed is b.txt in the top folder. That is why "A.TXT" collides with
        // a.txt while "B.txt" passes.
        EXPECT_EQ(ValidateEntryName(one.name, one.use, table, ArcEntryMap::None, table.find("b.txt")), one.accepted)
            << one.name;
        ASSERT_EQ(user.said.size(), *one.said ? 1u : 0u) << one.name;
        EXPECT_TRUE(user.said.empty() || user.said.front().startsWith(one.said)) << one.name;
    }
}

TEST(EntryNames, SelectionBecomesNamesOfACommand) {
    const ArcEntryMap table = sample();
    const std::vector<ArcName> names = SelectedNames(table, {table.find("a.txt"), table.find("docs")});
    ASSERT_EQ(names.size(), 2u);
    EXPECT_EQ(names[0].kind, ArcName::Entry);
    EXPECT_EQ(names[1].path, "docs");
    EXPECT_EQ(names[1].kind, ArcName::Tree);
    EXPECT_EQ(SelectionEncryption(table, {table.find("a.txt")}), EncryptState::None);
    // The encrypted file lies two levels below, so this passes only if the search goes down
    // through "docs/deep".
    EXPECT_EQ(SelectionEncryption(table, {table.find("docs")}), EncryptState::Encrypted);
    EXPECT_EQ(SelectionEncryption(table, {}), EncryptState::Encrypted) << "the whole archive";
}
