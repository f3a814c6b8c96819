#pragma once

#include <QPoint>
#include <cstdint>
#include <vector>

class CMainFrame;
class QMenu;

// The parts of context menus that lead to other programs. Without entries they mean the archive file itself.

// The selection of the list, or the folder chosen in the tree.
std::vector<uint32_t> MeantEntries(CMainFrame& window);

// The programs that know the kind of every one of the entries.
void AddOpenWithMenu(QMenu& menu, CMainFrame& window, const std::vector<uint32_t>& entries);
void AddSendToMenu(QMenu& menu, CMainFrame& window, const std::vector<uint32_t>& entries);
void AddSearchItem(QMenu& menu, CMainFrame& window);  // in the shown folder

// For the caption of the folder tree.
void ShowArchiveFileMenu(CMainFrame& window, const QPoint& onScreen);
