// The destination of the extraction dialog: what is typed, the archive's own folder below it, and the way out.

#include <unistd.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <cerrno>
#include <filesystem>

#include "app/core/confirm_dialog.h"
#include "app/core/file_dialogs.h"
#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/dialogs/extract_dialog.h"
#include "app/dialogs/extract_folder_tree.h"
#include "app/document/extract_place.h"
#include "app/widgets/incremental_list.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/sizes.h"

namespace fs = std::filesystem;

namespace {

// As the settings want new names. What is there already keeps its own.
std::string composed(const std::string& folder) {
    // Only the part below the nearest folder that exists is converted. With "/data" there and
    // "/data/new/sub" wanted, "new/sub" goes through NfdToNfcName and "/data" stays letter for
    // letter, since another spelling could name another folder.
    const fs::path there = FolderThatIsThere(folder);
    return there == folder ? folder
                           : (there / NfdToNfcName(fs::path(folder).lexically_relative(there).native())).string();
}

std::optional<uint64_t> freeSpace(const std::string& folder) {
    std::error_code trouble;
    // The destination may not exist yet, and fs::space fails on a missing path, so the folder
    // above it is asked.
    const fs::space_info space = fs::space(FolderThatIsThere(folder), trouble);
    if (trouble || space.capacity == 0) return std::nullopt;  // not every disk tells
    return space.available;
}

}  // namespace

// m_base is the folder last chosen, not the one being typed, so a relative path keeps the same
// starting point while it is edited.
std::string CMeltDlg::typedFolder() const {
    return TypedFolder(FromQString(m_folder->currentText().trimmed()), m_base);
}

std::string CMeltDlg::typedMoveTo() const {
    return TypedFolder(FromQString(m_moveTo->currentText().trimmed()), m_base);
}

// Reads m_plan.folder, which therefore has to be up to date before the call. Only the last part of
// the path is used.
std::string CMeltDlg::archiveFolderName() const {
    const fs::path folder = MakeArchiveFolderPath(m_archive, m_plan.folder, m_withoutNumber->isChecked());
    return NfdToNfcName(folder.filename().string());
}

void CMeltDlg::setDestination(const std::string& folder) {
    m_folder->setEditText(ToQString(WithSlash(folder)));
    m_folder->setToolTip(ToQString(WithSlash(folder)));
    ShowFolderFreeSpace(folder);
    // The archive's folder is formed below "/" with and without its number. If both are equal
    // there is no number to leave out, and the box is disabled.
    const bool hasNumber = MakeArchiveFolderPath(m_archive, "/", true) != MakeArchiveFolderPath(m_archive, "/");
    m_withoutNumber->setEnabled(m_makeFolder->isChecked() && hasNumber);
}

// m_base moves along with the plan's folder, so relative paths typed later start from here.
void CMeltDlg::chooseFolder(const std::string& folder) {
    m_makeFolder->setChecked(false);
    m_ownName.clear();  // a folder of that name that is chosen is the user's own
    m_plan.folder = m_base = folder;
    setDestination(folder);
}

// m_ownName is kept: if the box is checked again while the path still ends in that name,
// addArchiveFolder takes it off before adding it anew.
void CMeltDlg::folderEdited() {
    m_makeFolder->setChecked(false);
    m_withoutNumber->setEnabled(false);
    m_folder->setToolTip(m_folder->currentText());
    ShowFolderFreeSpace(typedFolder());
    m_follow.start();
}

void CMeltDlg::followInTree() {
    if (m_sync->isChecked()) m_tree->SelectPath(typedFolder());
}

// The field shows the whole way; the plan keeps the folder above the archive's own.
void CMeltDlg::addArchiveFolder(bool add) {
    // With "/out/pkg" in the field and "pkg" as m_ownName, folder becomes "/out"; adding gives
    // "/out/pkg" again and removing gives "/out". Without the cut, adding would lead to
    // "/out/pkg/pkg".
    std::string folder = typedFolder();
    if (!m_ownName.empty() && fs::path(folder).filename() == m_ownName) folder = fs::path(folder).parent_path();
    // Must come before archiveFolderName, which forms the name from the plan's folder.
    m_plan.folder = folder;
    m_ownName = add ? archiveFolderName() : std::string();
    setDestination(add ? (fs::path(folder) / m_ownName).string() : folder);
    followInTree();
}

// The first function has its own copy of the folder and touches no widget; the second puts the
// answer into the label.
void CMeltDlg::ShowFolderFreeSpace(const std::string& folder) {
    LookUp(
        this, [folder] { return std::pair(VolumeOf(MountedVolumes(), folder).name(), freeSpace(folder)); },
        [this, asked = ++m_spaceAsked](const std::pair<std::string, std::optional<uint64_t>>& found) {
            // Each question takes a new number. If 5 has been asked when the answer to 4 arrives,
            // 4 is dropped, so the label does not show the space of an earlier folder.
            if (asked != m_spaceAsked) return;
            const auto& [volume, space] = found;
            m_freeSpace->setText(space ? Tr(Str::ExtractToDriveSpace, volume, FormatSizeText(*space, SizeForm::Scaled))
                                       : labelWithoutSpace);
        });
}

