#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "app/tools/update/version_line.h"
#include "common/modules/outside_libraries.h"

class QWidget;

// InfoDLL64.txt in the data folder: the newest version known of each outside library, a line each, and as the last line
// the date of the last check.

// Its text without the last line end; a built-in one when it is missing, empty or larger than 1,024 bytes.
std::string ReadLibraryInfoFile();
// Notes the versions of the lines that name an outside library, and today's date.
void UpdateLibraryInfoFile(const std::vector<VersionLine>& lines);
std::string LastLibraryCheck(std::string_view info);  // empty when there was none

// Below 0 when the installed version is older than the listed one; 0 also when the library is not listed.
int CompareLibraryVersion(std::string_view info, std::string_view installed, std::string_view name);

const char* LibraryDateFormat();  // for FormatDateTimeText

// Asks, looks for the newest package of the library on the site, and downloads it.
void UpdateOneLibrary(QWidget* owner, const OutsideLibrary& library);
