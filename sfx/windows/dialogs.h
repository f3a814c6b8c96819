#pragma once

#include <windows.h>

#include <string>
#include <vector>

// The dialogs are put together in memory: as resources they would stand where the builder replaces the icon.

struct Question {
    enum Field { None, Folder, Password };
    struct Button {
        int id;
        const wchar_t* text;
    };
    std::wstring title, text;
    std::vector<Button> buttons;  // the first is the default
    Field field = None;
    std::wstring typed;  // proposed, and the answer
};
int ShowQuestion(Question& question);  // the id of the button; IDCANCEL when it was closed

// A window with a bar and a Cancel button, which closes it.
HWND OpenProgressWindow(const std::wstring& title);
bool ShowProgress(HWND window, int percent);  // false: it has been closed
