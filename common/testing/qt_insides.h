#pragma once

#include <QString>

// Parts of Qt that its headers for programs leave out.

// What Qt's own tests switch on: without a screen reader no view tells anything.
class QPlatformAccessibility {
public:
    void setActive(bool on);
};
class QPlatformIntegration {
public:
    QPlatformAccessibility* accessibility() const;
};
struct QGuiApplicationPrivate {
    static QPlatformIntegration* platform_integration;
    static QString* platform_name;  // "wayland" makes the program behave as there
};
