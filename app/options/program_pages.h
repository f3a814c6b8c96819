#pragma once

class SettingsPage;

// The pages that name other programs.
SettingsPage* MakeEditorPage();
SettingsPage* MakeSetupPage();
SettingsPage* MakeFileManagerPage();
SettingsPage* MakeScannerPage();
SettingsPage* MakeDiscWriterPage();
