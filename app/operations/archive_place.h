#pragma once

#include <QString>
#include <atomic>
#include <filesystem>
#include <optional>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "app/archiver/operation.h"
#include "app/dialogs/compress_plan.h"
#include "common/files/change_lock.h"
#include "common/files/file_stamp.h"
#include "common/files/nearby_folder.h"

class QWidget;

// The place of a new archive, in which an older one may lie that the user wants to replace.
class ArchivePlace {
public:
    ArchivePlace(QWidget* owner, const CompressPlan& plan, ArcOperation& running);

    bool isForSet() const { return m_isSet; }       // of volumes
    bool holdsOlder() const { return m_replaces; }  // which goes when the new archive is whole
    // The older one's files, as they were when the user allowed it.
    const std::vector<std::pair<std::string, FileStamp>>& older() const { return m_replaced; }

    // Takes a place in which the archive can grow. With it comes the name: another run that wants the same one for a
    // new archive takes the next.
    std::string take(std::optional<NearbyFolder>& privately, std::error_code& trouble) const;
    // Brings the archive there. `place` becomes the one that it has got. What the new archive did not know of stays: an
    // incomplete one replaces nothing, nor does any replace an archive that was changed while it was made.
    bool moveInto(const std::string& made, bool isWhole, std::string& place, std::error_code& trouble);
    // After that, for the user: where the new archive lies in place of the old one's, or why that one has no backup.
    const QString& untold() const { return m_untold; }

private:
    bool takeTurn(ChangeLock& lock, const std::string& place) const;
    bool isOldUnchanged() const;
    void tellOtherPlace(const std::string& wanted, const std::string& place, bool isWhole);
    bool moveSet(std::string made, bool isOldUnchanged, std::string& place, std::error_code& trouble);
    std::filesystem::path makeFolderBeside(const std::filesystem::path& place, std::error_code& trouble) const;

    QWidget* m_owner;
    const CompressPlan& m_plan;
    ArcOperation& m_running;
    const bool m_isSet;
    bool m_replaces = false;
    std::vector<std::pair<std::string, FileStamp>> m_replaced;
    QString m_untold;
};

// As before every other change: the archive is about to be replaced by another one. Without a backup that goes on, and
// the user is told afterwards why there is none.
QString BackUpVisibly(QWidget* owner, const std::string& old);

// Puts what was made for that archive on the disk. A stick may take minutes: who sees nothing takes the archive for
// finished.
bool FlushVisibly(QWidget* owner, const std::string& archive, const std::string& made, std::error_code& trouble,
                  std::atomic<bool>* stop = nullptr);
