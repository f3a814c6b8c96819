#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QRadioButton>
#include <QSpinBox>
#include <QVBoxLayout>
#include <functional>
#include <initializer_list>
#include <string>
#include <vector>

struct Setting {
    const char *section, *name;
};

// A dialog of settings. A control made here shows its setting, and OK stores all of them together. The numbers are
// control numbers.
class SettingsDialog : public QDialog {
protected:
    SettingsDialog(QWidget* owner, const QString& title);
    void addButtons(const char* helpTopic = nullptr);  // after all else, or Tab comes to them first

    // A group with its parts below each other, in the left (0) or the right column.
    QVBoxLayout* group(int column, const QString& title);
    void place(int column, QWidget* part) { m_columns[column]->addWidget(part); }

    QCheckBox* box(int number, const char* text, Setting setting, int checked = 1, int unchecked = 0);
    QComboBox* list(int number, Setting setting, const QStringList& items, int first = 0);  // stores place + first
    QLineEdit* field(int number, Setting setting);
    struct Choice {
        int number;
        const char* text;
        int value;
    };
    // One of several; a stored value that is not among them selects the first.
    std::vector<QWidget*> choices(Setting setting, std::initializer_list<Choice> rows);

    // Rows that several formats have.
    QWidget* threads(Setting setting);                                    // 0 stands for all processors
    void unpackedFiles(QVBoxLayout* to, const char* section, int field);  // patterns of files that are only stored
    void defaultPassword(QVBoxLayout* to, const char* section);
    void encryption(int column, const char* section);  // a group: of contents, of names, with a default
    void recoveryRecord(QVBoxLayout* to, const char* section, int most, const QString& unit = {});
    QLineEdit* programPath(QVBoxLayout* to, int field, int browse, Setting setting, const char* program);

    void onStore(std::function<void()> store) { m_store.push_back(std::move(store)); }
    // Before anything is stored: false keeps the dialog open, and the user has been told why.
    virtual bool check() { return true; }
    void accept() override;

private:
    QVBoxLayout* m_columns[2];
    std::vector<std::function<void()>> m_store;
    std::function<bool()> m_keepPassword = [] { return true; };
};
