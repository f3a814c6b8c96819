#pragma once

#include <functional>
#include <string>
#include <vector>

#include "common/files/times.h"
#include "ftp/client/session.h"

// What a broken connection left undone on a site. It is kept in the settings, and the next connection does it. Paths on
// the site are in the server's own bytes.
struct Remain {
    enum Task : char {
        Remove = 'r',    // the file
        Exchange = 'e',  // `added` takes the file's place, and what stood there, now `former`, goes
        PutBack = 'b',   // the file gets what it held, from the copy `former` on this computer
        Half = 'h',      // nothing: the server removes no half file, and the next upload replaces this one
        Former = 'f',    // nothing: the file was put back, and its new time tells nothing of its contents
    };
    Task task = Remove;
    std::string path;
    // Of a file that is being sent, `former` is one here that is locked meanwhile: a program that is killed cannot note
    // anything any more.
    std::string added = {}, former = {};
    // Of a half file that has its final name: how long it can have become, and when it was written last; of a `Half`
    // both as the server tells them. What differs is somebody's new file, and stays. Without that time the copy's tells
    // it. Less than 0: nobody can have come between.
    int64_t most = -1;
    FileTime broken = NoTime;   // of a `Former` the new time, as the server tells it
    FileTime written = NoTime;  // how old the contents are that are put back, or were

    bool operator==(const Remain&) const = default;
};

std::vector<Remain> StoredRemains(const SiteLogin& login);
// Other programs of the user note theirs at the same time, so what is stored changes in one step.
void ChangeRemains(const SiteLogin& login, const std::function<void(std::vector<Remain>& remains)>& change);
