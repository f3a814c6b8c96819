/*
 * Shows the facts about one or more site entries in a modal sheet and gives back what the user did
 * to their permissions. The sheet makes its permission box first, puts it on the general page, and
 * adds a second page with the raw listing when the one entry is a folder. In the box, clicks and
 * typed digits both end in the same step, which stores the bits and redraws boxes and number from
 * them. That state is read after OK, while the sheet still exists; Cancel drops it.
 */
#include "ftp/dialogs/properties.h"

#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QFontDatabase>
#include <QFormLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QRegularExpressionValidator>
#include <QTabWidget>

#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/sizes.h"
#include "ftp/dialogs/questions.h"

namespace {

constexpr int octalDigits = 3, rightsPerClass = 3;
// Owner read, the highest of the nine bits. Shifted right by a box's place it gives that box's
// bit: place 0 is 0400, place 4 is 0020 (group write), place 8 is 0001.
constexpr uint32_t firstBit = 0400;

// A coding without a case of its own is shown as S-JIS.
QString codingText(TextCoding coding) {
    switch (coding) {
        case TextCoding::Jis:
            return "JIS";
        case TextCoding::EucJp:
            return "EUC-JP";
        case TextCoding::Utf8:
            return "UTF-8N";
        case TextCoding::Utf8Mark:
            return "UTF-8";
        default:
            return "S-JIS";
    }
}

QString sizeText(uint64_t size) {
    // Rounds up, so that a small file does not look empty: 1 and 1024 bytes give 1 KB, 1025 give 2
    // KB, and 0 stays 0.
    if (GetProfileInt({"Settings", "fFileSize"})) return ToQString(FormatThousands((size + 1023) / 1024)) + " KB";
    return ToQString(FormatThousands(size)) + (size ? " Bytes" : " Byte");
}

QLabel* fact(const QString& text, int number) {
    auto* label = Numbered(new QLabel(WithoutTurns(text)), number);
    // A label would otherwise guess the format, and a name that looks like markup would be
    // rendered instead of shown as it is.
    label->setTextFormat(Qt::PlainText);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    label->setWordWrap(true);
    return label;
}

// Nine boxes and the same as a number. Where the entries differ a box is half checked, and each keeps what it has until
// the user clicks it.
class PermissionBox : public QGroupBox {
public:
    // The differing bits start out as kept, which is what makes their boxes half checked. Filling
    // in the first entry's bits does not count as a change.
    PermissionBox(const RemoteItem& item, uint32_t differing)
        : QGroupBox("パーミッション:"),
          m_octal(Numbered(new QLineEdit, PropertyControl::Octal)),
          m_change{.kept = differing} {
        auto* grid = new QGridLayout(this);
        const QString classes[] = {"所有者(&O)", "グループ(&G)", "その他(&T)"};
        const QString rights[] = {"読み取り", "書き込み", "実行"};
        // The order of the control numbers is the order of the bits, from owner read down to
        // execute for the others.
        for (int place = 0; const int number : PropertyControl::Permissions) {
            auto* box = Numbered(new QCheckBox(rights[place % rightsPerClass]), number);
            // The signal clicked comes from the user and not from setCheckState, so redrawing the
            // boxes does not toggle them again.
            connect(box, &QCheckBox::clicked, this, [this, place] { toggle(firstBit >> place); });
            // Places 0, 3 and 6 open a new row with its label. The others join the last row: place
            // 4 goes to column 2.
            if (place % rightsPerClass == 0)
                addRow(grid, classes[place / rightsPerClass], box);
            else
                grid->addWidget(box, grid->rowCount() - 1, 1 + place % rightsPerClass);
            // The index in this list must equal the place, since showBits works out each bit from
            // it.
            m_boxes.push_back(box);
            ++place;
        }
        m_octal->setValidator(new QRegularExpressionValidator(QRegularExpression("[0-7]{0,3}"), m_octal));
        m_octal->setMaximumWidth(LetterWidth(fontMetrics()) * 8);
        // Unlike textChanged, textEdited is silent when showBits sets the text, so the two do not
        // call each other.
        connect(m_octal, &QLineEdit::textEdited, this, &PermissionBox::readOctal);
        addRow(grid, "&8進数:", m_octal);
        for (int column = 1; column <= rightsPerClass; ++column) grid->setColumnStretch(column, 1);
        // Three digits would take away what other letters stand for.
        setEnabled(item.mode() && item.permissions.find_first_not_of("-drwx") == std::string::npos);
        // Bits above the nine have no box and are masked off. A disabled box stays blank, and as
        // no input reaches it, chosen() gives nothing.
        if (isEnabled()) showBits(item.mode() & 0777);
    }

    // Clicking a box twice still counts as a change, although the bits are the same as before.
    std::optional<PermissionChange> chosen() const { return m_changed ? std::optional(m_change) : std::nullopt; }

private:
    static void addRow(QGridLayout* grid, const QString& text, QWidget* first) {
        auto* label = new QLabel(text);
        label->setBuddy(first);
        // An empty grid already reports one row, so the count of its items decides whether this is
        // the first.
        const int row = grid->count() ? grid->rowCount() : 0;
        grid->addWidget(label, row, 0);
        grid->addWidget(first, row, 1);
    }

    // Shorter input is still being typed and changes nothing: "75" waits, "755" becomes 0755. The
    // number speaks for all nine bits, so kept is left at its default.
    void readOctal(const QString& text) {
        if (text.size() == octalDigits) change({text.toUInt(nullptr, 8)});
    }

