#pragma once

#include <QString>
#include <QWidget>
#include <string>

#include "app/document/extract_place.h"

class CKAVORODoc;
struct ArcOperation;
struct ExtractPlan;

// How much is asked before an extraction: with the dialog (unless the user switched it off), with the small one of the
// address bar, or nothing for a folder used before.
enum class ExtractWay { Dialog, Quick, AtOnce };

struct ExtractOutcome {
    bool done = false;   // nothing failed
    bool whole = false;  // and the user left nothing out, nor did anybody add to the archive meanwhile
    QString text;        // for the status bar; empty when nothing was tried
    std::string folder;  // the one that received it
    std::string shown;   // afterwards: that one, or the only folder of the archive in it
    std::string chosen;  // by the user, perhaps above the archive's own
};

// Takes the selection, or everything, of the shown archive into `folder` or where the user wants it, and shows the
// folder afterwards. Failures have been told when it returns.
ExtractOutcome ExtractFiles(CKAVORODoc& document, QWidget* owner, const ArcSelection& what, const std::string& folder,
                            ExtractWay way);

// Its two halves for who has a plan already: the extraction, and what the plan wants to happen when it is done. Without
// `entries` the archive is listed when that matters for the folder; a selection needs them to bring the journals of its
// databases along.
ExtractOutcome ExtractByPlan(QWidget* owner, const ArcFile& archive, const ArcEntryMap* entries,
                             const ArcSelection& what, const ExtractPlan& plan, ArcOperation& operation);
void FinishExtraction(QWidget* owner, const ArcFile& archive, const ExtractPlan& plan, const ExtractOutcome& outcome);

// By the log of its extraction: whether the archive ended without its mark. One that was cut between two entries, as
// while it still arrives, shows it by nothing else.
bool LacksEndMark(const std::string& log);
