/*
 * Passes each request for the options dialog to the function set by SetOptionsOpener, which must
 * run before ShowOptions.
 */
#include "app/core/show_options.h"

#include <cassert>

namespace {

OptionsOpener currentOpener = nullptr;

}  // namespace

uint32_t ShowOptions(QWidget* owner, uint32_t startPage, uint32_t mask) {
    assert(currentOpener);
    return currentOpener(owner, startPage, mask);
}

void SetOptionsOpener(OptionsOpener opener) {
    currentOpener = opener;
}
