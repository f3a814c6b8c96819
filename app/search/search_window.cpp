/*
 * Takes a search request from a form, runs it on a detached thread and shows the hits as they
 * come. While m_search is set a search is running: a timer fetches its news every 100 ms, and
 * finishSearch() takes the last of it and frees the form again. Passwords and questions come from
 * the search through callbacks that enter the window's thread. Actions on a hit pass through
 * withSelected(), which sets m_isActing so that neither a new search nor closing gets in between.
 * The thread shares the SearchRun and has only a guarded pointer to the window, because it may
 * outlast it.
 */
#include "app/search/search_window.h"

#include <QHeaderView>
#include <QListWidget>
#include <QPointer>
#include <QProgressBar>
#include <QScopedValueRollback>
#include <QScreen>
#include <QShortcut>
#include <QVBoxLayout>
#include <algorithm>
#include <thread>
#include <utility>

#include "app/core/desktop.h"
#include "app/core/look_up.h"
#include "app/document/document.h"
#include "app/search/found_actions.h"
#include "app/search/result_list.h"
#include "app/search/search_form.h"
#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "app/views/entry_texts.h"
#include "app/widgets/fitting_area.h"
#include "common/instances/instances.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/names.h"
#include "common/text/sizes.h"
#include "engine/dialogs/questions.h"

namespace {

enum ControlNumber { Start = 1107, Help = 1194, Progress = 1518, Results = 1102, Status = 1108, NotSearched = 1103 };

constexpr int pollPause = 100;                 // milliseconds
constexpr int linesWide = 68, linesHigh = 46;  // of the window at first
constexpr int mostFailuresInSight = 4;

// A long path must not widen the window.
QLabel* statusLine(int number) {
    auto* label = Numbered(new QLabel, number);
    // Left to itself a QLabel guesses the format, and a file name that looks like markup would be
    // drawn as rich text.
    label->setTextFormat(Qt::PlainText);
    label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    return label;
}

}  // namespace

// The widgets are made without a parent; arrange() puts them into the layout, through which the
// window comes to own them.
CLzhFind::CLzhFind(const std::string& folder, CKAVORODoc* document, Opener open)
    : m_document(document),
      m_open(std::move(open)),
      m_form(new SearchForm(folder)),
      m_list(Numbered(new CMyListCtrl, Results)),
      m_start(Numbered(new QPushButton("検索開始(&I)"), Start)),
      m_close(Numbered(new QPushButton, Button::Cancel)),
      m_activity(new QProgressBar),
      m_progress(statusLine(Progress)),
      m_status(statusLine(Status)),
      m_notSearchedTitle(new QLabel),
      m_notSearched(Numbered(new QListWidget, NotSearched)) {
    setWindowTitle(Tr(Str::FindInArchivesTitle));
    setWindowIcon(QIcon::fromTheme("edit-find"));
    setWindowFlags(Qt::Window);
    arrange();
    connectList();
    connect(&m_poll, &QTimer::timeout, this, &CLzhFind::takeNews);
    if (document) {
        // The form is handed an address, so it is told again when another archive becomes current
        // and when the listing changes.
        const auto follow = [this] { m_form->setShownArchive(&m_document->current()); };
        connect(document, &CKAVORODoc::currentChanged, this, follow);
        connect(document, &CKAVORODoc::listingChanged, this, follow);
    }
    // Also gives m_close its first text, since the button is made without one, and hides the
    // activity bar.
    showSearching(false);
    KeepDialogPlace(this, {"FindDlgSize", "Place"}, m_list->horizontalHeader(), Setting("FindDlgSize", "Columns"));
    m_form->setFocus();
}

// The search may be waiting for this thread with a question.
CLzhFind::~CLzhFind() {
    if (!m_search) return;
    m_search->cancel();
    // takeNews() uses m_search without a check, so the timer must be still before the pointer is
    // reset.
    m_poll.stop();
    m_isActing = true;  // the window still gets keys and clicks: they must not begin another search over this one
    // From here on mayAsk() is false, so a question that the thread still brings is refused
    // without a box, and a late finishSearch() no longer finds its search and returns.
    m_search.reset();
    // Waits at most for longestSearchEnd, 3000 ms unless changed. After that the thread goes on
    // with its own share of the SearchRun; m_end comes from a promise, so destroying it does not
    // block.
    RunOnWorker([this] { m_end.wait_for(longestSearchEnd); });
}

