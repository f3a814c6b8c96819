#pragma once

#include <QComboBox>
#include <QToolBar>
#include <string>

#include "app/frame/command_table.h"

struct TabData;

// The bar with the folder into which archives are extracted. The commands take their destination from it while it is
// shown; Enter extracts there at once.
class CMyDlgBar : public QToolBar {
    Q_OBJECT

public:
    CMyDlgBar(CommandTable& commands, QWidget* parent);

    std::string folder() const;  // as typed, without a "/" at its end; empty: none
    void setFolder(const std::string& folder);
    void showDefault(const TabData& tab);      // by the settings: beside the archive or the user's extraction folder
    void remember(const std::string& folder);  // on top of the history
    void forgetFolders();
    void takeFocus();

signals:
    void entered();  // Enter in the field

private:
    QComboBox* m_box;
    bool m_typed = false;  // the user's own folder stays when another archive is shown
};
