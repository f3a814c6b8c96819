#pragma once

#include <string>
#include <system_error>
#include <vector>

// Runs the installer that lies beside this program and waits for it while the window lives on. Its exit code; -1 and
// the reason when it did not start. `output` gets what it wrote.
int StartInstaller(const std::vector<std::string>& switches, std::error_code& reason, std::string* output = nullptr);
