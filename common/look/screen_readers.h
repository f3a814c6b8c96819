#pragma once

// Screen readers say what Qt reports. From here on it reports, in all windows, no letter of a password, no list or tree
// without the keyboard, and of those that get it the entry on which the keyboard stands. Of a dialog that opens, it
// also reports the question.
void CorrectWhatReadersHear();
