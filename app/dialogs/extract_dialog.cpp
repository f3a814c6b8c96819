/*
 * Builds the dialog that asks where an archive is to be unpacked: it creates the controls from an
 * ExtractPlan, lays them out, wires them together and takes a folder dropped on it. The
 * constructor works in a fixed order: first the plan gets a folder, then makeParts creates the
 * widgets, arrange puts them into layouts, the field is filled, and after that the field, the
 * boxes and the tree are connected. Typing reaches folderEdited; the tree, the history and a drop
 * reach chooseFolder. The timer and the two boxes of the archive's folder act through followInTree
 * and addArchiveFolder.
 */
#include "app/dialogs/extract_dialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDragEnterEvent>
#include <QGroupBox>
#include <QLineEdit>
#include <QMimeData>
#include <QToolButton>
#include <QUrl>
#include <QVBoxLayout>
#include <algorithm>
#include <filesystem>

#include "app/core/file_dialogs.h"
#include "app/core/file_urls.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/extract_folder_tree.h"
#include "app/document/work_archives.h"
#include "app/widgets/incremental_list.h"
#include "app/widgets/parts.h"
#include "common/archives/probe.h"
#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

// The state is set before the caller gets the box, so the starting value reaches no handler.
QCheckBox* box(int number, const char* text, bool checked) {
    auto* made = Numbered(new QCheckBox(text), number);
    made->setChecked(checked);
    return made;
}

// The first cabinet of a set asks for the others.
bool isFirstCabinet(const std::string& archive) {
    // The name is folded first, so data1.cab and DATA1.CAB both count, while data2.cab does not.
    return FoldCase(archive).ends_with("1.cab");
}

}  // namespace

CMeltDlg::CMeltDlg(QWidget* owner, Mode mode, const ArcFile& archive, const ExtractPlan& proposed)
    : QDialog(owner), m_plan(proposed), m_archive(archive.path) {
    // Without a proposed folder the desktop is taken. m_base gets the same folder, so a relative
    // path typed at once has a place to begin.
    if (m_plan.folder.empty()) m_plan.folder = UserFolder(UserPlace::Desktop);
    m_base = m_plan.folder;
    setWindowTitle(titleOf(mode, archive));
    setAcceptDrops(true);
    // The parts must exist before arrange, which puts them into layouts and connects the tree's
    // buttons to m_tree.
    makeParts(mode, archive);
    arrange(mode);
    KeepDialogPlace(this, {"ExtractDlgSize", "Place"});

    LoadHistoryCombo(m_folder, {"DirHistory", "File%d"}, true);
    // The proposed folder can be chosen again after another one was tried.
    const QString usual = ToQString(std::filesystem::path(m_plan.folder) / "");
    // `usual` ends in a slash, because appending an empty part turns /tmp/x into /tmp/x/. The
    // search keeps it from standing in the list twice.
    if (!GetProfileInt({"Folders", "EAddress"}) && m_folder->findText(usual) < 0) m_folder->addItem(usual);
    setDestination(m_plan.folder);
    // The plain folder goes in first and the archive's own is added to it: /tmp/x with
    // data_01.tar.gz gives /tmp/x/data_01/. The call is needed because a box that was checked by
    // code emits no clicked.
    if (m_makeFolder->isChecked()) addArchiveFolder(true);
    // QComboBox emits activated only for a choice of the user, so filling the list from code does
    // not come here.
    connect(m_folder, &QComboBox::activated, this, [this] {
        chooseFolder(typedFolder());
        followInTree();
    });
    // textEdited, unlike textChanged, stays silent when code calls setText; a folder put in by the
    // dialog is therefore not taken for typing.
    connect(m_folder->lineEdit(), &QLineEdit::textEdited, this, &CMeltDlg::folderEdited);
    connect(m_candidates, &CMyIncSerchListBox::taken, this, &CMeltDlg::folderEdited);
    // With clicked instead of toggled, a setChecked from code leaves m_makeFolderChosen alone. The
    // flag must tell what the user decided, not what the dialog did to the box.
    connect(m_makeFolder, &QCheckBox::clicked, this, [this](bool add) {
        m_makeFolderChosen = true;
        addArchiveFolder(add);
    });
    // Either state of this box needs the archive's folder named anew, hence true: data_01 becomes
    // data, or the other way round.
    connect(m_withoutNumber, &QCheckBox::clicked, this, [this] { addArchiveFolder(true); });
    // Starting a running QTimer begins its 400 ms again, so keystrokes that come faster than that
    // end in a single timeout.
    m_follow.setSingleShot(true);
    m_follow.setInterval(400);
    connect(&m_follow, &QTimer::timeout, this, &CMeltDlg::followInTree);
    connect(m_sync, &QCheckBox::toggled, this, &CMeltDlg::followInTree);
    connect(m_moveArchive, &QCheckBox::toggled, m_moveTo, &QWidget::setEnabled);
    connect(m_tree, &CSpecialBrowseFolder::folderChosen, this, &CMeltDlg::chooseFolder);
    connect(m_tree, &CSpecialBrowseFolder::deleteWanted, this, &CMeltDlg::deleteFolder);
    connect(m_tree, &CSpecialBrowseFolder::menuWanted, this, &CMeltDlg::showFolderMenu);
    // The tree emits no folderChosen for a selection made by code, so this leaves the archive's
    // folder in the field as it was set above.
    m_tree->SelectPath(m_plan.folder);
    m_folder->setFocus();
    // With the whole text selected, the first key typed replaces it.
    m_folder->lineEdit()->selectAll();
}

