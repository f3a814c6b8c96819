#pragma once

#include "app/tools/update/find_update.h"

// Dialog 320: whether to connect to the maker's pages. It also leads to the connection settings.
bool AskToConnect(QWidget* owner);

// Dialog 324: whether to download what is offered. It also shows what has changed, and after the check at the start of
// the program it has the box that switches that check off.
bool AskToDownload(QWidget* owner, const UpdateModule& module, const UpdateOffer& offer, bool atStartUp);

namespace UpdateQuestionControl {
constexpr int ConnectionSettings = 1382, DoNotAskAgain = 1388, Notes = 1417, NoCheckAtStart = 1940;
}
