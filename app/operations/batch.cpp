#include "app/operations/batch.h"

#include "app/archiver/operation.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

bool GoesOnWithRemaining(QWidget* owner, ArcOperation& operation) {
    if (!operation.cancel) return true;
    if (!HasDisplay() || AppMessageBox(Str::StopRemainingQuestion, Box::YesNo | Box::Question, owner) != Button::No)
        return false;
    operation.cancel = false;
    return true;
}
