#pragma once

// What Qt tells on standard error, without what users need not know. Call it before a QApplication is made: one that
// finds no display then ends the program with our words and 1 in place of a core dump.
void FilterQtMessages();
