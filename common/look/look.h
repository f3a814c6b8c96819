#pragma once

#include <QFontMetrics>
#include <QString>
#include <QWidget>
#include <optional>

#include "common/settings/setting.h"

// Whether windows can be shown. The program says no when it starts without a display: messages then go to standard
// error and questions get their harmless answer.
bool HasDisplay();
void SetHasDisplay(bool has);

// Dark or light, by the settings Option/SysColor and AllWaysDarkMode and the desktop's wish.
bool IsDarkMode();

// Decides again and sets style, palette and icon theme for all windows. Called at start and after Apply in the options;
// when the desktop reports a change it happens by itself.
void ApplyLook();

// The next session of the desktop begins without this program, also when it still asks or works as this one ends: the
// command with which Qt would have it started names no archives. Once, at start.
void StayOutOfSavedSessions();

// The size of a picture or box that is made for usual letters, beside letters of this font.
int GrownWithLetters(int size, const QFont& font);

// What a letter of running text takes. QFontMetrics::averageCharWidth tells the full width of fonts with kanji.
int LetterWidth(const QFontMetrics& font);

// Before it is shown: a window that would reach beyond the screen, its title bar counted, is moved and made smaller.
void FitOnScreen(QWidget* window);

class QHeaderView;
// Size and place come back from that setting when the window is first shown and are stored when it closes, and so do
// the columns of a header. They fit the screen that is there.
void KeepDialogPlace(QWidget* window, const Setting& place, QHeaderView* header = nullptr,
                     const std::optional<Setting>& columns = std::nullopt);

// The page of that topic ("EXT_COMPRESS.htm#anchor") in the browser. Only Help buttons call it.
void ShowOnlineHelp(const QString& topic);
