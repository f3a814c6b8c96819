/*
 * Packs requests for the SSH link and brings each reply to whoever waits for its number. post only
 * queues a packet; await sends the whole queue and reads until the wanted reply is there, keeping
 * others in m_early. A number stays in m_awaited until its reply is read, or moves to m_ignored
 * when nobody wants that reply any more. open has to succeed before the first request.
 */
#include "ftp/sftp/sftp_channel.h"

#include <utility>

namespace {

constexpr uint32_t protocolVersion = 3, longestPacket = 4 << 20;
constexpr uint32_t statusOk = 0, statusEnd = 1, statusNoSuchFile = 2, statusDenied = 3;
constexpr uint32_t typeAndNumber = 5;  // the bytes between a packet's length and its fields

SiteError nonsense() {
    return {SiteError::Aborted, "サーバーの応答が SFTP ではありません。"};
}

std::string packetOf(SftpType type, uint32_t number, const PacketWriter& fields) {
    PacketWriter packet;
    // The length counts the type and number too: 10 bytes of fields make it 15.
    packet.u32(static_cast<uint32_t>(fields.bytes.size()) + typeAndNumber).bytes += static_cast<char>(type);
    return std::move(packet.u32(number).bytes += fields.bytes);
}

}  // namespace

// A body too short for a status reads as 0, which is statusOk, so none of these three tests holds
// for it.
bool SftpReply::isEnd() const {
    return type == SftpType::Status && PacketReader(body).u32() == statusEnd;
}

bool SftpReply::isMissing() const {
    return type == SftpType::Status && PacketReader(body).u32() == statusNoSuchFile;
}

bool SftpReply::isDenied() const {
    return type == SftpType::Status && PacketReader(body).u32() == statusDenied;
}

SiteError SftpReply::expect(SftpType wanted) const {
    if (type != SftpType::Status) return type == wanted ? SiteError{} : nonsense();
    PacketReader fields(body);
    const uint32_t status = fields.u32();
    // Without this an empty status would read as 0 and pass for success.
    if (fields.isBroken()) return nonsense();
    if (status == statusOk) return wanted == SftpType::Status ? SiteError{} : nonsense();
    return {SiteError::Refused, ServerWords(std::string(fields.text()))};
}

// The first two packets have the version where the others have their number.
SiteError SftpChannel::open(const SiteLogin& login) {
    if (SiteError error = m_link.open(login)) return error;
    if (SiteError error = m_link.send(packetOf(SftpType::Init, protocolVersion, {}))) return error;
    uint32_t version = 0;
    SftpReply reply;
    if (SiteError error = receive(version, reply)) return error;
    if (reply.type != SftpType::Version || version != protocolVersion) return nonsense();
    // Extensions come in pairs of name and data; the loop's step skips the data. A broken packet
    // leaves the reader empty, which ends the loop.
    for (PacketReader fields(reply.body); !fields.atEnd(); fields.text()) m_extensions.emplace(fields.text());
    return {};
}

uint32_t SftpChannel::post(SftpType type, const PacketWriter& fields) {
    m_unsent += packetOf(type, m_next, fields);
    m_awaited.insert(m_next);
    return m_next++;
}

void SftpChannel::ignore(uint32_t request) {
    m_early.erase(request);
    // A reply that was already read has left m_awaited, so its number is not kept in wait for a
    // second one.
    if (m_awaited.erase(request)) m_ignored.insert(request);
}

SiteError SftpChannel::await(uint32_t request, SftpReply& reply) {
    // The queue is sent even if the wanted reply came early, so that the other requests get going.
    if (SiteError error = m_link.send(m_unsent)) return error;
    m_unsent.clear();
    if (auto early = m_early.extract(request)) {
        reply = std::move(early.mapped());
        return {};
    }
    while (true) {
        uint32_t number = 0;
        if (SiteError error = receive(number, reply)) return error;
        if (m_ignored.erase(number)) continue;
        // A number that nobody asked with means that the two sides are out of step.
        if (!m_awaited.erase(number)) return nonsense();
        if (number == request) return {};
        m_early[number] = std::exchange(reply, {});
    }
}

SiteError SftpChannel::ask(SftpType type, const PacketWriter& fields, SftpType wanted, SftpReply& reply) {
    if (SiteError error = await(post(type, fields), reply)) return error;
    return reply.expect(wanted);
}

SiteError SftpChannel::run(SftpType type, const PacketWriter& fields) {
    SftpReply reply;
    return ask(type, fields, SftpType::Status, reply);
}

SiteError SftpChannel::receive(uint32_t& request, SftpReply& reply) {
    char head[sizeof(uint32_t) + typeAndNumber];
    if (SiteError error = m_link.receive(head, sizeof head)) return error;
    const std::string_view bytes(head, sizeof head);
    const uint32_t length = PacketReader(bytes).u32();
    // Below 5 the subtraction further down would wrap round; above 4 MiB the reply is refused
    // before memory is taken for it.
    if (length < typeAndNumber || length > longestPacket) return nonsense();
    reply.type = static_cast<SftpType>(head[sizeof length]);
    request = PacketReader(bytes.substr(sizeof length + 1)).u32();
    reply.body.resize(length - typeAndNumber);
    return m_link.receive(reply.body.data(), reply.body.size());
}
