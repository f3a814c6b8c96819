#pragma once

#include <string>
#include <vector>

class QWidget;
struct ExtractPlan;

// Expands the files into the folder, which is made when missing, and tells or shows what came of it as the plan wants.
// False: something is missing; the user has cancelled or been told.
bool ExpandFiles(QWidget* owner, const std::vector<std::string>& packed, const std::string& folder,
                 const ExtractPlan& plan);

// The same for files of the disk, after asking where to. Without a display they go beside the first of them.
bool ExpandLzFromShell(const std::vector<std::string>& packed);
