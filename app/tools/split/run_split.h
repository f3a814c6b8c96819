#pragma once

#include "app/tools/split/split_plan.h"

class QWidget;

// A split as the user sees it: the question about files in the way, progress, the next removable disk, and how it
// ended. The folder exists; pieces get sizes and names that its disk takes. False: the user has stopped it or been told
// why it failed.
bool RunSplit(QWidget* owner, SplitPlan plan);
