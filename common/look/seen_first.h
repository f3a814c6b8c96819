#pragma once

#include <QWidget>

// Keeps presses of keys and of the mouse from a dialog that nobody can have read yet. Who presses Enter twice in the
// dialog before, or types on for the window below, would answer it unseen. A press counts as soon as there was none for
// as long as a double click may take; the user's own setting for that fits his hand. A key that is still held down from
// before repeats itself later than that, and doesn't count either. A letter answers only when no other press follows as
// soon: else it begins a name that is meant for the list below, and its "n" would give up an edited file. The letter of
// an answer that loses nothing is `harmless` and does not wait: if it went unheard, the next Enter could say yes.
//
// With `Guarded::Keys` the mouse counts at once: where only a small button answers, who hits it has seen it. Nor does
// Esc begin a new pause then.
enum class Guarded { Keys, KeysAndMouse };
void LetBeSeenFirst(QWidget* dialog, int harmless = 0, Guarded guarded = Guarded::KeysAndMouse);
