#pragma once

#include <QString>
#include <string>
#include <vector>

// A folder from which a user sets out to look for files.
struct Place {
    std::string path;
    QString name;
    const char* icon;
    bool isNetwork = false;  // looking at it may take very long
};

// The home folder, those of the user's folders that exist, then the volumes.
std::vector<Place> UsualPlaces();
