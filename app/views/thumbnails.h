#pragma once

#include <QCache>
#include <QObject>
#include <QPixmap>
#include <QThreadPool>
#include <memory>
#include <unordered_set>
#include <vector>

#include "app/archiver/entries.h"
#include "app/archiver/operation.h"
#include "common/archives/probe.h"

// Small pictures of an archive's entries, made on a worker while the list shows their icons. The newest wishes come
// first, a few at a time; what cannot be read is not tried again.
class Thumbnails : public QObject {
    Q_OBJECT

public:
    explicit Thumbnails(QObject* parent = nullptr);
    ~Thumbnails() override;

    void setArchive(const ArcFile& archive, std::shared_ptr<const ArcEntryMap> entries);  // forgets everything
    void setSize(int pixels);                                                             // forgets everything
    void stop();                      // the view shows something else: running work ends soon, finished pictures stay
    QPixmap picture(uint32_t entry);  // null: there is none, or it is on its way

signals:
    void made();  // pictures have arrived

private:
    struct Batch;
    void forget();
    void startBatch();
    void take(const Batch& batch);
    bool isWorthIt(uint32_t entry) const;

    ArcFile m_archive;
    std::shared_ptr<const ArcEntryMap> m_entries;
    int m_size = 96;
    QCache<uint32_t, QPixmap> m_pictures;
    std::unordered_set<uint32_t> m_failed;
    std::vector<uint32_t> m_wanted;  // the newest last
    std::shared_ptr<Batch> m_running;
    bool m_starting = false;
    QThreadPool m_pool;  // last: its end waits for the worker
};