void CLzhFind::arrange() {
    auto* help = Numbered(new QPushButton("ヘルプ(&H)"), Help);
    auto* buttons = new QBoxLayout(QBoxLayout::TopToBottom);
    auto* top = new QBoxLayout(QBoxLayout::LeftToRight);
    auto* progress = new QHBoxLayout;
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(top);
    top->setSpacing(12);
    top->addWidget(new FittingArea(m_form), 1);
    top->addLayout(buttons);
    for (QPushButton* button : {m_start, m_close, help}) {
        buttons->addWidget(button);
        // Buttons in a dialog are auto-default, and the focused one would take the Enter key;
        // without that it stays with m_start.
        button->setAutoDefault(false);
    }
    buttons->addStretch();
    m_start->setDefault(true);
    layout->addLayout(progress);
    progress->addWidget(m_activity);
    progress->addWidget(m_progress, 1);
    layout->addWidget(m_list, 1);
    for (QWidget* part : std::initializer_list<QWidget*>{m_notSearchedTitle, m_notSearched, m_status})
        layout->addWidget(part);

    const int line = fontMetrics().lineSpacing();
    // An empty range makes a QProgressBar show mere activity instead of a percentage.
    m_activity->setRange(0, 0);
    m_activity->setFixedSize(5 * line, line);
    m_list->setMinimumHeight(6 * line);
    m_notSearched->setUniformItemSizes(true);
    m_notSearched->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_notSearched->setTextElideMode(Qt::ElideMiddle);
    // The letter marked with & in the title becomes a shortcut that moves the focus to this list.
    m_notSearchedTitle->setBuddy(m_notSearched);
    m_notSearchedTitle->hide();
    m_notSearched->hide();
    // Asked only after the parts are in the layout, because the hint is computed from them.
    if (minimumSizeHint().width() > screen()->availableSize().width()) {  // the buttons find room below the form
        top->setDirection(QBoxLayout::TopToBottom);
        buttons->setDirection(QBoxLayout::LeftToRight);
    }
    // Both sizes are multiples of the line spacing, so they follow the font: 18 pixels ask for
    // 1224 by 828.
    ResizeWithinScreen(this, {linesWide * line, linesHigh * line});

    const auto showHelp = [] { ShowOnlineHelp("SEEK.htm"); };
    connect(help, &QPushButton::clicked, this, showHelp);
    connect(new QShortcut(QKeySequence::HelpContents, this), &QShortcut::activated, this, showHelp);
    connect(m_start, &QPushButton::clicked, this, &CLzhFind::SearchArchives);
    connect(m_close, &QPushButton::clicked, this, &CLzhFind::reject);
}

// A running search does not count here, so hits can be opened while it goes on; SearchArchives()
// and reject() check m_search as well.
bool CLzhFind::isBusy() const {
    return m_isActing || m_list->isSorting();
}

// The action gets a copy of the hit, and the rows neither move nor go while it runs.
template <typename Action>
void CLzhFind::withSelected(Action action) {
    if (isBusy() || m_list->selectedRow() < 0) return;
    const QScopedValueRollback acting(m_isActing, true);
    m_list->setLocked(true);
    action(CData(m_list->results().hit(m_list->selectedRow())));
    // The search may have ended during the action. Then showSearching(false) left the list locked
    // because of m_isActing, and this line unlocks it; if the search still runs, the lock stays.
    m_list->setLocked(isSearching());
}

void CLzhFind::connectList() {
    connect(m_list, &CMyListCtrl::selectedRowChanged, this, &CLzhFind::ShowFoundEntryStatus);
    connect(m_list, &CMyListCtrl::openWanted, this, [this] { withSelected(m_open); });
    connect(m_list, &CMyListCtrl::folderWanted, this,
            [this] { withSelected([](const CData& hit) { OpenFolderWindow(hit.archive->path, false, true); }); });
    // The hit itself is not used, but withSelected() keeps the rows in place while they are saved.
    // Saving therefore needs a selected row, too.
    connect(m_list, &CMyListCtrl::saveWanted, this, [this] {
        withSelected([this](const CData&) { SaveSearchResults(this, m_list->results(), notSearched()); });
    });
    connect(m_list, &CMyListCtrl::dragWanted, this,
            [this] { withSelected([this](const CData& hit) { DragFoundEntry(m_list, hit); }); });
    connect(m_list, &CMyListCtrl::deleteWanted, this, &CLzhFind::deleteSelected);
}

void CLzhFind::searchShownArchive() {
    if (!m_document || isSearching()) return;
    m_form->setShownArchive(&m_document->current());
    m_form->searchShownArchive();
}

void CLzhFind::reject() {
    if (m_search) {
        // The window stays open here; only a call after the end of the search closes it. The timer
        // covers a thread that does not come back in time. It carries the pointer of this search,
        // so it cannot end one that was started later.
        m_search->cancel();
        QTimer::singleShot(longestSearchEnd, this, [this, search = m_search] { finishSearch(search); });
        return;
    }
    // An action in its nested event loop still needs the window, and so does a sort.
    if (isBusy()) return;
    m_form->saveSettings();
    QDialog::reject();
}

