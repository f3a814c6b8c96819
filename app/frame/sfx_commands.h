#pragma once

class CMainFrame;

// Making a self-extractor of the open archive, and signing.
void BindSfxCommands(CMainFrame& window);
