#pragma once

#include <QDialog>
#include <string>
#include <vector>

#include "app/dialogs/archive_name.h"
#include "app/dialogs/compress_plan.h"
#include "app/dialogs/format_pages.h"

class QCheckBox;
class QComboBox;
class QTabWidget;
class QToolButton;

// The creation dialog. It makes no archive: its plan tells what is wanted. Folder, name, format and what happens
// afterwards are remembered.
class CMyCompressShExt : public QDialog {
public:
    CMyCompressShExt(QWidget* owner, const CompressPlan& proposed);

    const CompressPlan& plan() const { return m_plan; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void accept() override;
    void done(int result) override;

private:
    // compress_dialog.cpp: the parts, how they lie, and the format
    void makeBoxes();
    QWidget* makeFormats();
    QWidget* makeGroups();
    QLayout* makeButtons();
    void showRemembered();
    void InitFilterChecks();
    void OnCommonOptions();
    void showFormats(bool shown);
    void nextFormat(int step);
    void chooseFormat(CompressFormat format);
    void SelectFormatTab();
    void takePasswordAlong(FormatPage* to);
    FormatPage* page() const;

    // compress_fields.cpp: folder and name
    QWidget* makeFields();
    QWidget* makeFolderButtons();
    void watchFields();
    std::string typedFolder() const;  // absolute; empty when nothing is typed
    void chooseFolder(const std::string& folder);
    void browse();
    void rebuildName(const std::string& typed);
    void OnNameMenu();

    // compress_accept.cpp: what OK does
    bool checkName();
    bool checkFolder();
    CompressFormat takeFormatFromName();
    bool askAboutExisting();
    bool askAboutExistingVolumes();
    bool CheckFormatTools();
    bool askAboutVolumes();
    void remember();
    void fillPlan(CompressFormat format);

    CompressPlan m_plan;
    bool m_wantsPassword;  // also on a page whose format knows none
    std::string m_sourceFolder;
    bool m_oneFolder = false;
    ArchiveNaming m_naming;
    bool m_typed = false;  // the name is the user's own

    std::vector<FormatFamily> m_families;
    QTabWidget* m_tabs;
    FormatPage* m_shown = nullptr;
    QToolButton *m_format, *m_showFormats, *m_nameMenu;
    QComboBox *m_folder, *m_name;
    QCheckBox *m_sort, *m_below, *m_each, *m_open, *m_delete, *m_forGood, *m_test, *m_split, *m_keepAfter,
        *m_keepFormat;
    struct FilterBox {
        QCheckBox* box;
        int set = 0;  // 1 to 3; 0: none is defined
    } m_exclude, m_newer;
};
