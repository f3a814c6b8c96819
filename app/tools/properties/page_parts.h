#pragma once

#include <QIcon>
#include <QString>

class QFormLayout;
class QLabel;
class QLayout;
class QWidget;

// Parts that the pages and dialogs of the property sheet share.

QLabel* PictureLabel(const QIcon& icon, int number);
// An icon and, beside it, a name that can be selected and copied.
QLayout* NameRow(QWidget* icon, const QString& name, int nameNumber);
// A label and its value, which can be selected and copied. Gives the value's label.
QLabel* AddValueRow(QFormLayout* form, const QString& label, const QString& value, int number);
QWidget* SeparatorLine();