QString CMeltDlg::titleOf(Mode mode, const ArcFile& archive) const {
    switch (mode) {
        case Everything:
        case Request:
            return QString("解凍先の指定 (%1 の全解凍)").arg(ToQString(LastPart(archive.path)));
        case Selection:
            return archive.type == ArchiveTypeCode::Ftp ? "ダウンロード先の指定" : "解凍先の指定 (選択ファイルの解凍)";
        case Restore:
            return "復元先の指定";
        case Decode:
            return "デコード先の指定";
    }
    // Each Mode returns above; this is reached only with a value outside the enum.
    return {};
}

// Most widgets are made without a parent here. They get one when arrange adds them to a layout or
// sets it directly, and until then nothing would delete them.
void CMeltDlg::makeParts(Mode mode, const ArcFile& archive) {
    const bool isWhole = mode == Everything || mode == Request;
    const bool isExtraction = isWhole || mode == Selection;
    m_freeSpace = Numbered(new QLabel(labelWithoutSpace), ExtractControl::FreeSpace);
    m_folder = Numbered(new QComboBox, ExtractControl::Folder);
    m_folder->setEditable(true);
    // An editable QComboBox brings its own completer, which would compete with the list of
    // m_candidates.
    m_folder->setCompleter(nullptr);
    m_folder->setAcceptDrops(false);  // the dialog takes a dropped folder; the field would insert its address
    m_folder->lineEdit()->setAcceptDrops(false);
    // Otherwise Enter in the field would add the typed text to the list, before anyone has checked
    // it.
    m_folder->setInsertPolicy(QComboBox::NoInsert);
    // The width goes by 40 characters and not by the longest entry, so a long path in the history
    // cannot stretch the dialog.
    m_folder->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_folder->setMinimumContentsLength(40);
    m_freeSpace->setBuddy(m_folder);
    m_candidates = new CMyIncSerchListBox(m_folder->lineEdit());

    const bool isSite = archive.type == ArchiveTypeCode::Ftp;
    m_makeFolder =
        box(ExtractControl::MakeFolder, "書庫名でフォルダを作成し、そこへ解凍(&E)", !isSite && m_plan.folderPerArchive);
    // For Ftp the box is off and cannot be used, whatever the plan says. In Restore it cannot be
    // used either, but it keeps the state the plan gave it.
    m_makeFolder->setEnabled(!isSite && mode != Restore);
    m_withoutNumber = box(ExtractControl::WithoutNumber, "末尾の数字を削除したフォルダ名を作成(&D)",
                          m_plan.choices.withoutNumber.value_or(false));
    // The option string counts only when the plan leaves overwriting open: unset with "-c" gives a
    // checked box, but Overwrite::All in the plan gives an unchecked one even with "-c".
    const bool asks = GetProfileString({"Option", "UserExtractOption"}).find("-c") != std::string::npos;
    m_confirm = box(ExtractControl::ConfirmOverwrite, "上書時には確認メッセージを表示(&W)",
                    m_plan.choices.overwrite.value_or(asks ? Overwrite::Ask : Overwrite::All) == Overwrite::Ask);
    m_confirm->setEnabled(mode != Decode);  // decoded files get names that are free
    m_flat = box(ExtractControl::Flat, "フォルダ構造を無視して展開(&I)", false);
    m_flat->setEnabled(isExtraction && archive.type != ArchiveTypeCode::Gca &&
                       archive.type != ArchiveTypeCode::GcaSecond);
    // Checked and enabled go together: a plan that asks for the next volumes or a name like
    // data1.cab sets both, but only when the whole archive is extracted. For a selection the box
    // stays off.
    const bool isSet = isWhole && (m_plan.choices.nextVolumes.value_or(false) || isFirstCabinet(archive.path));
    m_volumes = box(ExtractControl::NextVolumes, "マルチボリューム書庫の連続解凍(&V)", isSet);
    m_volumes->setEnabled(isSet);
    m_open = box(ExtractControl::OpenAfter, "ファイルマネージャを起動(&A)", m_plan.opensFolder);
    m_sync = box(ExtractControl::TreeFollows, "ネットワーク・ツリーを同期する(&T)",
                 GetProfileInt({"Option", "ExtractDlgTree"}) != 0);
    m_tree = Numbered(new CSpecialBrowseFolder, ExtractControl::Tree);
    m_tree->setAccessibleName("フォルダ");
    m_moveArchive = box(ExtractControl::MoveArchive, "書庫を以下のフォルダへ移動(&M)",
                        mode == Request && GetProfileInt({"Option", "MoveArc"}));
    m_moveTo = Numbered(new QComboBox, ExtractControl::MoveTo);
    m_moveTo->setEditable(true);
    m_moveTo->setCompleter(nullptr);
    m_moveTo->setInsertPolicy(QComboBox::NoInsert);
    // Nothing is connected to this list, so unlike m_candidates it needs no member.
    new CMyIncSerchListBox(m_moveTo->lineEdit());
    // The later connection to toggled reports changes only; the starting state has to be carried
    // over here.
    m_moveTo->setEnabled(m_moveArchive->isChecked());
}

