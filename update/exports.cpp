#include "common/modules/download.h"

uint16_t FreshkitGetVersion() {
    return 107;
}
