/*
 * Builds the page about the selected entries and gathers the user's changes to attributes and
 * times. The page works on its own copy of the facts: a change updates that copy for display and
 * is noted in m_change, which the sheet reads through change(). The signal changed() tells the
 * sheet that there may be something to apply. After a successful apply the sheet calls settle(),
 * which forgets the pending change but keeps the new values on show.
 */
#include "app/tools/properties/entry_page.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QToolButton>
#include <QVBoxLayout>

#include "app/tools/properties/page_parts.h"
#include "app/tools/properties/time_dialog.h"
#include "app/views/columns.h"
#include "common/look/controls.h"
#include "common/look/text.h"

namespace {

// The suffix names how the archive stores the time, with DosTime for a kind that is neither
// Windows nor Unix. ISO images get the time alone.
QString timeWithKind(FileTime time, const EntryFacts& facts) {
    if (time == NoTime) return "--";
    if (facts.archiveType == ArchiveTypeCode::Iso) return TimeText(time);
    const char* kind = facts.timeKind == TimeWindows ? "FILETIME" : facts.timeKind == TimeUnix ? "UnixTime" : "DosTime";
    return TimeText(time) + "  (" + kind + ")";
}

QWidget* iconButton(const QIcon& icon, const std::function<void()>& press) {
    auto* button = Numbered(new QToolButton, CArcInfo::Icon);
    button->setIcon(icon);
    button->setIconSize(QSize(48, 48));
    button->setAutoRaise(true);
    button->setCursor(Qt::PointingHandCursor);
    button->setToolTip("ファイルマネージャでプロパティを表示");
    button->setAccessibleName(button->toolTip());
    // The button is also the context object, so the connection and its copy of the function end
    // with it.
    QObject::connect(button, &QToolButton::clicked, button, press);
    return button;
}

}  // namespace

CArcInfo::CArcInfo(const EntryFacts& facts, const std::function<void()>& openIcon) : m_facts(facts) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 14, 16, 14);
    // An empty function tests as false, and then the icon is a plain picture.
    QWidget* icon = openIcon ? iconButton(facts.icon, openIcon) : PictureLabel(facts.icon, Icon);
    layout->addLayout(NameRow(icon, facts.name, Name));
    auto* form = new QFormLayout;
    form->setHorizontalSpacing(20);
    form->setVerticalSpacing(4);
    layout->addLayout(form);
    layout->addStretch();

    addSizes(form);
    // A single stored entry shows its attributes even if they cannot be changed, with the boxes
    // greyed. Several entries show them only if editable, and a lone made-up folder shows neither
    // part.
    if (facts.isSingle()) addDetails(form);
    if (facts.isSingle() || facts.isEditable) addAttributes(form);
}

void CArcInfo::addSizes(QFormLayout* form) {
    form->addRow(SeparatorLine());
    AddValueRow(form, "種類:", m_facts.type, Type);
    // Both rows use the control number Version, which works because only one of them is made.
    if (m_facts.files || m_facts.folders)
        AddValueRow(form, Tr(Str::ContentsLabel), Tr(Str::FileAndFolderCount, m_facts.files, m_facts.folders), Version);
    else if (!m_facts.version.isEmpty())
        AddValueRow(form, "バージョン:", m_facts.version, Version);
    AddValueRow(form, "サイズ:", m_facts.originalSize, OriginalSize);
    AddValueRow(form, "圧縮サイズ:", m_facts.packedSize, PackedSize);
    AddValueRow(form, "圧縮率:", m_facts.ratio, Ratio);
}

void CArcInfo::addDetails(QFormLayout* form) {
    const bool isLzh = m_facts.archiveType == ArchiveTypeCode::Lzh;
    form->addRow(SeparatorLine());
    // The two labels start empty and are filled by showTimes(), which needs both to exist. Later
    // time changes go through the same call.
    m_created = AddValueRow(form, "作成日時:", {}, Created);
    m_modified = AddValueRow(form, "更新日時:", {}, Modified);
    showTimes();
    form->addRow(SeparatorLine());
    AddValueRow(form, "ファイルの作成 OS:", m_facts.hostSystem, HostSystem);
    AddValueRow(form, "書庫の作成 OS:", m_facts.archiveSystem, ArchiveSystem);
    AddValueRow(form, "圧縮方式:", m_facts.method.isEmpty() ? "--" : m_facts.method, Method);
    if (!m_facts.madeBy.isEmpty())
        AddValueRow(form, Tr(isLzh ? Str::HeaderLevelLabel : Str::ZipVendorVersionLabel), m_facts.madeBy, MadeBy);
    if (!m_facts.neededBy.isEmpty()) AddValueRow(form, "ZIP バージョン:", m_facts.neededBy, NeededBy);
    if (!m_facts.crc.isEmpty()) AddValueRow(form, isLzh ? "CRC16:" : "CRC32:", m_facts.crc, Crc);
}

