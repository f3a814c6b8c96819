#pragma once

#include <QString>

#include "app/archiver/operation.h"

class QWidget;

// "Which format?", asked where a new archive is made without the creation dialog. Sets the format and whether it is
// encrypted; the format is remembered. `oneFile`: a single file, which gz and its kin pack as it is. False: cancelled.
bool AskArchiveFormat(QWidget* owner, const QString& question, bool oneFile, ArcChoices& choices);
