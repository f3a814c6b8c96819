#pragma once

#include <QMimeData>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "app/operations/transfer.h"
#include "common/archives/command.h"

struct TabData;

// The LaidFolder in which entries become files for other programs. It goes with its last owner. Once it is lent it
// stays with the tab's opened copies, since nobody tells when the others have copied everything, or whether one of them
// edits a file where it lies.
class TransferFolder {
public:
    TransferFolder(TabData& tab, std::error_code& reason);
    ~TransferFolder();
    TransferFolder(const TransferFolder&) = delete;
    TransferFolder& operator=(const TransferFolder&) = delete;

    const std::string path;
    std::string entries;             // which ones a drag takes out here
    std::vector<std::string> files;  // what could be taken out and is here
    bool isWhole = false;            // and that was everything
    bool isCutShort = false;         // another try may bring the rest
    bool isRetry = false;            // the drag just before this one was cut short
    bool isLent = false;             // another program got the files
    bool wasLent = false;            // in an earlier drag

    void judge(const ArcResult& result, bool isSite);  // sets isWhole and isCutShort
    bool lend();                                       // false: there are none
};

// For a drag that begins at `source`. The next drag of the same entries finds the files there, if they are still as
// they were made: after a question, or when the other program had stopped waiting for them, the user drags once more.
// Files that somebody took are not kept for it. A letter may hold their names, and a file manager would move them away.
// What was cut short is not kept either, so that the next drag fetches everything.
std::shared_ptr<TransferFolder> FolderForDrag(QObject& source, TabData& tab, const std::vector<ArcName>& entries,
                                              std::error_code& reason);
enum class Outcome { Interrupted, Refused };
void KeepForNextDrag(QObject& source, const std::shared_ptr<TransferFolder>& folder, Outcome outcome);

// Entries on the clipboard or under the mouse. Windows of this program take the Transfer; others see the files, whose
// names are put together when somebody asks for them: there may be a million.
class TransferData : public QMimeData {
    Q_OBJECT

public:
    TransferData(Transfer transfer, std::vector<std::string> files, std::shared_ptr<const TransferFolder> folder);

    const Transfer& transfer() const { return m_transfer; }
    const std::string& folder() const { return m_folder->path; }
    void setMove(bool move) { m_transfer.move = move; }  // a drag knows it at its end
    void setFiles(std::vector<std::string> files);       // what other programs see
    // The entries are gone: from now on our windows get the files, too. Those from an encrypted archive would lie
    // readable in the next one, so there the user is told what is gone.
    void leaveFiles() const;
    void follow(const std::string& archive, bool isConverted) const;  // the entries are in that one now
    // Where nothing tells when the mouse is released, the files are made when somebody first asks for them.
    void makeWhenRead(std::function<void()> make) { m_make = std::move(make); }
    // The last one who asked got names of files that were still being made.
    bool hasPromised() const { return m_hasPromised; }

    QStringList formats() const override;
    bool hasFormat(const QString& type) const override;

signals:
    void isAsked(const QString& format) const;

protected:
    QVariant retrieveData(const QString& type, QMetaType preferred) const override;

private:
    mutable Transfer m_transfer;  // the clipboard gives its content back as const
    std::vector<std::string> m_files;
    const std::shared_ptr<const TransferFolder> m_folder;
    mutable std::function<void()> m_make;
    mutable bool m_isMaking = false, m_hasPromised = false;
};

// A tab under the mouse carries the number of its process in this format, followed by the archive's path, beside its
// file, which may be a copy.
constexpr auto tabFormat = "application/x-kavoro-tab";

// What was dropped or lies on the clipboard: entries of ours or files of the disk. Neither: nothing for an archive.
Transfer ReadTransfer(const QMimeData& data);
bool HoldsTransfer(const QMimeData* data);
bool AreOfTransfer(const QStringList& formats);

// The files that can be pasted now. Nothing: the desktop doesn't tell, as Wayland's don't where no window has the
// focus.
std::optional<std::vector<std::string>> FilesOnClipboard();
