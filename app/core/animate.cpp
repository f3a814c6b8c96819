#include <QApplication>
#include <QElapsedTimer>
#include <QPointer>
#include <QTimer>
#include <chrono>
#include <mutex>

#include "app/core/file_jobs.h"
#include "common/look/look.h"
#include "common/look/wayland.h"
#include "common/look/x11.h"
#include "engine/dialogs/progress.h"

namespace {
constexpr int showDelay = 500, interval = 100;  // milliseconds

// Over an open question it would keep the user from answering.
bool isFree(const QWidget* owner) {
    const QWidget* modal = QApplication::activeModalWidget();
    return !modal || (owner && modal == owner->window());
}

bool isUserHere() {
    return QGuiApplication::focusWindow() && (!X11Connection() || X11HasKeyboard());
}
}  // namespace

// The worker only writes numbers; the window looks at them ten times a second.
struct CMyAnimate::State {
    std::atomic<uint64_t> total = 0, done = 0, number = 0, count = 0;
    std::atomic<bool> cancelled = false, mayCancel = true;
    std::mutex lock;  // guards the texts
    std::string text, status;
    QPointer<ProgressDialog> dialog;
    QTimer refresh;
    QElapsedTimer sinceQuestion;  // or since the beginning
    bool isBeside = false;        // see showBeside

    void show();
    void showBeside();
    void blockOwnerAgain();
};

void CMyAnimate::State::show() {
    if (dialog->parentWidget() && dialog->windowModality() != Qt::NonModal && !isUserHere())
        showBeside();
    else
        dialog->show();
}

// Who has turned to another program goes on typing there. Some desktops give the keyboard to every new window that is
// modal: the rest of a name would go to this one and, once it closes, to its owner, where F2 and a name rename an
// entry.
void CMyAnimate::State::showBeside() {
    isBeside = true;
    dialog->setWindowModality(Qt::NonModal);
    dialog->setAttribute(Qt::WA_ShowWithoutActivating);
    dialog->show();
}

// The user has come back to the owner. Only a hidden window can become modal.
void CMyAnimate::State::blockOwnerAgain() {
    isBeside = false;
    dialog->hide();
    dialog->setWindowModality(Qt::WindowModal);
    dialog->show();
    dialog->activateWindow();
}

CMyAnimate::CMyAnimate(QWidget* owner, ProgressKind texts) : m_state(std::make_unique<State>()) {
    if (!HasDisplay()) return;
    State& state = *m_state;
    state.dialog = new ProgressDialog(owner, texts);
    state.sinceQuestion.start();
    QObject::connect(&state.refresh, &QTimer::timeout, &state.refresh, [&state, shownTotal = uint64_t{0}]() mutable {
        if (!state.dialog) return;
        if (!isFree(state.dialog->parentWidget()))
            state.sinceQuestion.start();  // between two questions it would only flash up
        else if (!state.dialog->isVisible() && !state.dialog->isUnseen() && state.sinceQuestion.hasExpired(showDelay))
            state.show();
        else if (state.isBeside && state.dialog->parentWidget()->isActiveWindow() && isUserHere())
            state.blockOwnerAgain();
        if (const uint64_t total = state.total; total != shownTotal) state.dialog->setTotal(shownTotal = total);
        state.dialog->setPosition(state.done);
        {
            const std::lock_guard guard(state.lock);
            state.dialog->setItem(state.text);
            state.dialog->setStatus(state.status, state.mayCancel);
        }
        if (state.count) state.dialog->setCounts(static_cast<int64_t>(state.number), static_cast<int64_t>(state.count));
        if (state.cancelled && !state.dialog->cancelled()) state.dialog->reject();
        if (state.dialog->cancelled()) state.cancelled = true;
    });
    state.refresh.start(interval);
}

CMyAnimate::~CMyAnimate() {
    ProgressDialog* const dialog = m_state->dialog;
    if (!dialog || !dialog->isVisible() || !IsWayland()) {
        delete dialog;
        return;
    }
    // A drag may just be passing over it. Under Wayland, Qt crashes when it then hears of a move over a window that has
    // gone, so this one stays unseen until all moves have been told.
    constexpr std::chrono::seconds movesAreTold(1);
    dialog->hide();
    QTimer::singleShot(movesAreTold, dialog, &QObject::deleteLater);
}

void CMyAnimate::setTotal(uint64_t bytes) {
    m_state->total = bytes;
}

void CMyAnimate::setDone(uint64_t bytes) {
    m_state->done = bytes;
}

void CMyAnimate::setText(const std::string& path) {
    const std::lock_guard guard(m_state->lock);
    m_state->text = path;
}

void CMyAnimate::setStatus(const std::string& text, bool mayCancel) {
    m_state->mayCancel = mayCancel;
    const std::lock_guard guard(m_state->lock);
    m_state->status = text;
}

void CMyAnimate::setCounts(uint64_t number, uint64_t count) {
    m_state->number = number;
    m_state->count = count;
}

void CMyAnimate::leaveWindowFree() {
    if (!m_state->dialog) return;
    m_state->dialog->setWindowModality(Qt::NonModal);
    m_state->dialog->setAttribute(Qt::WA_ShowWithoutActivating);  // the next keys are meant for the owner
}

void CMyAnimate::keepUnseen() {
    if (m_state->dialog) m_state->dialog->keepUnseen();
}

std::atomic<bool>& CMyAnimate::cancelFlag() {
    return m_state->cancelled;
}
