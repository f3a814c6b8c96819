#include "app/frame/next_name.h"

#include <QApplication>
#include <QKeyEvent>
#include <QScopedValueRollback>
#include <utility>

#include "app/frame/change_commands.h"
#include "app/frame/main_frame.h"
#include "app/operations/named_entries.h"
#include "app/views/entry_names.h"
#include "app/views/entry_view.h"
#include "app/views/name_field.h"

NextName::NextName(CMainFrame& window) : QObject(&window), m_window(window) {
    constexpr int quiet = 3000;  // milliseconds, after which nobody types names one after the other
    m_quiet.setInterval(quiet);
    CKAVORODoc& document = window.document();
    connect(&m_quiet, &QTimer::timeout, this, &NextName::mayShowProgress);
    connect(&document, &CKAVORODoc::busyChanged, this, &NextName::follow);
    connect(&document, &CKAVORODoc::stopWanted, this, [this] {
        if (!m_isStored) m_names.clear();  // who closes the window while he types means the name
    });
    connect(&document, &CKAVORODoc::listingComes, this, [this](const TabData* tab) {
        if (!isStoring() || tab != &m_window.document().current()) return;
        const QScopedValueRollback stored(m_isStored, true);
        NameField::letFinish();
    });
}

bool NextName::isStoring() const {
    const ArcOperation* const operation = m_window.document().operation();
    return operation && operation->kind == OperationKind::Rename && operation->tab == &m_window.document().current();
}

void NextName::follow() {
    if (!isStoring()) {
        m_quiet.stop();
        qApp->removeEventFilter(this);
        return;
    }
    m_window.document().operation()->mayOpenWindow = false;  // it would take the keyboard from the list
    m_quiet.start();
    qApp->installEventFilter(this);
}

void NextName::mayShowProgress() {
    if (ArcOperation* const operation = m_window.document().operation())
        operation->mayOpenWindow = !NameField::isOpen();
}

// The command is off meanwhile, so its key comes to the window in the end.
bool NextName::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::KeyPress) return false;
    m_quiet.start();
    const QKeySequence keys(static_cast<QKeyEvent*>(event)->keyCombination());
    const CKAVOROView& list = m_window.list();
    if (watched != &m_window || !m_window.commands().action(Cmd::RenameEntry)->shortcuts().contains(keys) ||
        !isStoring() || !m_window.document().listFocus() || list.selectedCount() != 1)
        return false;
    m_window.list().editName(list.selectedEntries().front());
    return true;
}

void NextName::storeLater(uint32_t entry, const QString& typed) {
    CKAVORODoc& document = m_window.document();
    TabData& tab = document.current();
    if (entry >= tab.entries->size()) return;
    m_names.push_back({tab.shared_from_this(), SelectedNames(*tab.entries, {entry}).front(), typed});
    document.whenIdle([this] { storeNext(); });
}

void NextName::storeNext() {
    if (m_names.empty()) return;  // the user has stopped it
    const Name next = std::move(m_names.front());
    m_names.pop_front();
    std::vector<ArcName> names = {next.entry};
    if (!m_window.document().findTab(std::weak_ptr(next.tab)) ||
        !FindEntriesAgain(&m_window, *next.tab->entries, NamedFor::Changing, names))
        return;
    RenameTyped(m_window, *next.tab, next.tab->entries->findNamed(names.front()), next.typed);
}
