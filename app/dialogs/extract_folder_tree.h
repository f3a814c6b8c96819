#pragma once

#include <QFileSystemWatcher>
#include <QTimer>
#include <QTreeWidget>
#include <map>
#include <set>
#include <string>
#include <vector>

// The folders in which the user looks for a destination: desktop, home and the user's other folders, then the volumes.
// Folders are read when they are opened and follow what happens on disk, and so do the volumes.
class CSpecialBrowseFolder : public QTreeWidget {
    Q_OBJECT

public:
    explicit CSpecialBrowseFolder(QWidget* parent = nullptr);
    ~CSpecialBrowseFolder() override;

    std::string GetSelectedPath() const;
    bool isOwnPlace() const;  // a folder that may be renamed and deleted, not a place of the first level
    void SelectPath(const std::string& path);  // opens the way to it, or to the nearest folder that is there
    void refresh();                            // now, after a change of our own

signals:
    void folderChosen(const std::string& folder);  // by the user; with an arrow key held, once that ends
    void deleteWanted();
    void menuWanted(const QPoint& onScreen);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    void fillPlaces();
    QTreeWidgetItem* newItem(const std::string& path, const QString& name, const char* icon) const;
    void load(QTreeWidgetItem* item);
    void reload();
    void read(const std::string& path);
    void take(const std::string& path, const std::vector<std::string>& folders);
    void showFolders(QTreeWidgetItem* item, const std::vector<std::string>& folders);
    void goOn();
    void tellChoice();

    QFileSystemWatcher m_watcher;
    QTimer m_reload;  // a busy folder is read again once, not for each of its changes
    std::set<std::string> m_changed;
    std::map<std::string, int> m_newest;  // the reading that was taken last
    int m_readings = 0;
    std::string m_wanted;  // on the way to it
    int m_mounts;          // the system's table of volumes, to hear of changes
    bool m_filling = false;
    bool m_keyHeld = false, m_choiceWaits = false;
};
