// The defaults of LZH archives and cabinets.

#include <QLabel>
#include <algorithm>

#include "app/dialogs/control_numbers.h"
#include "app/dialogs/settings_dialogs.h"
#include "app/dialogs/sfx_kind_box.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

// Settings are read while the controls are built, but nothing is written here: each control hands
// its writing to page().onStore, so that cancelling leaves the profile as it was.
CLHaCompDefCfg::CLHaCompDefCfg(QWidget* owner) : SettingsDialog(owner, "LHA 圧縮時デフォルトの設定") {
    QVBoxLayout* packing = page().group(SettingsPage::Left, "圧縮方法");
    // The method stands among the general switches, "-a1 -jm4 ".
    const QString options = ToQString(GetProfileString({"Option", "UserCompressOption"}));
    // Filled in the order of the table below, so buttons[1] is lh5. The row and the fallback
    // further down rely on that order.
    std::vector<QWidget*> buttons;
    const struct {
        int number;
        const char *text, *word;
    } methods[] = {{LzhCabSettingControl::Lh0, "lh&0 (非圧縮)", "-jm0"},
                   {LzhCabSettingControl::Lh5, "lh&5", "-jm2"},
                   {LzhCabSettingControl::Lh6, "lh&6", "-jm3"},
                   {LzhCabSettingControl::Lh7, "lh&7", "-jm4"}};
    for (const auto& method : methods) {
        auto* button = Numbered(new QRadioButton(method.text), method.number);
        button->setChecked(options.contains(method.word));
        buttons.push_back(button);
        // Each button registers a step, but only the checked one writes. It works on the copy of
        // the options taken when the dialog was built, so the other switches stay: "-a1 -jm4 "
        // with lh6 chosen becomes "-a1 -jm3 ".
        page().onStore([=, word = QString(method.word)] {
            if (!button->isChecked()) return;
            QString changed = options;
            const qsizetype at = changed.indexOf("-jm");
            // Four characters are "-jm" and its digit. Without such a switch the word goes to the
            // end with a blank after it, so "-a1 " and lh5 give "-a1 -jm2 ".
            if (at >= 0)
                changed.replace(at, 4, word);
            else
                changed += word + " ";
            WriteProfileString({"Option", "UserCompressOption"}, FromQString(changed));
        });
    }
    packing->addWidget(Row({buttons[0], buttons[1], buttons[2], buttons[3]}));
    const auto isChosen = [](QWidget* button) { return static_cast<QRadioButton*>(button)->isChecked(); };
    // An empty setting, or a digit that the table lacks, leaves all four unchecked. Then lh5 is
    // preselected, and without it no store step would write a method.
    if (std::none_of(buttons.begin(), buttons.end(), isChosen))
        static_cast<QRadioButton*>(buttons[1])->setChecked(true);

    // Levels 0 and 1 cannot hold the names of this system.
    const int64_t level = GetProfileInt({"Unlha32", "HeaderLevel"});
    auto* levels = Numbered(new QComboBox, LzhCabSettingControl::HeaderLevel);
    levels->addItems({"Level 0", "Level 1", "Level 2 [*]"});
    // Level 3 is offered only to those who have it stored already. It must stay the fourth entry,
    // because the index of an entry is also the level that gets written.
    if (level == 3) levels->addItem("Level 3 (Test)");
    levels->setCurrentIndex(level == 3 ? 3 : 2);
    // The activated signal comes from the user's choice and not from setCurrentIndex, so going
    // back to level 2 does not bring up the message again. Someone who had level 3 also lands on 2
    // after trying 0 or 1.
    connect(levels, &QComboBox::activated, this, [=, this](int chosen) {
        if (chosen >= 2) return;
        AppMessageBox(QString("header level%1 can not be used in UTF-8 codepage environment.").arg(chosen),
                      Box::Warning, this);
        levels->setCurrentIndex(2);
    });
    // A stored level of 0 or 1 was shown as 2 above, so it is replaced by 2 here even when the
    // user touches nothing.
    page().onStore([=] { WriteProfileInt({"Unlha32", "HeaderLevel"}, levels->currentIndex()); });
    auto* label = new QLabel("ヘッダレベル(&V):");
    label->setBuddy(levels);
    packing->addWidget(Row({label, levels}));

    QVBoxLayout* storing = page().group(SettingsPage::Left, "格納方法");
    storing->addWidget(page().box(LzhCabSettingControl::EmptyFolders, "空フォルダも格納(&D)", {"Option", "DirHeader"}));
    unpackedFiles(storing, "Unlha32", LzhCabSettingControl::UnpackedPatterns);
    AddSfxKindSetting(page(), SettingsPage::Left, LzhCabSettingControl::LzhSfxKind, ArchiveTypeCode::Lzh);
    addButtons("OPT_CMP_LHA.htm");
}

CCabCompressLevel::CCabCompressLevel(QWidget* owner) : SettingsDialog(owner, "CAB 圧縮時デフォルトの設定") {
    // The buttons come back in the order of this table, and the code below picks LZX as kinds[1]
    // and uncompressed as kinds[2].
    const auto kinds = page().choices({"Cab32", "CompressMode"}, {{LzhCabSettingControl::MsZip, "MS&ZIP形式", 0},
                                                                  {LzhCabSettingControl::Lzx, "&LZX形式", 1},
                                                                  {LzhCabSettingControl::Stored, "非圧縮(&K)", -1}});
    page().group(SettingsPage::Left, "圧縮方法")->addWidget(Row({kinds[0], kinds[1], kinds[2]}));
    auto* level = new LevelBox(LzhCabSettingControl::Level);
    level->setRange(15, 21, static_cast<int>(GetProfileInt({"Cab32", "CompressLevel"})));
    page().place(SettingsPage::Left, level);
    EnabledBy(static_cast<QRadioButton*>(kinds[1]), {level});
    // The level is written whichever kind is chosen, so it is still there when the user returns to
    // LZX.
    page().onStore([=] { WriteProfileInt({"Cab32", "CompressLevel"}, level->level()); });

    // One widget around the whole block lets it be switched off in one go. Qt keeps the state of
    // the children apart, so a field that its own check box has disabled stays disabled when the
    // block comes back.
    auto* unpacked = new QWidget;
    auto* inside = new QVBoxLayout(unpacked);
    inside->setContentsMargins(0, 0, 0, 0);
    unpackedFiles(inside, "Cab32", LzhCabSettingControl::UnpackedPatterns);
    page().group(SettingsPage::Left, "格納方法")->addWidget(unpacked);
    const auto* stored = static_cast<QRadioButton*>(kinds[2]);
    // The toggled signal reports only changes, so the state at opening has to be set by hand.
    unpacked->setEnabled(!stored->isChecked());
    connect(stored, &QRadioButton::toggled, unpacked, &QWidget::setDisabled);
    AddSfxKindSetting(page(), SettingsPage::Left, LzhCabSettingControl::CabSfxKind, ArchiveTypeCode::Cab);
    addButtons();
}
