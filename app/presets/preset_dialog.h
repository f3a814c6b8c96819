#pragma once

#include <QDialog>
#include <string>
#include <vector>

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
    std::vector<int> selectedJobs() const;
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
    std::vector<std::string> m_names;
    bool m_failed = false;
};

// Shows it. False when a job of its last run failed.
bool ShowPresetJobs(QWidget* owner);
