#include "app/operations/transfer_data.h"

#include <QCoreApplication>
#include <QThreadPool>
#include <QTimer>
#include <QUrl>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <set>
#include <utility>

#include "app/core/file_urls.h"
#include "common/archives/probe.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"

namespace {

// File managers tell in formats of their own whether files were cut. "cut" or "copy" and the files, line by line:
constexpr const char* lineFormats[] = {"x-special/gnome-copied-files", "x-special/mate-copied-files"};
constexpr auto urlList = "text/uri-list";
constexpr auto kdeCut = "application/x-kde-cutselection";  // "1"
constexpr auto whileOthersCopy = std::chrono::minutes(10);

constexpr auto keptFolder = "keptFolder";  // a widget's property

std::set<std::string>& lentFolders() {
    static std::set<std::string> folders;
    return folders;
}

const char* lineFormatOf(const QMimeData& data) {
    const auto* format = std::ranges::find_if(lineFormats, [&](const char* one) { return data.hasFormat(one); });
    return format == std::end(lineFormats) ? nullptr : *format;
}

QByteArray linesIn(const QMimeData& data) {
    const char* const format = lineFormatOf(data);
    return format ? data.data(format) : QByteArray();
}

QList<QUrl> urlsIn(const QMimeData& data) {
    if (data.hasUrls()) return data.urls();
    QList<QUrl> urls;
    const QList<QByteArray> lines = linesIn(data).split('\n');
    for (const QByteArray& line : lines.mid(1)) urls.push_back(QUrl::fromEncoded(line.trimmed()));
    return urls;
}

}  // namespace

TransferFolder::TransferFolder(std::string_view purpose, std::error_code& reason)
    : path(CreateTempWorkFolder(purpose, reason)) {}

TransferFolder::~TransferFolder() {
    // The clipboard lets go of its entries after everything else. The program has removed its folders by then, or
    // leaves them to the next start.
    if (path.empty() || !qApp) return;
    // Thousands of files take seconds to remove. What is left goes with the program's own folder.
    const auto remove = [folder = path] {
        QThreadPool::globalInstance()->start([folder] {
            std::error_code ignored;
            RemoveFolderTree(folder, ignored);
        });
    };
    if (!isLent) {
        remove();
        return;
    }
    lentFolders().insert(path);
    QTimer::singleShot(whileOthersCopy, qApp, [folder = path, remove] {
        lentFolders().erase(folder);
        remove();
    });
}

// What was moved away needs nothing more.
bool TransferFolder::areLent() {
    return std::any_of(lentFolders().begin(), lentFolders().end(), [](const std::string& folder) {
        std::error_code ignored;
        return std::filesystem::directory_iterator(folder, ignored) != std::filesystem::directory_iterator();
    });
}

std::shared_ptr<TransferFolder> FolderForDrag(QObject& source, const ArcFile& archive,
                                              const std::vector<ArcName>& entries, std::error_code& reason) {
    // Another state of the archive may have other contents under the same names.
    std::string text = archive.path + "\n" + std::to_string(archive.stamp.writeTime);
    for (const ArcName& entry : entries) text += "\n" + entry.path + "\n" + std::to_string(entry.index);
    const auto kept = source.property(keptFolder).value<std::shared_ptr<TransferFolder>>();
    source.setProperty(keptFolder, {});
    if (kept && kept->entries == text && IsThere(kept->path)) return kept;
    const auto folder = std::make_shared<TransferFolder>("drag", reason);
    folder->entries = std::move(text);
    return folder;
}

void KeepForNextDrag(QObject& source, const std::shared_ptr<TransferFolder>& folder) {
    folder->isLent = false;
    source.setProperty(keptFolder, QVariant::fromValue(folder));
}

TransferData::TransferData(Transfer transfer, std::vector<std::string> files,
                           std::shared_ptr<const TransferFolder> folder)
    : m_transfer(std::move(transfer)), m_files(std::move(files)), m_folder(std::move(folder)) {}

void TransferData::setFiles(std::vector<std::string> files) {
    m_files = std::move(files);
}

QStringList TransferData::formats() const {
    return {urlList, lineFormats[0], lineFormats[1]};
}

bool TransferData::hasFormat(const QString& type) const {
    return formats().contains(type);
}

// Pasted elsewhere, cut entries are copied as well: nobody tells us whether they arrived.
QVariant TransferData::retrieveData(const QString& type, QMetaType) const {
    if (!hasFormat(type)) return {};
    if (const auto make = std::exchange(m_make, {})) make();
    const bool isUrlList = type == urlList;
    QByteArray lines = isUrlList ? "" : "copy";
    for (const std::string& file : m_files) {
        if (!isUrlList) lines += '\n';
        lines += FileUrl(file).toEncoded();
        if (isUrlList) lines += "\r\n";
    }
    return lines;
}

Transfer ReadTransfer(const QMimeData& data) {
    if (const auto* own = qobject_cast<const TransferData*>(&data)) return own->transfer();
    Transfer transfer;
    for (const QUrl& url : urlsIn(data)) {
        if (std::string path = LocalPath(url); !path.empty()) transfer.files.push_back(std::move(path));
    }
    transfer.move = data.data(kdeCut).startsWith('1') || linesIn(data).startsWith("cut");
    return transfer;
}

bool HoldsTransfer(const QMimeData* data) {
    return data && AreOfTransfer(data->formats());
}

bool AreOfTransfer(const QStringList& formats) {
    return formats.contains(urlList) ||
           std::ranges::any_of(lineFormats, [&](const char* one) { return formats.contains(one); });
}
