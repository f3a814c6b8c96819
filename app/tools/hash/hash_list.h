#pragma once

#include <functional>
#include <string>
#include <vector>

#include "app/tools/hash/hash_files.h"

class QWidget;

HashCrc UsualHashCrc();  // as the settings say: none, or CRC-32

// The hash listing as the user sees it: progress, then the log window, or standard output where there is no display.
// False: something is missing in it. `worded` may change the text, for paths that the user does not know.
bool ShowHashList(QWidget* owner, const std::vector<std::string>& paths, HashCrc crc = UsualHashCrc(),
                  const std::function<std::string(std::string)>& worded = {});
