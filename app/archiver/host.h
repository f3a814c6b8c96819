#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "app/archiver/operation.h"
#include "common/archives/host.h"

class CMyAnimate;

// Stands between the engine's worker threads and the window: carries progress to the operation and questions to the
// user, and answers what is known already. One for each run of the engine; made and destroyed on the thread that waits.
class OperationHost {
public:
    // `tried` is the password that goes along with the command; it is not offered again. Messages name the archive
    // where no tab shows which one is meant.
    OperationHost(ArcOperation& operation, const std::optional<std::string>& tried, const std::string& archive = {});
    ~OperationHost();
    OperationHost(const OperationHost&) = delete;
    OperationHost& operator=(const OperationHost&) = delete;

    const ZelborHost* record() const { return &m_callbacks; }
    bool hasAskedPassword() const { return m_asked; }  // the command's own did not do
    void finish();  // what came last reaches the operation; the progress window closes
    // What the user says about names that tell no code page, or has said about the same ones before; 0: nothing.
    int namesCodePage = 0;
    // What the engine had to say on its way, without a question. It waits for the end, where a failure takes it along.
    const std::string& notice() const { return m_notice; }
    void showNotice() const;  // when there is no failure

private:
    struct Progress {
        ArcAmount total, done;
        std::string name, status, comment;
        bool mayCancel = true;
        char letter = 0;  // of the command, once it has started
    };
    static OperationHost& from(void* owner);
    template <typename Change>
    int update(Change change);  // from any thread; -1 when the user wants to stop
    void show();                // on the waiting thread: brings the progress to the operation
    void openDialog(char letter);

    std::vector<std::string> likelyPasswords(const std::string& archive) const;  // worth a try before the user is asked
    int password(const char* archive, const char* item, bool wrong, char* answer, size_t room);
    int overwrite(const ZelborItem& there, const ZelborItem& coming, char* newName, size_t room);
    int rename(const char* path, const char* why, char* newName, size_t room);
    int nextVolume(const char* wanted, char* path, size_t room);
    int codePage(const char* bytes, size_t length);
    int comment(const char* old, char* answer, size_t room);
    QString withArchive(const std::string& words) const;
    int message(int flags, const char* text, const char* help, const char* yes, const char* no);

    ArcOperation& m_operation;
    const std::string m_archive;  // its name, without the folder
    ZelborHost m_callbacks;
    std::mutex m_lock;  // guards the next two
    Progress m_progress;
    bool m_told = false;                  // show() is on its way
    std::unique_ptr<QObject> m_receiver;  // what is still on its way goes with it
    QPointer<QWidget> m_caller;           // the dialog that was open when the command began
    std::unique_ptr<CMyAnimate> m_dialog;
    bool m_finished = false;
    std::string m_notice, m_noticeHelp;
    std::set<std::string> m_triedPasswords;
    bool m_asked = false;
    bool m_askedOthers = false;  // the other running programs, for its password
    std::string m_typedPassword, m_likelyPassword;
    std::map<std::string, int> m_asksWithoutWindow;  // how often, for each item
    int m_itemsLeft = 0;                             // that no answer fitted, before one had fitted anything
    std::string m_acceptedPassword;                  // of these two: the rest of a batch tries it first
};
