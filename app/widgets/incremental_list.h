#pragma once

#include <QDeadlineTimer>
#include <QObject>
#include <functional>
#include <string>
#include <vector>

class QCompleter;
class QLineEdit;
class QListView;
class QStringListModel;

// The folders whose path begins like what was typed, letter case aside, in natural order. Hidden ones only for who
// types their dot. Behind "//" stand the mounted network shares, found by the names of host and share. May take long:
// call it on a worker.
std::vector<std::string> FindFolderCandidates(const std::string& typed);

// A typed folder as an absolute path: "~" is the home folder, "/" stands once between two parts, "file:///a%20b" is
// "/a b", and "smb://nas/a" is where the desktop has mounted that share. A relative one begins in `base`; without a
// base it stays as it is.
std::string TypedFolder(const std::string& typed, const std::string& base = {});

// Brings a folder field into that form, with "/" at its end.
void NormalizeFolderEdit(QLineEdit* field);

// Offers matching sub-folders below a field in which a folder is typed, and takes one that is dropped there; one line
// in a dialog makes it, and it lives as long as the field. Arrows, Tab and page keys walk through the list and fill the
// field, Enter or a click takes a folder, Esc closes the list; a double click into the field opens it, and a third
// one selects the whole path as in other fields. The setting NotUseIncSearch switches it off.
class CMyIncSerchListBox : public QObject {
    Q_OBJECT

public:
    explicit CMyIncSerchListBox(QLineEdit* field);

    bool isOpen() const;
    void close();
    void search();  // for what the field holds, as if it had just been typed

signals:
    void taken(const QString& folder);  // the field was filled from the list or by a drop

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    bool isLeftBy(const QObject* watched, const QEvent& event) const;  // the user goes on elsewhere
    bool pressKey(int key, bool shift);
    void step(int row);
    void take(const QString& folder);
    void show(const std::vector<std::string>& folders);
    void showMenu(const QPoint& place);

    QLineEdit* m_field;
    QWidget* m_typedInto;  // has the keyboard for the field: a combo box for its own
    QStringListModel* m_folders;
    QListView* m_list;
    QCompleter* m_completer;      // places the list
    int m_search = 0;             // only the answer to the last one counts
    QDeadlineTimer m_thirdClick;  // until then
};
