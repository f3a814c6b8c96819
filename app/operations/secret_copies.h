#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "common/files/clean_work_folders.h"

class QWidget;

struct NeededCopies {
    std::vector<std::filesystem::path> folders;
    std::set<std::string> users;
};

// Between two small files a slow stick may take long.
constexpr std::chrono::milliseconds CopyingShowsWithin(1000);

// Removes what nobody needs of these LaidFolders and gives the others. What holds work is not among them: it is rescued
// first. A file manager may still copy what was dragged: that shows within `wait`. Of copies that are not decrypted the
// folders stay. `clipboard` as for CleanTempWorkFolders.
NeededCopies RemoveUnusedCopies(const std::vector<std::filesystem::path>& folders,
                                const std::optional<std::vector<std::string>>& clipboard,
                                std::chrono::milliseconds wait = CopyingShowsWithin);

// Decrypted copies do not outlive the last window. Somebody's work stays in any case, to be rescued.

// The window closes. What a program still works with, or the clipboard names, is deleted only when the user says so.
// Does nothing while another window is open.
void RemoveSecretCopies(QWidget* owner);

// Nobody can be asked, so what is needed stays. `clipboard` as for CleanTempWorkFolders; may be called on a worker.
// With `patience` the session ends: it waits so long for the programs that have one open, but for no file manager that
// copies one after the other.
void RemoveSecretCopies(Runs runs, const std::optional<std::vector<std::string>>& clipboard,
                        std::chrono::milliseconds patience = {});
