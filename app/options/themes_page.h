/*
 * Offers the themes page through a factory, so callers need only the forward declaration of
 * SettingsPage.
 */
#pragma once

class SettingsPage;

SettingsPage* MakeThemesPage();
