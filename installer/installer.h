#pragma once

#include <filesystem>

#include "common/base/descriptor.h"
#include "installer/command_line.h"
#include "installer/core/installation.h"

class QWidget;

// One run of the installer with its questions and messages. Every failure is told; without a display on standard error.
class Installer {
public:
    // `source` is the folder of the product files. Construct it before Qt starts, for the sake of Installation.
    Installer(InstallerRequest request, std::filesystem::path source);
    void run();

private:
    bool takeLock();
    bool closeMainProgram();
    void restartMainProgram();

    void install();
    bool updateFiles();
    bool installWithWizard();
    bool installSilently();
    bool finishInstallation(const InstallChoices& choices, QWidget* owner);
    void changeSettings();
    void switchShellPart();
    void uninstall();

    InstallerRequest m_request;
    std::filesystem::path m_source;
    Installation m_installation;
    Descriptor m_lock;
    bool m_closedMainProgram = false;
};
