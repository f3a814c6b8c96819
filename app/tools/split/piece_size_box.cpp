#include "app/tools/split/piece_size_box.h"

#include <QGridLayout>
#include <QMenu>
#include <QSpinBox>
#include <algorithm>
#include <climits>
#include <filesystem>

#include "app/core/volumes.h"
#include "app/tools/split/control_numbers.h"
#include "app/tools/split/split_plan.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/text/sizes.h"

namespace {

constexpr uint64_t KB = 1024, MB = KB * KB, GB = MB * KB;

// The arrows stop at the least size; less can be typed, on the way to a longer number.
class CMySpinButton : public QSpinBox {
public:
    explicit CMySpinButton(const uint64_t& unit) : m_unit(unit) {}
    void stepBy(int steps) override {
        QSpinBox::stepBy(steps);
        setValue(std::max({value(), 1, static_cast<int>(SplitPlan::LeastPiece / m_unit)}));
    }

private:
    const uint64_t& m_unit;
};

QPushButton* plainButton(int number, const QString& text) {
    auto* button = Numbered(new QPushButton(text), number);
    button->setAutoDefault(false);
    return button;
}

}  // namespace

PieceSizeBox::PieceSizeBox(std::function<std::string()> destination)
    : m_destination(std::move(destination)),
      m_count(Numbered(new CMySpinButton(m_unit), SplitControl::Size)),
      m_unitButton(plainButton(SplitControl::Unit, {})) {
    m_count->setRange(0, INT_MAX);
    m_count->setGroupSeparatorShown(true);
    m_count->setAlignment(Qt::AlignRight);
    m_count->setAccessibleName("分割サイズ");
    setFocusProxy(m_count);
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->addWidget(m_count, 0, 0);
    grid->addWidget(m_unitButton, 0, 1);
    grid->addWidget(makeMediaButton(), 0, 2);
    grid->addWidget(makeDriveButton(), 1, 0, 1, 3);
    grid->setColumnStretch(3, 1);
    connect(m_count, &QSpinBox::valueChanged, this, &PieceSizeBox::changed);
    connect(m_unitButton, &QPushButton::clicked, this, &PieceSizeBox::OnUnitButton);
    proposeFor(0);
}

void PieceSizeBox::proposeFor(uint64_t fileSize) {
    m_fileSize = fileSize;
    if (fileSize < MB)
        setSize(SplitPlan::LeastPiece / KB, KB);
    else
        setSize(1, fileSize < GB ? MB : GB);
}

uint64_t PieceSizeBox::bytes() const {
    return static_cast<uint64_t>(m_count->value()) * m_unit;
}

void PieceSizeBox::setBytes(uint64_t bytes) {
    uint64_t unit = m_unit;
    while (unit > KB && bytes < unit) unit /= KB;
    setSize(bytes / unit, unit);
}

void PieceSizeBox::setSize(uint64_t count, uint64_t unit) {
    m_unit = unit;
    m_unitButton->setText(unit == KB ? "K&B" : unit == MB ? "M&B" : "G&B");
    m_count->setValue(static_cast<int>(std::min<uint64_t>(count, INT_MAX)));
    emit changed();
}

void PieceSizeBox::OnUnitButton() {
    const uint64_t largest = m_fileSize >= GB ? GB : m_fileSize >= MB ? MB : KB;
    const uint64_t unit = m_unit == largest && largest > KB ? largest / KB : largest;
    setSize(std::max<uint64_t>(std::max(bytes(), SplitPlan::LeastPiece) / unit, 1), unit);
    m_count->setFocus();
    m_count->selectAll();
}

QPushButton* PieceSizeBox::makeMediaButton() {
    struct Medium {
        uint64_t count, unit;
        const char* text;
    };
    const std::vector<Medium> groups[] = {
        {{713, KB, "720KB [FD]"}, {1221, KB, "1.25MB"}, {1423, KB, "1.44MB"}},
        {{128, MB, "128MB [MO]"}, {230, MB, "230MB"}, {540, MB, "540MB"}, {640, MB, "640MB"}, {1300, MB, "1.3GB"}},
        {{650, MB, "650MB [CD]"}, {700, MB, "700MB"}, {4, GB, "4GB [DVD]"}},
        {{100, MB, "100MB [ZIP]"}, {200, MB, "200MB"}},
    };
    QPushButton* button = plainButton(SplitControl::MediaSizes, "メディアサイズ(&M)");
    auto* menu = new QMenu(button);
    for (const auto& group : groups) {
        if (!menu->isEmpty()) menu->addSeparator();
        for (const Medium& medium : group)
            menu->addAction(medium.text, this, [=, this] { setSize(medium.count, medium.unit); });
    }
    button->setMenu(menu);
    return button;
}

QPushButton* PieceSizeBox::makeDriveButton() {
    QPushButton* button = plainButton(SplitControl::SizeOfMedium, "分割先のリムーバブルメディア容量を取得(&R)");
    auto* menu = new QMenu(button);
    connect(menu, &QMenu::aboutToShow, this, [=, this] {
        menu->clear();
        for (const Volume& volume : MountedVolumes()) {
            if (!IsRemovable(volume)) continue;
            const QString name = ToQString(volume.name()).replace('&', "&&");
            QAction* drive = menu->addAction(QIcon::fromTheme("drive-removable-media"), name, this,
                                             [=, this] { askDriveSize(volume.root); });
            if (IsBelow(m_destination(), volume.root)) menu->setDefaultAction(drive);
        }
        if (menu->isEmpty()) menu->addAction(Tr(Str::NoRemovableDrive))->setEnabled(false);
    });
    button->setMenu(menu);
    return button;
}

void PieceSizeBox::askDriveSize(const std::string& root) {
    std::error_code trouble;
    const std::filesystem::space_info space = std::filesystem::space(root, trouble);
    if (trouble) {
        const QString advice = ToQString(root) + " " + Tr(Str::InsertFormattedDisk);
        AppMessageBox(Tr(Str::DeviceNotReady) + "\n\n" + advice, Box::Error, window());
        return;
    }
    const QString question = Tr(Str::UseFreeSpaceAsSplitSizeQuestion, root, FormatThousands(space.capacity / KB),
                                FormatThousands(space.available / KB));
    const int buttons = Box::YesNoCancel | (space.available ? 0 : Box::SecondDefault);
    const int answer = AppMessageBox(question, buttons | Box::Question, window());
    if (answer != Button::Yes && answer != Button::No) return;
    const uint64_t size = answer == Button::Yes ? space.available : space.capacity;
    if (size < SplitPlan::LeastPiece)
        AppMessageBox(Str::SplitSizeTooSmall, Box::Warning, window());
    else
        setBytes(size);
}
