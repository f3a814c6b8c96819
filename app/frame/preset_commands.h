/*
 * Declares the function that ties preset compression to a main window.
 */
#pragma once

class CMainFrame;

void BindPresetCommands(CMainFrame& window);
