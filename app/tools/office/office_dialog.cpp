/*
 * Asks for the target folder and the picture settings before an Office document is compressed. The
 * constructor fills the controls from the profile, and the signal connections keep dependent ones
 * in step while the user works. Nothing is stored until accept() has found a folder in the field;
 * it then takes over the folder, writes the settings to the profile and closes the dialog.
 * Cancelling leaves both the profile and folder() as they were.
 */
#include "app/tools/office/office_dialog.h"

#include <QCheckBox>
#include <QGroupBox>
#include <QLineEdit>
#include <QSlider>
#include <QVBoxLayout>
#include <filesystem>

#include "app/widgets/browse.h"
#include "app/widgets/incremental_list.h"
#include "app/widgets/parts.h"
#include "common/base/places.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

enum Control {
    HelpButton = 101,
    BrowseFolder = 1293,
    Quality = 1903,
    QualityText = 1904,
    Ratio = 1905,
    RatioText = 1906,
    FolderField = 1909,
    OpenFolder = 1910,
    ToShownSize = 1911,
    Zopfli = 3900
};

// The range comes before the value, because a slider pulls its value into the range it has at that
// time. A stored 0 thus becomes 10, while under the default range of 0 to 99 a stored 100 would
// end as 99.
QSlider* percentSlider(int number, const Setting& setting) {
    auto* slider = Numbered(new QSlider(Qt::Horizontal), number);
    slider->setRange(10, 100);
    slider->setTickInterval(10);
    slider->setTickPosition(QSlider::TicksBelow);
    slider->setValue(static_cast<int>(GetProfileInt(setting)));
    return slider;
}

// The slider between the words for its ends, with its value behind.
QWidget* sliderRow(QSlider* slider, const char* least, const char* most, int valueNumber, const QString& unit) {
    auto* value = Numbered(new QLabel, valueNumber);
    value->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    value->setMinimumWidth(LetterWidth(value->fontMetrics()) * 7);
    const auto show = [=](int position) { value->setText(QString::number(position) + unit); };
    QObject::connect(slider, &QSlider::valueChanged, value, show);
    // valueChanged reports later changes only, so the starting value has to be shown by hand.
    show(slider->value());
    return Row({new QLabel(least), slider, new QLabel(most), value}, false);
}

QGroupBox* group(const QString& title, std::initializer_list<QWidget*> parts) {
    auto* box = new QGroupBox(title);
    auto* layout = new QVBoxLayout(box);
    for (QWidget* part : parts) layout->addWidget(part);
    return box;
}

}  // namespace

CJPegConfirmComp::CJPegConfirmComp(QWidget* owner, const std::string& folder)
    : QDialog(owner),
      m_folder(folder),
      m_field(Numbered(new QLineEdit, FolderField)),
      m_open(Numbered(new QCheckBox("作成後、作成先をファイルマネージャで開く(&K)"), OpenFolder)),
      m_toShownSize(Numbered(new QCheckBox("文書内の実画像表示サイズへ縮小(&A) *自動リサイズ"), ToShownSize)),
      m_zopfli(Numbered(new QCheckBox("zopfli アルゴリズムを使った圧縮を行う(&Z)"), Zopfli)),
      m_quality(percentSlider(Quality, {"Option", "JpegQuality"})),
      m_ratio(percentSlider(Ratio, {"Option", "JpegResize"})) {
    setWindowTitle("Office 文書の圧縮の確認");
    m_open->setChecked(true);
    // The desktop is in view already.
    connect(m_field, &QLineEdit::textChanged, this, [this](const QString& text) {
        // Appending an empty name gives both paths a closing separator, so "/a" and "/a/" compare
        // as the same folder.
        m_open->setEnabled(fs::path(TypedFolder(FromQString(text))) / "" != UserFolder(UserPlace::Desktop) / "");
    });
    // Set after the connection above, so that the first folder already decides whether m_open is
    // enabled.
    m_field->setText(ToQString(fs::path(folder) / ""));
    m_field->setMinimumWidth(LetterWidth(fontMetrics()) * 44);
    new CMyIncSerchListBox(m_field);
    m_zopfli->setChecked(GetProfileInt({"Option", "use zopfli"}) != 0);
    QWidget* ratioRow = sliderRow(m_ratio, "小", "大", RatioText, " %");
    // The fixed ratio has no effect while pictures are fitted to their shown size. Connected
    // before the stored state is set, because only the change to checked disables the row at the
    // start.
    connect(m_toShownSize, &QCheckBox::toggled, ratioRow, &QWidget::setDisabled);
    m_toShownSize->setChecked(GetProfileInt({"Option", "OfficeAutoOptimize"}) != 0);

    auto* label = new QLabel("作成先(&F):");
    label->setBuddy(m_field);
    QPushButton* browse =
        BrowseButton(BrowseFolder, "参照(&B)...", m_field, Browse::Folder, "コピー先のフォルダを選択してください。");
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(Row({IconLabel("x-office-document", 32), label, m_field, browse}, false));
    layout->addWidget(m_open);
    layout->addWidget(group("J&PEG 保存画質   [10-100]", {sliderRow(m_quality, "低", "高", QualityText, {})}));
    layout->addWidget(group("元画像とのサイズの比率(&S)   [10-100%]", {ratioRow, m_toShownSize}));
    layout->addWidget(m_zopfli);
    layout->addStretch();

    auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
    auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
    auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), HelpButton);
    connect(ok, &QPushButton::clicked, this, &CJPegConfirmComp::accept);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(help, &QPushButton::clicked, this, [] { ShowOnlineHelp("OPT_CMP_OFFICE.htm"); });
    layout->addLayout(ButtonRow({ok, cancel, help}));
}

// A disabled box keeps its tick, so both states count. The user's choice comes back when another
// folder than the desktop is typed.
bool CJPegConfirmComp::opensFolder() const {
    return m_open->isEnabled() && m_open->isChecked();
}

void CJPegConfirmComp::accept() {
    // An empty field does not close the dialog: the folder last held in m_folder is put back, and
    // the user can press OK again.
    if (m_field->text().trimmed().isEmpty()) {
        m_field->setText(ToQString(fs::path(m_folder) / ""));
        AppMessageBox(Str::EnterTargetFolder, Box::Warning, this);
        return;
    }
    // The only place where m_folder changes after construction, and only once the field is known
    // to hold something.
    m_folder = TypedFolder(FromQString(m_field->text().trimmed()), m_folder);
    WriteProfileInt({"Option", "JpegQuality"}, m_quality->value());
    WriteProfileInt({"Option", "JpegResize"}, m_ratio->value());
    WriteProfileInt({"Option", "OfficeAutoOptimize"}, m_toShownSize->isChecked());
    WriteProfileInt({"Option", "use zopfli"}, m_zopfli->isChecked());
    QDialog::accept();
}
