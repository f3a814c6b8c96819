#pragma once

#include "app/dialogs/extract_dialog.h"

// Shows where everything will go and lets the user switch the plan's two options. False: cancelled.
bool QuickExtractDlgProc(QWidget* owner, const ArcFile& archive, ExtractPlan& plan);
