#pragma once

#include <QDialog>
#include <string>

#include "common/text/texts.h"

class QFormLayout;
class QLineEdit;

enum class MasterPasswordMode { Set, Change, Unlock };

// The fields and checks of a dialog for a master password: that of the password manager, and that of the FTP sites. It
// ends with Button::Ok once take() has agreed. Blanks around a new password are left out, and a present one is also
// tried without them.
class MasterPasswordForm : public QDialog {
public:
    struct Options {
        MasterPasswordMode mode;
        QString title;  // when changing it has another one
        const char* helpTopic;
        QString note = {};
        bool masked = true;
    };

    void accept() override;

protected:
    MasterPasswordForm(QWidget* owner, const Options& options);

    virtual bool isCurrent(const std::string& password) = 0;
    virtual bool take(const std::string& password) = 0;  // false keeps the dialog open
    // Whether a password that is set now has had that use before. Then its blanks belong to it.
    virtual bool isKnownFromBefore(const std::string& /*password*/) { return false; }

    std::string current();                                 // empty unless it is being changed
    void showCurrent(const QString& text, bool editable);  // what cannot be edited is not checked
    void addOption(QWidget* option);
    bool refusePassword(Str reason);  // always false

private:
    QLineEdit* addField(const QString& label, int number);
    bool refuse(Str reason, QLineEdit* field, int icon);
    bool isTypedRightly();
    std::string asKnown(const std::string& typed);  // spelled as isCurrent() has it, if it does

    QFormLayout* m_form;
    QLineEdit *m_current = nullptr, *m_password = nullptr, *m_confirmation = nullptr;
};

namespace MasterPasswordControl {
constexpr int Current = 1006, Confirmation = 1007, Password = 1081, Note = 1147, Help = 1936, Readable = 1938,
              AuthenticateOnly = 1939;
}
