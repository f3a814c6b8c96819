#pragma once

#include "common/look/worker.h"
