#pragma once

#include <QString>
#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <system_error>
#include <vector>

#include "common/files/move_file.h"

class QWidget;
enum class ProgressKind;

// Progress of a long job, shown after half a second. All but the making and the end may be called from the worker.
class CMyAnimate {
public:
    explicit CMyAnimate(QWidget* owner, ProgressKind texts = {});
    ~CMyAnimate();
    CMyAnimate(const CMyAnimate&) = delete;
    CMyAnimate& operator=(const CMyAnimate&) = delete;

    void setTotal(uint64_t bytes);
    void setDone(uint64_t bytes);
    void setText(const std::string& path);
    // What is being done, in place of the words of its kind.
    void setStatus(const std::string& text, bool mayCancel = true);
    void setCounts(uint64_t number, uint64_t count);  // "[ 2 / 5 ]"
    void leaveWindowFree();                           // at the beginning: its owner can be used meanwhile
    void keepUnseen();                                // at the beginning: until the end of the session waits for it
    std::atomic<bool>& cancelFlag();                  // set by the user, or by whoever wants the job to stop
    bool cancelled() { return cancelFlag(); }

private:
    struct State;
    std::unique_ptr<State> m_state;
};

enum class FileJob { Copy, Move, Trash, Delete };
struct FileJobOptions {
    enum Existing { Ask, All, None, Newer };
    QString title;
    Existing existing = Ask;
    bool flat = false;         // only the files, without their folders
    bool noQuestions = false;  // what would need one fails
    // To files: a copied link would be the same file under another name, or lead nowhere, and one that is in the way
    // keeps being a link to the new contents.
    bool followLinks = false;
    CopyRights rights = CopyRights::OfSource;
    // What goes for good may have changed while the user was asked about that, or while others went. False: it stays.
    // Asked for each item, and then for everything in a folder.
    std::function<bool(const std::string& path)> mayStillGo = {};
    bool guardsTrash = false;  // it is also asked about what goes to the trash: thousands of files take seconds there
};
struct FileJobResult {
    struct Failure {
        std::string path;
        std::error_code reason;
    };
    bool done = false, cancelled = false;
    bool isWhole = false;  // also nothing gave way to a file that was there
    std::vector<Failure> failures;
};

// Files and folders on disk, on a worker while the window lives. A single source with a file's name as target is copied
// under that name; folders are merged; a source goes only when its copy is complete; links stay links. What cannot go
// to the trash is deleted only after a question. Anything failed means the job failed.
FileJobResult CopyFileWithProgress(QWidget* owner, const std::vector<std::string>& sources, const std::string& target,
                                   FileJob job, const FileJobOptions& options = {});

// A new private file that holds both, one behind the other. Empty, and the reason, when that failed.
std::string CopyToTempFile(const std::string& first, const std::string& second, std::error_code& reason);
