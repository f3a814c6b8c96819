#pragma once

#include <QString>

class QWidget;

// Edits a list of names or patterns, "*.jpg;*.png;": items are added, changed in place and deleted. With `plainNames`
// they may hold no wildcards. False when cancelled.
bool AskNameList(QWidget* owner, const QString& title, const QString& prompt, QString& names, bool plainNames = false);
