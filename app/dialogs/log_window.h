#pragma once

#include <QString>
#include <string>

#include "app/archiver/operation.h"

class QWidget;

// What a report is about decides title, links and the box below it.
enum class LogWindowType {
    Result,  // of an operation; the box switches these windows off
    Test,
    List,
    Compare,  // of an FTP site with local files
    UpdateNotes,
    Comment,
    Convert,
    Output,  // of another program
    Sha256,  // the box adds CRC-32 next time
    DateHelp,
};

struct CLogWindowParam {
    std::string text;
    LogWindowType type = LogWindowType::Result;
    LogCounts counts = {};     // for the last line, which a cancelled operation lacks
    std::string archive = {};  // can be looked up at the virus scanning service
    QString verdict = {};      // in words, above the text
    bool isGood = true;        // the verdict
    bool isOfSite = false;     // whose results have a setting of their own
};

// Shows the report and waits until it is closed.
void ShowLogWindow(QWidget* owner, const CLogWindowParam& log);
// The same for a report that is the answer to a request: without a display its text goes to standard output.
void ShowOrPrintLog(QWidget* owner, const CLogWindowParam& log);
