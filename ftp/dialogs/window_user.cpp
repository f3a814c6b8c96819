/*
 * Links work on a site with its user, through a progress dialog, the callbacks of a host program,
 * or both. The work reports progress and status and polls for cancelling; the dialog stores the
 * latest news under a lock and draws it when showNews is called. Questions are run in the window
 * thread, and the work waits for the answer. Without a display there is no dialog, and
 * confirmations and overwrite questions go to the host if it takes them. A wish to stop is
 * remembered and is not taken back.
 */
#include "ftp/dialogs/window_user.h"

#include <QApplication>
#include <QTimer>

#include "common/look/message_box.h"
#include "common/look/work_dialog.h"
#include "common/look/worker.h"
#include "ftp/dialogs/questions.h"

namespace {
constexpr int doingLabel = 1025, counterLabel = 1029;
constexpr std::chrono::milliseconds dialogDelay{500};

// Brief would fall under the default too, but no dialog is made for it.
QString doingText(WindowUser::Job job) {
    switch (job) {
        case WindowUser::Delete:
            return Tr(Str::Deleting);
        case WindowUser::Compare:
            return Tr(Str::ComparingHostAndLocal);
        case WindowUser::Upload:
            return "アップロード中...";
        default:
            return "ダウンロード中...";
    }
}

QString titleOf(WindowUser::Job job, const std::string& site) {
    if (job == WindowUser::Upload) return ToQString(site);
    return Tr(job == WindowUser::Delete    ? Str::DeletingFilesTitle
              : job == WindowUser::Compare ? Str::CompareWithLocalTitle
                                           : Str::DownloadTitle);
}
}  // namespace

class TransferDialog : public WorkDialog {
public:
    TransferDialog(QWidget* owner, WindowUser::Job job, const std::string& site)
        : WorkDialog(owner, titleOf(job, site)), m_site(ToQString(site)), m_bar(makeBar()) {
        m_name->setMinimumWidth(LetterWidth(fontMetrics()) * 64);
        auto* counts = new QHBoxLayout;
        counts->addWidget(m_counter, 1);
        counts->addWidget(m_size, 2);
        column->addWidget(Numbered(new QLabel(doingText(job)), doingLabel));
        column->addWidget(m_name);
        column->addWidget(m_bar);
        column->addLayout(counts);
        column->addLayout(ButtonRow({makeStopButton()}));
    }

    // Never over an open question, which it would block.
    void startSoon() {
        auto* timer = new QTimer(this);
        // The timer repeats, so an open question just puts the start off by another 500 ms. The
        // dialog's own parent may be modal without holding it up. Work that ends earlier deletes
        // the dialog together with its timer, and nothing flashes up.
        connect(timer, &QTimer::timeout, this, [this, timer] {
            const QWidget* modal = QApplication::activeModalWidget();
            if (modal && modal != parentWidget()) return;
            timer->stop();
            start();
        });
        timer->start(dialogDelay);
    }

    // Replaces the whole state at once, so that item, name and byte counts belong together.
    void tell(const SiteProgress& now) {
        const std::lock_guard guard(lock);
        m_news = now;
    }
    void tell(const std::string& text) {
        const std::lock_guard guard(lock);
        // Status text fills the name line until there are items to count; after that the names
        // come with the progress. Empty text is skipped, so clearing the status does not blank the
        // line.
        if (!text.empty() && m_news.items == 0) m_news.name = text;
    }

private:
    void showNews() override {
        if (!m_news.mode.empty()) setWindowTitle(m_site + " [" + ToQString(m_news.mode) + "]");
        m_name->setText(WithoutTurns(ToQString(m_news.name)));
        if (m_news.items) m_counter->setText(Tr(Str::CountOfCount, m_news.item, m_news.items));
        // Without bytes to count, as when all files are empty, the bar goes by items: the second
        // of four fills half of it.
        if (m_news.total) {
            m_size->setText(
                Tr(Str::KilobytesOfKilobytesSpaced, FormatKilobytes(m_news.done), FormatKilobytes(m_news.total)));
            showShare(m_bar, m_news.done, m_news.total);
        } else {
            showShare(m_bar, m_news.item, m_news.items);
        }
    }

