#pragma once

#include <QString>
#include <vector>

// A named set of decorations for the main window.
struct Theme {
    QString name;
    QString barPicture, listPicture;  // empty: none
    QString buttonFolder;
    bool isTiled = true;  // the list's picture; else it stands in the middle

    static Theme load(const QString& name);  // with the defaults when nothing is stored under the name
    void store() const;
    void remove() const;
    // Makes it the theme of the main window, which takes the tool bar's pictures from its folder if that exists.
    void choose() const;
};

std::vector<Theme> StoredThemes();  // never empty
QString ChosenThemeName();
int FindTheme(const std::vector<Theme>& themes, const QString& name);  // without regard to case; -1: none
