#pragma once

#include <filesystem>

#include "common/modules/download.h"
#include "update/dialogs/download_dialog.h"

// What happens to one download once its size and signature were found to fit. Every failure is told over the dialog.
class CInstall {
public:
    enum Outcome { Done, Refused, Failed };  // Failed: the file is sound, and the user was told where it stays

    struct Wish {
        bool libraryMode;
        const OfferedPackage* offer;  // null: whatever the package is
    };

    CInstall(DownloadDialog& dialog, std::filesystem::path file, const Wish& wish);
    Outcome Run();  // as the dialog's mode says

private:
    Outcome InstallPackage();
    Outcome SaveToFolder();
    std::filesystem::path askSavePath(const std::filesystem::path& proposed);
    void offerReadme(const std::string& library);
    int tell(const QString& text, int flags, const char* caption);

    DownloadDialog& m_dialog;
    const std::filesystem::path m_file;
    const Wish m_wish;
    const bool m_isProgram;  // judged by its name, which only chooses the folder to save it in
};
