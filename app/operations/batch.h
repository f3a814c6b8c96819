#pragma once

class QWidget;
struct ArcOperation;

// By Esc, or by the cancel button of a question about the archive itself.
bool WasCancelled(const ArcOperation& operation);

// Between two archives of one operation. After a cancel the others may still be wanted: the user is asked, and the
// operation is ready for more when the answer is true.
bool GoesOnWithRemaining(QWidget* owner, ArcOperation& operation);
