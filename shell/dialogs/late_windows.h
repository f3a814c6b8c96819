#pragma once

#include <QCoreApplication>
#include <memory>
#include <string>

// Most runs of kavshell and symtie show nothing, so Qt is started only when the first window is needed.
class LateWindows {
public:
    explicit LateWindows(QString title) : m_title(std::move(title)) {}

    bool start();  // false without a display
    void tellError(const std::string& text);

private:
    QString m_title;
    std::unique_ptr<QCoreApplication> m_application;
};
