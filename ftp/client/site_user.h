#pragma once

#include <cstdint>
#include <string>

#include "common/archives/host.h"

struct SiteProgress {
    std::string name;  // of the item at work, or what is being prepared
    std::string mode;  // "Binary Transfer Mode"
    uint32_t item = 0, items = 0;
    uint64_t done = 0, total = 0;  // bytes; without a total the items are the measure
};

// Whoever waits for work on a site: is told how it goes and answers its questions. Called on the thread that works.
// By itself it is nobody, and every question gets its harmless answer.
class SiteUser {
public:
    virtual ~SiteUser() = default;

    virtual bool cancelled() { return false; }  // asked several times a second during every wait
    virtual void status(const std::string& /*text*/) {}
    virtual void progress(const SiteProgress& /*now*/) {}

    // `why` tells what was wrong with the last login; it is empty when none was tried. False: cancelled.
    virtual bool askLogin(std::string& /*user*/, std::string& /*password*/, const std::string& /*why*/) {
        return false;
    }
    virtual bool confirm(const std::string& /*question*/) { return false; }
    // Yes, No, All, Newer or Cancel.
    virtual ZelborAnswer askOverwrite(const ZelborItem& /*there*/, const ZelborItem& /*coming*/) { return ZelborNo; }
};
