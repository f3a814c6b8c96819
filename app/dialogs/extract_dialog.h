#pragma once

#include <QDialog>
#include <QTimer>
#include <string>

#include "app/archiver/operation.h"

class CSpecialBrowseFolder;
class CMyIncSerchListBox;
class QCheckBox;
class QComboBox;
class QGroupBox;
class QLabel;
class QPushButton;
class QToolButton;
struct ArcFile;

// Where an extraction goes and what is done there: proposed by whoever asks, settled by the user.
struct ExtractPlan {
    std::string folder;             // without the folder named after the archive
    bool folderPerArchive = false;  // below it, one for the archive
    bool opensFolder = false;       // shown in the file manager afterwards
    ArcChoices choices;             // overwriting, folders, volumes, the number in the name
    std::string archiveGoesTo;      // the archive is moved there afterwards; empty: it stays
};
inline const std::string ToTrash = "trash:";  // ExtractPlan::archiveGoesTo

// The dialog in which the user chooses both. It extracts nothing; it remembers the folders, and its size.
class CMeltDlg : public QDialog {
    Q_OBJECT

public:
    enum Mode { Everything, Selection, Restore, Decode, Request };  // Request: from the file manager, without a window

    CMeltDlg(QWidget* owner, Mode mode, const ArcFile& archive, const ExtractPlan& proposed);

    const ExtractPlan& plan() const { return m_plan; }
    // Whether the user has said so; choosing another folder only takes the box back.
    bool isFolderPerArchiveChosen() const { return m_makeFolderChosen; }

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void accept() override;
    void done(int result) override;

private:
    // extract_dialog.cpp: the parts and how they lie
    void makeParts(Mode mode, const ArcFile& archive);
    QString titleOf(Mode mode, const ArcFile& archive) const;
    QToolButton* folderButton(int number, const char* icon, const QString& tip, void (CMeltDlg::*press)());
    QGroupBox* makeArchiveGroup();
    QLayout* makeTreeButtons();
    void arrange(Mode mode);

    // extract_destination.cpp: the folder and what the boxes do to it
    std::string typedFolder() const;  // as it stands in the field, absolute
    std::string typedMoveTo() const;  // where the archive is to go afterwards, absolute
    std::string archiveFolderName() const;
    void setDestination(const std::string& folder);
    void chooseFolder(const std::string& folder);  // by the tree, a button or the history: as it is, no folder added
    void folderEdited();
    void followInTree();  // when the user wants the tree to follow
    void addArchiveFolder(bool add);
    void ShowFolderFreeSpace(const std::string& folder);
    bool makeDestination(const std::string& folder);
    void rememberFolders();
    void clearHistory();

    // extract_folder_buttons.cpp
    void goTo(const std::string& folder);
    void goUp();
    void syncTree();
    void goToDesktop();
    void goToDocuments();
    void goToArchive();
    void newFolder();
    void renameFolder();
    void deleteFolder();
    void showFolderMenu(const QPoint& onScreen);

    ExtractPlan m_plan;
    std::string m_archive;  // its path; empty when there is none
    std::string m_base;     // where a relative folder begins
    std::string m_ownName;  // what the archive's folder is called in the field now
    QLabel* m_freeSpace;
    QComboBox *m_folder, *m_moveTo;
    CMyIncSerchListBox* m_candidates;
    QCheckBox *m_makeFolder, *m_withoutNumber, *m_confirm, *m_flat, *m_volumes, *m_open, *m_sync, *m_moveArchive;
    CSpecialBrowseFolder* m_tree;
    QTimer m_follow;  // runs while the user types
    // Until the free space is known. Without a text the dialog would grow when that arrives; Qt, which may not know yet
    // where the window manager has put the window, could then move it to the corner, with its title above the screen.
    static constexpr char labelWithoutSpace[] = "展開先(&F)";
    int m_spaceAsked = 0;
    bool m_makeFolderChosen = false;
};