QToolButton* CMeltDlg::folderButton(int number, const char* icon, const QString& tip, void (CMeltDlg::*press)()) {
    QToolButton* button = IconButton(number, icon, tip);
    connect(button, &QToolButton::clicked, this, press);
    return button;
}

QGroupBox* CMeltDlg::makeArchiveGroup() {
    auto* group =
        Numbered(new QGroupBox("展開後の書庫の処理 (アーカイブをゴミ箱等へ移動)"), ExtractControl::ArchiveGroup);
    std::vector<std::string> places = ReadHistory({"MoveArcDirHist", "File%d"});
    // The trash can be chosen even when the history does not name it. It is added at the end, so a
    // remembered folder stays in front: a history of /a gives /a, then the trash.
    if (std::ranges::find(places, ToTrash) == places.end()) places.push_back(ToTrash);
    // The visible text of the trash is a word for the user, while the item's data keeps the
    // ToTrash mark.
    for (const std::string& place : places)
        m_moveTo->addItem(place == ToTrash ? "ごみ箱" : ToQString(place), ToQString(place));
    // The front entry is proposed: the first of the history, or the trash when the history is
    // empty.
    m_moveTo->setCurrentIndex(0);
    auto* inside = new QVBoxLayout(group);
    inside->addWidget(m_moveArchive);
    inside->addWidget(m_moveTo);
    return group;
}

QLayout* CMeltDlg::makeTreeButtons() {
    auto* tools = new QHBoxLayout;
    tools->setSpacing(2);
    const auto add = [&](int number, const char* icon, const char* text, void (CMeltDlg::*press)()) {
        QToolButton* button = folderButton(number, icon, text, press);
        tools->addWidget(button);
        return button;
    };
    add(ExtractControl::Desktop, "user-desktop", "デスクトップフォルダへ移動", &CMeltDlg::goToDesktop);
    add(ExtractControl::Documents, "folder-documents", "マイドキュメントフォルダへ移動", &CMeltDlg::goToDocuments);
    // An archive without an absolute path has no folder to go to, and that of a work copy is not
    // offered.
    add(ExtractControl::ArchiveFolder, "package-x-generic", "書庫のフォルダへ移動", &CMeltDlg::goToArchive)
        ->setEnabled(m_archive.starts_with('/') && !IsWorkCopy(m_archive));
    tools->addSpacing(12);
    add(ExtractControl::NewFolder, "folder-new", "新しいフォルダの作成", &CMeltDlg::newFolder);
    // Both buttons start disabled and are set anew whenever the tree's current item changes, since
    // the places at the top level can be neither renamed nor deleted.
    for (QToolButton* button :
         {add(ExtractControl::RenameFolder, "edit-rename", "フォルダ名変更", &CMeltDlg::renameFolder),
          add(ExtractControl::DeleteFolder, "edit-delete", "フォルダの削除", &CMeltDlg::deleteFolder)}) {
        button->setEnabled(false);
        connect(m_tree, &QTreeWidget::currentItemChanged, button,
                [this, button] { button->setEnabled(m_tree->isOwnPlace()); });
    }
    tools->addStretch(1);
    tools->addWidget(m_sync);
    return tools;
}

