/*
 * Makes recompressed copies of the named documents in one folder, which comes from "/to:", from
 * the first document or from the dialog. The documents are worked through one after another with a
 * shared operation, and the copies made decide the final message and the exit code.
 */
#include <QApplication>
#include <filesystem>

#include "app/archiver/operation.h"
#include "app/core/desktop.h"
#include "app/document/work_archives.h"
#include "app/operations/batch.h"
#include "app/operations/recompress_office.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "app/tools/office/office_dialog.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/tell_at_end.h"

int RecompressOffice(CFromExt& job) {
    const std::optional<std::string> given = job.value("/to:");
    if (given && given->empty()) {
        RefuseRequest("/to", "フォルダを指定してください。");
        return exitWrongCall;
    }
    // Needs at least one name; the first document suggests the folder for all of them.
    const std::filesystem::path first = FullPath(job.names.front());
    std::string folder =
        given ? FullPath(*given).native() : FindablePlace(first.parent_path(), first, {"Folders", "SaveDir"});
    bool opensFolder = false;
    if (HasDisplay()) {
        const Shown<CJPegConfirmComp> dialog(nullptr, folder);
        if (!dialog.ask(0)) return exitFailed;
        folder = dialog->folder();
        opensFolder = dialog->opensFolder();
    }
    std::error_code trouble;
    ArcOperation operation;
    std::vector<std::string> made;
    TellAtEnd([&] {
        for (const std::string& name : job.names) {
            if (!GoesOnWithRemaining(nullptr, operation)) break;
            const std::string document = FullPath(name);
            // The icon's place must be set before the copy exists, so it goes along as a callback
            // that gets the copy's path.
            const std::string copy = RecompressDocument(nullptr, document, folder, operation,
                                                        [&](const std::string& path) { job.placeIcon(path); });
            // No copy was made: the loop goes on with the next document, but the count at the end
            // falls short.
            if (copy.empty()) continue;
            made.push_back(copy);
            TellRequest(copy + ": " + std::to_string(std::filesystem::file_size(document, trouble)) + " → " +
                        std::to_string(std::filesystem::file_size(copy, trouble)) + " バイト");
            if (HasDisplay()) QApplication::beep();
        }
    });
    if (!made.empty() && HasDisplay()) {
        if (opensFolder) OpenFolderWindow(made.size() == 1 ? made.front() : folder);
        AppMessageBox(Tr(Str::OfficeFilesOptimisedCount, made.size()), Box::Information);
    }
    // Two copies of three documents are a failure, also when the user stopped after the second.
    return made.size() == job.names.size() ? exitDone : exitFailed;
}
