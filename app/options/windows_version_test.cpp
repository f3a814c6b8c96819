/*
 * Checks the version codes and lines against a table of described systems, then the answer for the
 * machine that runs the test. The table needs no Windows, since both functions work only on the
 * values handed to them.
 */
#include "app/options/windows_version.h"

#include <gtest/gtest.h>

TEST(WindowsVersion, CodesAndLines) {
    using V = WindowsVersion;
    // Fields left out keep their defaults: a workstation, product 0 and no revision. Builds 21995
    // and 21996 stand on either side of the step to Windows 11, and product 50 lies just past the
    // table of editions.
    const std::tuple<V, int, const char*> cases[] = {
        {{10, 0, 19045, V::Workstation, 0, 3}, -18, "Windows 10 Version 10.0 (OS Build 19045 )"},
        {{10, 0, 21995}, -18, "Windows 10 Version 10.0 (OS Build 21995 )"},
        {{10, 0, 22631, V::Workstation, 0, 2861}, -20, "Windows 11 x64  (OS Build 22631.2861)"},
        {{10, 0, 21996}, -20, "Windows 11 x64 Version 10.0 (OS Build 21996 )"},
        {{7, 4, 1, V::Workstation, 50}, -19, "Windows NT (unknown) x64 Unknown Edition Version 7.4 (OS Build 1 )"},
        {{6, 1, 7601, V::Workstation, 1}, -15, "Windows 7 x64 Ultimate Version 6.1 (OS Build 7601 )"},
        {{6, 2, 9200, V::Server, 8}, -17, "Windows 2012 x64 Datacenter Version 6.2 (OS Build 9200 )"},
        {{6, 4, 1, V::Server, 20}, -13, "Windows (unknown) x64 Version 6.4 (OS Build 1 )"},
        {{5, 2, 3790, V::Server}, -3, "Windows 2003 x64 Version 5.2 (OS Build 3790 )"},
        {{5, 2, 3790}, -2, "Windows XP x64 Version 5.2 (OS Build 3790 )"},
        {{5, 0, 2195}, -1, "Windows 2000 Version 5.0 (OS Build 2195 )"},
        {{5, 3, 1}, -4, "Windows NT x64 Version 5.3 (OS Build 1 )"},
        {{4, 0, 1381}, 0, "Windows NT Version 4.0 (OS Build 1381 )"},
    };
    for (const auto& [version, code, line] : cases) {
        // The expected line is added to the message, so a wrong code can be traced to its case.
        EXPECT_EQ(WindowsVersionCode(version), code) << line;
        EXPECT_EQ(WindowsVersionLine(version).toStdString(), line);
    }
}

// Name, kernel and processor differ between machines, so only the fixed part of the text is
// compared. The last call covers the default argument, a null pointer.
TEST(WindowsVersion, ThisSystem) {
    QString text;
    EXPECT_EQ(GetWindowsVersionText(&text), windows10);
    EXPECT_TRUE(text.contains("(Linux ")) << text.toStdString();
    EXPECT_EQ(GetWindowsVersionText(), windows10);
}
