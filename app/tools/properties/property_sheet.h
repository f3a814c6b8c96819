#pragma once

#include <QDialog>
#include <functional>
#include <optional>

#include "app/archiver/tab.h"
#include "app/tools/properties/entry_facts.h"
#include "common/archives/command.h"

class CArcInfo;
class CPropInfo;
class QPushButton;
class QTabWidget;

// What the sheet cannot do itself. Each call tells its own failures.
struct PropertyActions {
    std::function<std::string()> list;  // the engine's listing of the archive
    std::function<void()> stopListing;
    // Puts the change into the archive; `withContents`: also into all that lies below the selected folders.
    std::function<bool(const EntryChange& change, bool withContents)> apply;
    std::function<void()> openIcon;  // may be empty
};

// The properties of an archive and, on a page before them, of its selected entries.
class CArcProperty : public QDialog {
public:
    static constexpr int ApplyButton = 12321, WithContentsBox = 1798;

    CArcProperty(QWidget* owner, const TabData& tab, const std::optional<EntryFacts>& entries, PropertyActions actions);
    void showArchive(const TabData& tab);  // after it has changed

protected:
    void done(int answer) override;

private:
    void listWhenShown();
    bool OnApply();  // false: the change has failed, and the sheet stays open

    const PropertyActions m_actions;
    QTabWidget* m_pages;
    CArcInfo* m_entryPage = nullptr;
    CPropInfo* m_archivePage;
    QPushButton *m_ok, *m_cancel, *m_apply;
    bool m_hasListing = false, m_isListing = false, m_bApplying = false;
};
