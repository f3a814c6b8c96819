/*
 * A fixture that lays out a small source tree, runs engine commands on one archive and lets tests
 * look at the outcome. SetUp() fills the source folder, create() packs it through run(), and
 * list(), failures() and expectSound() then examine the archive or the last result. The command
 * and result are members, so they carry over from one run to the next within a test.
 */
#pragma once

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "common/testing/folder_test.h"
#include "engine/api/commands.h"

// For the tests of a family that is read and written: some files, and commands for the archive that is made of them.
class ArchiveTest : public FolderTest {
protected:
    using Names = std::vector<ArcName>;
    using Switches = std::vector<std::string>;

    ArchiveTest(ArchiveTypeCode type, const char* name) : type(type), name(name) {}
    void SetUp() override {
        archive = folder / name;
        source = folder / "in";
        out = folder / "out";
        std::filesystem::create_directories(source / "docs/deep");
        put("readme.txt", "read me, read me, read me, read me");
        // 3,000,001 bytes, where the single "b" at the end shows whether the tail survived.
        put("docs/a.txt", std::string(3'000'000, 'a') + "b");
        put("docs/deep/日本語.txt", "c");
        put("run.sh", "#!/bin/sh\n");
        chmod((source / "run.sh").c_str(), 0755);
    }

    void put(const std::string& file, const std::string& text) const {
        std::ofstream(source / file, std::ios::binary) << text;
    }
    void write(const std::string& bytes) const { std::ofstream(archive, std::ios::binary) << bytes; }

    // Adding reads from the source folder, and extracting writes to the out folder; for other
    // letters the output folder is the place inside the archive. Fields not set here, such as the
    // overwrite rule, keep what a test gave them.
    int run(char letter, Names names = {}, Switches switches = {}) {
        command.type = type;
        command.letter = letter;
        command.archive = archive;
        command.names = std::move(names);
        command.switches = std::move(switches);
        command.baseFolder = letter == 'a' || letter == 'f' ? source.string() : "";
        command.outputFolder = letter == 'x' ? out.string() : inside;
        return runCommand(command, &host, result);
    }
    int create(Switches switches = {}) {
        return run('a', {{"readme.txt"}, {"docs"}, {"docs/a.txt"}, {"docs/deep/日本語.txt"}, {"run.sh"}},
                   std::move(switches));
    }

    // Paths in archive order, one blank between them.
    std::string list() {
        std::string paths;
        ArcCommand listing;
        listing.type = type;
        listing.archive = archive;
        // Captures nothing; the string to fill arrives through the owner pointer.
        const auto add = [](void* owner, const ArcListItem* items, uint32_t count) {
            auto& paths = *static_cast<std::string*>(owner);
            for (uint32_t i = 0; i < count; ++i) paths.append(paths.empty() ? "" : " ").append(items[i].path);
            return 0;
        };
        // A result of its own, so failures() still tells of the last run.
        ArcResult listed;
        EXPECT_EQ(listEntries(listing, &host, &paths, add, listed), ArcDone);
        return paths;
    }
    // What programs of other makers think of it.
    void expectSound(const char* judge) const {
        // The judge stands unquoted and can bring options along, as "tar -tf" does; only exit
        // status 0 passes.
        EXPECT_EQ(std::system((std::string(judge) + " '" + archive.string() + "' >/dev/null 2>&1").c_str()), 0)
            << judge;
    }
    std::string failures() const {
        std::string text;
        for (const ArcFailure& failure : result.failures) text += failure.path + ": " + failure.reason + "\n";
        return text;
    }

    const ArchiveTypeCode type;
    const char* const name;
    std::filesystem::path archive, source, out;
    std::string inside;  // where new entries go in the archive
    ArcCommand command{.overwrite = Overwrite::All};
    ZelborHost host{sizeof(ZelborHost)};
    ArcResult result;
};
