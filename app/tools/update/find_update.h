#pragma once

#include <QString>
#include <atomic>
#include <functional>
#include <optional>
#include <string>

#include "app/tools/update/update_module.h"

struct UpdateOffer {
    enum Kind { Release, Beta, Engine, Stubs, Ftp };
    Kind kind;
    std::string location;  // of the package: host and path
    VersionLine line;
    std::string package;  // by which name the package knows itself

    bool isProgram() const { return kind == Release || kind == Beta; }
    QString question() const;
};

struct UpdateFinding {
    bool succeeded = false;  // without an offer: everything is up to date
    std::optional<UpdateOffer> offer = {};
    std::string reason = {};  // of a failure that nobody has told yet
};

// Gives the version lines of a VersionPage; nothing after a failure, whose words it may leave in `reason`.
using PageFetcher = std::function<std::optional<std::string>(const char* page, std::string& reason)>;
PageFetcher FetcherWithDialog(const UpdateModule& module, QWidget* owner);            // for the window's thread
PageFetcher QuietFetcher(const UpdateModule& module, const std::atomic<bool>* stop);  // for a worker

// A newer beta when those are wanted, else a newer release, else the first module that is newer than the installed one.
UpdateFinding FindUpdate(const PageFetcher& fetch);

std::string RunningVersion();