    const QString m_site;
    QProgressBar* m_bar;
    StatusLine* m_name = new StatusLine(WorkControl::Name);
    StatusLine* m_counter = new StatusLine(counterLabel);
    StatusLine* m_size = new StatusLine(WorkControl::Size, Qt::AlignRight);
    SiteProgress m_news;
};

WindowUser::WindowUser(QWidget* owner, Job job, const std::string& site, const ZelborHost* host)
    : m_job(job), m_host(host) {
    // No widget may be made without a display. The calls below check for the dialog or the display
    // before they use either.
    if (!HasDisplay()) return;
    RunInWindow([&] {
        m_owner = owner;
        if (job == Brief) return;
        m_dialog = new TransferDialog(owner, job, site);
        // With a host the dialog waits, so short work passes without one. Without a host it opens
        // at once.
        if (host)
            m_dialog->startSoon();
        else
            m_dialog->start();
    });
}

WindowUser::~WindowUser() {
    // Clears the host's status line. This comes first because it still talks to the dialog.
    status({});
    // Widgets must be deleted in the thread they live in, which need not be the one that ends the
    // work.
    if (m_dialog) RunInWindow([this] { delete m_dialog; });
}

// A dialog that is still waiting to start cannot carry a question, so the owner does. Reads widget
// state, so it is called inside RunInWindow.
QWidget* WindowUser::front() const {
    return m_dialog && m_dialog->isVisible() ? m_dialog : m_owner.data();
}

bool WindowUser::cancelled() {
    if (m_dialog && m_dialog->stopped()) m_stop = true;
    // This also tells the host how many bytes are done, so it is called even when the dialog has
    // already been stopped.
    if (m_host && m_host->position && m_host->position(m_host->owner, m_done) == ZelborCancel) m_stop = true;
    return m_stop;
}

void WindowUser::status(const std::string& text) {
    m_status = text;
    if (m_dialog) m_dialog->tell(text);
    if (m_host && m_host->status) m_host->status(m_host->owner, text.c_str(), true);
}

void WindowUser::progress(const SiteProgress& now) {
    m_done = now.done;
    if (m_dialog) m_dialog->tell(now);
    // Progress may come many times for one item, but the host hears a name just when it changes.
    if (m_status != now.name) status(now.name);
}

bool WindowUser::askLogin(std::string& user, std::string& password, const std::string& why) {
    if (!HasDisplay()) return false;
    bool given = false;
    RunInWindow([&] { given = ShowLoginDialog(front(), user, password, why); });
    // Declining the login ends the work at the next call of cancelled(). Without a display the
    // login fails too, but no stop is recorded.
    if (!given) m_stop = true;
    return given;
}

// Not through the host's box, which presses a button by itself after a while.
bool WindowUser::confirm(const std::string& question) {
    // The second button, No, is the default, so a hasty Enter does not confirm.
    constexpr int flags = Box::YesNo | Box::Question | Box::SecondDefault;
    if (!HasDisplay())
        return m_host && m_host->message &&
               m_host->message(m_host->owner, flags, question.c_str(), "", "", "") == Button::Yes;
    bool yes = false;
    RunInWindow([&] { yes = AppMessageBox(ToQString(question), flags, front()) == Button::Yes; });
    // A No in the window stops the whole work, not just the step that was asked about. The host's
    // No above is merely returned.
    if (!yes) m_stop = true;
    return yes;
}

ZelborAnswer WindowUser::askOverwrite(const ZelborItem& there, const ZelborItem& coming) {
    if (!HasDisplay()) {
        const bool hostAnswers = m_host && m_host->overwrite;
        return hostAnswers ? static_cast<ZelborAnswer>(m_host->overwrite(m_host->owner, &there, &coming, nullptr, 0))
                           : ZelborNo;
    }
    ZelborAnswer answer = ZelborCancel;
    // Jobs other than Upload are worded as downloads.
    const TransferWay way = m_job == Upload ? TransferWay::Upload : TransferWay::Download;
    RunInWindow([&] { answer = AskSiteOverwrite(front(), way, there, coming); });
    return answer;
}
