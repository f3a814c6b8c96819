/*
 * Lets the receiver of a drag name the folder over D-Bus, then brings the files there. The
 * constructor puts the bus name and object path into the drag's data, and a request for the path
 * counts as acceptance. After the drag place() waits for the answer, and BringToPlace() moves,
 * copies or hands the files to KDE's client.
 */
#include "app/operations/told_folder.h"

#include <QDBusConnection>
#include <chrono>
#include <filesystem>

#include "app/archiver/messages.h"
#include "app/core/file_jobs.h"
#include "app/operations/transfer_data.h"
#include "common/look/message_box.h"
#include "common/look/session_bus.h"
#include "common/look/text.h"
#include "common/look/worker.h"
#include "common/process/process.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace {
constexpr auto serviceFormat = "application/x-kde-ark-dndextract-service";
constexpr auto pathFormat = "application/x-kde-ark-dndextract-path";
constexpr auto path = "/com/kavoro/Drag";
}  // namespace

ToldFolder::ToldFolder(TransferData& data) {
    // Without a bus or a registered object nothing is offered, m_isAccepted stays false and
    // place() returns empty without waiting.
    if (!HasSessionBus()) return;
    QDBusConnection bus = QDBusConnection::sessionBus();
    if (!bus.registerObject(path, this, QDBusConnection::ExportScriptableSlots)) return;
    data.setData(serviceFormat, bus.baseService().toUtf8());
    data.setData(pathFormat, path);
    connect(&data, &TransferData::isAsked, this,
            [this](const QString& format) { m_isAccepted |= format == pathFormat; });
}

QString ToldFolder::place() {
    constexpr std::chrono::seconds longest(5);
    // The call reaches the slot through this thread's events, so the blocking wait has to be on
    // another thread. After five seconds without a call the place stays empty.
    if (m_isAccepted && m_place.isEmpty()) RunOnWorker([&] { return m_told.try_acquire_for(longest); });
    return m_place;
}

void ToldFolder::extractSelectedFilesTo(const QString& place) {
    // The first place counts. A second release() could take the binary semaphore above its maximum
    // of one.
    if (!m_place.isEmpty()) return;
    m_place = place;
    m_told.release();
}

void BringToPlace(QWidget* owner, const QString& place, TransferFolder& made) {
    if (made.files.empty()) return;
    if (place.startsWith('/')) {
        // Files lent in an earlier drag may still be in use, so they stay where they are.
        const FileJob job = made.wasLent ? FileJob::Copy : FileJob::Move;
        // "/home/u" and "/home/u/" both become "/home/u/", so that names can be put right after
        // it.
        const std::string target = std::filesystem::path(FromQString(place) + "/").lexically_normal();
        const FileJobResult result = CopyFileWithProgress(owner, made.files, target, job);
        std::vector<ArcFailure> failures;
        // With made.path "/tmp/x" and target "/home/u/", "/tmp/x/a" is told as "/home/u/a": the 1
        // takes away the slash that target already has.
        for (auto [path, reason] : result.failures) {
            // The user knows the place of the drop, not the folder of the copies.
            if (IsWithin(path, made.path)) path.replace(0, made.path.size() + 1, target);
            failures.push_back({path, SystemErrorText(reason)});
        }
        if (!failures.empty()) AppMessageBox(ToQString(FailuresToTell(failures)), Box::Error, owner);
        made.isLent = made.wasLent;
        return;
    }
    // The trash, or a folder on a server that only KDE reaches.
    std::vector<std::string> command = {"kioclient5", "copy"};
    command.insert(command.end(), made.files.begin(), made.files.end());
    command.push_back(FromQString(place));
    std::error_code trouble;
    if (!StartProgram(command, {}, trouble)) ShowSystemErrorBox(trouble, place, owner);
}