// False when the user has to choose again.
bool CMeltDlg::makeDestination(const std::string& folder) {
    std::error_code trouble;
    // The archive's own folder may still have to be made, so its parent is the one looked at.
    if (LacksItsDisk(m_makeFolder->isChecked() ? fs::path(folder).parent_path().string() : folder)) {
        AppMessageBox(ToQString(folder) + "\n\n" + Tr(Str::DeviceNotReady), Box::Error, this);
        return false;
    }
    // Asks about the nearest folder that exists, because that is where a missing one would be
    // created.
    if (access(FolderThatIsThere(folder).c_str(), W_OK) != 0) {
        ShowSystemErrorBox({errno, std::generic_category()}, ToQString(folder), this);
        return false;
    }
    if (fs::is_directory(folder, trouble)) return true;
    // This setting goes before AskMakeFolder: with both on, nothing is asked and nothing is made
    // here.
    if (GetProfileInt({"Option", "NotMakeDoubleDir"})) return true;  // made by the extraction
    if (GetProfileInt({"Option", "AskMakeFolder"})) return OfferToMakeFolder(this, folder);
    if (MakeFolderTree(folder, trouble)) return true;
    ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), this);
    return false;
}

// The fields are checked first, then the path, then the disk. The plan is written only after
// makeDestination has succeeded, so a refusal leaves it as it was and puts the focus on the field
// concerned.
void CMeltDlg::accept() {
    const auto stay = [this](const QString& why) {
        AppMessageBox(why, Box::Error, this);
        m_folder->setFocus();
    };
    if (m_folder->currentText().trimmed().isEmpty()) {
        return stay("解凍先のフォルダ名を入力して下さい。");
    }
    if (m_moveArchive->isChecked() && m_moveTo->currentText().trimmed().isEmpty()) {
        AppMessageBox("書庫の移動先のフォルダ名を入力して下さい。", Box::Error, this);
        return m_moveTo->setFocus();
    }
    if (m_moveArchive->isChecked() && IsForeignPath(typedMoveTo())) {
        AppMessageBox(Str::InvalidPathName, Box::Error, this);
        return m_moveTo->setFocus();
    }
    const std::string folder = composed(typedFolder());
    if (IsForeignPath(folder) || !IsExtractFolder(folder)) return stay(Tr(Str::InvalidPathName));
    // The leading slash is dropped to compare the rest. If SanitizeExtractPath would change
    // anything, the path is refused rather than quietly altered; "/" leaves an empty rest and
    // passes.
    const std::string way = folder.substr(1);
    if (!way.empty() && SanitizeExtractPath(way, fs::path("/")) != way) return stay(Tr(Str::NameForbiddenCharacters));
    if (!makeDestination(folder)) return m_folder->setFocus();

    // The root has no folder above it and no name of its own, so it does not count as an archive's
    // folder.
    m_plan.folderPerArchive = m_makeFolder->isChecked() && folder != "/";
    // For "/out/pkg" made for the archive the plan gets "/out"; without such a folder it gets the
    // path as typed.
    m_plan.folder = m_plan.folderPerArchive ? fs::path(folder).parent_path().string() : folder;
    m_plan.opensFolder = m_open->isChecked();
    m_plan.choices.folderPerArchive = m_plan.folderPerArchive;
    m_plan.choices.withoutNumber =
        m_plan.folderPerArchive && m_withoutNumber->isEnabled() && m_withoutNumber->isChecked();
    m_plan.choices.overwrite = m_confirm->isChecked() ? Overwrite::Ask : Overwrite::All;
    m_plan.choices.withoutFolders = m_flat->isChecked();
    // A disabled box says nothing about the volumes, so the plan keeps its earlier value.
    if (m_volumes->isEnabled()) m_plan.choices.nextVolumes = m_volumes->isChecked();
    // Also sets m_plan.archiveGoesTo, and so has to run before the dialog ends.
    rememberFolders();
    QDialog::accept();
}

void CMeltDlg::rememberFolders() {
    RememberExtractFolder(m_plan.folder);
    if (m_moveTo->isHidden()) return;
    WriteProfileInt({"Option", "MoveArc"}, m_moveArchive->isChecked());
    if (!m_moveArchive->isChecked()) return;
    // The trash is a list item known by its data and recognised by its text. If there is no such
    // item, itemText gives an empty string, which cannot match because accept has refused an empty
    // field.
    const bool isTrash = m_moveTo->currentText() == m_moveTo->itemText(m_moveTo->findData(ToQString(ToTrash)));
    m_plan.archiveGoesTo = isTrash ? ToTrash : typedMoveTo();
    std::vector<std::string> folders = ReadHistory({"MoveArcDirHist", "File%d"});
    folders.insert(folders.begin(), isTrash ? ToTrash : m_plan.archiveGoesTo + "/");
    WriteHistory({"MoveArcDirHist", "File%d"}, folders, 10);
}

// QDialog sends both accept and reject through here, so the state of m_sync is stored after a
// cancel too.
void CMeltDlg::done(int result) {
    WriteProfileInt({"Option", "ExtractDlgTree"}, m_sync->isChecked());
    QDialog::done(result);
}

void CMeltDlg::clearHistory() {
    // A nonzero HistDelMsg skips the question.
    if (!GetProfileInt({"Option", "HistDelMsg"}) && ConfirmDlgProc(this) != Button::Ok) return;
    WriteHistory({"DirHistory", "File%d"}, {});
    // QComboBox::clear empties the edit line along with the items, so the typed text is saved and
    // put back.
    const QString typed = m_folder->currentText();
    m_folder->clear();
    m_folder->setEditText(typed);
}
