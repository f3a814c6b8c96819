#pragma once

#include <QString>

class SettingsPage;

SettingsPage* MakeCompressionPage();
SettingsPage* MakeExclusionPage();  // patterns and dates by which files stay out of archives
SettingsPage* MakeOfficePage();

// The text of Option/UserCompressOption with "-a1" and "-t1" as wanted; its other switches stay.
QString RebuildCompressSwitches(QString stored, bool attributes, bool newestTime);
