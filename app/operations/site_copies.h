#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"

// Copies of files on a site, which others change without a word while they are open here.

// The size of an entry of which only the next listing tells how it lies in the archive: on a site, and where a program
// went on writing the file while that was stored.
constexpr int64_t notListed = -1;

// Whether a site lists what the copy was made of.
bool IsListingOf(const ArcEntry& listed, const OpenedItem& copy);

// Notes how the site lists by now what others had `changed` there between the listing and the copy.
void FollowSiteListing(const std::string& site, std::vector<OpenedItem>& items, const std::vector<size_t>& changed,
                       ArcOperation& operation);

// Copies of what a site has otherwise by now are not given once more, as of a log that is looked at again and again.
// Where it does not answer they are all that there is.
void GiveUpOutdated(TabData& tab, const std::vector<std::string>& copies, ArcOperation& operation);

// What went back because the tab was to close is looked at once more: nothing else lists it, and others may change it
// before the user comes back to it, also when he has kept the tab after all. Where the site does not answer, the copy
// is given up, and an editor that still has it meets their change by its size.
void FollowLastUploads(TabData& tab, ArcOperation& operation);
