/*
 * Uploads named files and folders to a site that the user picks in the connection dialog. The
 * names are checked before the site is asked for, and the first one missing ends the request with
 * nothing sent. At least one name is needed.
 */
#include "app/shellops/upload_request.h"

#include <algorithm>

#include "app/operations/may_lack_edits.h"
#include "app/operations/site_operations.h"
#include "app/shellops/job.h"
#include "app/shellops/reports.h"
#include "app/sites/connect_dialog.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

int UploadFromShell(const std::vector<std::string>& names) {
    if (!HasDisplay()) return FailWithoutDisplay("-u");
    std::vector<std::string> files;
    for (const std::string& name : names) {
        files.push_back(FullPath(name));
        if (IsThere(files.back())) continue;
        AppMessageBox(Tr(Str::NamedItemNotFound, name), Box::Warning);
        return exitFailed;
    }
    // Appending "" makes the path end with "/", so that "/w/ab" does not count as lying in "/w/a".
    // With "/w/" and "/w/x/1.txt", the base is "/w/" and only the second is uploaded.
    std::string base = std::filesystem::path(files.front()) / "";
    if (files.size() > 1 && names.front().ends_with('/') &&
        std::all_of(files.begin() + 1, files.end(), [&](const std::string& file) { return file.starts_with(base); }))
        files.erase(files.begin());
    else
        base.clear();
    if (!MayLackEdits(nullptr, files)) return exitFailed;
    const std::optional<SiteChoice> choice = ShowFtpConnectDialog(nullptr, {.upload = true});
    ArcOperation operation;
    return choice && StartFtpUpload(nullptr, choice->site, files, base, operation) ? exitDone : exitFailed;
}
