#pragma once

#include <QString>
#include <cstdint>
#include <optional>

// The version codes that the program compares: lower means newer.
constexpr int windows10 = -18;

// Tells the system as a version code, always that of Windows 10 here, and on demand as one line for the about box:
// name, kernel and processor.
int GetWindowsVersionText(QString* text = nullptr);

// What a Windows system says about itself.
struct WindowsVersion {
    enum Type { Workstation = 1, DomainController = 2, Server = 3 };

    int major = 0, minor = 0, build = 0;
    Type type = Workstation;
    int product = 0;                      // its edition; counts from version 6 to 9
    std::optional<int> updateRevision{};  // the second number of newer builds
};

int WindowsVersionCode(const WindowsVersion& version);
QString WindowsVersionLine(const WindowsVersion& version);
