/*
 * Hands out small pictures of archive entries and has missing ones made in the background. A call
 * of picture either finds one in the memory cache or notes a wish; startBatch turns the newest
 * wishes into a batch for the single worker thread, and take brings the results back to this
 * object's thread, tells the view and starts the next batch. What is known of a listing is kept in
 * its shelf, whose number is part of each cache key. Wishes, shelves and the cache are touched
 * only outside the worker.
 */
#include "app/views/thumbnails.h"

#include <QApplication>
#include <QPointer>
#include <QTimer>
#include <algorithm>
#include <filesystem>
#include <set>
#include <utility>

#include "app/security/arc_passwords.h"
#include "app/views/columns.h"
#include "app/views/thumbnail_batch.h"
#include "common/look/at_work.h"
#include "common/look/text.h"
#include "engine/dialogs/questions.h"

namespace {

constexpr size_t mostInBatch = 12, mostWanted = 400;
constexpr int64_t tooLarge = 0xFFFFFFFF;        // such files keep their icon
constexpr int64_t mostBytesInBatch = 64 << 20;  // a larger file is taken out alone
constexpr int cacheKilobytes = 128 << 10;

}  // namespace

Thumbnails::Thumbnails(QObject* parent) : QObject(parent), m_pictures(cacheKilobytes) {
    // One thread, so a batch that was cancelled ends before the next begins.
    m_pool.setMaxThreadCount(1);
    // An empty listing, so that m_entries and m_shelf are never null in the other methods.
    setArchive({}, std::make_shared<ArcEntryMap>());
}

Thumbnails::~Thumbnails() {
    blockSignals(true);  // the window that would hear of the stop is half gone
    stop();
}

void Thumbnails::setArchive(const ArcFile& archive, std::shared_ptr<const ArcEntryMap> entries) {
    if (m_entries == entries) return;
    stop();
    m_archive = archive;
    m_entries = std::move(entries);
    QTimer::singleShot(0, this, &Thumbnails::dropOldShelves);  // when the other views have let the old listing go
    // Shelves hold their listing weakly. One whose listing is gone yields null here and cannot be
    // mistaken for a new listing at the same address.
    const auto known = std::ranges::find(m_shelves, m_entries, [](const auto& shelf) { return shelf->entries.lock(); });
    m_shelf = known != m_shelves.end()
                  ? *known
                  : m_shelves.emplace_back(new Shelf{.entries = m_entries, .number = ++m_lastNumber});
}

void Thumbnails::dropOldShelves() {
    std::set<uint64_t> gone;
    std::erase_if(m_shelves,
                  [&](const auto& shelf) { return shelf->entries.expired() && gone.insert(shelf->number).second; });
    for (const uint64_t key : m_pictures.keys()) {
        // The upper half of a key is the shelf's number: entry 5 of shelf 3 has the key
        // 12884901893, and shifting that by 32 bits gives 3 again.
        if (gone.contains(key >> 32)) m_pictures.remove(key);
    }
}

void Thumbnails::setSize(int pixels) {
    if (m_size == pixels) return;
    m_size = pixels;
    stop();
    m_pictures.clear();
}

void Thumbnails::stop() {
    m_wanted.clear();
    // The worker shares ownership of the batch and may still be busy with it; take later sees that
    // it is no longer the running one and drops its pictures.
    if (m_running) m_running->operation.cancel = true;
    m_running.reset();
    setWorking(false);
}

bool Thumbnails::abort() {
    if (!m_isWorking) return false;
    stop();
    m_shelf->isAborted = true;
    // After stop, whose empty status text would otherwise wipe this one out.
    emit statusChanged(Tr(Str::ThumbnailsStopped));
    return true;
}

void Thumbnails::setWorking(bool isWorking) {
    if (std::exchange(m_isWorking, isWorking) != isWorking)
        emit statusChanged(isWorking ? Tr(Str::CreatingThumbnails) : QString());
}

// Asked when a wish is made and again when a batch starts, since the shelf may have been locked or
// aborted in between. The slash put before the path lets the search also find a leading "../", as
// in "../a.png".
bool Thumbnails::isWorthIt(uint32_t entry) const {
    const ArcEntry& facts = (*m_entries)[entry];
    if (m_shelf->isAborted || m_shelf->failed.contains(entry) || (m_shelf->isLocked && isEncrypted(entry)))
        return false;
    if (IsFolder(facts) || IsLink(facts) || facts.size >= tooLarge) return false;
    if (m_archive.type == ArchiveTypeCode::Ftp || m_archive.type == ArchiveTypeCode::Dgca) return false;
    // The engine takes such parts out of a path, so its picture would lie elsewhere.
    if (("/" + m_entries->path(entry)).find("/../") != std::string::npos) return false;
    return IsThumbnailKind(m_entries->name(entry));
}

