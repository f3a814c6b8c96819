#pragma once

#include <string>

class QWidget;
struct ArcFile;

// The archive file itself goes to another program, which nobody waits for. What fails is told.

void SendArchiveByMail(QWidget* owner, const ArcFile& archive);  // with all its volumes, attached to a new message
void WriteDiscImage(QWidget* owner, const std::string& image);   // to the burning program
