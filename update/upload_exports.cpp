// What freshkit.so does on FTP sites.

#include <QApplication>

#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "ftp/client/site_request.h"
#include "ftp/client/transfer.h"
#include "ftp/commands/commands.h"
#include "ftp/dialogs/window_user.h"
#include "update/upload/folder_browser.h"

namespace {

// Runs on the worker. The login is completed before the visit connects, so a user who cancels
// there causes no connection.
void upload(const ArcCommand& command, FtpSite& there, SiteUser& user, ArcResult& result) {
    if (!CompleteLogin(there.login, user)) {
        result.code = ArcCancelled;
        return;
    }
    Site site;
    const SiteVisit visit(site, there, user);
    if (visit.error) return NoteSiteFailure(result, visit.error);
    UploadItems(site, command, result);
}

// The paths lose their base folder. Without one, that of the first path is taken.
void takeSources(const std::vector<std::string>& paths, ArcCommand& command) {
    // With no base, "/a/b/c.txt" sets it to "/a/b" and gives the name "c.txt"; "/a/b/d/e" then
    // gives "d/e". A relative path is joined to the base known by then, and an absolute one
    // replaces it in the join. Both sides get the same conversions because lexically_relative
    // compares text alone.
    for (const std::string& given : paths) {
        const std::filesystem::path path = RemotePath(FullPath(std::filesystem::path(command.baseFolder) / given));
        if (command.baseFolder.empty()) command.baseFolder = path.parent_path();
        const std::filesystem::path relative = path.lexically_relative(RemotePath(FullPath(command.baseFolder)));
        command.names.push_back({relative});
    }
}

void tell(const std::string& text, int flags, void* owner) {
    AppMessageBox(ToQString(text), flags, static_cast<QWidget*>(owner), {.caption = "Upload"});
}

}  // namespace

// Gives 1 only for ArcDone. Exceptions end here as 0, so that none reaches the caller.
int FtpUpload(void* owner, FtpSiteRequest* request) try {
    if (!request || !request->uploads) return 0;
    // Done before anything can fail, so an early return leaves no old log behind.
    CopyToCaller({}, request->log, request->logSize);
    if (request->remoteFolder)
        CopyToCaller(RemotePath(request->remoteFolder), request->remoteFolder, FtpSiteRequest::FolderRoom);
    const std::string source = request->uploads;
    // The base folder starts right after the null that ends `uploads`, so a caller must supply
    // that second string even when it is empty. The output folder is read after its conversion
    // above.
    ArcCommand command{.letter = 'a',
                       .baseFolder = request->uploads + source.size() + 1,
                       .outputFolder = request->remoteFolder ? request->remoteFolder : "",
                       .overwrite = StoredUploadRule()};
    const auto paths = request->uploadsAreListed ? ReadNameLines(source) : std::vector{source};
    if (!paths) {
        tell(FormatText(Str::NamedFileCannotBeOpened, source), Box::Error, owner);
        return 0;
    }
    takeSources(*paths, command);
    request->owner = owner;
    // This code stays when the list held no names: the worker is skipped, and the user gets the
    // failure box.
    ArcResult result{.code = ArcNothingToDo};
    if (!command.names.empty()) {
        RequestedSite site(*request);
        WindowUser user(static_cast<QWidget*>(owner), WindowUser::Upload, site.login.host);
        RunOnWorker([&] { upload(command, site, user, result); }, user.stopFlag());
    }
    const int code = result.code;
    // A size of 0 is kept at 0, since subtracting from it would not give a valid room.
    CopyToCaller(result.log, request->log, request->logSize ? request->logSize - 1 : 0);
    if (code == ArcCancelled)
        tell(GetText(Str::UploadStopped), Box::Warning, owner);
    else if (code != ArcDone)
        tell(result.failures.empty() ? GetText(Str::UploadFailed) : FtpFailureText('a', result), Box::Error, owner);
    else if (!result.failures.empty())
        tell(FtpFailureText('a', result), Box::Information, owner);
    else if (HasDisplay())
        QApplication::beep();
    return code == ArcDone;
} catch (const std::exception&) {
    return 0;
}

// `folder` changes only when the user has chosen. Cancelling the login or the browser, or having
// no display, gives false and leaves it alone.
bool ChooseSiteFolder(FtpSite* there, std::string* folder) try {
    if (!there || !folder || !HasDisplay()) return false;
    WindowUser user(static_cast<QWidget*>(there->owner), WindowUser::Brief, {});
    if (!CompleteLogin(there->login, user)) return false;
    std::optional<std::string> chosen = BrowseRemoteFolders(*there, RemotePath(*folder));
    if (chosen) *folder = std::move(*chosen);
    return chosen.has_value();
} catch (const std::exception&) {
    return false;
}

int FtpDirDialog(void* owner, FtpSiteRequest* request) try {
    if (!request || !request->remoteFolder) return FtpNoFolderChosen;
    RequestedSite site(*request);
    // ChooseSiteFolder takes the parent of its windows from here.
    site.owner = owner;
    std::string folder = request->remoteFolder;
    // A path needs room for its null too. One that is too long is refused instead of cut, because
    // a cut path would name another folder.
    if (!ChooseSiteFolder(&site, &folder) || folder.size() >= FtpSiteRequest::FolderRoom) return FtpNoFolderChosen;
    CopyToCaller(folder, request->remoteFolder, FtpSiteRequest::FolderRoom);
    return FtpFolderChosen;
} catch (const std::exception&) {
    return FtpNoFolderChosen;
}
