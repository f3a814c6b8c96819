#pragma once

class CBudSfxSetOpt;
class QWidget;

// Loads the setting that was used last and shows its four pages until the options are sound; then they are saved, if
// the user wants that. False when cancelled.
bool RunSfxSheet(QWidget* owner, CBudSfxSetOpt& build);
