#pragma once

#include "common/look/work_dialog.h"

// What happens to a finished download. The numbers are those of the setting Freshkit/AutoInstall.
enum class AfterDownloadMode { SaveOnly = 0, Install = 1, InstallAndSave = 2 };

// Dialog 101: the progress of a download, and what is to happen afterwards, which the user may change meanwhile.
class DownloadDialog : public WorkDialog {
public:
    // Without `mayInstall` saving is the only choice.
    DownloadDialog(QWidget* owner, AfterDownloadMode mode, bool mayInstall = true);

    AfterDownloadMode mode() const { return m_chosen; }

    void showItem(const std::string& name, uint64_t size, int number, int count);  // size 0: not known
    void setReceived(uint64_t bytes);                                              // from any thread

private:
    void showNews() override;
    QWidget* makeChoices(bool mayInstall);

    AfterDownloadMode m_chosen;
    uint64_t m_received = 0, m_expected = 0;
    StatusLine *m_nameLine, *m_sizeLine;
    QProgressBar* m_bar;
};
