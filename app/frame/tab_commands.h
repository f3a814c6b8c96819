#pragma once

#include <QString>

class CKAVORODoc;
class CMainFrame;

// Adding, closing and moving tabs, their menu and the list of all.
void BindTabCommands(CMainFrame& window);

// For a message: there can be no more tabs, and what the user may do about it.
QString TabLimitText(const CKAVORODoc& document);
