#pragma once

#include <QRect>
#include <optional>
#include <string>
#include <vector>

#include "app/shellops/job.h"

// What a start of the main window should show.
struct StartWishes {
    std::vector<std::string> archives;  // full paths
    std::vector<std::string> files;     // for a new archive
    std::string inside;                 // entry to select in the first one
    bool ownWindow = false;             // never hand the archive to a window that already runs
    std::optional<QRect> place;
};

struct RequestAnswer {
    bool ends = false;  // the request is done: no window
    int exitCode = 0;
    StartWishes start;
};

// Whether the command line holds a request that asks and reports on the terminal, so that no window may open for it
// even where there is a display: a script would wait for an answer that nobody gives.
bool AnswersOnTerminal(const std::vector<std::string>& arguments);

// Does what the command line asks for. Its grammar stands in docs/requests.md.
RequestAnswer RunRequests(const std::vector<std::string>& arguments);
