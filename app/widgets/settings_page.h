#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QRadioButton>
#include <QSpinBox>
#include <QVBoxLayout>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "common/settings/setting.h"

// The base of every page of settings. A page shows the stored values, tells when the user edits one, and writes nothing
// until save(). Whoever shows the page owns the buttons.
//
// Controls made by box(), list(), field(), spin() and choices() do all of that by themselves. Any other control joins
// through onLoad(), watch(), onCheck() and onStore(). `number` is the control's number, by which tests find it.
class SettingsPage : public QWidget {
    Q_OBJECT

public:
    explicit SettingsPage(QWidget* parent = nullptr);

    // Why the input cannot be stored, and the control in which to correct it.
    struct Refusal {
        QString reason;
        QWidget* control = nullptr;
    };
    static constexpr const char* NotSaved = "設定を保存できませんでした。";

    void load();  // shows what is stored, without counting as a change
    // Stores all of the page's values together, or none and tells why. Show the page, then call TellRefusal.
    std::optional<Refusal> save();
    bool isChanged() const { return m_changed; }  // since the last load() or save()
    void markChanged();
    // For a page whose help depends on the tab or item that is shown; empty leaves the choice to its owner.
    virtual std::string helpTopic() const { return {}; }

    // The page has up to two columns, in which parts stand below each other.
    enum Column { Left, Right };
    void place(int column, QWidget* part, int stretch = 0);
    QVBoxLayout* group(int column, const QString& title);

    QCheckBox* box(int number, const QString& text, const Setting& setting, int checked = 1, int unchecked = 0);
    // A box that is only a part of a setting: `isStoredOn` loads it, and the caller stores it.
    QCheckBox* box(int number, const QString& text, std::function<bool()> isStoredOn);
    // Stores the place of the chosen item plus `first`.
    QComboBox* list(int number, const Setting& setting, const QStringList& items, int first = 0);
    QLineEdit* field(int number, const Setting& setting);
    QSpinBox* spin(int number, const Setting& setting, int least, int most);
    struct Choice {
        int number;
        QString text;
        int value;
    };
    // One of several; a stored value that is not among them selects the first.
    std::vector<QWidget*> choices(const Setting& setting, std::initializer_list<Choice> rows);

    void onLoad(std::function<void()> show);  // runs at once, and again at every load()
    void onCheck(std::function<std::optional<Refusal>()> check) { m_checks.push_back(std::move(check)); }
    void onStore(std::function<void()> store) { m_stores.push_back(std::move(store)); }
    // For work that needs the values to be in the store, like that of another program.
    void afterStore(std::function<void()> act) { m_afterStores.push_back(std::move(act)); }
    // Every emission of the signal counts as an edit, unless the page is loading.
    template <typename Control, typename Signal>
    void watch(Control* control, Signal signal) {
        connect(control, signal, this, &SettingsPage::markChanged);
    }

signals:
    void changed();

private:
    QVBoxLayout* columnLayout(int column);

    QHBoxLayout* m_row;
    std::vector<QVBoxLayout*> m_columns;
    std::vector<std::function<void()>> m_loads, m_stores, m_afterStores;
    std::vector<std::function<std::optional<Refusal>()>> m_checks;
    bool m_loading = false;
    bool m_changed = false;
};

// Shows the reason in a message box and moves the focus to the control.
void TellRefusal(QWidget* owner, const SettingsPage::Refusal& refusal);
