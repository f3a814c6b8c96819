// Linked into tests in front of the product's definition, so that they can name a site of their own.

#include "common/modules/update_site.h"

#include <cstdlib>

UpdateSite GetUpdateSite() {
    const auto variable = [](const char* name) { return getenv(name) ? getenv(name) : ""; };
    return {variable("KAVORO_TEST_HOST"), variable("KAVORO_TEST_KEY"), variable("KAVORO_TEST_CERTIFICATES")};
}
