#pragma once

#include <functional>
#include <string>
#include <system_error>

#include "app/tools/split/split_plan.h"

struct SplitWatcher {
    // Before each piece, with the bytes that it needs; the scripts come as one more. It may give the plan another
    // folder for what follows. False stops the split.
    std::function<bool(uint64_t number, uint64_t bytes)> begins;
    // How much of the plan's total is written. False stops the split.
    std::function<bool(uint64_t bytes)> goesOn;
};

struct SplitResult {
    enum Outcome { Done, Stopped, Failed } outcome = Done;
    // Of a failure: what could not be done, to which file, and why.
    std::string text = {}, path = {};
    std::error_code reason = {};
};

// Removes what is in the way from that piece on, but never the file to split.
SplitResult ClearTheWay(const SplitPlan& plan, uint64_t first = 1);

// Writes the pieces and what joins them; takes long. With `replace` all that is in the way goes first, so that pieces
// of two splits are never joined; without it such a file is a failure. The source is never changed. Of a split that
// ends early the whole pieces stay.
SplitResult SplitFile(const SplitPlan& plan, bool replace, const SplitWatcher& watcher);
