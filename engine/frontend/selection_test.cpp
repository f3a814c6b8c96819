/*
 * Checks which entries a Selection picks when paths differ only in how their letters are encoded,
 * and when a file and a folder share one path. Each test feeds the paths in archive order to
 * wants(), and two of them write the answers as a string with one "y" or "n" per entry.
 */
#include "engine/frontend/selection.h"

#include <gtest/gtest.h>

// Macs write accents and voice marks as characters of their own.
TEST(Selection, MeansTheSameBytesElseTheSameLetters) {
    const std::string apart = "か\u3099", composed = "が";
    // Where both spellings exist, settle() finds the name by its bytes and the twin is refused:
    // "ny". A pattern has no such preference and takes both.
    const struct {
        ArcName name;
        std::vector<std::string> paths;
        std::string wanted;
    } cases[] = {
        {{composed}, {apart, "か"}, "yn"},
        {{composed}, {apart, composed}, "ny"},
        {{apart}, {composed, apart}, "ny"},
        {{composed, ArcName::Tree}, {apart + "/a", "b"}, "yn"},
        {{composed, ArcName::Tree}, {apart + "/a", composed + "/a"}, "ny"},
        {{composed + "*", ArcName::Pattern}, {apart + ".txt", composed + ".txt", "か.txt"}, "yyn"},
    };
    for (const auto& [name, paths, wanted] : cases) {
        // Needs a variable of its own, since Selection only refers to the vector.
        const std::vector<ArcName> names = {name};
        Selection selection(names);
        selection.settle({paths.begin(), paths.end()});
        std::string answers;
        for (uint32_t index = 0; index < paths.size(); ++index)
            answers += selection.wants(paths[index], index) ? 'y' : 'n';
        EXPECT_EQ(answers, wanted) << paths[0] << " " << name.path;
        EXPECT_TRUE(selection.notFound().empty());
    }
}

// A tar archive is read from its beginning, and nobody knows there what will follow.
TEST(Selection, AListedNameMeansNoTwinWhereThePathsAreNotKnown) {
    const std::string apart = "か\u3099", composed = "が";
    for (const auto kind : {ArcName::Entry, ArcName::Tree}) {
        // Any stamp other than the empty one makes the constructor treat the name as exact, and no
        // settle() follows to change that.
        const std::vector<ArcName> names = {{.path = composed, .kind = kind, .listed = {.size = 1}}};
        Selection selection(names);
        EXPECT_FALSE(selection.wants(apart, 0));
        EXPECT_TRUE(selection.wants(composed, 1));
    }
}

TEST(Selection, AChosenFolderIsNotAFileOfItsName) {
    const std::vector<std::string> paths = {"a", "a/b", "a"};  // a file, what is in the folder, and that folder itself
    const auto wanted = [&](const ArcName& name) {
        const std::vector<ArcName> names = {name};
        Selection selection(names, [](uint32_t index) { return index < 2; });
        selection.settle({paths.begin(), paths.end()});
        std::string answers;
        for (uint32_t index = 0; index < paths.size(); ++index)
            answers += selection.wants(paths[index], index) ? 'y' : 'n';
        return answers;
    };
    // Entry 0 is refused as a file, "a/b" is wanted through the folder above it, and entry 2 is
    // the folder itself.
    EXPECT_EQ(wanted({"a", ArcName::Tree, 2}), "nyy");
    EXPECT_EQ(wanted({"a", ArcName::Tree, MadeUpEntry}), "nyy");
    EXPECT_EQ(wanted({"a", ArcName::Tree}), "yyy") << "who types a name may mean either";
}
