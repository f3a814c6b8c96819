#pragma once

#include <QCoreApplication>
#include <QDialog>
#include <QHBoxLayout>
#include <QIcon>
#include <memory>
#include <string_view>

// What the small programs beside Kavoro share: the installer, kavshell and symtie.

bool SessionHasDisplay();

// Starts Qt with Kavoro's look, texts and icon; without `windows`, messages go to standard error. The title is that of
// message boxes. Qt gets none of the arguments: it would take some for itself.
std::unique_ptr<QCoreApplication> StartSideProgram(const QString& title, bool windows);

// One of the icons in the folder icons/ beside the program, by its name without extension.
QIcon ProgramIcon(std::string_view name = "kavoro");

// OK and Cancel with the numbers of Button::Ok and Button::Cancel, which end the dialog by accept() and reject().
QHBoxLayout* OkCancelRow(QDialog* dialog, const QString& ok = "OK", const QString& cancel = {});
