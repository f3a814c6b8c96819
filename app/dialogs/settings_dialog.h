#pragma once

#include <QDialog>

#include "app/widgets/settings_page.h"

// A dialog with one page of settings, which OK stores. The numbers are control numbers.
class SettingsDialog : public QDialog {
protected:
    SettingsDialog(QWidget* owner, const QString& title);
    // After all else, or Tab comes to them first.
    void addButtons(std::function<void()> showHelp = {});
    void addButtons(const char* helpTopic);

    SettingsPage& page() { return *m_page; }

    // Rows that several formats have.
    QWidget* threads(const Setting& setting);                                // 0 stands for all processors
    void unpackedFiles(QVBoxLayout* to, SettingSection section, int field);  // patterns of files that are only stored
    void defaultPassword(QVBoxLayout* to, SettingSection section);
    void encryption(int column, SettingSection section);  // a group: of contents, of names, with a default
    void recoveryRecord(QVBoxLayout* to, SettingSection section, int most, const QString& unit = {});
    QLineEdit* programPath(QVBoxLayout* to, int field, int browse, const Setting& setting, const char* program);

    // Before anything is stored: false keeps the dialog open, and the user has been told why.
    virtual bool check() { return true; }
    void accept() override;

private:
    SettingsPage* m_page;
};
