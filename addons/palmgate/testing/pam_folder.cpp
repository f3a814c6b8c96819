#include "addons/palmgate/pam_check.h"

#include <cstdlib>

// A test that names no folder gets one without rules, never the system's.
const char* PamFolder() {
    const char* folder = getenv("KAVORO_TEST_PAM_FOLDER");
    return folder ? folder : "/nonexistent";
}
