/*
 * Asks for the size of the volumes an archive is split into and remembers it for each settings
 * section. Sizes are counted in kilobytes throughout; megabytes exist only in the field and on the
 * unit button, and show() keeps these two and m_megabytes in step. Presets and the unit button go
 * through show(), accept() converts back, checks the limits and stores, and AskVolumeSize()
 * returns the result.
 */
#include "app/dialogs/volume_size_dialog.h"

#include <QButtonGroup>
#include <QGroupBox>
#include <QLineEdit>
#include <QRadioButton>
#include <QRegularExpressionValidator>
#include <QVBoxLayout>
#include <string_view>

#include "app/dialogs/control_numbers.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

class CMultiArc : public QDialog {
public:
    CMultiArc(QWidget* owner, SettingSection section) : QDialog(owner), m_section(section) {
        setWindowTitle("マルチボリュームサイズの指定");
        m_unit = Numbered(new QPushButton("K&B"), VolumeSizeControl::Unit);
        m_unit->setAutoDefault(false);
        m_size = Numbered(new QLineEdit, VolumeSizeControl::Size);
        // Ten digits at most, so even 9999999999 times 1024 fits the 64 bits used in accept().
        m_size->setValidator(new QRegularExpressionValidator(QRegularExpression("[0-9]{1,10}"), m_size));
        m_size->setAccessibleName("ユーザ指定");
        m_own = Numbered(new QRadioButton("ユーザ指定(&A)"), VolumeSizeControl::OwnSize);

        auto* group = new QGroupBox("分割サイズ");
        auto* sizes = new QVBoxLayout(group);
        const uint32_t stored = StoredVolumeSize(section);
        // Radio buttons exclude each other by themselves only under one parent. The own-size
        // button sits in a row of its own, so the group has to join it to the presets.
        auto* together = new QButtonGroup(this);
        together->addButton(m_own);
        // Checked first as the fallback. A preset equal to the stored size takes the check over:
        // 1423 selects 1.44MB, while 5000 leaves this one checked.
        m_own->setChecked(true);
        const struct {
            int number;
            const char* text;
            uint32_t size;
        } presets[] = {{VolumeSizeControl::Disk720, "&720KB", 713},
                       {VolumeSizeControl::Disk1250, "1.&25MB", 1221},
                       {VolumeSizeControl::Disk1440, "1.&44MB", 1423}};
        for (const auto& preset : presets) {
            auto* button = Numbered(new QRadioButton(preset.text), preset.number);
            sizes->addWidget(button);
            together->addButton(button);
            button->setChecked(preset.size == stored);
            connect(button, &QRadioButton::clicked, this, [this, size = preset.size] { show(size, false); });
        }
        sizes->addWidget(Row({m_own, m_size, m_unit}));
        EnabledBy(m_own, {m_size, m_unit});
        // Megabytes are used from 10240 KB on and only for whole ones: 20480 shows as 20 MB, but
        // 20000 and 5120 stay in KB.
        show(stored, m_own->isChecked() && stored > 10239 && stored % 1024 == 0);  // else OK would round it

        auto* layout = new QVBoxLayout(this);
        layout->addWidget(new QLabel("マルチボリュームサイズを指定してください。"));
        layout->addWidget(group);
        auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &CMultiArc::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        connect(m_unit, &QPushButton::clicked, this, [this] {
            const uint64_t size = m_size->text().toULongLong();
            // Turns the field into kilobytes before the unit flips: 20 MB becomes 20480 KB. The
            // other way drops the remainder, so 1500 KB becomes 1 MB.
            show(m_megabytes ? size * 1024 : size, !m_megabytes);
            m_size->setFocus();
        });
        layout->addLayout(ButtonRow({ok, cancel}));
    }

    uint32_t size() const { return m_result; }

protected:
    void accept() override {
        const uint64_t size = m_size->text().toULongLong() * (m_megabytes ? 1024 : 1);
        // Cabinets count their bytes in 32 bits; nothing can be split into volumes of no size.
        const uint64_t most = m_section.text == std::string_view("Cab32") ? 1048575 : 4294967294;
        if (size == 0 || size > most) {
            AppMessageBox(size == 0 ? "分割サイズを指定してください。" : "分割サイズが大きすぎます。", Box::Warning,
                          this);
            // Leaves without QDialog::accept(), so the dialog stays open and nothing has been
            // stored.
            return m_size->setFocus();
        }
        m_result = static_cast<uint32_t>(size);
        // Written in kilobytes whatever unit was shown, as StoredVolumeSize() expects.
        WriteProfileString({m_section, "VolumeSize"}, std::to_string(size));
        QDialog::accept();
    }

private:
    void show(uint64_t kilobytes, bool megabytes) {
        m_megabytes = megabytes;
        m_unit->setText(megabytes ? "M&B" : "K&B");
        m_size->setText(QString::number(megabytes ? kilobytes / 1024 : kilobytes));
    }

    const SettingSection m_section;
    QLineEdit* m_size;
    QPushButton* m_unit;
    QRadioButton* m_own;
    bool m_megabytes = false;
    uint32_t m_result = 0;
};

}  // namespace

std::optional<uint32_t> AskVolumeSize(QWidget* owner, SettingSection section) {
    const Shown<CMultiArc> dialog(owner, section);
    // size() has a value only after an accepted OK; until then it is 0.
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return std::nullopt;
    return dialog->size();
}

uint32_t StoredVolumeSize(SettingSection section) {
    // A missing or unreadable number gives 0. The dialog then shows 0 with no preset chosen, and
    // OK asks for a size.
    return ToQString(GetProfileString({section, "VolumeSize"})).toUInt();
}
