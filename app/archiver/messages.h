#pragma once

#include <string>
#include <system_error>

#include "common/archives/command.h"

// What the user hears when an archive or a command fails. Without a display it goes to standard error.

void TellUnreadable(const std::string& archive, const std::error_code& reason);
// An archive that could not be listed, or only in part; then what could be read is shown. `failures` are the listing's.
void TellUnsupported(const std::string& archive, const std::vector<ArcFailure>& failures);
void TellDamaged(const std::string& archive, const std::vector<ArcFailure>& failures);
constexpr const char* WhereFiltersAreSet =
    "※ この設定は、[共通オプション] - [圧縮オプション] - [除外フィルタ] にあります。";
void TellNothingToAdd(const std::vector<ArcFailure>& left, bool isAllFiltered);
// Whoever has forgotten the filters would take an archive of empty folders for one of the files. False: not wanted.
bool MayAddOnlyFolders();

// The failures of one message: as many as a box can show, and without a display all of them.
std::string FailuresToTell(const std::vector<ArcFailure>& failures);

// One message, which begins with `notice`. Where no tab shows the archive, a failed extraction names it: a batch has
// several. False: there is nothing to tell, as after a cancel or without anything to do.
bool TellFailures(const ArcCommand& command, const ArcResult& result, bool isShown = true,
                  const std::string& notice = {});
