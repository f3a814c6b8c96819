#pragma once

#include "engine/frontend/handler.h"

// The table of families. Null for types that nothing here serves.
const ArcHandler* findHandler(ArchiveTypeCode type);
