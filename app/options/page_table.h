#pragma once

#include <QString>
#include <cstdint>
#include <vector>

class SettingsPage;

struct OptionsGroupRow {
    uint32_t pages;  // the bits of the pages that stand below it
    QString label;
    const char* icon;
};

struct OptionsPageRow {
    uint32_t bit;
    QString label;
    const char* helpTopic;    // unless the page names another one
    SettingsPage* (*make)();  // called when the page is first shown; the dialog owns the page
};

// In the order of the tree, which is also the order in which pages are stored.
std::vector<OptionsGroupRow> OptionsGroups();
std::vector<OptionsPageRow> OptionsPages();
