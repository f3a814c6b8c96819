#include "app/tools/sfx/setting_names_dialog.h"

#include <QGridLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QRegularExpressionValidator>
#include <algorithm>

#include "app/tools/sfx/build_options.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/text/names.h"

namespace {

constexpr const char* title = "設定名の編集";

class SettingNameDialog : public QDialog {
public:
    enum ControlNumber { Name = 1006, Prompt = 1207 };

    SettingNameDialog(QWidget* owner, const QString& name) : QDialog(owner) {
        setWindowTitle(title);
        edit->setText(name);
        edit->setMinimumWidth(280);
        edit->setValidator(new QRegularExpressionValidator(QRegularExpression(R"([^\[\]]{0,127})"), this));
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        auto* parts = new QVBoxLayout(this);
        parts->addWidget(Numbered(new QLabel("設定名を入力してください。"), Prompt));
        parts->addWidget(edit);
        parts->addLayout(ButtonRow({ok, cancel}));
        connect(ok, &QPushButton::clicked, this, [this] {
            if (!edit->text().trimmed().isEmpty()) accept();
        });
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        edit->selectAll();
        edit->setFocus();
    }

    QLineEdit* const edit = Numbered(new QLineEdit, Name);
};

class SettingNamesDialog : public QDialog {
public:
    enum ControlNumber { List = 1284, Add = 1779, Rename = 1780, Delete = 1349 };

    SettingNamesDialog(QWidget* owner, CBudSfxSetOpt& build) : QDialog(owner), m_build(build) {
        setWindowTitle(title);
        for (const std::string& name : SfxSettingNames(build)) m_list->addItem(ToQString(name));
        m_list->setCurrentItem(m_list->findItems(ToQString(build.settingName), Qt::MatchFixedString).value(0));
        auto* label = new QLabel("設定リスト(&L):");
        label->setBuddy(m_list);
        auto* buttons = new QVBoxLayout;
        buttons->addWidget(button(Add, "追加(&A)", &SettingNamesDialog::addName));
        buttons->addWidget(button(Rename, "名称変更(&E)", &SettingNamesDialog::renameChosen));
        buttons->addWidget(m_delete = button(Delete, "削除(&D)", &SettingNamesDialog::deleteChosen));
        buttons->addStretch();
        buttons->addWidget(button(Button::Cancel, "閉じる(&C)", &SettingNamesDialog::reject));
        auto* parts = new QGridLayout(this);
        parts->addWidget(label, 0, 0);
        parts->addWidget(m_list, 1, 0);
        parts->addLayout(buttons, 1, 1);
        showState();
    }

private:
    QPushButton* button(int number, const QString& text, void (SettingNamesDialog::*work)()) {
        auto* made = Numbered(new QPushButton(text), number);
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, [this, work] {
            (this->*work)();
            showState();
        });
        return made;
    }

    void showState() {
        m_delete->setEnabled(m_list->count() > 1);
        m_list->setFocus();
    }

    // Empty when cancelled, or when there is such a setting already.
    QString askName(const QString& old) {
        const Shown<SettingNameDialog> dialog(this, old);
        if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return {};
        const QString name = dialog->edit->text().trimmed();
        const bool isOwnSection = EqualNoCase(FromQString(name), m_build.kind.wide ? "BudSfxW" : "BudSfx");
        if (m_list->findItems(name, Qt::MatchFixedString).isEmpty() && !isOwnSection) return name;
        if (name != old) AppMessageBox("この設定名は既に使われています。", Box::Warning, this);
        return {};
    }

    bool succeeded(const std::error_code& reason) {
        ShowSystemErrorBox(reason, "自己解凍書庫の設定を保存できませんでした。", this);
        return !reason;
    }

    void addName() {
        const QString name = askName({});
        if (!name.isEmpty() && succeeded(m_build.named.add(FromQString(name)))) m_list->addItem(name);
    }

    void renameChosen() {
        QListWidgetItem* const item = m_list->currentItem();
        const QString name = item ? askName(item->text()) : QString();
        if (name.isEmpty()) return;
        const std::string old = FromQString(item->text());
        m_build.save(this);
        if (!succeeded(m_build.named.rename(old, FromQString(name)))) return;
        if (EqualNoCase(old, m_build.settingName)) m_build.settingName = FromQString(name);
        item->setText(name);
    }

    void deleteChosen() {
        const int row = m_list->currentRow();
        const std::string name = row < 0 ? "" : FromQString(m_list->item(row)->text());
        if (row < 0 || !succeeded(m_build.named.remove(name))) return;
        delete m_list->takeItem(row);
        m_list->setCurrentRow(std::max(row - 1, 0));
        if (EqualNoCase(name, m_build.settingName)) m_build.load(FromQString(m_list->item(0)->text()));
    }

    CBudSfxSetOpt& m_build;
    QListWidget* m_list = Numbered(new QListWidget, List);
    QPushButton* m_delete = nullptr;
};

}  // namespace

std::vector<std::string> SfxSettingNames(const CBudSfxSetOpt& build) {
    std::vector<std::string> names = build.named.names();
    if (std::ranges::none_of(names, [&](const std::string& name) { return EqualNoCase(name, build.settingName); }))
        names.insert(names.begin(), build.settingName);
    return names;
}

void EditSfxSettingNames(QWidget* owner, CBudSfxSetOpt& build) {
    Shown<SettingNamesDialog>(owner, build).ask(QDialog::Rejected);
}
