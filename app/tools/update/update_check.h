#pragma once

#include "app/tools/update/find_update.h"

// The check that the user asked for, with every question and message; a newer program or module is offered, downloaded
// and installed. Without an owner nothing is asked before connecting, and without a display an offer is only told.
// False: something failed, or the user stopped it.
bool CheckLatestVersionOnline(QWidget* owner, bool skipQuestion = false);

// The second half of it, for an offer that was found some other way. Declining it is no failure.
bool OfferUpdate(QWidget* owner, const UpdateModule& module, const UpdateOffer& offer, bool atStartUp);
