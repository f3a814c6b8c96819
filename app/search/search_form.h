#pragma once

#include <QWidget>
#include <optional>
#include <vector>

#include "app/search/search_run.h"

class ArcEntryMap;
class QCheckBox;
class QComboBox;
class QGridLayout;
class QPushButton;
struct TabData;

// The upper half of the search window: what is looked for, and where. It comes back as it was left.
class SearchForm : public QWidget {
public:
    explicit SearchForm(const std::string& folder);

    // The archive that "the open archive" means; null or an empty tab when there is none.
    void setShownArchive(const TabData* tab);
    void searchShownArchive();  // if there is one: switches to it, and to the folder that is open in it

    std::optional<SearchRequest> takeRequest();  // nothing when something is missing; the user has been told
    void saveSettings() const;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QComboBox* addField(QGridLayout& grid, int number, const char* label);
    QWidget* makeFormats();
    uint32_t checkedFormats() const;
    void showMode();
    void showCheckAll();
    void chooseFolder();
    void chooseFolderInArchive();
    void showInnerFolder(const std::string& folder);
    void editSkippedExtensions();
    bool takeFolder(SearchRequest& request);

    QComboBox *m_patterns, *m_folder, *m_text, *m_target;
    QCheckBox *m_subFolders, *m_inArchive, *m_matchCase;
    QPushButton *m_browse, *m_innerFolder, *m_checkAll;
    QWidget* m_formatGroup;
    std::vector<QCheckBox*> m_formats;  // in the order of SearchFormats()

    QString m_typedFolder;         // while the field tells of the open archive
    bool m_awaitsArchive = false;  // the open archive has gone from under "search in it"; the next one is meant
    QString m_typedPatterns, m_folderPatterns;  // the latter mean a folder of that archive
    std::string m_archive, m_folderInArchive;
    std::shared_ptr<const ArcEntryMap> m_entries;
};