void CMeltDlg::arrange(Mode mode) {
    auto* destination = new QHBoxLayout;
    destination->setSpacing(4);
    destination->addWidget(m_folder, 1);
    destination->addWidget(folderButton(ExtractControl::Up, "go-up", "一つ上のフォルダへ", &CMeltDlg::goUp));
    destination->addWidget(
        folderButton(ExtractControl::ShowInTree, "view-refresh", "ツリーフォルダを同期", &CMeltDlg::syncTree));

    auto* boxes = new QGridLayout;
    boxes->setHorizontalSpacing(24);
    boxes->setVerticalSpacing(6);
    boxes->addWidget(m_makeFolder, 0, 0);
    auto* below = new QHBoxLayout;
    // The indent shows that this box depends on the one above it.
    below->setContentsMargins(22, 0, 0, 0);
    below->addWidget(m_withoutNumber);
    boxes->addLayout(below, 1, 0);
    boxes->addWidget(m_open, 2, 0);
    boxes->addWidget(m_confirm, 0, 1);
    boxes->addWidget(m_flat, 1, 1);
    boxes->addWidget(m_volumes, 2, 1);
    boxes->setColumnStretch(1, 1);

    auto* clear = Numbered(new QPushButton("履歴のクリア", this), ExtractControl::ClearHistory);
    auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
    auto* close = Numbered(new QPushButton("閉じる(&C)", this), Button::Cancel);
    // Push buttons in a QDialog are auto-default, so Enter could otherwise clear the history
    // instead of meaning OK.
    clear->setAutoDefault(false);
    connect(clear, &QPushButton::clicked, this, &CMeltDlg::clearHistory);
    connect(ok, &QPushButton::clicked, this, &CMeltDlg::accept);
    connect(close, &QPushButton::clicked, this, &QDialog::reject);
    QHBoxLayout* buttons = ButtonRow({ok, close});
    buttons->insertWidget(0, clear);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 14, 16, 14);
    layout->setSpacing(8);
    layout->addWidget(m_freeSpace);
    layout->addLayout(destination);
    layout->addLayout(boxes);
    layout->addSpacing(4);
    layout->addLayout(makeTreeButtons());
    layout->addWidget(m_tree, 1);
    if (mode == Request) {
        layout->addWidget(makeArchiveGroup());
    } else {
        // In the other modes the two widgets exist but lie in no layout. The dialog must still be
        // their parent so that they are deleted with it, and they are hidden because a child
        // without a layout would show in its corner.
        m_moveArchive->setParent(this);
        m_moveTo->setParent(this);
        m_moveArchive->hide();
        m_moveTo->hide();
    }
    layout->addLayout(buttons);
    // Three rows at least: with a font height of 16 that is 3 * 20 = 60 pixels.
    m_tree->setMinimumHeight(3 * (fontMetrics().height() + 4));  // it gives way on a small screen
}

void CMeltDlg::dragEnterEvent(QDragEnterEvent* event) {
    // Only the number of addresses is checked here; whether the one is a folder is found out at
    // the drop.
    if (event->mimeData()->urls().size() == 1) event->acceptProposedAction();
}

// One folder becomes the destination; anything else changes nothing.
void CMeltDlg::dropEvent(QDropEvent* event) {
    const QList<QUrl> dropped = event->mimeData()->urls();
    std::error_code trouble;
    const std::string path = dropped.size() == 1 ? LocalPath(dropped.first()) : std::string();
    // Several addresses leave the path empty, and is_directory is false for that. With the
    // error_code it reports trouble without throwing.
    if (!std::filesystem::is_directory(path, trouble)) return;
    chooseFolder(path);
    followInTree();
    activateWindow();
}
