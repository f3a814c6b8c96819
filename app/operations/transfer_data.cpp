#include "app/operations/transfer_data.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QPointer>
#include <QThreadPool>
#include <QUrl>
#include <algorithm>
#include <filesystem>
#include <map>
#include <utility>

#include "app/archiver/tab.h"
#include "app/core/file_urls.h"
#include "app/operations/transfer_bytes.h"
#include "app/operations/work_copies.h"
#include "common/archives/ftp.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/look/text.h"
#include "common/look/wayland.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace {

// File managers tell in formats of their own whether files were cut. "cut" or "copy" and the files, line by line:
constexpr const char* lineFormats[] = {"x-special/gnome-copied-files", "x-special/mate-copied-files"};
constexpr auto urlList = "text/uri-list";
constexpr auto kdeCut = "application/x-kde-cutselection";       // "1"
constexpr auto entriesFormat = "application/x-kavoro-entries";  // for our other windows

constexpr auto unreachedText =
    "このコンピュータのファイルとして読めません。先にこのコンピュータのフォルダへコピーしてください。";
constexpr auto doubledText =
    "同じ名前のファイルが複数ありますが、1つしか渡されませんでした。残りは1つずつ追加してください。";

constexpr auto readyLink = "/.kavoro-ready";  // in a TransferFolder, leads to the folder itself
constexpr auto keptFolder = "keptFolder";     // a widget's property
constexpr auto cutShort = "cutShort";         // another: the entries of the drag that was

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

QByteArray linesOf(const std::vector<std::string>& files, const QString& type) {
    const bool isUrlList = type == urlList;
    QByteArray lines = isUrlList ? "" : "copy";
    for (const std::string& file : files) {
        if (!isUrlList) lines += '\n';
        lines += FileUrl(file).toEncoded();
        if (isUrlList) lines += "\r\n";
    }
    return lines;
}

// For those who ask while the files are made. File managers keep these names until the drop, and GNOME's and PCManFM
// crash when there are none. But files that are half there must not be taken: the names lead through a link that comes
// when all are whole.
std::vector<std::string> earlyNames(std::vector<std::string> files, const std::string& folder) {
    for (std::string& file : files) file.insert(folder.size(), readyLink);
    return files;
}

// The readers of archives tell it by its text alone.
bool hasReadError(const ArcResult& result) {
    const std::string text = SystemErrorText(std::make_error_code(std::errc::io_error));
    return std::ranges::any_of(result.failures, [&](const ArcFailure& failure) { return failure.reason == text; });
}

}  // namespace

TransferFolder::TransferFolder(TabData& tab, std::error_code& reason) : path(NewLaidFolder(tab, reason)) {}

TransferFolder::~TransferFolder() {
    // The clipboard lets go of its entries after everything else. The program has removed its folders by then.
    if (path.empty() || isLent || !qApp) return;
    // Thousands of files take seconds to remove. What is left goes with the tab's folder. Somebody may know the files
    // all the same, from an earlier drag.
    QThreadPool::globalInstance()->start([folder = path] { LaidFolder(folder).removeUnused(); });
}

void TransferFolder::judge(const ArcResult& result, bool isSite) {
    isWhole = result.code == ArcDone;
    // The user makes room, or plugs the card in again. What a scratched disc has lost doesn't come the second time
    // either, and then the rest is all there is.
    const bool mayPass = result.diskFull || (!isRetry && hasReadError(result));
    isCutShort = mayPass || (isSite && WasCutShort(result));
}

bool TransferFolder::lend() {
    isLent = !files.empty();
    if (isLent) LaidFolder(path).lend();
    return isLent;
}

std::shared_ptr<TransferFolder> FolderForDrag(QObject& source, TabData& tab, const std::vector<ArcName>& entries,
                                              std::error_code& reason) {
    // Another state of the archive may have other contents under the same names.
    std::string text = tab.path + "\n" + std::to_string(tab.stamp.writeTime);
    for (const ArcName& entry : entries) text += "\n" + entry.path + "\n" + std::to_string(entry.index);
    const auto kept = source.property(keptFolder).value<std::shared_ptr<TransferFolder>>();
    source.setProperty(keptFolder, {});
    const bool isSame = kept && kept->entries == text;
    if (isSame && std::ranges::all_of(kept->files, IsThere) && LaidFolder(kept->path).work().empty()) {
        kept->wasLent = kept->isLent;
        return kept;
    }
    const auto folder = std::make_shared<TransferFolder>(tab, reason);
    folder->isRetry = source.property(cutShort).toString() == ToQString(text);
    folder->entries = std::move(text);
    return folder;
}

