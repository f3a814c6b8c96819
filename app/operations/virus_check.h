#pragma once

class CKAVORODoc;
class QWidget;

// Has the shown archive, or a folder with all its contents, examined by the scanner that the user has set. Programs and
// documents are examined as a whole, too. It does not wait for the scanner; what that writes is shown when it has
// ended. Without a scanner the archive is looked up at the scanning service on the web, after a question. True: a
// scanner is running.
bool CheckForVirus(CKAVORODoc& document, QWidget* owner);
