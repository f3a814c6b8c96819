#pragma once

#include <QString>
#include <QToolBar>
#include <optional>
#include <string>

#include "app/frame/command_table.h"

class CAddressComboBar;
struct TabData;

// The bar with the folder into which archives are extracted. The commands take their destination from it while it is
// shown; Enter extracts there at once.
class CMyDlgBar : public QToolBar {
    Q_OBJECT

public:
    CMyDlgBar(CommandTable& commands, QWidget* parent);

    std::string folder() const;  // absolute when it was typed so; without a "/" at its end; empty: none
    void setFolder(const std::string& folder);
    void keepFolder(const std::string& folder);  // as if the user had typed it
    // By the settings: beside the archive or the user's extraction folder, unless he has typed another. A site's folder
    // that stands for one here always brings that one.
    void showDefault(const TabData& tab);
    void takeFocus();
    void searchFolder(const std::string& folder);  // into the field, with the list of its sub-folders below

signals:
    void entered();  // Enter in the field

private:
    CAddressComboBar* m_box;
    std::optional<QString> m_own;  // typed by the user; stays when another archive is shown
    std::string m_ofSite;          // the folder here that stands for the shown one of a site
};
