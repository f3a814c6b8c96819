#pragma once

class QWidget;
struct ArcFile;
struct ArcOperation;

// Lets the user choose one of the archive's setup programs (Editor/SetupFileName), extracts everything into a fresh
// private folder and starts the program there with the user's own rights; Windows programs through Wine. False: it did
// not run, or ended with a failure; the user has cancelled or been told.
enum class SetupWait {
    No,       // the folder stays for a day, and longer while a program works there
    ToItsEnd  // for requests: until nothing that it has started is left, then the folder goes
};
bool ExtractAndRunSetup(QWidget* owner, const ArcFile& archive, SetupWait wait, ArcOperation& operation);
