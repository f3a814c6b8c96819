/*
 * Lets the user pick an icon for each archive kind, working on a copy of the choices that replaces
 * the original only at OK. The radio buttons set the current kind, showIcons fills the list from
 * that kind's stored choice, and a click in the list goes through choose back into the copy. The
 * images of the current file are kept beside the list, row for row, because choose makes the
 * stored picture from them.
 */
#include "installer/dialogs/icon_dialog.h"

#include <QBuffer>
#include <QFileDialog>
#include <QGroupBox>
#include <QImageReader>
#include <QLineEdit>
#include <QListWidget>
#include <QRadioButton>

#include "common/base/places.h"
#include "common/desktop/dialogs/side_program.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/modules/icons.h"
#include "installer/core/archive_kinds.h"

namespace fs = std::filesystem;

namespace {

constexpr int fileField = 1002, browseButton = 115, ownButton = 116, iconList = 1001;
constexpr int shownSize = 48, cellSize = 54, storedSize = 256;
constexpr size_t mostIcons = 1000;

QImage imageOf(const IconGroup& group) {
    // The one image is wrapped as an icon file of its own so that Qt's ico reader can decode it. A
    // group without a usable image gives a null QImage.
    const IconImage* best = BestIconImage(group, storedSize);
    return best ? QImage::fromData(QByteArray::fromStdString(IconFileOf({*best})), "ico") : QImage();
}

// Empty for a file that holds none. An icon that cannot be read keeps its place.
std::vector<QImage> imagesIn(const fs::path& file) {
    std::vector<QImage> images;
    // Tried in turn: a file with icon groups, an icon file, then whatever Qt can read. A count of
    // 0 still ends here, with an empty result.
    if (const auto count = CountIconGroups(file)) {
        for (size_t i = 0; i < std::min(*count, mostIcons); ++i)
            images.push_back(imageOf(ReadIconGroupByIndex(file, i).value_or(IconGroup())));
    } else if (const auto group = ReadIcoFile(file)) {
        images.push_back(imageOf(*group));
    } else {
        QImageReader reader(ToQString(file));
        // Scaling while reading lets a vector picture be drawn at the stored size: 1024 x 512 is
        // read as 256 x 128, and 32 x 16 comes out the same.
        reader.setScaledSize(reader.size().scaled(storedSize, storedSize, Qt::KeepAspectRatio));
        if (const QImage image = reader.read(); !image.isNull()) images.push_back(image);
    }
    return images;
}

std::string pngOf(const QImage& image) {
    QBuffer png;
    // Small images are enlarged too, 32 x 32 to 256 x 256. A null image is not saved and gives an
    // empty string.
    image.scaled(storedSize, storedSize, Qt::KeepAspectRatio, Qt::SmoothTransformation).save(&png, "png");
    return png.data().toStdString();
}

class IconDialog : public QDialog {
public:
    IconDialog(const InstallChoices& choices, QWidget* owner);
    InstallChoices pending;

private:
    QWidget* kindsGroup();
    IconChoice currentIcon() const;
    void showIcons();
    void addIcon(const QIcon& icon);
    void choose(const IconChoice& icon);
    void browse();

