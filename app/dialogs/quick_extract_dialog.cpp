/*
 * Asks for confirmation before an archive is unpacked and shows the folder that the files will go
 * to. The dialog starts from the plan's two switches, and toggling the first one recalculates the
 * shown folder at once. QuickExtractDlgProc copies the check boxes back into the plan only after
 * the user has agreed, so a cancelled dialog leaves the plan untouched.
 */
#include "app/dialogs/quick_extract_dialog.h"

#include <QCheckBox>
#include <QGroupBox>
#include <QLineEdit>
#include <QResizeEvent>
#include <QVBoxLayout>

#include "app/dialogs/control_numbers.h"
#include "common/archives/probe.h"
#include "common/files/disk_names.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/text/path_words.h"

namespace {

// A folder that is read, not changed: begin and end stay when it is too long for its field.
class PathField : public QLineEdit {
public:
    PathField() { setReadOnly(true); }
    // The whole path is kept in m_path and in the tooltip; the text of the field is only a
    // shortened view and must not be read back as a path.
    void ShowPathShortened(const std::string& folder) {
        m_path = ToQString(WithSlash(folder));
        setToolTip(m_path);
        // Called directly to fit the new path to the present width. The null event does no harm as
        // long as the override ignores its argument.
        resizeEvent(nullptr);
    }

protected:
    void resizeEvent(QResizeEvent*) override {
        // Shortens from m_path each time and not from the text on show, so a field that grows
        // wider gets its letters back. At a width of 300 pixels the text may take 284.
        setText(fontMetrics().elidedText(m_path, Qt::ElideMiddle, width() - 16));
    }

private:
    QString m_path;
};

// The two check boxes are open to QuickExtractDlgProc, which reads them once the dialog has been
// answered.
class QuickExtractDialog : public QDialog {
public:
    QuickExtractDialog(QWidget* owner, const ArcFile& archive, const ExtractPlan& plan)
        : QDialog(owner),
          makeFolder(Numbered(new QCheckBox("書庫名でフォルダを作成(&M)"), QuickExtractControl::MakeFolder)),
          openFolder(
              Numbered(new QCheckBox("解凍後、ファイルマネージャの自動起動(&A)"), QuickExtractControl::OpenAfter)) {
        setWindowTitle("クイック解凍");
        makeFolder->setChecked(plan.folderPerArchive);
        openFolder->setChecked(plan.opensFolder);
        auto* folder = Numbered(new PathField, QuickExtractControl::Folder);
        folder->setMinimumWidth(44 * LetterWidth(fontMetrics()));
        // Holds its own copies of the archive's path and the base folder, so each toggle starts
        // from the same base and folder names do not pile up.
        const auto show = [=, path = archive.path, place = plan.folder](bool own) {
            folder->ShowPathShortened(own ? MakeArchiveFolderPath(path, place) : place);
        };
        // The box was set before the connection below exists, so the first path has to be shown by
        // hand.
        show(plan.folderPerArchive);
        connect(makeFolder, &QCheckBox::toggled, folder, show);

        auto* text = new QVBoxLayout;
        text->addWidget(folder);
        text->addWidget(new QLabel("上のフォルダへすべてのファイルが展開されます。"));
        auto* top = new QHBoxLayout;
        top->setSpacing(16);
        top->addWidget(Numbered(IconLabel("archive-extract"), QuickExtractControl::Icon), 0, Qt::AlignTop);
        top->addLayout(text, 1);
        auto* group = new QGroupBox("オプション");
        auto* options = new QVBoxLayout(group);
        options->addWidget(makeFolder);
        options->addWidget(openFolder);
        auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 16, 20, 16);
        layout->setSpacing(14);
        layout->addLayout(top);
        layout->addWidget(group);
        layout->addLayout(ButtonRow({ok, cancel}));
        ok->setFocus();
    }

    QCheckBox *makeFolder, *openFolder;
};

}  // namespace

bool QuickExtractDlgProc(QWidget* owner, const ArcFile& archive, ExtractPlan& plan) {
    const Shown<QuickExtractDialog> dialog(owner, archive, plan);
    // Zero is QDialog::Rejected, the result of a cancelled dialog.
    if (!dialog.ask(0)) return false;
    // Only the switches go back. plan.folder remains the base folder, even if the field showed the
    // archive's own folder beneath it.
    plan.folderPerArchive = dialog->makeFolder->isChecked();
    plan.opensFolder = dialog->openFolder->isChecked();
    return true;
}
