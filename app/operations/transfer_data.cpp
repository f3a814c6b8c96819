#include "app/operations/transfer_data.h"

#include <QCoreApplication>
#include <QTimer>
#include <QUrl>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <set>
#include <utility>

#include "app/core/file_urls.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"

namespace {

// File managers tell in formats of their own whether files were cut. "cut" or "copy" and the files, line by line:
constexpr const char* lineFormats[] = {"x-special/gnome-copied-files", "x-special/mate-copied-files"};
constexpr auto kdeCut = "application/x-kde-cutselection";  // "1"
constexpr auto whileOthersCopy = std::chrono::minutes(10);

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
    const auto remove = [folder = path] {
        std::error_code ignored;  // what is left goes with the program's own folder
        if (!folder.empty()) RemoveFolderTree(folder, ignored);
        lentFolders().erase(folder);
    };
    if (isLent && qApp) {
        lentFolders().insert(path);
        QTimer::singleShot(whileOthersCopy, qApp, remove);
    } else {
        remove();
    }
}

// What was moved away needs nothing more.
bool TransferFolder::areLent() {
    return std::any_of(lentFolders().begin(), lentFolders().end(), [](const std::string& folder) {
        std::error_code ignored;
        return std::filesystem::directory_iterator(folder, ignored) != std::filesystem::directory_iterator();
    });
}

// Pasted elsewhere, cut entries are copied as well: nobody tells us whether they arrived.
TransferData::TransferData(Transfer transfer, const std::vector<std::string>& files,
                           std::shared_ptr<const TransferFolder> folder)
    : m_transfer(std::move(transfer)), m_folder(std::move(folder)) {
    QList<QUrl> urls;
    QByteArray lines = "copy";
    for (const std::string& file : files) {
        urls.push_back(FileUrl(file));
        lines += '\n' + urls.back().toEncoded();
    }
    setUrls(urls);
    for (const char* format : lineFormats) setData(format, lines);
}

QVariant TransferData::retrieveData(const QString& type, QMetaType preferred) const {
    if (const auto make = std::exchange(m_make, {})) make();
    return QMimeData::retrieveData(type, preferred);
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
    return data && (qobject_cast<const TransferData*>(data) || data->hasUrls() || lineFormatOf(*data));
}