    // The first click on a half checked box sets the bit for all entries, later ones flip it. With
    // bits 0644 and kept 0020, clicking group write gives 0664 and kept 0, and the next click
    // gives 0644 again. The state the check box chose by itself is overwritten by showBits.
    void toggle(uint32_t bit) {
        const auto [bits, kept] = m_change;
        change({kept & bit ? bits | bit : bits ^ bit, kept & ~bit});
    }

    void change(const PermissionChange& change) {
        m_changed = true;
        // Must come before showBits, which reads kept to draw the boxes and the number.
        m_change.kept = change.kept;
        showBits(change.bits);
    }

    void showBits(uint32_t bits) {
        m_change.bits = bits;
        for (size_t place = 0; place < m_boxes.size(); ++place) {
            const uint32_t bit = firstBit >> place;
            const bool isKept = m_change.kept & bit;
            m_boxes[place]->setCheckState(isKept ? Qt::PartiallyChecked : bits & bit ? Qt::Checked : Qt::Unchecked);
        }
        // While entries differ in some bit no single number is right, so the field is empty.
        // Otherwise it is padded to three digits: 0044 shows as "044".
        const QString text = m_change.kept ? QString() : QString("%1").arg(bits, octalDigits, 8, QChar('0'));
        // Setting the same text again would move the cursor while the user types.
        if (m_octal->text() != text) m_octal->setText(text);
    }

    QLineEdit* m_octal;
    std::vector<QCheckBox*> m_boxes;
    PermissionChange m_change;
    bool m_changed = false;
};

QWidget* listingPage(const std::string& listing) {
    auto* page = new QWidget;
    auto* text = Numbered(new QPlainTextEdit(ToQString(listing)), PropertyControl::Listing);
    text->setReadOnly(true);
    text->setLineWrapMode(QPlainTextEdit::NoWrap);
    text->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    auto* copy = Numbered(new QPushButton("コピー(&C)"), PropertyControl::Copy);
    // Buttons in a dialog are automatic defaults, so Enter could otherwise press this one instead
    // of OK.
    copy->setAutoDefault(false);
    copy->setEnabled(!listing.empty());
    // Copies the whole listing, whatever part of it is selected.
    QObject::connect(copy, &QPushButton::clicked, text,
                     [text] { QApplication::clipboard()->setText(text->toPlainText()); });
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(text);
    layout->addWidget(copy, 0, Qt::AlignRight);
    return page;
}

class PropertiesSheet : public QDialog {
public:
    PropertiesSheet(QWidget* owner, const SiteProperties& properties)
        : QDialog(owner), permissions(new PermissionBox(properties.first.item, properties.differing)) {
        const QString name = ToQString(properties.first.name) + (properties.count > 1 ? ",..." : "");
        setWindowTitle(QString("%1のプロパティ").arg(WithoutTurns(name)));
        auto* pages = new QTabWidget;
        pages->addTab(generalPage(name, properties), Tr(Str::GeneralPageTitle));
        if (properties.count == 1 && properties.first.item.kind == RemoteItem::Folder)
            pages->addTab(listingPage(properties.listing), "ファイルリスト");
        pages->setMinimumWidth(LetterWidth(fontMetrics()) * 64);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(pages);
        layout->addLayout(ButtonRow({ok, cancel}));
        pages->setFocus();
    }

    // Has no parent until generalPage puts it into a layout. From then on the page owns it, so it
    // must not be deleted here.
    PermissionBox* const permissions;

private:
    QWidget* generalPage(const QString& name, const SiteProperties& properties) {
        const RemoteItem& item = properties.first.item;
        const bool isOne = properties.count == 1, isFolder = item.kind == RemoteItem::Folder;
        const FileKind kind =
            isOne ? FileKindOf(properties.first.name, isFolder) : FileKind{Tr(Str::SeveralKinds), "document-multiple"};
        auto* page = new QWidget;
        auto* heading = new QHBoxLayout;
        heading->addWidget(IconLabel(kind.icon));
        heading->addWidget(fact(name, PropertyControl::Name), 1);
        auto* rows = new QFormLayout;
        rows->addRow("ファイルの種類:", fact(kind.text, PropertyControl::Kind));
        rows->addRow("場所:", fact(ToQString(properties.folder), PropertyControl::Place));
        rows->addRow("Filename encoding form:", fact(codingText(properties.first.coding), PropertyControl::Coding));
        // A single folder has no size of its own to show. For several entries the sum is shown,
        // even when folders are among them.
        rows->addRow("ファイルサイズ:",
                     fact(isOne && isFolder ? "--" : sizeText(properties.size), PropertyControl::Size));
        QLabel* time = fact(isOne ? LongTimeText(item.time) : QString(), PropertyControl::Time);
        rows->addRow("更新日時:", time);
        // The time is empty for several entries and for one without a known time. The row stays,
        // with its caption greyed.
        rows->labelForField(time)->setEnabled(!time->text().isEmpty());
        auto* layout = new QVBoxLayout(page);
        layout->setSpacing(12);
        layout->addLayout(heading);
        layout->addLayout(rows);
        layout->addWidget(permissions);
        layout->addStretch();
        return page;
    }
};

}  // namespace

std::optional<PermissionChange> ShowPropertiesSheet(QWidget* owner, const SiteProperties& properties) {
    const Shown<PropertiesSheet> sheet(owner, properties);
    return sheet.ask(QDialog::Rejected) == QDialog::Accepted ? sheet->permissions->chosen() : std::nullopt;
}
