#pragma once

#include <QString>

#include "app/archiver/operation.h"

class QWidget;

// "Which format?", asked where a new archive gets its name later. Sets the format and whether it is encrypted (the
// choices may propose that); the
// format is remembered. `oneFile`: a single file, which gz and its kin pack as it is. `mayName` offers the creation
// dialog for who wants to settle everything at once.
enum class FormatAnswer { Cancelled, Chosen, WithName };
FormatAnswer AskArchiveFormat(QWidget* owner, const QString& question, bool oneFile, bool mayName, ArcChoices& choices);