    const AssociationKind* m_kind = nullptr;
    std::vector<QImage> m_images;  // of the current file
    QLineEdit* m_file = Numbered(new QLineEdit, fileField);
    QListWidget* m_list = Numbered(new QListWidget, iconList);
};

IconDialog::IconDialog(const InstallChoices& choices, QWidget* owner) : QDialog(owner), pending(choices) {
    setWindowTitle("拡張子別アイコンの変更");
    m_file->setReadOnly(true);
    m_file->setPlaceholderText("Kavoro のアイコン");
    auto* browse = Numbered(new QPushButton("参照(&W)..."), browseButton);
    connect(browse, &QPushButton::clicked, this, &IconDialog::browse);
    auto* own = Numbered(new QPushButton("標準に戻す(&E)"), ownButton);
    connect(own, &QPushButton::clicked, this, [this] {
        choose({{}, m_kind->iconIndex});
        showIcons();
    });
    m_list->setFlow(QListView::LeftToRight);
    m_list->setWrapping(true);
    m_list->setResizeMode(QListView::Adjust);
    m_list->setIconSize({shownSize, shownSize});
    m_list->setSpacing(4);
    m_list->setMinimumSize(shownSize * 9, shownSize * 4);
    connect(m_list, &QListWidget::currentRowChanged, this, [this](int row) {
        // The row is -1 when the list has no current item.
        if (row >= 0) choose({currentIcon().file, row});
    });

    auto* grid = new QGridLayout(this);
    // kindsGroup sets m_kind, so it has to run before showIcons.
    grid->addWidget(kindsGroup(), 0, 0, 2, 1);
    grid->addWidget(m_file, 0, 1);
    grid->addWidget(browse, 0, 2);
    grid->addWidget(own, 0, 3);
    grid->addWidget(m_list, 1, 1, 1, 3);
    grid->addLayout(OkCancelRow(this), 2, 0, 1, 4);
    grid->setColumnStretch(1, 1);
    showIcons();
    m_list->setFocus();
}

QWidget* IconDialog::kindsGroup() {
    auto* group = new QGroupBox("拡張子");
    auto* layout = new QVBoxLayout(group);
    for (const AssociationKind& kind : AssociationKinds()) {
        auto* radio = Numbered(new QRadioButton(kind.label), kind.radio);
        layout->addWidget(radio);
        radio->setEnabled(pending.kinds.contains(kind.name));
        if (radio->isEnabled() && !m_kind) {
            // The address is kept here and in the handler below, so the table of kinds must
            // outlive the dialog.
            m_kind = &kind;
            // Checked before the connection is made, so showIcons does not run on the half-built
            // dialog.
            radio->setChecked(true);
        }
        connect(radio, &QRadioButton::toggled, this, [this, &kind](bool checked) {
            if (!checked) return;
            m_kind = &kind;
            showIcons();
        });
    }
    // With no kind chosen all radio buttons are disabled, but currentIcon and showIcons still need
    // a kind.
    if (!m_kind) m_kind = &AssociationKinds().front();
    layout->addStretch();
    return group;
}

IconChoice IconDialog::currentIcon() const {
    const auto icon = pending.icons.find(m_kind->name);
    return icon == pending.icons.end() ? IconChoice{{}, m_kind->iconIndex} : icon->second;
}

void IconDialog::addIcon(const QIcon& icon) {
    auto* item = new QListWidgetItem(m_list);
    item->setIcon(icon);
    item->setSizeHint({cellSize, cellSize});
}

void IconDialog::showIcons() {
    const IconChoice icon = currentIcon();
    // clear and setCurrentRow would otherwise report row changes, and choose would overwrite the
    // stored icon while the list is being filled.
    const QSignalBlocker quiet(m_list);
    m_list->clear();
    m_file->setText(ToQString(icon.file));
    m_images = icon.file.empty() ? std::vector<QImage>() : imagesIn(icon.file);
    for (const QImage& image : m_images) addIcon(QPixmap::fromImage(image));
    if (icon.file.empty()) {
        for (const char* name : ownIcons) addIcon(ProgramIcon(name));
    }
    m_list->setCurrentRow(icon.index);
}

void IconDialog::choose(const IconChoice& icon) {
    pending.icons[m_kind->name] = icon;
    // Kavoro's own icons get no picture. For the others the index has to lie within m_images; at
    // throws if it does not.
    if (icon.file.empty())
        pending.pictures.erase(m_kind->name);
    else
        pending.pictures[m_kind->name] = pngOf(m_images.at(icon.index));
}

void IconDialog::browse() {
    const fs::path shown = currentIcon().file;
    const fs::path file = ToPath(QFileDialog::getOpenFileName(
        this, Tr(Str::IconFileTitle), ToQString(shown.empty() ? UserFolder(UserPlace::Home) : shown),
        // The desktops' dialogs take the patterns literally, and old programs have such names.
        "Icon files (*.svg *.png *.exe *.dll *.ico *.icl *.SVG *.PNG *.EXE *.DLL *.ICO *.ICL);;All files (*)"));
    if (file.empty()) return;
    std::vector<QImage> images = imagesIn(file);
    if (images.empty()) {
        AppMessageBox(ToQString(file) + "\n\nこのファイルにはアイコンがありません。", Box::Error, this);
        return;
    }
    // m_images must hold the new file before choose, which takes image 0 from it. showIcons then
    // goes by the choice just stored.
    m_images = std::move(images);
    choose({file, 0});
    showIcons();
}

}  // namespace

void AskKindIcons(InstallChoices& choices, QWidget* owner) {
    IconDialog dialog(choices, owner);
    if (RunDialog(&dialog) == QDialog::Accepted) choices = dialog.pending;
}
