/*
 * Gives tests a fixed folder tree in "in" and the means to run console programs on it. The
 * constructor writes the tree before the test body runs. A test then packs it, starts the result,
 * which works in "out" unless told otherwise, and compares treeOf for the two folders.
 */
#pragma once

#include <algorithm>
#include <filesystem>
#include <map>
#include <random>
#include <string>

#include "common/process/process.h"
#include "common/testing/folder_test.h"

// For tests that pack a tree, run what was built of it and compare.
class SampleTreeTest : public FolderTest {
protected:
    using Tree = std::map<std::string, std::string>;

    SampleTreeTest() {
        // A fixed seed gives the same numbers, and so the same files, on each run.
        std::mt19937 random(1);
        std::string text, noise;
        while (text.size() < 150'000) text += "line " + std::to_string(random() % 5000) + " of the report\n";
        while (noise.size() < 70'001) noise += static_cast<char>(random());
        // The second copy of the text begins over 220,000 bytes after the first, with noise
        // between that hardly packs.
        write(in / "docs/表示ソ.txt", text + noise + text);
        write(in / "docs/deep/empty", "");
        write(in / "noise.bin", noise);
        // Given "x" it prints "ran with x beside noise.bin", which shows that the argument arrived
        // and what the current folder was; 5 cannot be mistaken for plain success.
        write(in / "setup.sh", "#!/bin/sh\necho \"ran with $1 beside $(ls noise.bin)\"\nexit 5\n");
        std::filesystem::permissions(in / "setup.sh", std::filesystem::perms(0755));
    }

    // The files below the folder, each with the length and a hash of its contents.
    static Tree treeOf(const std::filesystem::path& top) {
        Tree tree;
        // With this, a folder that is not there gives an empty tree instead of an exception.
        std::error_code missing;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(top, missing)) {
            if (!entry.is_regular_file()) continue;
            const std::string bytes = read(entry.path());
            // Names are relative to the top, so that trees in different places can be equal.
            tree[entry.path().lexically_relative(top)] =
                std::to_string(bytes.size()) + "/" + std::to_string(std::hash<std::string>()(bytes));
        }
        return tree;
    }

    // Without a desktop, and with the folder "tmp" for temporary files.
    ConsoleResult start(const std::vector<std::string>& words, ConsoleOptions options = {}) const {
        if (options.folder.empty()) options.folder = out;
        std::filesystem::create_directories(options.folder);
        std::filesystem::create_directories(folder / "tmp");
        options.environment.insert(options.environment.end(), {{"DISPLAY", ""},
                                                               {"WAYLAND_DISPLAY", ""},
                                                               {"QT_QPA_PLATFORM", ""},
                                                               {"LC_ALL", "C.UTF-8"},
                                                               {"TMPDIR", folder / "tmp"}});
        std::error_code reason;
        ConsoleResult result = RunConsoleTool(words, options, reason);
        EXPECT_FALSE(reason) << words.front() << ": " << reason.message();
        return result;
    }

    // A line for the shell, in the folder of the sample tree.
    void shell(const std::string& line) const {
        // -e ends the line at its first failing command, whose exit code the assertion then
        // reports.
        const ConsoleResult result = start({"sh", "-ec", line}, {.folder = in});
        ASSERT_EQ(result.exitCode, 0) << line << "\n" << result.output;
    }

    void emptyOut() const {
        std::error_code ignored;
        RemoveFolderTree(out, ignored);
    }

    // Empty words are found in any output, so then the exit code alone decides.
    static testing::AssertionResult ends(const ConsoleResult& result, int exitCode, const std::string& words = {}) {
        if (result.exitCode == exitCode && result.output.find(words) != std::string::npos)
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << "exit code " << result.exitCode << ":\n" << result.output;
    }

    const std::filesystem::path in = folder / "in", out = folder / "out";
};
