#pragma once

#include <QObject>
#include <QStringList>
#include <optional>
#include <string>
#include <vector>

#include "app/operations/transfer.h"
#include "app/views/drop_area.h"

class CMainFrame;
class CMyTabCtrl;

// What reaches or leaves the archives of a window by clipboard or mouse: cut, copy and paste, drags of entries, drops
// on list, tree, tabs and the rest of the window.
class ArchiveTransfers : public DropSteps, public DropTaker {
    Q_OBJECT

public:
    ArchiveTransfers(CMainFrame& window, const CMyTabCtrl& tabs);

    Qt::DropAction actionFor(const QDropEvent& event, uint32_t folder) override;
    void take(QDropEvent& event, uint32_t folder) override;
    // The same for a tab, whose shown folder takes it.
    Qt::DropAction actionFor(const QDropEvent& event, TabData& tab);
    void take(QDropEvent& event, TabData& tab);
    bool takeBackCut();  // false: no entry of ours waits to be moved
    // Their owner is asked once after each change: a program that hangs would hold up every command for seconds.
    const QStringList& clipboardFormats();
    // While the menu of a drop with the right button is open; without files otherwise.
    const Transfer& dropped() const { return m_dropped; }
    const std::vector<std::string>& droppedArchives() const { return m_droppedArchives; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;  // of the window

private:
    // Bars and the room between them take what the list takes.
    void follow(QDropEvent& event) override;
    void leave() override {}
    void drop(QDropEvent& event) override;

    void bindCommands();
    uint32_t shownFolder() const;
    std::vector<uint32_t> treeSelection() const;  // none: the whole archive
    std::vector<uint32_t> selection() const;
    void showCutEntries();

    Transfer::Target targetIn(uint32_t folder) const;
    Qt::DropAction actionFor(const QDropEvent& event, const Transfer::Target& target);
    Transfer transferOf(QDropEvent& event, const Transfer::Target& target) const;
    void afterDrop(const Transfer& transfer, const std::function<void(const Transfer&)>& act);
    bool finishTyping(Transfer::Target& target);
    void carryOut(const Transfer& transfer);
    void use(const Transfer& transfer);
    void showDropMenu(const Transfer& transfer);

    CMainFrame& m_window;
    const CMyTabCtrl& m_tabs;
    std::optional<QStringList> m_clipboardFormats;
    bool m_isRightDrag = false;  // the button is up again when the drop comes
    Transfer m_dropped;          // while its menu is open
    std::vector<std::string> m_droppedArchives;
};
