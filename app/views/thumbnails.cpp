#include "app/views/thumbnails.h"

#include <QImage>
#include <QTimer>
#include <algorithm>
#include <filesystem>
#include <set>

#include "app/archiver/arc.h"
#include "app/core/pictures.h"
#include "app/views/columns.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

constexpr size_t mostInBatch = 12, mostWanted = 400;
constexpr int64_t mostBytes = 64 << 20;  // larger pictures keep their icon
constexpr int cacheKilobytes = 128 << 10;
constexpr int picturesBit = 1;

bool isPictureName(std::string_view name) {
    return MatchAnyPattern(name, "*.bmp;*.jpg;*.jpeg;*.gif;*.dib;*.png;*.wmf;*.emf;*.ico;*.ani;*.cur");
}

}  // namespace

struct Thumbnails::Batch {
    std::vector<uint32_t> entries;
    std::vector<std::string> paths;
    std::vector<QImage> pictures;  // null: cannot be read
    ArcOperation operation;
    ArcCommand command;
    int size = 0;

    void make() {
        std::error_code trouble;
        const std::filesystem::path folder = CreateTempWorkFolder("thumbs", trouble);
        if (trouble) return;
        command.outputFolder = folder;
        GetArc().Command(command, operation);
        for (size_t i = 0; i < paths.size() && !operation.cancel; ++i) {
            pictures[i] = LoadPictureFile((folder / paths[i]).native(), {size, size});
        }
        RemoveFolderTree(folder, trouble);
    }
};

Thumbnails::Thumbnails(QObject* parent)
    : QObject(parent), m_entries(std::make_shared<ArcEntryMap>()), m_pictures(cacheKilobytes) {
    m_pool.setMaxThreadCount(1);
}

Thumbnails::~Thumbnails() {
    stop();
}

void Thumbnails::setArchive(const ArcFile& archive, std::shared_ptr<const ArcEntryMap> entries) {
    if (m_entries == entries) return;
    m_archive = archive;
    m_entries = std::move(entries);
    forget();
}

void Thumbnails::setSize(int pixels) {
    if (m_size == pixels) return;
    m_size = pixels;
    forget();
}

void Thumbnails::forget() {
    stop();
    m_pictures.clear();
    m_failed.clear();
}

void Thumbnails::stop() {
    m_wanted.clear();
    if (m_running) m_running->operation.cancel = true;
    m_running.reset();
}

bool Thumbnails::isWorthIt(uint32_t entry) const {
    const ArcEntry& facts = (*m_entries)[entry];
    if (IsFolder(facts) || IsLink(facts) || facts.size > mostBytes || m_failed.contains(entry)) return false;
    if (m_archive.type == ArchiveTypeCode::Ftp || m_archive.type == ArchiveTypeCode::Dgca) return false;
    // The engine takes such parts out of a path, so its picture would lie elsewhere.
    if (("/" + m_entries->path(entry)).find("/../") != std::string::npos) return false;
    return isPictureName(m_entries->name(entry)) && GetProfileInt({"Settings", "AllIconBit"}) & picturesBit;
}

QPixmap Thumbnails::picture(uint32_t entry) {
    if (const QPixmap* known = m_pictures.object(entry)) return *known;
    if (!isWorthIt(entry)) return {};
    if (m_running && std::ranges::find(m_running->entries, entry) != m_running->entries.end()) return {};
    std::erase(m_wanted, entry);
    m_wanted.push_back(entry);
    if (m_wanted.size() > mostWanted) m_wanted.erase(m_wanted.begin());
    if (!m_running && !m_starting) {
        m_starting = true;  // a moment later, when the whole window has told its wishes
        QTimer::singleShot(0, this, &Thumbnails::startBatch);
    }
    return {};
}

void Thumbnails::startBatch() {
    m_starting = false;
    if (m_running || m_wanted.empty()) return;
    const auto batch = std::make_shared<Batch>();
    std::set<std::string> used;  // entries that share a path would take each other's picture
    while (!m_wanted.empty() && batch->entries.size() < mostInBatch) {
        const uint32_t entry = m_wanted.back();
        std::string path = m_entries->path(entry);
        if (!used.insert(path).second) break;
        m_wanted.pop_back();
        batch->command.names.push_back({path, ArcName::Entry, (*m_entries)[entry].archiveIndex});
        batch->entries.push_back(entry);
        batch->paths.push_back(std::move(path));
    }
    batch->pictures.resize(batch->entries.size());
    batch->size = m_size;
    batch->operation.kind = OperationKind::Thumbnails;
    const std::vector<ArcName> names = std::move(batch->command.names);
    batch->command = GetArc().MakeCommand(OperationKind::Thumbnails, m_archive);
    batch->command.names = names;
    m_running = batch;
    m_pool.start([this, batch] {
        batch->make();
        QMetaObject::invokeMethod(this, [this, batch] { take(*batch); });
    });
}

void Thumbnails::take(const Batch& batch) {
    if (m_running.get() != &batch) {  // stopped meanwhile; what was wished since then is next
        if (!m_running) startBatch();
        return;
    }
    m_running.reset();
    for (size_t i = 0; i < batch.entries.size(); ++i) {
        const QImage& image = batch.pictures[i];
        if (image.isNull())
            m_failed.insert(batch.entries[i]);
        else
            m_pictures.insert(batch.entries[i], new QPixmap(QPixmap::fromImage(image)),
                              static_cast<int>(image.sizeInBytes() / 1024 + 1));
    }
    emit made();
    startBatch();
}
