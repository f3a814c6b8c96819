#pragma once

#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"

// Copies of files on a site, which others change without a word while they are open here.

// Whether a site lists what the copy was made of.
bool IsListingOf(const ArcEntry& listed, const OpenedItem& copy);

// Notes how the site lists by now what others had `changed` there between the listing and the copy.
void FollowSiteListing(const std::string& site, std::vector<OpenedItem>& items, const std::vector<size_t>& changed,
                       ArcOperation& operation);

// Copies of what a site has otherwise by now are not given once more, as of a log that is looked at again and again.
// Where it does not answer they are all that there is.
void GiveUpOutdated(TabData& tab, const std::vector<std::string>& copies, ArcOperation& operation);
