/*
 * Gives the program the null folder, meaning the system's service files.
 */
#include "addons/palmgate/pam_check.h"

const char* PamFolder() {
    return nullptr;
}
