// What other running programs ask of the window.

#include <QApplication>
#include <QCborArray>
#include <filesystem>

#include "app/document/work_archives.h"
#include "app/frame/bring_to_front.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_drags.h"
#include "app/operations/moved_copies.h"
#include "app/operations/write_back.h"
#include "common/archives/probe.h"
#include "common/archives/volumes.h"
#include "common/base/places.h"
#include "common/files/move_file.h"
#include "common/files/opened_folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/text/names.h"
#include "engine/dialogs/progress.h"

namespace fs = std::filesystem;

namespace {

// A key that is missing, or whose value is not a byte array, gives an empty string, so callers
// cannot tell it from an empty value.
std::string bytesOf(const QCborMap& request, const char* name) {
    return request[QLatin1String(name)].toByteArray().toStdString();
}

QCborMap answer(const char* text) {
    return {{"answer", text}};
}

QCborMap failure(const char* reason) {
    return {{"answer", "failed"}, {"reason", reason}};
}

QCborMap detachInner(CKAVORODoc& document, const QCborMap& request) {
    return answer(document.detachInnerArchives(bytesOf(request, "folder"), nullptr, request) ? "done" : "refused");
}

// The switch has no default, so a compiler can warn when a new kind is added without an answer.
// The last case leaves the switch to reach the return that the function needs at its end.
QCborMap tellLackingEdits(CKAVORODoc& document, const QCborMap& request) {
    switch (EditsLackingIn(document, bytesOf(request, "archive"))) {
        case LackingEdits::None:
            return answer("nothing");
        case LackingEdits::Some:
            return answer("edits");
        case LackingEdits::Refused:
            return answer("refused");
        case LackingEdits::SomeOfClosed:
            break;
    }
    return answer("closed");
}

QCborMap takeClosedCopies(CKAVORODoc& document, const QCborMap& request) {
    const std::string folder = bytesOf(request, "folder");
    // The folder is named by another program, so it is checked before anything is noted. A missing
    // one is asked about as "/".
    if (document.isClosing() || !IsOpenedCopy(folder + "/")) return answer("refused");
    NoteClosedCopies(document, bytesOf(request, "archive"), folder);
    return answer("done");
}

// The reply holds only the folder and no "answer" key, unlike most replies here; giveMovedCopies
// does the same.
QCborMap giveClosedCopies(CKAVORODoc& document, const QCborMap& request) {
    return {{"folder", QByteArray::fromStdString(GiveClosedCopies(document, bytesOf(request, "archive")))}};
}

QCborMap giveMovedCopies(CKAVORODoc& document, const QCborMap& request) {
    std::vector<std::string> entries;
    // If the value is not an array, the loop sees an empty one and the list stays empty.
    for (const auto& path : request[QLatin1String("entries")].toArray())
        entries.push_back(path.toByteArray().toStdString());
    const std::string folder = GiveMovedCopies(document, bytesOf(request, "archive"), entries);
    return {{"folder", QByteArray::fromStdString(folder)}};
}

// An archive in another program's work folder goes with it, so we take a copy of our own. An opened entry is used where
// it lies, or its changes would never reach its parent. Empty: the copy failed.
std::string keptArchive(const std::string& archive) {
    // Two kinds of archive keep their path: those outside the work folders, and opened entries,
    // although these lie in one.
    if (!IsWorkCopy(archive) || IsOpenedCopy(archive)) return archive;
    std::error_code trouble;
    // The function passed in copies instead of moving, because the other program still has its
    // archive open. The caller recognises failure by the empty path, not by the error code.
    return BringToOwnPlace(
        probeArchive(archive, ProbeDepth::Full, trouble),
        [](const auto& from, const auto& to, std::error_code& reason) { return CopyFile(from, to, reason); });
}

}  // namespace

// Looks the request up by name, first among the members of the window and then among the functions
// that need only the document. There are two tables because the two kinds are called differently.
// A name has to be unique across both, or the entry in the second would not be reached. A request
// without a name matches nothing and ends as unknown.
QCborMap CMainFrame::answerInstance(const QCborMap& request) {
    using OfWindow = QCborMap (CMainFrame::*)(const QCborMap&);
    static constexpr std::pair<const char*, OfWindow> ofWindow[] = {
        {"state", &CMainFrame::tellState},
        {"close", &CMainFrame::closeLater},
        {"give", &CMainFrame::giveTab},
        {"open", &CMainFrame::takeArchive},
    };
    using OfDocument = QCborMap (*)(CKAVORODoc&, const QCborMap&);
    static constexpr std::pair<const char*, OfDocument> ofDocument[] = {
        {"detach", detachInner},        {"lacking", tellLackingEdits}, {"copies", takeClosedCopies},
        {"reopened", giveClosedCopies}, {"moved", giveMovedCopies},
    };
    const QString wanted = request[QLatin1String("request")].toString();
    for (const auto& [name, answered] : ofWindow) {
        if (wanted == QLatin1String(name)) return (this->*answered)(request);
    }
    for (const auto& [name, answered] : ofDocument) {
        if (wanted == QLatin1String(name)) return answered(m_document, request);
    }
    return failure("unknown request");
}

QCborMap CMainFrame::tellState(const QCborMap&) {
    QCborArray archives;
    for (const std::string& path : openPaths()) archives.append(QByteArray::fromStdString(path));
    // The geometry outside the maximized or full screen state, so the place reported is that of
    // the normal window.
    const QRect at = normalGeometry();
    // Only its progress is shown, or nothing at all: nobody is asked anything here.
    const QWidget* const dialog = QApplication::activeModalWidget();
    // An operation that has stopped at a question is not "working": its active modal dialog is not
    // the progress dialog, so the state falls through to "idle" or "busy".
    const bool isWorking = m_document.operation() && (!dialog || qobject_cast<const ProgressDialog*>(dialog));
    return {{"state", isWorking  ? "working"
                      : isIdle() ? "idle"
                                 : "busy"},
            {"archives", archives},
            {"place", QCborArray{at.x(), at.y(), at.width(), at.height()}}};
}

