#pragma once

#include <QString>
#include <cstdint>
#include <vector>

class SettingsPage;

struct OptionsPageRow {
    uint32_t bit;  // of OptionsPage
    QString label;
    const char* helpTopic;    // unless the page names another one
    SettingsPage* (*make)();  // called when the page is first shown; the dialog owns the page
};

struct OptionsGroupRow {
    QString label;
    const char* icon;
    std::vector<OptionsPageRow> pages;
};

// In the order of the tree, which is also the order in which pages are stored.
std::vector<OptionsGroupRow> OptionsGroups();