void CLzhFind::SearchArchives() {
    if (m_search || isBusy()) return;
    std::optional<SearchRequest> request = m_form->takeRequest();
    // Nothing has been cleared yet, so without a request the earlier hits stay.
    if (!request) return;
    for (size_t i = 0; m_document && i < m_document->tabs().size(); ++i)
        request->shownArchives.push_back(m_document->tabs()[i]->path);
    supplyPasswords(*request);
    // Must be read before the request is moved into the SearchRun.
    m_missesFolders = MissesFolders(request->patterns);
    m_list->clear();
    m_notSearched->clear();
    m_notSearchedTitle->hide();
    m_notSearched->hide();
    m_progress->clear();
    m_status->clear();
    m_archives = 0;
    m_hasDisguisedName = false;
    m_search = std::make_shared<SearchRun>(std::move(*request));
    std::promise<void> end;
    m_end = end.get_future();
    try {
        std::thread([search = m_search, end = std::move(end), window = QPointer(this)]() mutable {
            search->run();
            // The future becomes ready only at the very end of the thread, after its thread-local
            // objects are gone. A plain set_value() would let the destructor stop waiting too
            // early.
            end.set_value_at_thread_exit();
            TellWindow([search, window] {
                if (window) window->finishSearch(search);
            });
        }).detach();
    } catch (const std::system_error& refused) {  // the user may have no more threads
        // No thread will call finishSearch() for this run, so the window returns to idle here. The
        // form and the start button are still enabled, as showSearching(true) comes later.
        m_search.reset();
        ShowSystemErrorBox(refused.code(), "検索を開始できません。", this);
        return;
    }
    showSearching(true);
    m_close->setFocus();
    m_poll.start(pollPause);
}

// The callbacks run in the search's thread, so whatever touches the window goes through
// RunInWindow(). Both that can open a box test mayAsk() there, at the last moment, so a stopped
// search asks nothing more.
void CLzhFind::supplyPasswords(SearchRequest& request) {
    const QPointer window(this);  // which may have gone without waiting for the search
    request.knownPassword = [window, wasAsked = false](const std::string& archive) mutable {
        const std::optional<std::string> known = ArcPasswords().FindArcPasswordAnywhere(archive);
        // wasAsked lives in the callback, hence for one search, and is set only when a password is
        // missing. With two such archives the first goes on to the password manager and a second
        // lookup, while the other returns empty at once.
        if (known || std::exchange(wasAsked, true)) return known;
        // The first that is missing opens the password manager, which may know the others as well.
        RunInWindow([&] {
            if (window && window->mayAsk()) LoadMasterKey(window);
        });
        return ArcPasswords().FindArcPassword(archive);
    };
    request.passwordAccepted = [](const std::string& archive, const std::string& password) {
        ArcPasswords().RememberArcPassword(archive, password);
    };
    request.askPassword = [window](const std::string& archive, bool wasWrong, std::string& typed, size_t longest) {
        // Stands if the window is gone or the search was stopped, so the search gets a cancel
        // without a box.
        ZelborAnswer answer = ZelborCancel;
        RunInWindow([&] {
            if (window && window->mayAsk()) answer = AskPassword(window, archive, wasWrong, typed, longest);
        });
        return answer;
    };
}

// Needs m_search to be set. The number of archives is a running total and replaces the old one,
// while hits and failures are added to those already shown.
void CLzhFind::takeNews() {
    SearchNews news = m_search->takeNews();
    m_archives = news.archives;
    // Looks at the names before the next line moves the hits away. Once true, it stays so until
    // another search starts.
    m_hasDisguisedName |= std::ranges::any_of(news.hits, ContainsRtlOverride, &CData::name);
    m_list->results().append(std::move(news.hits));
    showNotSearched(news.notSearched);
    if (!news.status.empty()) m_progress->setText(OneLine(WithoutTurns(ToQString(news.status))));
}

void CLzhFind::showNotSearched(const std::vector<ArcFailure>& more) {
    if (more.empty()) return;
    for (const ArcFailure& failure : more)
        m_notSearched->addItem(OneLine(WithoutTurns(ToQString(failure.path))) + "  -  " +
                               ToQString(failure.reason).simplified());
    m_notSearchedTitle->setText(QString("検索できなかった書庫やフォルダ(&N): %1個").arg(m_notSearched->count()));
    const int row = m_notSearched->sizeHintForRow(0), frame = 2 * m_notSearched->frameWidth();
    m_notSearched->setMinimumHeight(row + frame);
    // With rows of 20 pixels and a frame of 2 in all, six failures allow a height from 22 to 82:
    // room for one row at least and four at most, the others by scrolling.
    m_notSearched->setMaximumHeight(std::min(m_notSearched->count(), mostFailuresInSight) * row + frame);
    m_notSearchedTitle->show();
    m_notSearched->show();
}