QCborMap CMainFrame::closeLater(const QCborMap&) {
    // Queued, so the answer is returned before the window starts to close.
    QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
    return answer(AtWork::isHandler() ? "refused" : "done");
}

QCborMap CMainFrame::giveTab(const QCborMap& request) {
    // A missing process number is read as 0.
    const bool isGiven = m_tabDrags->give(bytesOf(request, "archive"), request[QLatin1String("process")].toInteger());
    return answer(isGiven ? "done" : "refused");
}

// The archive is opened after the answer, because the other side waits for it.
QCborMap CMainFrame::takeArchive(const QCborMap& request) {
    // The refusals come before anything is copied, raised or queued, so a sender that is turned
    // away leaves no trace in this window. Their order decides which reason it hears.
    if (ComesFromOtherDisplay(request)) return answer("elsewhere");
    if (m_document.isClosing()) return failure("the window closes");
    if (SenderHasGivenUp(request)) return failure("too late");
    const QString mode = request[QLatin1String("mode")].toString();
    // A mode that is missing or unknown means a tab of its own.
    const OpenPlace place = mode == "tab" ? OpenPlace::Behind : mode == "here" ? OpenPlace::Here : OpenPlace::OwnTab;
    std::string archive = bytesOf(request, "archive");
    // A relative path would be resolved against the current folder of this process, which need not
    // be that of the sender. FTP addresses are exempt because they are not file paths.
    if (!fs::path(archive).is_absolute() && !IsFtpUrl(archive)) return failure("no full path");
    // What goes behind others came with them, and what does not fit gets a window of its own.
    const size_t cameBefore = place == OpenPlace::Behind ? m_document.tabs().size() : 0;
    // Opening in place needs no new tab and skips the check. With three tabs open, a request for
    // behind passes 3 and one for a tab of its own passes 0. Asked before the copy is made, so a
    // full window does not copy in vain.
    if (place != OpenPlace::Here && !hasRoomFor(archive, cameBefore)) return answer("full");
    // From here on the path may be that of our copy. The one the sender named is read from the
    // request again in openAtRest.
    archive = keptArchive(archive);
    if (archive.empty()) return failure("the archive cannot be copied");
    const bool closesMenu = QApplication::activePopupWidget();  // which the user is reading in this window
    // Raising the window would close an open menu, so it is left out then, as it is for a tab that
    // opens behind.
    if (place != OpenPlace::Behind && !closesMenu) BringToFront(*this, request[QLatin1String("token")].toByteArray());
    // Read before the opening is arranged, so the answer describes the state that the request met.
    const bool mustWait = AtWork::isAnybody();
    openAtRest(request, archive, place);
    return answer(mustWait ? "waiting" : "opened");
}

// Takes over the copies at once but leaves the opening for later, when the answer is out and the
// document is at rest. The handlers run after this function has returned, so they capture
// everything by value.
void CMainFrame::openAtRest(const QCborMap& request, const std::string& archive, OpenPlace place) {
    const std::string copies = bytesOf(request, "copies"), inside = bytesOf(request, "inside");
    const bool hasCopies = IsOpenedCopy(copies + "/") && AdoptOpenedFolder(copies);  // before the other side lets go
    const std::string given = archiveOfPart(bytesOf(request, "archive"));
    // Marks the archive as on its way, under the name that all its volumes share. If three volumes
    // arrive before the first is opened, the first handler erases the mark and opens; the other
    // two find nothing to erase and know that it was tried.
    m_arriving.insert(given);
    const auto open = [this, given, archive, place, inside, copies, hasCopies] {
        // Who has refused the password, or seen what is wrong, is not asked again for each further volume.
        const bool isTried = m_arriving.erase(given) == 0;
        // If the first attempt left a tab, going on is right, since it is only found again. An
        // archive that is itself the shared name is opened in any case.
        if (isTried && archive != given && !m_document.findTab(given)) return;
        // Has to be asked before opening, because afterwards a new tab and an old one look the
        // same.
        const bool wasOpen = m_document.findTab(archive);
        openArchive(archive, ArcName{inside}, place);
        if (!hasCopies) return;
        // The adopted folder needs an owner: a tab takes it over, and if opening has left none,
        // the folder is closed.
        TabData* const tab = m_document.findTab(archive);
        if (tab && !wasOpen) tab->workFolder.clear();  // of the archive when it was closed here before
        if (tab)
            TakeOverCopies(m_document, *tab, copies);
        else
            CloseOpenedFolder(copies);
    };
    // The other side has been told that it is taken.
    const auto openElsewhere = [archive, inside, copies, hasCopies] {
        std::error_code trouble;
        // The new program is told only the archive and the entry inside it, so the adopted copies
        // cannot go along and are let go here.
        if (hasCopies) CloseOpenedFolder(copies);
        std::vector<std::string> call = {GetProgramFolder() / "kavoro", archive};
        if (!inside.empty()) call = {call.front(), "/select", archive, inside};
        if (!StartProgram(call, {}, trouble)) ShowSystemErrorBox(trouble, ToQString(archive));
    };
    // The first delay lets the answer go out, the second waits for the document. openElsewhere is
    // the way out that whenAtRest is given besides opening.
    QMetaObject::invokeMethod(
        this, [this, open, openElsewhere] { m_document.whenAtRest(open, openElsewhere); }, Qt::QueuedConnection);
}
