#pragma once

class QFileDialog;

// Puts the user's desktop, documents, downloads and pictures into the side bar of Qt's own file dialog while it is
// open. They are gone before Qt stores the bar, which it shares with the user's other programs.
void OfferUserPlaces(QFileDialog& dialog);
