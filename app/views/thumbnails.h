#pragma once

#include <QCache>
#include <QObject>
#include <QPixmap>
#include <QThreadPool>
#include <memory>
#include <optional>
#include <unordered_set>
#include <vector>

#include "app/archiver/entries.h"
#include "common/archives/probe.h"

struct ThumbnailBatch;

// Small pictures of an archive's entries, made on a worker while the list shows their icons. The newest wishes come
// first, a few at a time; what cannot be read is not tried again. Pictures stay as long as the listing that they belong
// to, also while another one is shown. The password of encrypted pictures is asked for once for each listing.
class Thumbnails : public QObject {
    Q_OBJECT

public:
    explicit Thumbnails(QObject* parent = nullptr);
    ~Thumbnails() override;

    void setArchive(const ArcFile& archive, std::shared_ptr<const ArcEntryMap> entries);
    void setSize(int pixels);         // forgets all pictures
    void stop();                      // the view shows something else: running work ends soon, finished pictures stay
    bool abort();                     // no more of them until the archive is listed again; false: none was being made
    QPixmap picture(uint32_t entry);  // null: there is none, or it is on its way

signals:
    void made();                              // pictures have arrived
    void statusChanged(const QString& text);  // empty: there is nothing to tell any more

private:
    // What is known about the pictures of one listing.
    struct Shelf {
        std::weak_ptr<const ArcEntryMap> entries;
        uint32_t number = 0;
        std::unordered_set<uint32_t> failed = {};
        std::optional<std::string> password = {};
        bool wasWrong = false;  // the last password that the user typed
        bool isLocked = false;  // the user gives none
        bool isAborted = false;
    };

    uint64_t keyOf(uint32_t entry) const { return uint64_t{m_shelf->number} << 32 | entry; }
    bool isEncrypted(uint32_t entry) const { return (*m_entries)[entry].encryption != EncryptState::None; }
    bool isWorthIt(uint32_t entry) const;
    void dropOldShelves();
    void askPassword();
    void startBatch();
    void take(const ThumbnailBatch& batch);
    void setWorking(bool isWorking);

    ArcFile m_archive;
    std::shared_ptr<const ArcEntryMap> m_entries;
    std::vector<std::shared_ptr<Shelf>> m_shelves;
    std::shared_ptr<Shelf> m_shelf;  // of m_entries
    uint32_t m_lastNumber = 0;
    int m_size = 96;
    QCache<uint64_t, QPixmap> m_pictures;
    std::vector<uint32_t> m_wanted;  // the newest last
    std::shared_ptr<ThumbnailBatch> m_running;
    bool m_starting = false, m_isAsking = false, m_isWorking = false;
    QThreadPool m_pool;  // last: its end waits for the worker
};
