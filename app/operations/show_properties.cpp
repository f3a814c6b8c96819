/*
 * Shows the properties of an archive and its entries, and brings changed attributes and times back
 * into the archive. ShowItemProperties gathers the facts from a copy of the tab, hands the sheet
 * its callbacks and stays in `ask` until the sheet closes. The callbacks hold its local variables
 * by reference, so they must not outlive that call. A change takes its names from the copy, but
 * goes to the tab that has the same path at that moment.
 */
#include "app/operations/show_properties.h"

#include <QPointer>
#include <algorithm>
#include <optional>

#include "app/archiver/arc.h"
#include "app/core/desktop.h"
#include "app/core/pictures.h"
#include "app/document/document.h"
#include "app/document/extract_place.h"
#include "app/document/running.h"
#include "app/operations/site_operations.h"
#include "app/operations/work_copies.h"
#include "app/tools/properties/property_sheet.h"
#include "common/files/private_folder.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/modules/version_info.h"
#include "common/text/names.h"

namespace {

// Small programs and pictures show their own icon and version.
void readFromContents(CKAVORODoc& document, uint32_t entry, EntryFacts& facts) {
    // That is 5,242,880 bytes, and an entry of exactly this size is already left out.
    constexpr int64_t mostBytes = 5 << 20;
    constexpr int iconEdge = 96;
    const TabData& tab = document.current();
    const ArcEntry& stored = (*tab.entries)[entry];
    if (stored.size >= mostBytes || stored.encryption != EncryptState::None || tab.type == ArchiveTypeCode::Dgca ||
        !MatchAnyPattern(tab.entries->name(entry), "*.exe;*.dll;*.ico;*.ani;*.cur;*.bmp"))
        return;
    // Made before `running` and so destroyed after it. The extracted file lies in here and has to
    // stay until its version and picture are read.
    const PrivateFolder folder("thumbs");
    RunningOperation running(document, OperationKind::Thumbnails);
    // When either is not to be had, the facts stay as they are and the sheet opens without these
    // extras.
    if (!running || folder.reason) return;
    for (const std::string& file : ExtractToTemp(tab, {entry}, folder.path, CopyPaths::OwnNames, running)) {
        facts.version = ToQString(GetFileVersionText(file).value_or(""));
        if (const QImage picture = LoadPictureOrIcon(file, iconEdge); !picture.isNull())
            facts.icon = QPixmap::fromImage(picture);
    }
}

// A folder that has no entry of its own has nothing that could be changed.
std::vector<ArcName> namesToChange(const ArcEntryMap& entries, const std::vector<uint32_t>& selected,
                                   bool withContents) {
    // For a change with contents a made-up folder stays in the list, because its name then stands
    // for what lies in it.
    std::vector<ArcName> names;
    for (const uint32_t entry : selected) {
        if (!withContents && entries[entry].archiveIndex == MadeUpEntry) continue;
        names.push_back(entries.nameOf(entry));
        // This narrows a folder's name to its own entry. Otherwise the change would reach the
        // files below it, too.
        if (!withContents) names.back().kind = ArcName::Entry;
    }
    return names;
}

// False when another operation keeps this one from starting, when the archive may not be changed,
// or when the command fails.
bool changeEntries(CKAVORODoc& document, TabData& tab, std::vector<ArcName> names, const EntryChange& change) {
    RunningOperation running(document, OperationKind::Change);
    if (!running) return false;
    running.tab = &tab;
    if (!GetArc().MayChange(tab, running)) return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    command.names = std::move(names);
    command.change = change;
    const bool done = GetArc().Command(command, running).code == ArcDone;
    // Where no checksum is known, an entry with another time counts as replaced, and no edit could go back.
    for (OpenedItem& item : tab.openedItems) {
        // `names` has been moved from by now, so the comparison uses those in the command.
        const auto isMeant = [&](const ArcName& name) { return IsCopyOf(item, name, tab); };
        if (done && change.writeTime && std::ranges::any_of(command.names, isMeant))
            item.packed.writeTime = *change.writeTime;
    }
    running.finish();
    return done;
}

}  // namespace

void ShowItemProperties(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& selected) {
    if (const TabData& tab = document.current(); tab.isSite())
        return ShowSiteProperties(document, MakeExtractList(*tab.entries, selected).names);
    const TabData shown = document.current();  // the window lives on, and may get other archives meanwhile
    std::optional<EntryFacts> facts;
    // None alone describes the whole content. With an empty selection `facts` stays unset, and the
    // sheet has no entries to tell of.
    if (selected == std::vector{ArcEntryMap::None})
        facts = DescribeTop(shown);
    else if (!selected.empty())
        facts = DescribeEntries(shown, *shown.entries, selected);
    const bool isOneFile = facts && facts->isSingle() && !facts->hasFolder && !facts->isLink;
    if (isOneFile) readFromContents(document, selected.front(), *facts);

    // Set only after the sheet exists, since the sheet's constructor already takes the actions.
    // `apply` therefore checks it before use.
    QPointer<CArcProperty> page;
    PropertyActions actions;
    // While another operation keeps this one from starting, the listing is an empty text.
    actions.list = [&] {
        RunningOperation running(document, OperationKind::Other);
        return running ? GetArc().RunListCommand(shown, running) : std::string();
    };
    actions.stopListing = [&] { document.cancelOperation(); };
    std::optional<FileTime> newTime;  // by an earlier change of this sheet
    actions.apply = [&](const EntryChange& change, bool withContents) {
        // Looked up for each change, because the tab may have been closed while the sheet was
        // open. Then the change fails.
        TabData* tab = document.findTab(shown.path);
        std::vector<ArcName> names = namesToChange(*shown.entries, selected, withContents);
        // The names come from `shown` and carry the old time. Once a first change has set an entry
        // to 3 February 2001, a second one has to name it with that date, or it would name a time
        // that the archive no longer has.
        for (ArcName& name : names) name.writeTime = newTime.value_or(name.writeTime);
        if (!tab || !changeEntries(document, *tab, std::move(names), change)) return false;
        if (change.writeTime) newTime = change.writeTime;
        if (page) page->showArchive(*tab);
        return true;
    };
    if (isOneFile) {
        actions.openIcon = [&] {
            // Unlike `apply`, this works on the tab in front. It does nothing when that is another
            // archive or when the entry is gone.
            const TabData& tab = document.current();
            const uint32_t entry = tab.entries->findNamed(shown.entries->nameOf(selected.front()));
            if (tab.path != shown.path || entry == ArcEntryMap::None) return;
            for (const std::string& copy : OpenedCopies(document, {entry})) {
                if (!copy.empty()) ShowFileProperties(copy);
            }
        };
    }
    const Shown<CArcProperty> sheet(owner, shown, facts, actions);
    page = sheet.operator->();
    sheet.ask(0);
}
