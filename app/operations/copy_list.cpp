/*
 * Writes tabs to a binary file and reads them back through one set of overloaded pass functions,
 * whose direction depends on whether the stream's device is writable. The order of the fields is
 * thus stated once for both ways. WriteCopyList puts a 32-bit count before the tabs just as
 * passAll does, which is why ReadCopyList can hand the whole file to passAll.
 */
#include "app/operations/copy_list.h"

#include <QByteArray>
#include <QDataStream>
#include <QIODevice>
#include <cstdint>
#include <map>
#include <memory>
#include <system_error>
#include <type_traits>
#include <utility>

#include "common/files/folders.h"
#include "common/files/whole_file.h"

namespace {

// Both ends are the same build, so records travel as they lie in memory.
template <typename Record>
void pass(QDataStream& stream, Record& record) {
    static_assert(std::is_trivially_copyable_v<Record>);
    if (stream.device()->isWritable())
        stream.writeRawData(reinterpret_cast<const char*>(&record), sizeof record);
    else
        stream.readRawData(reinterpret_cast<char*>(&record), sizeof record);
}

void pass(QDataStream& stream, std::string& text) {
    QByteArray bytes = QByteArray::fromStdString(text);
    if (stream.device()->isWritable())
        stream << bytes;
    else
        stream >> bytes;
    // While writing, this puts the same bytes back. Since each pass may assign to its argument,
    // the tabs to be written cannot be const.
    text = bytes.toStdString();
}

void pass(QDataStream& stream, ArcFile& file) {
    const auto passAll = [&](auto&... fields) { (pass(stream, fields), ...); };
    passAll(file.path, file.type, file.tarKind, file.headerKind, file.container, file.size, file.dataOffset,
            file.isEmpty, file.isPlain, file.namesCodePage, file.stamp, file.access);
}

using FileWithTime = std::pair<std::string, FileTime>;

void pass(QDataStream& stream, FileWithTime& file) {
    pass(stream, file.first);
    pass(stream, file.second);
}

void pass(QDataStream& stream, OpenedItem& item) {
    pass(stream, item.entry);
    pass(stream, item.file);
    pass(stream, item.stamp);
    pass(stream, item.archive);
    pass(stream, item.offered);
    pass(stream, item.packed);
    pass(stream, item.way);
    pass(stream, item.isRefused);
    pass(stream, item.isKnownMissing);
    auto older = static_cast<uint8_t>(item.older.size());
    pass(stream, older);
    item.older.resize(older);
    for (std::shared_ptr<OlderCopy>& one : item.older) {
        // While reading, resize has just added empty pointers, and each needs an object before its
        // fields can be filled.
        if (!one) one = std::make_shared<OlderCopy>();
        pass(stream, one->archive);
        pass(stream, one->item);
    }
}

// Declared ahead of passAll, which would else pick the raw template for TabData and fail at its
// static_assert.
void pass(QDataStream& stream, TabData& tab);

// What is read is added one by one, so that a damaged count takes no memory.
template <typename Record>
void passAll(QDataStream& stream, std::vector<Record>& records) {
    auto count = static_cast<uint32_t>(records.size());
    pass(stream, count);
    for (uint32_t at = 0; at < count && stream.status() == QDataStream::Ok; ++at) {
        if (at == records.size()) records.emplace_back();
        pass(stream, records[at]);
    }
}

void pass(QDataStream& stream, TabData& tab) {
    pass(stream, tab.path);
    pass(stream, tab.stamp);
    pass(stream, tab.workFolder);
    // The keys of a map cannot be filled in place, so it travels as a vector of pairs. While
    // writing, the insert below finds each key present and changes nothing.
    std::vector<FileWithTime> toldBeside(tab.toldBeside.begin(), tab.toldBeside.end());
    passAll(stream, toldBeside);
    tab.toldBeside.insert(toldBeside.begin(), toldBeside.end());
    passAll(stream, tab.openedItems);
}

}  // namespace

bool WriteCopyList(const std::string& file, std::span<TabData> archives) {
    std::error_code trouble;
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    auto count = static_cast<uint32_t>(archives.size());
    pass(stream, count);
    for (TabData& archive : archives) pass(stream, archive);
    return WriteFileOrFolder(file, bytes.toStdString(), trouble);
}

std::vector<TabData> ReadCopyList(const std::string& file) {
    std::error_code ignored;
    std::vector<TabData> archives;
    // If no content could be read, the stream is empty: already the count fails, and the list
    // comes back empty.
    QDataStream stream(QByteArray::fromStdString(ReadWholeFile(file, SIZE_MAX, ignored).value_or("")));
    passAll(stream, archives);
    if (stream.status() != QDataStream::Ok) archives.clear();
    return archives;
}
