#pragma once

#include <string>
#include <vector>

class QWidget;

// The hash listing as the user sees it: progress, then the log window, or standard output where there is no display.
// The settings say whether CRC values are listed, too; `crc16` chooses their kind. False: something is missing in it.
bool ShowHashList(QWidget* owner, const std::vector<std::string>& paths, bool crc16 = false);
