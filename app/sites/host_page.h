#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/sites/ftp_site.h"
#include "app/widgets/settings_page.h"

class QPushButton;

// The list of sites and what holds for all of them: a page of the options, and the heart of the connection dialog.
// A new site is stored at once, and nothing else. Editing or deleting one stores the whole page, as save() does.
class FtpHostPage : public SettingsPage {
public:
    FtpHostPage();

    bool hasSites() const { return !m_rows.empty(); }
    void saveOrTell();  // save(), and the user hears why it failed
    // The selected site with its login and the folder that was typed; the choice is remembered. Nothing when the user
    // cancels or has been told why not.
    std::optional<CMyFtp> choose();

private:
    struct Row {
        CMyFtp site;
        std::string storedName = {};  // empty: not stored yet
        bool isChanged = false;
        void setStored() {
            storedName = site.name;
            isChanged = false;
        }
    };

    QWidget* siteButtons();
    void addTransferOptions();
    Row& selected() { return m_rows[static_cast<size_t>(m_sites->currentIndex())]; }
    std::vector<std::string> names(const Row* without = nullptr) const;
    void showSites(const std::string& wanted);
    void showSelected();
    bool prepareEditing();
    void addSite();
    void editSite();
    void copySite();
    void deleteSite();
    void browseFolder();
    void setMasterPassword();
    bool storeNewSite();
    void storeSite(Row& row);
    void storeSites();
    void storeChoice();

    std::vector<Row> m_rows;  // in the order of the list
    QComboBox* m_sites;
    QLineEdit* m_folder;
    QCheckBox *m_keepsFolder, *m_masked;
    QPushButton* m_master;
    std::vector<QWidget*> m_needSite;
};

SettingsPage* MakeFtpHostPage();

namespace HostControl {
constexpr int Copy = 1049, Apply = 1054, Delete = 1232, Browse = 1293, Sites = 1731, Edit = 1733, Add = 1734,
              Folder = 1740, Upload = 1744, KeepsFolder = 1745, AsksOverwrite = 1747, Automatic = 1749, Text = 1750,
              Binary = 1751, ByName = 1752, ShowsLog = 1775, Connect = 1867, Help = 1898, Master = 1935, Masked = 1938;
}
