/*
 * Tells whether the user has cancelled an archive, and whether the remaining ones are still
 * wanted.
 */
#include "app/operations/batch.h"

#include "app/archiver/operation.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

bool WasCancelled(const ArcOperation& operation) {
    if (operation.cancel || !HasDisplay()) return operation.cancel;
    const ArcResult& last = operation.result;
    // A password error without any failed file counts as a cancelled question.
    const bool gaveNoPassword = last.code == ArcPasswordWrong && last.failures.empty();
    return last.code == ArcCancelled || gaveNoPassword;
}

bool GoesOnWithRemaining(QWidget* owner, ArcOperation& operation) {
    if (!WasCancelled(operation)) return true;
    if (!HasDisplay() || AppMessageBox(Str::StopRemainingQuestion, Box::YesNo | Box::Question, owner) != Button::No)
        return false;
    // Both must go: WasCancelled would otherwise find the old cancel again after the next archive.
    operation.cancel = false;
    operation.result = {};
    return true;
}
