#pragma once

// Test programs that need a QApplication define this: make it, then return RUN_ALL_TESTS().
int runTestsWithWindows(int& count, char** arguments);
