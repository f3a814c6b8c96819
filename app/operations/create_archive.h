#pragma once

#include "app/dialogs/compress_plan.h"

// Where and how the settings want a new archive of these files and folders; the creation dialog begins with it.
CompressPlan ProposeArchive(const std::vector<std::string>& sources);

struct CreatedArchives {
    bool done = false;                // false: something is missing; the user has been told or has cancelled
    bool needsPassword = false;       // and gave none
    std::vector<std::string> made;    // full paths, also of those that were added to
    std::vector<std::string> toOpen;  // the plan wants them shown
};

// Makes the archive that the creation dialog has settled, or one for each source, and does what is wanted afterwards,
// except opening it. An archive that is to be replaced stays until the new one is whole.
CreatedArchives CreateArchives(QWidget* owner, const CompressPlan& plan, ArcOperation& operation);

// The same after the creation dialog, which comes again for who has second thoughts about a password.
CreatedArchives CreateByDialog(QWidget* owner, CompressPlan plan, ArcOperation& operation);
