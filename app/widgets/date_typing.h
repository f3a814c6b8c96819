#pragma once

class QDateTimeEdit;

// Lets dates and times be typed as people do. A click selects the whole year, month or hour, what is typed while all is
// selected begins at the first part, and "2001/2/3" arrives as "20010203" does.
void MakeTypable(QDateTimeEdit* edit);
