#pragma once

#include "common/archives/kinds.h"

class QWidget;

// The defaults that archives of a format are made with. Of the tar family `format` is shown first and answers which
// member the user chose. False when cancelled.
bool AskFormatSettings(QWidget* owner, CompressFormat& format);

// For a wanted password and a format that knows none. Nobody who wants one gets an open archive without a word.
bool MayLackPassword(QWidget* owner);
