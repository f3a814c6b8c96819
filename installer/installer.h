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
    int run();  // the exit code: 0 done, 1 failed or cancelled, 2 called wrongly

private:
    bool takeLock();
    bool closeMainProgram();
    void restartMainProgram();

    // Each job is true when it was done.
    bool install();
    bool updateFiles();
    bool installWithWizard();
    bool installSilently();
    bool finishInstallation(const InstallChoices& choices, QWidget* owner);
    bool changeSettings();
    bool switchShellPart();
    bool uninstall();

    InstallerRequest m_request;
    std::filesystem::path m_source;
    Installation m_installation;
    Descriptor m_lock;
    bool m_closedMainProgram = false;
};
