/*
 * Turns the entries of a transfer into bytes and back, for the way between two windows. A head
 * with the layout number, archive, move flag and stamp comes first, then the entries up to the
 * end, without a count. Writer and reader must keep the same order and widths of fields. Files,
 * target and join are not carried.
 */
#include "app/operations/transfer_bytes.h"

#include <QDataStream>
#include <QIODevice>

namespace {

// Fixed, so that windows running with different releases of Qt still agree on the encoding.
constexpr auto streamVersion = QDataStream::Qt_6_0;

// All names of a transfer are from one listing.
FileStamp stampOf(const Transfer& transfer) {
    return transfer.entries.empty() ? FileStamp() : transfer.entries.front().listed;
}

QDataStream& operator<<(QDataStream& stream, const std::string& text) {
    // Borrows the text without copying it, which is enough as the stream writes it before this
    // returns. The length goes first, so a name may hold any bytes.
    return stream << QByteArray::fromRawData(text.data(), static_cast<qsizetype>(text.size()));
}

QDataStream& operator>>(QDataStream& stream, std::string& text) {
    QByteArray bytes;
    stream >> bytes;
    text = bytes.toStdString();
    return stream;
}

}  // namespace

QByteArray TransferToBytes(const Transfer& transfer) {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setVersion(streamVersion);
    const FileStamp listed = stampOf(transfer);
    // The stamp is written once here and not with each entry; the reader gives it back to all of
    // them.
    stream << quint32{ArcCommandLayout} << transfer.archive << transfer.move << quint64{listed.device}
           << quint64{listed.inode} << quint64{listed.size} << qint64{listed.writeTime};
    for (const ArcName& name : transfer.entries) {
        stream << name.path << static_cast<quint8>(name.kind) << quint32{name.index} << qint64{name.size}
               << qint64{name.writeTime} << quint32{name.crc};
    }
    return bytes;
}

std::optional<Transfer> TransferFromBytes(const QByteArray& bytes) {
    QDataStream stream(bytes);
    stream.setVersion(streamVersion);
    quint32 layout = 0, index = 0, crc = 0;
    quint64 device = 0, inode = 0, archiveSize = 0;
    qint64 size = 0, time = 0;
    quint8 kind = 0;
    Transfer transfer;
    stream >> layout;
    // Checked before anything else is read, since another layout may have other fields after it.
    if (layout != ArcCommandLayout) return std::nullopt;
    stream >> transfer.archive >> transfer.move >> device >> inode >> archiveSize >> time;
    const FileStamp listed{device, inode, archiveSize, time};
    while (!stream.atEnd() && stream.status() == QDataStream::Ok) {
        ArcName name;
        stream >> name.path >> kind >> index >> size >> time >> crc;
        // Checked while it is still a number, so that no value outside the enum gets into the
        // name.
        if (kind != ArcName::Entry && kind != ArcName::Tree) return std::nullopt;
        name.kind = static_cast<ArcName::Kind>(kind);
        name.index = index;
        name.listed = listed;
        name.size = size;
        name.writeTime = time;
        name.crc = crc;
        transfer.entries.push_back(std::move(name));
    }
    // An entry cut off in the middle has been added by now, but the status gives it away and the
    // whole transfer is refused. Empty bytes never give a transfer either.
    if (stream.status() != QDataStream::Ok || transfer.entries.empty()) return std::nullopt;
    return transfer;
}
