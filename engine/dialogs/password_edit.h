#pragma once

#include <QCheckBox>
#include <QLineEdit>

#include "common/look/controls.h"
#include "common/settings/profile.h"

// The box that shows a password field's letters in the clear. The choice is remembered for all password questions.
inline QCheckBox* UnmaskBox(QLineEdit* edit) {
    static constexpr Setting notMasked("Zelbor\\Settings", "NotPasswordMask");
    constexpr int number = 1009;
    auto* show = Numbered(new QCheckBox("入力文字をマスクしない(&M)"), number);
    const auto mask = [edit](bool clear) { edit->setEchoMode(clear ? QLineEdit::Normal : QLineEdit::Password); };
    show->setChecked(GetProfileInt(notMasked) != 0);
    mask(show->isChecked());
    QObject::connect(show, &QCheckBox::toggled, edit, [mask](bool clear) {
        mask(clear);
        WriteProfileInt(notMasked, clear);
    });
    return show;
}
