#pragma once

#include <QFont>

// The font of list and folder tree: the desktop's, but for what the user has chosen.
QFont StoredListFont();
void StoreListFont(const QFont& font);
