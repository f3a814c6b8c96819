#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "common/files/folders.h"
#include "common/files/work_folders.h"

// For tests that need files: each has a folder of its own, which goes with it.
class FolderTest : public testing::Test {
protected:
    FolderTest() {
        std::error_code reason;
        folder = CreateTempWorkFolder("test", reason);
        EXPECT_FALSE(reason) << reason.message();
    }
    ~FolderTest() override {
        std::error_code reason;
        RemoveFolderTree(folder, reason);
    }

    // Missing folders are made.
    static void write(const std::filesystem::path& path, const std::string& text) {
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << text;
    }
    static std::string read(const std::filesystem::path& path) {
        std::ostringstream text;
        text << std::ifstream(path, std::ios::binary).rdbuf();
        return text.str();
    }

    std::filesystem::path folder;
};
