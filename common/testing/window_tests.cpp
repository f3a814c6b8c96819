// Added to test programs that show windows: one QApplication on the offscreen platform for all tests.

#include <gtest/gtest.h>

#include <QApplication>

#include "common/testing/test_main.h"

int runTestsWithWindows(int& count, char** arguments) {
    QApplication application(count, arguments);
    return RUN_ALL_TESTS();
}
