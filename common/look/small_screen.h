#pragma once

class QDialog;

// Before it is shown: all of a dialog that would be larger than the screen scrolls. Its buttons would be out of reach.
void ScrollWhereScreenIsSmall(QDialog* dialog);
