#pragma once

#include <optional>
#include <string>

#include "app/dialogs/compress_plan.h"

class QWidget;

// The name of an archive that is made without the creation dialog.
struct ArchiveNameRequest {
    CompressFormat kind = CompressFormat::Zip;
    std::string folder;
    std::string name;                                     // proposed, with its extension; afterwards the chosen one
    std::string extension;                                // with its dot, in the case in which it was proposed
    std::string innerExtension = {};                      // ".jpg" of "photo.jpg.xz": date names keep it
    CompressPlan::Existing existing = CompressPlan::New;  // the answer when a file of the chosen name is there
};

// Lets the user confirm or change the name. Nothing on disk is touched. False when cancelled.
bool ArchiveNameDlgProc(QWidget* owner, ArchiveNameRequest& request);

// Whether the archive that has the name is added to or replaced. Nothing when cancelled.
std::optional<CompressPlan::Existing> AskAddOrReplace(QWidget* owner, const std::string& name);