QPixmap Thumbnails::picture(uint32_t entry) {
    if (const QPixmap* known = m_pictures.object(keyOf(entry))) return *known;
    if (!isWorthIt(entry)) return {};
    if (m_running && std::ranges::count(m_running->items, entry, &ThumbnailBatch::Item::entry)) return {};
    // A repeated wish moves to the end and so becomes the newest; beyond 400 the oldest is
    // dropped.
    std::erase(m_wanted, entry);
    m_wanted.push_back(entry);
    if (m_wanted.size() > mostWanted) m_wanted.erase(m_wanted.begin());
    if (!m_running && !m_starting) {
        m_starting = true;  // a moment later, when the whole window has told its wishes
        QTimer::singleShot(0, this, &Thumbnails::startBatch);
    }
    return {};
}

// Asked here and not by the worker, which the end of this object waits for.
void Thumbnails::askPassword() {
    constexpr int retryAfter = 500;  // milliseconds
    if (AtWork::isAnybody()) return QTimer::singleShot(retryAfter, this, &Thumbnails::startBatch);
    // While the question is open, this object may be destroyed or be given another archive. The
    // answer therefore goes to the shelf that it was asked for, and no member is touched before
    // the check of the pointer.
    const std::shared_ptr<Shelf> shelf = m_shelf;
    const QPointer alive(this);
    std::string typed;
    m_isAsking = true;
    const std::string name = std::filesystem::path(m_archive.path).filename();
    const bool isGiven = AskPassword(QApplication::activeWindow(), name, shelf->wasWrong, typed) == ZelborYes;
    if (!alive) return;
    m_isAsking = false;
    if (isGiven && !typed.empty())
        shelf->password = typed;
    else
        shelf->isLocked = true;
    startBatch();
}

void Thumbnails::startBatch() {
    m_starting = false;
    // Nothing is lost by returning: take and askPassword both call this again when they are done.
    if (m_running || m_isAsking) return;
    std::erase_if(m_wanted, [this](uint32_t entry) { return !isWorthIt(entry); });
    if (m_wanted.empty()) return setWorking(false);
    const bool needsPassword = isEncrypted(m_wanted.back());
    // The known password is looked up only until one has proved wrong; after that the user is
    // asked.
    if (needsPassword && !m_shelf->password && !m_shelf->wasWrong)
        m_shelf->password = ArcPasswords().FindArcPassword(m_archive.path);
    if (needsPassword && !m_shelf->password) return askPassword();

    const auto batch = std::make_shared<ThumbnailBatch>(m_archive, m_size);
    if (needsPassword) batch->operation.password = m_shelf->password;
    std::set<std::string> used;  // entries that share a path would take each other's picture
    int64_t bytes = 0;
    while (!m_wanted.empty() && batch->items.size() < mostInBatch) {
        const uint32_t entry = m_wanted.back();
        bytes += (*m_entries)[entry].size;
        // The first entry goes in whatever its size. After one of 40 MB, one of 30 MB would make
        // 70 and waits for the next batch.
        if (bytes > mostBytesInBatch && !batch->items.empty()) break;
        // One batch has one password or none, so encrypted and plain entries are not mixed.
        if (isEncrypted(entry) != needsPassword || !used.insert(m_entries->path(entry)).second) break;
        m_wanted.pop_back();
        batch->add(*m_entries, entry);
    }
    m_running = batch;
    setWorking(true);
    m_pool.start([this, batch] {
        batch->make();
        QMetaObject::invokeMethod(this, [this, batch] { take(*batch); });
    });
}

void Thumbnails::take(const ThumbnailBatch& batch) {
    // The caller's lambda still holds the batch, so its address cannot belong to a newer one.
    if (m_running.get() != &batch) return startBatch();  // stopped meanwhile; what was wished since then is next
    m_running.reset();
    const bool isWrong = batch.operation.password && batch.operation.result.code == ArcPasswordWrong;
    if (isWrong) {
        m_shelf->password.reset();
        m_shelf->wasWrong = true;
    }
    for (const ThumbnailBatch::Item& item : batch.items) {
        // The cost in the cache, at least 1: a picture of 96 by 96 pixels with 4 bytes each has
        // 36864 bytes and counts 37.
        const auto kilobytes = static_cast<int>(item.picture.sizeInBytes() / 1024 + 1);
        if (!item.picture.isNull())
            m_pictures.insert(keyOf(item.entry), new QPixmap(QPixmap::fromImage(item.picture)), kilobytes);
        else if (isWrong)
            m_wanted.push_back(item.entry);
        else
            m_shelf->failed.insert(item.entry);
    }
    // The working state stays on until startBatch finds no wishes left, so the status does not
    // flicker between batches.
    emit made();
    startBatch();
}
