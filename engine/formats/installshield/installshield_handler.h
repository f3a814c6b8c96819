#pragma once

#include "engine/frontend/handler.h"

// The cabinets of InstallShield setups (data1.cab, data1.hdr), read by the program `unshield`.
extern const ArcHandler installShieldHandler;
