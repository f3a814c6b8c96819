#pragma once

#include <QString>
#include <string>
#include <vector>

class QFileDialog;

// A folder from which a user sets out to look for files.
struct Place {
    std::string path;
    QString name;
    const char* icon;
    bool isNetwork = false;  // looking at it may take very long
};

// The home folder, those of the user's folders that exist, then the volumes.
std::vector<Place> UsualPlaces();

// Puts those places into the side bar of Qt's own file dialog while it is
// open. They are gone before Qt stores the bar, which it shares with the user's other programs.
void OfferUserPlaces(QFileDialog& dialog);
