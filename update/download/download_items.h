#pragma once

#include <span>

#include "common/modules/download.h"

// The work of the export Download. Nothing is unpacked, run or saved before its size fits, and its signature too when
// the build has a key; without a key downloads are only saved. In `libraryMode` the settings of what happens afterwards
// do not count: the packages are installed. With an `offer` only that is installed.
bool DownloadItems(QWidget* owner, std::span<const DownloadItem> items, bool libraryMode, const OfferedPackage* offer);
