/*
 * Gives each archive format its own dialog of packing defaults on top of SettingsDialog, whose
 * page holds the rows. What a plain row cannot express stays in members of the dialog, such as a
 * level that means something else once another format is chosen. Dialogs that can refuse OK
 * override check(), which comes before anything is stored.
 */
#pragma once

#include "app/dialogs/settings_dialog.h"
#include "common/archives/kinds.h"

class LevelBox;

// One dialog for each format whose archives can be made. Others open them through AskFormatSettings.

class CZipCompDlg : public SettingsDialog {
public:
    explicit CZipCompDlg(QWidget* owner);

private:
    bool bySevenZip() const { return m_sevenZip->isChecked(); }
    // Returns a reference to the member of the writer chosen at this moment, so an assignment
    // changes that writer's choice and leaves the other's alone. Fetch it anew after the radio
    // buttons change; an older reference still points at the former writer's value.
    QString& method() { return bySevenZip() ? m_sevenZipMethod : m_engineMethod; }
    bool& folders() { return bySevenZip() ? m_sevenZipFolders : m_engineFolders; }
    void makeMethods();
    void makeEncryption();
    void showWriter();
    void showMethod();
    void store();

    QRadioButton *m_engine, *m_sevenZip;
    std::vector<QRadioButton*> m_methods;
    QString m_engineMethod, m_sevenZipMethod;
    bool m_engineFolders, m_sevenZipFolders;
    QCheckBox* m_folders;
    LevelBox* m_level;
    int m_plainLevel, m_zstdLevel;
    QWidget *m_threads, *m_unencryptedFolders, *m_links, *m_unpacked;
};

class C7ZipCompDefCfg : public SettingsDialog {
public:
    explicit C7ZipCompDefCfg(QWidget* owner);

private:
    // Built from the lists and boxes alone, never from the text field, which showSwitches() fills
    // with the result.
    QString BuildSwitches() const;
    void showSwitches();
    bool check() override;
    void store();

    QComboBox *m_level, *m_method;
    QCheckBox *m_solid, *m_header, *m_typed;
    QLineEdit* m_switches;
};

class CRarCompCfg : public SettingsDialog {
public:
    explicit CRarCompCfg(QWidget* owner);

private:
    std::string program() const;  // the one in the field, else the one that is found; empty when there is none
    void makePacking();
    void makeStoring();
    void offerForms();
    void showSwitches();
    void showManual();
    bool check() override;

    QLineEdit* m_program;
    QCheckBox* m_rar5;
};

class CLHaCompDefCfg : public SettingsDialog {
public:
    explicit CLHaCompDefCfg(QWidget* owner);
};

class CGzipCompDlg : public SettingsDialog {
public:
    CGzipCompDlg(QWidget* owner, CompressFormat format);
    CompressFormat format() const { return m_format; }

private:
    bool isZstd() const { return m_format == CompressFormat::TarZst; }
    void choose(CompressFormat format);

    CompressFormat m_format;
    LevelBox* m_level;
    // Kept apart because the ranges differ: 1 to 9 for the plain formats, 1 to 22 for zst.
    // Switching the format back and forth thus loses neither.
    int m_plainLevel, m_zstdLevel;
    QCheckBox* m_zopfli;
};

class CGCaComCfg : public SettingsDialog {
public:
    explicit CGCaComCfg(QWidget* owner);

private:
    bool check() override;

    QLineEdit* m_program;
};

class CCabCompressLevel : public SettingsDialog {
public:
    explicit CCabCompressLevel(QWidget* owner);
};
