#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "common/files/clean_work_folders.h"

class QWidget;

// Decrypted copies do not outlive the last window. Somebody's work stays in any case, to be rescued.

// The window closes. What a program still works with, or the clipboard names, is deleted only when the user says so.
// Does nothing while another window is open.
void RemoveSecretCopies(QWidget* owner);

// Nobody can be asked, so what is needed stays. `clipboard` as for CleanTempWorkFolders; may be called on a worker.
// With `patience` the session ends: it waits so long for the programs that have one open, but for no file manager that
// copies one after the other.
void RemoveSecretCopies(Runs runs, const std::optional<std::vector<std::string>>& clipboard,
                        std::chrono::milliseconds patience = {});
