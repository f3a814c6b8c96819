#include "engine/api/zelbor.h"

uint16_t ZelborGetVersion() { return 488; }