void CArcInfo::addAttributes(QFormLayout* form) {
    // The order fills the grid row by row: place 1 is row 0, column 1 (hidden), and place 2 is row
    // 1, column 0 (archive).
    constexpr struct {
        Control number;
        const char* text;
        uint16_t bit;
    } boxes[] = {{ReadOnlyBox, "読み込み専用(&R)", AttributeReadOnly},
                 {HiddenBox, "隠しファイル(&H)", AttributeHidden},
                 {ArchiveBox, "アーカイブ(&I)", AttributeArchive},
                 {SystemBox, "システム(&S)", AttributeSystem}};
    constexpr int columns = 2;

    auto* group = new QWidget;
    auto* grid = new QGridLayout(group);
    grid->setContentsMargins(0, 6, 0, 0);  // level with the label
    int place = 0;
    for (const auto& [number, text, bit] : boxes) {
        // For a link the archive box is relabelled as the sign of a symbolic link: ticked and
        // locked, unless the bit is mixed, which shows as partial.
        const bool saysLink = m_facts.isLink && number == ArchiveBox;
        auto* box = Numbered(new QCheckBox(saysLink ? Tr(Str::SymbolicLink) : text), number);
        const bool isMixed = m_facts.mixedAttributes & bit;
        box->setTristate(isMixed);
        box->setCheckState(isMixed                                ? Qt::PartiallyChecked
                           : saysLink || m_facts.attributes & bit ? Qt::Checked
                                                                  : Qt::Unchecked);
        box->setEnabled(!saysLink);
        // Connected only after the state is set, so that filling the boxes does not count as a
        // change by the user. The bit is copied because the table is gone when the slot runs.
        connect(box, &QCheckBox::stateChanged, this,
                [this, mask = bit](int state) { setAttribute(mask, static_cast<Qt::CheckState>(state)); });
        grid->addWidget(box, place / columns, place % columns);
        ++place;
    }
    auto* time = Numbered(new QPushButton("時刻設定(&T)"), SetTime);
    // Push buttons in a dialog are auto-default, and without this the Enter key could open the
    // time dialog.
    time->setAutoDefault(false);
    connect(time, &QPushButton::clicked, this, &CArcInfo::OnSetTime);
    grid->addWidget(time, 0, columns, 2, 1, Qt::AlignRight | Qt::AlignBottom);
    grid->setColumnStretch(columns, 1);

    form->addRow(SeparatorLine());
    form->addRow("属性:", group);
    // Enabling the group does not wake a box that was disabled by itself, so the link box stays
    // locked.
    group->setEnabled(m_facts.isEditable);
    form->labelForField(group)->setEnabled(m_facts.isEditable);
}

// Entries keep all that the user has not touched.
void CArcInfo::setAttribute(uint16_t bit, Qt::CheckState state) {
    const auto with = [bit](uint16_t bits, bool isSet) {
        return static_cast<uint16_t>(isSet ? bits | bit : bits & ~bit);
    };
    m_facts.attributes = with(m_facts.attributes, state == Qt::Checked);
    m_touched = with(m_touched, state != Qt::PartiallyChecked);
    m_change.attributes = m_touched ? std::optional<uint32_t>(m_facts.attributes) : std::nullopt;
    m_change.meantAttributes = m_touched;
    // Also sent when the last bit was withdrawn, so a receiver has to ask isChanged() before it
    // applies anything.
    emit changed();
}

void CArcInfo::OnSetTime() {
    const Shown<CChangeDatetime> dialog(this, m_facts);
    if (!dialog.ask(0)) return;
    // The two times are judged separately: one out of range brings a warning and is dropped, while
    // the other is still taken. Writing it to m_facts as well lets the next opening of the dialog
    // start from the new time.
    if (const auto time = dialog->created(); time && CheckTimeRange(this, *time, m_facts.timeKind))
        m_change.createTime = m_facts.created = *time;
    if (const auto time = dialog->modified(); time && CheckTimeRange(this, *time, m_facts.timeKind))
        m_change.writeTime = m_facts.modified = *time;
    showTimes();
    if (isChanged()) emit changed();
}

// A time that is not applied yet is bold.
void CArcInfo::showTimes() {
    // Without the details there are no time labels, yet the times can still be set for several
    // editable entries.
    if (!m_modified) return;
    const auto show = [this](QLabel* label, FileTime time, bool isPending) {
        // Starts from the page's font on each call, so that a label loses its bold again after
        // settle().
        QFont look = font();
        look.setBold(isPending);
        label->setFont(look);
        label->setText(timeWithKind(time, m_facts));
    };
    show(m_created, m_facts.created, m_change.createTime.has_value());
    show(m_modified, m_facts.modified, m_change.writeTime.has_value());
}

// Only for a change that has succeeded, since the pending values are lost here. m_facts is left
// alone, so the boxes and times go on showing what was applied.
void CArcInfo::settle() {
    m_change = {};
    m_touched = 0;
    showTimes();
}
