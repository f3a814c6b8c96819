/*
 * Fills in host and key from two macros; certificates stays empty.
 */
#include "common/modules/update_site.h"

UpdateSite GetUpdateSite() {
    return {KAVORO_WEB_HOST, KAVORO_UPDATE_KEY, {}};
}
