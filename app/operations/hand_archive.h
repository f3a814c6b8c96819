#pragma once

#include <string>

class QWidget;

// The archive file itself goes to another program, which nobody waits for. What fails is told.

void SendArchiveByMail(QWidget* owner, const std::string& archive);  // as the attachment of a new message
void WriteDiscImage(QWidget* owner, const std::string& image);       // to the burning program
