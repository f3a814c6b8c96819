#pragma once

class QWidget;

// The colours of entries with special attributes and of the sorted column. OK stores them at once and gives true.
bool AskSpecialColours(QWidget* owner);
