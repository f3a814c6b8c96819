/*
 * Builds the table from which the options dialog makes its tree: groups with an icon, and in each
 * the pages with their bit, label, help topic and maker. It holds data only, and no page is
 * created here, because each row carries a pointer to the function that makes the page once it is
 * shown. The bit is what identifies a page, in the mask, as the start page and among the stored
 * pages, so it may stand in one row only.
 */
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

// Rows may not be moved freely, since their order decides which page is stored first and which are
// left out after a refusal. Update stands before General, for example, and both deal with
// CheckLatestVersion. The labels are fetched again at each call and cannot serve as keys: several
// groups have a page with the same PageBasicSettings text. A new row needs a help file of the
// given name, which the tests look for.
std::vector<OptionsGroupRow> OptionsGroups() {
    return {
        {Tr(Str::GroupWindow),
         "window",
         {
             {Colours, Tr(Str::PageColoursFontsStyle), "OPT_WND_COL.htm", MakeColoursPage},
             {Tabs, Tr(Str::PageTabWindow), "OPT_WND_TAB.htm", MakeTabsPage},
             {Window, Tr(Str::PageWindowGeneral), "OPT_WND_WHOLE.htm", MakeWindowPage},
             {Themes, Tr(Str::PageTheme), "OPT_WND_THEME.htm", MakeThemesPage},
         }},
        {Tr(Str::FolderPaneCaption),
         "folder",
         {
             {DefaultFolders, Tr(Str::PageDefaultFolders), "OPT_FOLDER_DEF.htm", MakeDefaultFoldersPage},
             {WorkFolders, Tr(Str::PageWorkAndBackupFolders), "OPT_FOLDER_TMP.htm", MakeWorkFoldersPage},
         }},
        {Tr(Str::GroupApplications),
         "system-run",
         {
             {Editor, Tr(Str::PageEditorViewer), "OPT_APP_EDIT.htm", MakeEditorPage},
             {Setup, Tr(Str::PageRunSetup), "OPT_APP_SETUP.htm", MakeSetupPage},
             {FileManager, Tr(Str::PageOpenFolders), "OPT_APP_FILER.htm", MakeFileManagerPage},
             {Scanner, Tr(Str::PageVirusChecker), "OPT_APP_VIRUS.htm", MakeScannerPage},
             {DiscWriter, Tr(Str::PageDiscImageWriting), "OPT_APP_DVD_WRITTING.htm", MakeDiscWriterPage},
         }},
        {Tr(Str::GroupExtractionOptions),
         "archive-extract",
         {
             {Extraction, Tr(Str::PageBasicSettings), "OPT_EXT_BASE.htm", MakeExtractionPage},
         }},
        {Tr(Str::GroupCompressionOptions),
         "archive-insert",
         {
             {Compression, Tr(Str::PageBasicSettings), "OPT_CMP_BASE.htm", MakeCompressionPage},
             {Exclusion, Tr(Str::PageExclusionFilter), "OPT_CMP_FILTER.htm", MakeExclusionPage},
             {Office, Tr(Str::PageOfficeCompression), "OPT_CMP_OFFICE.htm", MakeOfficePage},
         }},
        {"シェルエクステンション",
         "application-menu",
         {
             {Shell, Tr(Str::PageBasicSettings), "OPT_SHEXT_BASE.htm", MakeShellPage},
             {Associations, "関連付け設定", "OPT_SHEXT_ASSOCIATE.htm", MakeAssociationsPage},
         }},
        {"自動アップデート",
         "download",
         {
             {Update, "基本設定", "OPT_AUTOUP_BASE.htm", MakeUpdatePage},
             {Proxy, "プロキシ設定", "OPT_AUTOUP_PROXY.htm", MakeProxyPage},
             {UpdateDetails, "高度な設定", "OPT_AUTOUP_HIGHTLV_DLL.htm", MakeUpdateDetailsPage},
         }},
        {"FTP 接続",
         "network-connect",
         {
             {FtpHosts, "ホストの設定", "OPT_FTP_HOST.htm", MakeFtpHostPage},
         }},
        {Tr(Str::GroupDigitalSignature),
         "document-sign",
         {
             {Signing, Tr(Str::PageBasicSettings), "OPT_SIGNCODE_CFG.htm", MakeCodeSignPage},
         }},
        {"カスタム",
         "edit-select",
         {
             {Custom, Tr(Str::PageBasicSettings), "OPT_CUSTOM_BASE.htm", MakeCustomPage},
         }},
        {"全般",
         "configure",
         {
             {General, "設定", "OPT_WHOLE_BASE.htm", MakeGeneralPage},
         }},
    };
}
