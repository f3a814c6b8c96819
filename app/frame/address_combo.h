#pragma once

#include <QComboBox>
#include <optional>
#include <string>

#include "common/look/at_work.h"

class CMyIncSerchListBox;

// The field with the folder into which archives are extracted. Its list shows the volumes and, below each, the desktop,
// the usual folder and those used before with the folders above them; while the user types, matching folders are
// offered.
class CAddressComboBar : public QComboBox {
    Q_OBJECT

public:
    explicit CAddressComboBar(QWidget* parent = nullptr);

    void setUsualFolder(const std::string& folder) { m_usual = folder; }
    void showPopup() override;
    void showCandidates();  // as if the text had just been typed
    bool isTyping() const { return m_typing.has_value(); }

signals:
    void entered();        // Enter in the field while nothing is offered
    void folderChanged();  // by the user

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void FillDropDown();
    void updateToolTips();

    std::string m_usual;
    std::optional<AtWork> m_typing;  // from the user's first letter until Enter has done its work or he is elsewhere
    CMyIncSerchListBox* m_candidates;
};
