#pragma once

#include <QPointer>
#include <QWidget>
#include <atomic>

#include "ftp/client/site_user.h"

class TransferDialog;

// The user in front of the windows: questions come as dialogs, and long work has a progress dialog. May live on any
// thread. A caller's host is told what goes on and may cancel; its work shows the dialog only when it takes a while.
// Without windows every question gets its harmless answer, or goes to the host.
class WindowUser : public SiteUser {
public:
    enum Job { Brief, Download, Delete, Compare, Upload };  // Brief: without a progress dialog

    WindowUser(QWidget* owner, Job job, const std::string& site, const ZelborHost* host = nullptr);
    ~WindowUser() override;
    WindowUser(const WindowUser&) = delete;
    WindowUser& operator=(const WindowUser&) = delete;

    bool cancelled() override;
    void status(const std::string& text) override;
    void progress(const SiteProgress& now) override;
    bool askLogin(std::string& user, std::string& password, const std::string& why) override;
    bool confirm(const std::string& question) override;
    ZelborAnswer askOverwrite(const ZelborItem& there, const ZelborItem& coming) override;

    std::atomic<bool>* stopFlag() { return &m_stop; }  // for RunOnWorker

private:
    QWidget* front() const;

    QPointer<QWidget> m_owner;
    const Job m_job;
    const ZelborHost* m_host;
    TransferDialog* m_dialog = nullptr;
    std::atomic<bool> m_stop = false;
    uint64_t m_done = 0;
    std::string m_status;
};
