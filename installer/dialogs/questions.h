#pragma once

#include <QString>
#include <QWidget>
#include <optional>

#include "installer/core/recorded_files.h"

// The installer's small dialogs and messages.

void TellTrouble(const Trouble& trouble, QWidget* owner = nullptr);

// "Kavoro のアップデート確認"; the values are the numbers of its radio buttons.
enum class UpdateChoice { Wizard = 1010, FilesOnly = 1015, FilesOnlyAlways = 1016 };
std::optional<UpdateChoice> AskUpdateChoice(bool wizardAllowed);

// "使用許諾契約": true when the user agrees.
bool AskLicense(const QString& text);

// Asks Kavoro's windows to close and waits for that; none is ever ended by force. With a display the user is asked
// first and may give up, without one the wait has a limit. True when none is left.
bool CloseMainProgram();

// Yes or No in a box; without a display from a line of standard input.
bool AskYesOrNo(const QString& question, const QString& title, bool yesIsDefault);
