#include "app/options/page_table.h"

#include "app/core/show_options.h"
#include "app/options/compression_pages.h"
#include "app/options/extraction_page.h"
#include "app/options/folder_pages.h"
#include "app/options/general_pages.h"
#include "app/options/program_pages.h"
#include "app/options/shell_pages.h"
#include "app/options/themes_page.h"
#include "app/options/update_pages.h"
#include "app/options/window_pages.h"
#include "app/security/signing_fields.h"
#include "app/sites/host_page.h"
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
        {Colours, Tr(Str::PageColoursFontsStyle), "OPT_WND_COL.htm", MakeColoursPage},
        {Tabs, Tr(Str::PageTabWindow), "OPT_WND_TAB.htm", MakeTabsPage},
        {Window, Tr(Str::PageWindowGeneral), "OPT_WND_WHOLE.htm", MakeWindowPage},
        {Themes, Tr(Str::PageTheme), "OPT_WND_THEME.htm", MakeThemesPage},

        // Folders
        {DefaultFolders, Tr(Str::PageDefaultFolders), "OPT_FOLDER_DEF.htm", MakeDefaultFoldersPage},
        {WorkFolders, Tr(Str::PageWorkAndBackupFolders), "OPT_FOLDER_TMP.htm", MakeWorkFoldersPage},

        // Other programs
        {Editor, Tr(Str::PageEditorViewer), "OPT_APP_EDIT.htm", MakeEditorPage},
        {Setup, Tr(Str::PageRunSetup), "OPT_APP_SETUP.htm", MakeSetupPage},
        {FileManager, Tr(Str::PageOpenFolders), "OPT_APP_FILER.htm", MakeFileManagerPage},
        {Scanner, Tr(Str::PageVirusChecker), "OPT_APP_VIRUS.htm", MakeScannerPage},
        {DiscWriter, Tr(Str::PageDiscImageWriting), "OPT_APP_DVD_WRITTING.htm", MakeDiscWriterPage},

        // Extraction and compression
        {Extraction, Tr(Str::PageBasicSettings), "OPT_EXT_BASE.htm", MakeExtractionPage},
        {Compression, Tr(Str::PageBasicSettings), "OPT_CMP_BASE.htm", MakeCompressionPage},
        {Exclusion, Tr(Str::PageExclusionFilter), "OPT_CMP_FILTER.htm", MakeExclusionPage},
        {Office, Tr(Str::PageOfficeCompression), "OPT_CMP_OFFICE.htm", MakeOfficePage},

        // The file manager
        {Shell, Tr(Str::PageBasicSettings), "OPT_SHEXT_BASE.htm", MakeShellPage},
        {Associations, "関連付け設定", "OPT_SHEXT_ASSOCIATE.htm", MakeAssociationsPage},

        // Updates
        {Update, "基本設定", "OPT_AUTOUP_BASE.htm", MakeUpdatePage},
        {Proxy, "プロキシ設定", "OPT_AUTOUP_PROXY.htm", MakeProxyPage},
        {UpdateDetails, "高度な設定", "OPT_AUTOUP_HIGHTLV_DLL.htm", MakeUpdateDetailsPage},

        // FTP
        {FtpHosts, "ホストの設定", "OPT_FTP_HOST.htm", MakeFtpHostPage},

        // Signing
        {Signing, Tr(Str::PageBasicSettings), "OPT_SIGNCODE_CFG.htm", MakeCodeSignPage},

        // The rest
        {Custom, Tr(Str::PageBasicSettings), "OPT_CUSTOM_BASE.htm", MakeCustomPage},
        {General, "設定", "OPT_WHOLE_BASE.htm", MakeGeneralPage},
    };
}
