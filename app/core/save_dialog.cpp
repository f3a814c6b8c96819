#include "app/core/save_dialog.h"

#include <QComboBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QListView>
#include <algorithm>
#include <filesystem>

#include "app/core/file_dialogs.h"
#include "common/archives/archive_extension.h"
#include "common/files/disk_names.h"
#include "common/look/controls.h"
#include "common/look/text.h"

namespace {

class SaveDialog : public QFileDialog {
public:
    SaveDialog(FileRequest& request, const QString& folder)
        : QFileDialog(request.owner, request.title, folder), m_request(request) {
        setOption(DontUseNativeDialog);  // which has no field that can be found
        m_name = findChild<QLineEdit*>("fileNameEdit");
        setAcceptMode(AcceptSave);
        setFileMode(AnyFile);
        setOption(DontConfirmOverwrite, !request.askOverwrite);
        const QStringList filters = FileFilters(request);
        if (!filters.isEmpty()) setNameFilters(filters);
        if (request.choices.empty())
            setDefaultSuffix(firstExtension());
        else
            offerFormats(filters);
        if (!request.name.empty())
            selectFile(request.choices.empty() ? ToQString(request.name) : propose(ToQString(request.name)));
    }

    // The whole name stands in the field before anything is asked about it.
    void accept() override {
        std::error_code ignored;
        QString name = m_name->text();
        const bool isFolder = std::filesystem::is_directory(FromQString(selectedFiles().value(0)), ignored);
        // "backup/" is a folder that is still to be made, where ".zip" would be hidden.
        if (name.endsWith('/') && !isFolder) name += withoutEnding(ToQString(m_request.name));
        if (!m_request.choices.empty() && !name.isEmpty() && !isFolder)
            setName(hasEnding(name) ? name : withEnding(name));
        QFileDialog::accept();
    }

private:
    // What is still selected in the list would count in place of the name.
    void setName(const QString& name) {
        findChild<QListView*>("listView")->clearSelection();
        m_name->setText(name);
    }

    // Qt would put the new extension into the place of whatever follows the last dot, so its own step is taken out.
    void offerFormats(const QStringList& filters) {
        selectNameFilter(filters.value(m_request.choice));
        disconnect(findChild<QComboBox*>("fileTypeCombo"), SIGNAL(activated(int)), this, nullptr);
        connect(this, &QFileDialog::filterSelected, this, [this, filters](const QString& filter) {
            const QString name = m_name->text();
            selectNameFilter(filter);  // for the list of files
            const bool isTyped = name != m_proposed;
            const QString bare = withoutEnding(isTyped ? name : ToQString(m_request.name));
            m_request.choice = std::max(0, static_cast<int>(filters.indexOf(filter)));
            const QString now = bare.isEmpty() ? name : withEnding(bare);
            setName(isTyped ? now : propose(now));
        });
    }

    // The next free name. What is in the way of one format may leave room for another.
    QString propose(const QString& name) {
        return m_proposed = ToQString(MakeUniqueName(FromQString(directory().absolutePath()), FromQString(name)));
    }

    // The first extension that the first type accepts.
    QString firstExtension() const {
        const QString first = m_request.types.empty() ? "" : m_request.types.front().second.section(' ', 0, 0);
        return first.startsWith("*.") && !first.endsWith('*') ? first.mid(2) : QString();
    }

    // With its dot; of "tar.gz" and "gz" the longer one.
    QString offeredEnding(const QString& name) const {
        QString longest;
        for (const FormatChoice& choice : m_request.choices) {
            const QString ending = "." + choice.extension;
            if (ending.size() > std::max<qsizetype>(longest.size(), 1) && name.endsWith(ending, Qt::CaseInsensitive))
                longest = ending;
        }
        return longest;
    }

    bool hasEnding(const QString& name) const {
        return !offeredEnding(name).isEmpty() || (m_request.hasEnding && m_request.hasEnding(FromQString(name)));
    }

    QString withoutEnding(const QString& name) const {
        const qsizetype length = offeredEnding(name).size();
        return length == 0 ? ToQString(WithoutArchiveExtension(FromQString(name))) : name.chopped(length);
    }

    QString withEnding(const QString& name) const {
        const QString& extension = m_request.choices[static_cast<size_t>(m_request.choice)].extension;
        if (extension.isEmpty()) return name;
        const qsizetype folder = name.lastIndexOf('/') + 1;
        return name.left(folder) +
               ToQString(NameWithEnding(FromQString(name.mid(folder)), FromQString("." + extension)));
    }

    FileRequest& m_request;
    QLineEdit* m_name;
    QString m_proposed;
};

}  // namespace

std::vector<std::string> ShowSaveDialog(FileRequest& request, const QString& folder) {
    const Shown<SaveDialog> dialog(request, folder);
    FurnishFileDialog(*dialog.operator->());
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return {};
    return {FromQString(dialog->selectedFiles().value(0))};
}