QStringList CLzhFind::notSearched() const {
    QStringList lines;
    for (int i = 0; i < m_notSearched->count(); ++i) lines += m_notSearched->item(i)->text();
    return lines;
}

// Called by the thread's message or by the timer from reject(), whichever comes first. The later
// one finds m_search empty or set to another run and changes nothing.
void CLzhFind::finishSearch(const std::shared_ptr<SearchRun>& search) {
    if (m_search != search) return;
    m_poll.stop();
    // Fetches what came after the last tick. This and the two flags below need m_search, so they
    // precede the reset.
    takeNews();
    const bool wasCancelled = m_search->isCancelled(), isFull = m_search->isFull();
    m_search.reset();
    showSearching(false);
    // Replaces the whole progress text, so the remarks below can only be appended after it.
    showTotals();
    if (isFull) m_progress->setText(m_progress->text() + "    (上限に達したため、残りは検索していません)");
    if (m_missesFolders && m_archives > 0 && !wasCancelled)
        m_progress->setText(m_progress->text() + "    (* で始めると、フォルダの中の項目も見つかります)");
    if (m_list->results().rowCount() == 0) {
        m_form->setFocus();
    } else {
        // A row can be selected while the search runs; that choice is kept.
        if (m_list->selectedRow() < 0) m_list->selectRow(0);
        m_list->setFocus();
    }
    // The boxes come last, when the window is idle again and the totals stand in it.
    if (wasCancelled) AppMessageBox(Str::OperationStopped, Box::Error, this);
    if (m_hasDisguisedName) AppMessageBox(Str::DisguisedExtensionFound, Box::Error, this);
}

void CLzhFind::showSearching(bool searching) {
    m_form->setDisabled(searching);
    m_start->setDisabled(searching);
    m_activity->setVisible(searching);
    // An action begun during the search may outlast it and still needs its rows locked.
    m_list->setLocked(searching || m_isActing);
    m_close->setText(Tr(searching ? Str::StopButton : Str::ExitButton));
}

void CLzhFind::showTotals() {
    m_progress->setText(Tr(Str::SearchTotals, FormatThousands(m_archives),
                           FormatThousands(static_cast<uint64_t>(m_list->results().rowCount()))));
}

void CLzhFind::ShowFoundEntryStatus() {
    const int row = m_list->selectedRow();
    if (row < 0) return m_status->clear();
    const auto text = [&](int column) { return FromQString(m_list->results().text(row, column)); };
    m_status->setText(Tr(Str::FoundEntryStatus, text(SearchResultModel::Archive), text(SearchResultModel::Format),
                         text(SearchResultModel::Name), text(SearchResultModel::Size)));
}

void CLzhFind::deleteSelected() {
    const int row = m_list->selectedRow();
    // The row noted above stays right until the removal, because the list is locked meanwhile.
    // Without a selection withSelected() returns first, so -1 never gets in here.
    withSelected([this, row](const CData& hit) {
        if (!DeleteFoundEntry(this, hit)) return;
        m_list->results().removeDeleted(row);
        // After row 5 comes row 4. Row 0 gives row 0 again, now with another hit if one is left,
        // so the status line is renewed explicitly.
        m_list->selectRow(std::max(row - 1, 0));
        ShowFoundEntryStatus();
        showTotals();
        AppMessageBox(Tr(Str::NamedItemDeleted, hit.name), Box::Information, this);
    });
}

void RunSearchWindow(const std::string& folder) {
    // Declared before the window, whose opener refers to it, so it is destroyed after the window.
    std::unique_ptr<InstanceChannel> channel;
    CLzhFind window(folder, nullptr, [&](const CData& hit) {
        // The program that opens the archive asks the others for its password.
        if (!channel && ArcPasswords().FindArcPassword(hit.archive->path)) {
            // Made with the first opened hit whose password is known, then kept for later ones
            // until the window closes.
            channel = std::make_unique<InstanceChannel>();
            channel->listen([](const QCborMap& request) {
                const bool wantsPassword = request[QLatin1String("request")].toString() == "password";
                return wantsPassword ? ArcPasswords().answer(request)
                                     : QCborMap{{"answer", "failed"}, {"reason", "no main window"}};
            });
        }
        OpenFoundArchiveElsewhere(&window, hit);
    });
    window.exec();
}
