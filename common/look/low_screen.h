#pragma once

class QDialog;

// Before it is shown: all of a dialog that would be higher than the screen scrolls. Its buttons would be out of reach.
void ScrollWhereScreenIsLow(QDialog* dialog);
