#pragma once

#include <QDialog>
#include <optional>

#include "app/presets/preset_file.h"

class QButtonGroup;
class QCheckBox;
class QComboBox;
class QGroupBox;
class QLabel;
class QLineEdit;
class QListWidget;
class QPushButton;
class QRadioButton;
class QSlider;
class QStackedWidget;

// Makes or changes one preset job. OK and the update button write it into the file.
class CTeikeiList : public QDialog {
    Q_OBJECT

public:
    enum Control {
        EntryField = 1051,  // of the dialog for one entry
        Lh0 = 1060,
        Lh5,
        Lh6,
        Lh7,
        Level = 1096,
        MethodGroup = 1213,
        Relative = 1267,
        Absolute,
        BrowseFolder = 1344,
        Entries,
        Folder,
        Name,
        Add,
        Delete,
        Edit = 1351,
        OpenBase = 1622,
        Recurse,
        StoreFolders,
        OpenIni,
        Base = 1709,
        Count,
        Update = 1728,
        NameMenu,
        Lzh = 1765,
        Zip,
        CryptMethod = 1773,
        Encrypt = 1823
    };

    // Without a job it proposes a new one.
    CTeikeiList(QWidget* owner, const std::optional<PresetJobOptions>& job);

    int savedNumber() const { return m_savedNumber; }  // of the job in the file; 0 while nothing was written

    void accept() override;

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    // preset_editor.cpp: the parts, the archive's name, saving
    QPushButton* button(int number, const char* text, void (CTeikeiList::*press)());
    QWidget* makeArchiveFields();
    QWidget* makeEntryList();
    QWidget* makeStorageGroup();
    QWidget* makeFormatGroup();
    QWidget* makeMethodGroup();
    void showJob();
    void UpdateFormatControls();
    std::string typedFolder() const;
    void SetArchiveName(const std::string& name);
    void OnNameMenu();
    void OnOpenBaseFolder();
    void OnOpenIniFile();
    void OnUpdate();
    bool SavePresetJob();
    bool storeJob();

    // preset_editor_entries.cpp: the entries and the base folder
    void showEntries(int selectedRow);
    void enableEntryButtons();
    void useAbsolutePaths();
    bool findBaseFolder();
    bool ValidateJobEntry(const std::string& entry);
    bool isNewEntry(const std::string& entry);
    void addEntries(const std::vector<std::string>& paths);
    void removeEntries(const std::vector<int>& rows);
    void OnAdd();
    void OnEditEntry();
    void OnDeleteEntries();
    void OnRelative();

    std::optional<PresetJobOptions> m_stored;  // as the file has it; none for a new job
    int m_savedNumber = 0;
    PresetJobOptions m_job;  // entries, base folder and format are kept up to date; the rest is read when saving
    QLineEdit *m_folder, *m_name;
    QListWidget* m_entries;
    QLabel *m_count, *m_base;
    QPushButton *m_edit, *m_delete;
    QRadioButton *m_relative, *m_absolute;
    QCheckBox *m_storesFolders, *m_recurses, *m_encrypt;
    QComboBox* m_cryptMethod;
    QButtonGroup *m_formats, *m_methods;
    QGroupBox* m_methodGroup;
    QStackedWidget* m_methodPages;
    QSlider* m_level;
};
