/*
 * Puts given bytes on disk as an archive, runs the engine's commands on it, and turns the answers
 * into short strings that a test can compare whole. run and list share one command, host and
 * result: both start with an empty result, but other fields of the command, such as the names of
 * the last run, stay set for the calls that follow. SetUp fills in the paths, so a derived class
 * with a SetUp of its own must call this one first.
 */
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "common/testing/folder_test.h"
#include "engine/api/commands.h"

// For tests of families that only read: an archive in a private folder, and what comes out of it.
class TriedArchive : public FolderTest {
protected:
    explicit TriedArchive(ArchiveTypeCode type) { command.type = type; }

    void SetUp() override {
        archive = folder / "archive";
        out = folder / "out";
    }

    // The temporary stream is closed at the end of the statement, so the bytes are written before
    // a command opens the file. What an earlier call put there is replaced.
    void write(const std::string& bytes) const { std::ofstream(archive, std::ios::binary) << bytes; }

    int run(char letter, std::vector<ArcName> names = {}) {
        command.letter = letter;
        command.archive = archive;
        command.names = std::move(names);
        command.outputFolder = out;
        result = {};
        return runCommand(command, &host, result);
    }

    // "docs/ readme.txt=12 link>docs/a"
    std::string list() {
        entries.clear();
        command.archive = archive;
        result = {};
        code = listEntries(command, &host, this, add, result);
        std::string text;
        for (const Entry& entry : entries) {
            if (!text.empty()) text += ' ';
            text += entry.path;
            if (entry.facts.kind & EntryFolder)
                text += '/';
            else
                text += entry.link.empty() ? "=" + std::to_string(entry.facts.size) : ">" + entry.link;
        }
        return text;
    }

    std::string failures() const {
        std::string text;
        for (const ArcFailure& failure : result.failures) text += failure.path + ": " + failure.reason + "\n";
        return text;
    }

    struct Entry {
        std::string path, method, link;
        ArcEntry facts;
    };
    std::filesystem::path archive, out;
    ArcCommand command{.overwrite = Overwrite::All};
    ZelborHost host{sizeof(ZelborHost)};
    ArcResult result;
    std::vector<Entry> entries;  // of the last list
    int code = ArcDone;          // its answer

private:
    // The texts are copied into strings, so that entries can be read after the items are gone.
    static int add(void* owner, const ArcListItem* items, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) {
            static_cast<TriedArchive*>(owner)->entries.push_back({std::string(items[i].path),
                                                                  std::string(items[i].method),
                                                                  std::string(items[i].linkTarget), items[i].facts});
        }
        return 0;
    }
};