void KeepForNextDrag(QObject& source, const std::shared_ptr<TransferFolder>& folder, Outcome outcome) {
    // Under Wayland the drop may just have been in time, and the files are being copied.
    const bool mayBeInUse = outcome == Outcome::Interrupted && IsWayland();
    if (!mayBeInUse) folder->isLent = folder->wasLent;
    if (!folder->isCutShort) source.setProperty(keptFolder, QVariant::fromValue(folder));
    source.setProperty(cutShort, folder->isCutShort ? ToQString(folder->entries) : QString());
}

TransferData::TransferData(Transfer transfer, std::vector<std::string> files,
                           std::shared_ptr<const TransferFolder> folder)
    : m_transfer(std::move(transfer)), m_files(std::move(files)), m_folder(std::move(folder)) {}

void TransferData::setFiles(std::vector<std::string> files) {
    m_files = std::move(files);
}

void TransferData::leaveFiles() const {
    if (!LaidFolder(m_folder->path).isSecret()) m_transfer.entries.clear();
}

void TransferData::follow(const std::string& archive, bool isConverted) const {
    m_transfer.archive = archive;
    if (!isConverted) return;
    for (ArcName& name : m_transfer.entries) name.crc = 0;  // each format has sums of its own
}

QStringList TransferData::formats() const {
    QStringList formats = {urlList, lineFormats[0], lineFormats[1]};
    if (!m_transfer.entries.empty() && !IsFtpUrl(m_transfer.archive)) formats << entriesFormat;
    return formats + QMimeData::formats();
}

bool TransferData::hasFormat(const QString& type) const {
    return formats().contains(type);
}

// Pasted in other programs, cut entries are copied as well: nobody tells us whether they arrived.
QVariant TransferData::retrieveData(const QString& type, QMetaType preferred) const {
    if (!hasFormat(type)) return {};
    emit isAsked(type);
    if (QMimeData::formats().contains(type)) return QMimeData::retrieveData(type, preferred);
    if (type == entriesFormat) return TransferToBytes(m_transfer);
    m_hasPromised = m_isMaking;
    if (m_isMaking) return linesOf(earlyNames(m_files, m_folder->path), type);
    if (const auto make = std::exchange(m_make, {})) {
        const QPointer<const TransferData> self(this);
        const std::string folder = m_folder->path;
        const QByteArray early = linesOf(earlyNames(m_files, folder), type);
        m_isMaking = true;
        make();
        std::error_code ignored;  // then the others don't find the files, and say so
        std::filesystem::create_directory_symlink(".", folder + readyLink, ignored);
        if (!self) return early;  // the drag has ended meanwhile
        m_isMaking = false;
    }
    return linesOf(m_files, type);
}

Transfer ReadTransfer(const QMimeData& data) {
    const auto* const own = qobject_cast<const TransferData*>(&data);
    auto carried = own ? std::optional(own->transfer()) : TransferFromBytes(data.data(entriesFormat));
    // The files serve when the archive has gone, as with its window, its disk or the one around it.
    if (carried && !carried->entries.empty() && (IsFtpUrl(carried->archive) || IsThere(carried->archive)))
        return *std::move(carried);
    Transfer transfer;
    if (carried) transfer.archive = carried->archive;  // its password may still be known
    std::map<std::string, int> timesGiven;
    for (const QUrl& url : urlsIn(data)) {
        std::string path = LocalPath(url);
        if (url.isEmpty()) continue;
        if (path.empty()) {
            transfer.unreached.push_back({FromQString(url.toDisplayString()), unreachedText});
            continue;
        }
        // Of several attachments with one name Thunderbird gives the first, as often as there are such.
        const int times = ++timesGiven[path];
        if (times == 2) transfer.unreached.push_back({LastPart(path), doubledText});
        if (times == 1) transfer.files.push_back(std::move(path));
    }
    if (const QByteArray tab = data.data(tabFormat); !tab.isEmpty() && !transfer.files.empty()) {
        transfer.tabOwner = tab.split('/').front().toLongLong();
        if (const qsizetype path = tab.indexOf('/'); path > 0) transfer.files.front() = tab.mid(path).toStdString();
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

std::optional<std::vector<std::string>> FilesOnClipboard() {
    const QMimeData* const data = qApp ? QGuiApplication::clipboard()->mimeData() : nullptr;
    if (!data || (IsWayland() && data->formats().isEmpty())) return std::nullopt;
    std::vector<std::string> files;
    for (const QUrl& url : urlsIn(*data)) files.push_back(LocalPath(url));
    return files;
}
