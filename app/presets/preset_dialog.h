#pragma once

#include <QDialog>
#include <map>
#include <vector>

#include "app/presets/preset_file.h"

class QCheckBox;
class QPushButton;
class QTreeWidget;

// The list of preset jobs: runs, makes, changes and deletes them.
class CTeikei : public QDialog {
    Q_OBJECT

public:
    enum Control {
        Help = 1159,
        Delete = 1231,
        Edit = 1234,
        New = 1340,
        Run = 1343,
        OpenArchive = 1621,
        OpenIni = 1625,
        CloseAfter = 1676,
        List = 1770
    };

    explicit CTeikei(QWidget* owner);

    bool hasFailed() const { return m_failed; }  // a job of the last run

    void reject() override;  // not while a job runs

private:
    QPushButton* button(int number, const char* text, void (CTeikei::*press)());
    void showJobs(int selected);
    std::vector<PresetJobOptions> selectedJobs() const;
    // By their present numbers, as the file has them now. Empty when another window or an editor has changed it so that
    // one of them is gone: the user is told, and sees the new list.
    std::map<int, PresetJobOptions> presentJobs(const std::vector<PresetJobOptions>& jobs);
    void tellOfChange();
    void enableButtons();

    void OnRun();
    void OnNewJob();
    void OnEditJob();
    void OnDeleteJobs();
    void OnOpenArchive();
    void OnOpenIniFile();
    void OnHelp();

    QWidget* m_contents;  // disabled while a job runs; the dialog itself must stay usable for its children
    QTreeWidget* m_list;
    QCheckBox* m_closeAfter;
    QPushButton *m_run, *m_edit, *m_delete, *m_open;
    std::vector<PresetJobOptions> m_jobs;
    bool m_failed = false;
};

// Shows it. False when a job of its last run failed.
bool ShowPresetJobs(QWidget* owner);
