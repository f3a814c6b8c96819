#pragma once

#include <string>

#include "app/security/digital_sign.h"

class QWidget;

// Both show the request as it is proposed and change it for this one signing; nothing is stored. False when cancelled.

// For programs and cabinets.
bool AskSignRequest(QWidget* owner, const std::string& fileName, SignRequest& request);
// For app packages: certificate, time-stamp server and password.
bool AskPackageCertificate(QWidget* owner, SignRequest& request);
