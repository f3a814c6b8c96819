/*
 * Declares the function that builds the settings page for unpacking.
 */
#pragma once

class SettingsPage;

SettingsPage* MakeExtractionPage();
