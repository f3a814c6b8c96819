#pragma once

#include <QDialog>
#include <QTimer>
#include <chrono>
#include <functional>
#include <future>
#include <memory>

#include "app/search/search_run.h"

class CKAVORODoc;
class CMyListCtrl;
class QLabel;
class QListWidget;
class QProgressBar;
class QPushButton;
class SearchForm;

// How long a search that was told to stop is waited for: a dead network folder may hold it for ever. Tests lower it.
inline std::chrono::milliseconds longestSearchEnd(3000);

// The window of the search in archives. A search runs on threads of its own, so the main window stays usable.
class CLzhFind : public QDialog {
public:
    using Opener = std::function<void(const CData& hit)>;
    // `document` is that of the main window, which must outlive this one; null when the search runs alone.
    CLzhFind(const std::string& folder, CKAVORODoc* document, Opener open);
    ~CLzhFind() override;

    bool isSearching() const { return m_search != nullptr; }
    void searchShownArchive();  // turns to the document's archive, and to the folder that is open in it
    void SearchArchives();      // for what stands in the form
    void reject() override;     // Esc and closing stop a search; without one they close the window

private:
    void arrange();
    void connectList();
    void supplyPasswords(SearchRequest& request);
    void takeNews();
    void showNotSearched(const std::vector<ArcFailure>& more);
    QStringList notSearched() const;                              // as the window tells it
    void finishSearch(const std::shared_ptr<SearchRun>& search);  // does nothing when another one runs by now
    void showSearching(bool searching);
    void showTotals();
    void ShowFoundEntryStatus();
    void deleteSelected();
    bool isBusy() const;
    bool mayAsk() const { return m_search && !m_search->isCancelled(); }
    template <typename Action>
    void withSelected(Action action);

    CKAVORODoc* const m_document;
    const Opener m_open;
    SearchForm* m_form;
    CMyListCtrl* m_list;
    QPushButton *m_start, *m_close;
    QProgressBar* m_activity;
    QLabel *m_progress, *m_status, *m_notSearchedTitle;
    QListWidget* m_notSearched;

    std::shared_ptr<SearchRun> m_search;  // its thread owns it, too, and may go on without the window
    std::future<void> m_end;              // of that thread
    QTimer m_poll;
    size_t m_archives = 0;
    bool m_hasDisguisedName = false;
    bool m_missesFolders = false;  // by what was typed
    bool m_isActing = false;       // on a hit, in a nested event loop: the rows must stay
};

// For the command line: the window alone, until it is closed.
void RunSearchWindow(const std::string& folder);
