#pragma once

class SettingsPage;

SettingsPage* MakeDefaultFoldersPage();  // where archives are extracted to, saved and looked for
SettingsPage* MakeWorkFoldersPage();     // the work folder and the backup before a change
