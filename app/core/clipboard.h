#pragma once

// What is on the clipboard is served by the program that put it there. Not every desktop takes it over at that
// program's end, and none takes what is marked as secret. This waits, without a window, until something else is copied
// or the program is told to end. It returns at once when the clipboard belongs to another program.
void ServeClipboard();
