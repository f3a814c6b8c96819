#pragma once

#include <QWidget>

#include "app/security/digital_sign.h"

class QCheckBox;
class QComboBox;
class QLineEdit;
class QPushButton;
class QRadioButton;
class SettingsPage;

// Certificate, key, time-stamp server and hash: on the page of the options and in the signing dialog.
class SigningFields : public QWidget {
    Q_OBJECT

public:
    enum ControlNumber {
        Certificate = 1014,
        BrowseCertificate = 1293,
        Provider = 1925,
        FromContainer = 1923,
        Container = 1926,
        FromKeyFile = 1924,
        KeyFile = 1015,
        BrowseKeyFile = 1007,
        Timestamp = 1016,
        Sha2 = 3029,
    };
    SigningFields();

    void showValues(const CDigitalSign& values);
    CDigitalSign values() const;

signals:
    void changed();

private:
    QWidget* makeKeyGroup();
    void FillKeyContainers();

    QLineEdit *m_certificate, *m_keyFile, *m_timestamp;
    QComboBox *m_provider, *m_container;
    QRadioButton *m_fromContainer, *m_fromKeyFile;
    QCheckBox* m_sha2;
};

// A button that fills the field with a file of one of these types: "Name|*.a;*.b|All files|*.*||".
QPushButton* FileTypesButton(int number, const QString& text, QLineEdit* field, const QString& types);
std::vector<std::pair<QString, QString>> FileTypesOf(const QString& types);

// The page "デジタル署名" of the options.
SettingsPage* MakeCodeSignPage();
