#pragma once

#include <functional>

#include "app/dialogs/compress_plan.h"
#include "app/operations/store_files.h"

// Where and how the settings want a new archive of these files and folders; the creation dialog begins with it.
CompressPlan ProposeArchive(const std::vector<std::string>& sources);

struct CreatedArchives {
    bool done = false;                // false: something is missing; the user has been told or has cancelled
    bool needsPassword = false;       // and gave none
    std::vector<std::string> made;    // full paths, also of those that were added to
    std::vector<std::string> toOpen;  // the plan wants them shown
};

// What a caller adds to the making of each archive. All may be empty.
struct CreationSteps {
    // Gets the plan of one archive before anything is written, and may change its name. False ends the whole run.
    std::function<bool(CompressPlan& one)> settle;
    // Learns the place of a new archive before it is made; of volumes that of the first one.
    std::function<void(const std::string& archive)> begins;
    // In place of CArc::CollectFiles. No names: nothing is written, and the user has been told.
    std::function<ArcSources(const ArcFile& archive)> collect;
    // Learns what came of the engine's work; for volumes `archive` is the first one.
    std::function<void(const std::string& archive, const StoredFiles& stored)> stored;
};

// The run step of every way of compressing. Makes the archive of the plan, or one for each source, and does what is
// wanted afterwards, except opening it. A new archive whose name is taken gets the next free one. One that is to be
// replaced stays until the new one is whole; an incomplete one lies beside it. A plan that adds to an archive needs no
// format. The setting ShellExt/AskDelMsg asks once before sources are removed.
CreatedArchives CreateArchives(QWidget* owner, const CompressPlan& plan, ArcOperation& operation,
                               const CreationSteps& steps = {});

// The same after the creation dialog, which comes again as it was left for who has second thoughts about a password.
CreatedArchives CreateByDialog(QWidget* owner, const CompressPlan& proposed, ArcOperation& operation,
                               const CreationSteps& steps = {});
