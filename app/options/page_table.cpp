#include "app/options/page_table.h"

#include "app/core/show_options.h"
#include "app/options/folder_pages.h"
#include "common/look/text.h"

using namespace OptionsPage;

std::vector<OptionsGroupRow> OptionsGroups() {
    return {
        {Colours | Tabs | Window | Themes, Tr(Str::GroupWindow), "window"},
        {DefaultFolders | WorkFolders, Tr(Str::FolderPaneCaption), "folder"},
        {Editor | Setup | FileManager | Scanner | DiscWriter, Tr(Str::GroupApplications), "system-run"},
        {Extraction, Tr(Str::GroupExtractionOptions), "archive-extract"},
        {Compression | Exclusion | Office, Tr(Str::GroupCompressionOptions), "archive-insert"},
        {Shell | Associations, "シェルエクステンション", "application-menu"},
        {Update | Proxy | UpdateDetails, "自動アップデート", "download"},
        {FtpHosts, "FTP 接続", "network-connect"},
        {Signing, Tr(Str::GroupDigitalSignature), "document-sign"},
        {Custom, "カスタム", "edit-select"},
        {General, "全般", "configure"},
    };
}

std::vector<OptionsPageRow> OptionsPages() {
    return {
        // The window

        // Folders
        {DefaultFolders, Tr(Str::PageDefaultFolders), "OPT_FOLDER_DEF.htm", MakeDefaultFoldersPage},
        {WorkFolders, Tr(Str::PageWorkAndBackupFolders), "OPT_FOLDER_TMP.htm", MakeWorkFoldersPage},

        // Other programs

        // Extraction and compression

        // The file manager

        // Updates

        // FTP

        // Signing

        // The rest
    };
}
