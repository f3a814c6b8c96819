#pragma once

#include "common/files/private_folder.h"
