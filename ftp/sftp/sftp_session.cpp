/*
 * Carries out the work of a site session as SFTP requests on one channel. Listings and transfers
 * get a handle from the server, work on it and then post its closing, whose reply only an upload
 * waits for. Reads and writes are sent many at a time; their numbers stand in a queue that belongs
 * to download or upload, which can thus ignore what is left after an error. SftpOpenSession is the
 * way in and hands over a session only once it is open.
 */
#include <deque>

#include "common/text/texts.h"
#include "ftp/client/remote_path.h"
#include "ftp/sftp/sftp_channel.h"

namespace {

constexpr uint32_t blockSize = 32768;  // what every server must take
// With full blocks a download has up to 64 * 32768 bytes, or 2 MiB, under way.
constexpr size_t mostUnderWay = 64;
constexpr uint32_t openToRead = 0x01, openToWrite = 0x02, openCreating = 0x08, openEmptying = 0x10;
constexpr uint32_t hasSize = 0x01, hasOwner = 0x02, hasMode = 0x04, hasTimes = 0x08, hasMore = 0x80000000;
constexpr uint32_t noAttributes = 0;
constexpr char replacingRename[] = "posix-rename@openssh.com";

// The flags tell which fields follow, in a fixed order. Each one present must be read even if it
// is not used, or the next would begin at the wrong place. What is absent leaves the item as it
// was.
void readAttributes(PacketReader& fields, RemoteItem& item) {
    const uint32_t present = fields.u32();
    // A size of 2^63 or more would turn negative; it is held at -1.
    if (present & hasSize) item.size = std::max<int64_t>(static_cast<int64_t>(fields.u64()), -1);
    if (present & hasOwner) {
        const uint32_t owner = fields.u32(), group = fields.u32();
        item.ids = {owner, group};
        item.owner = std::to_string(owner);
    }
    if (present & hasMode) {
        const uint32_t mode = fields.u32();
        item.kind = S_ISDIR(mode) ? RemoteItem::Folder : S_ISLNK(mode) ? RemoteItem::Link : RemoteItem::File;
        item.permissions = PermissionText(mode);
    }
    if (present & hasTimes) {
        // The time of the last access comes first and is skipped.
        fields.u32();
        item.time = FromUnixTime(fields.u32());
    }
    // The count comes from the server, so a broken packet has to end the loop, however many pairs
    // it promised.
    for (uint32_t more = present & hasMore ? fields.u32() : 0; more > 0 && !fields.isBroken(); --more) {
        fields.text();
        fields.text();
    }
}

void readNames(PacketReader& fields, std::vector<RemoteItem>& items, std::string& text) {
    for (uint32_t count = fields.u32(); count > 0 && !fields.isBroken(); --count) {
        RemoteItem item{.name = std::string(fields.text())};
        const std::string_view line = fields.text();
        // The attributes must be read even for a name that is dropped below, since the next name
        // begins behind them.
        readAttributes(fields, item);
        // The names of owner and group stand only in the line that is meant for people.
        if (const std::optional<RemoteItem> written = ParseListingLine(line, {})) {
            item.owner = written->owner;
            item.group = written->group;
        }
        text.append(line) += '\n';
        if (IsPlainName(item.name)) items.push_back(std::move(item));
    }
}

class SftpSession : public SiteSession {
public:
    explicit SftpSession(const Patience& patience) : m_patience(patience), m_channel(patience) {}

    SiteError open(const SiteLogin& login) {
        if (SiteError error = m_channel.open(login)) return error;
        // The real path of "." is the folder in which the login begins.
        return askName(SftpType::RealPath, ".", m_home);
    }

    const std::string& home() const override { return m_home; }
    bool hasOwnLineEnds() override { return false; }

    // Any reply will do, even a refusal, as it shows that the server is there. So the reply is not
    // checked, and only trouble with the connection is an error.
    SiteError ping() override {
        SftpReply reply;
        return m_channel.await(m_channel.post(SftpType::RealPath, PacketWriter().text(".")), reply);
    }

    SiteError list(const std::string& folder, std::vector<RemoteItem>& items, std::string& text) override {
        std::string handle;
        if (SiteError error = askHandle(SftpType::OpenDir, PacketWriter().text(folder), handle)) return error;
        text.clear();
        const SiteError error = readFolder(handle, items, text);
        // The handle is closed after an error too. The request only waits in the queue and leaves
        // with the next one that is awaited.
        m_channel.ignore(m_channel.post(SftpType::Close, PacketWriter().text(handle)));
        // A listing that was cut short is still of use: its links are looked up as well, and Cut
        // is returned at the end.
        if (error && error.code != SiteError::Cut) return error;
        for (RemoteItem& item : items) {
            if (item.kind != RemoteItem::Link) continue;
            const SiteError reading = askName(SftpType::ReadLink, RemoteChild(folder, item.name), item.linkTarget);
            // A link that cannot be read keeps its place in the list without a target; other
            // errors end the listing.
            if (reading && !reading.concernsItem()) return reading;
        }
        return error;
    }

    // Tells of a link itself, not of its target. A missing file is no error but leaves item alone,
    // so the caller must pass it empty to tell the difference.
    SiteError look(const std::string& path, std::optional<RemoteItem>& item) override {
        SftpReply reply;
        const SiteError error =
            m_channel.ask(SftpType::LinkStat, PacketWriter().text(path), SftpType::Attributes, reply);
        if (error) return reply.isMissing() ? SiteError{} : error;
        PacketReader fields(reply.body);
        readAttributes(fields, item.emplace());
        return {};
    }

    SiteError readOwner(const std::string& path, RemoteItem& item) override {
        std::optional<RemoteItem> found;
        // An error that concerns the item is passed over, and item keeps what it had.
        if (SiteError error = look(path, found)) return error.concernsItem() ? SiteError{} : error;
        if (found) item = *found;
        return {};
    }
    // Every listing is exact, but tells of a link itself.
    SiteError readTime(const std::string& path, RemoteItem& item) override {
        RemoteItem file;
        if (item.kind != RemoteItem::Link) return {};
        if (SiteError error = follow(path, file)) return error.concernsItem() ? SiteError{} : error;
        item.time = file.time;
        item.size = file.size;
        return {};
    }

    SiteError resolveFolder(const std::string& path, std::string& real) override {
        RemoteItem item;
        if (SiteError error = follow(path, item)) return error;
        // RealPath alone would not tell a folder from a file, so the kind is asked for first.
        if (item.kind != RemoteItem::Folder) return {SiteError::Refused, "フォルダではありません。"};
        return askName(SftpType::RealPath, path, real);
    }

    SiteError download(const std::string& path, bool, int64_t expected, const ByteSink& sink) override {
        std::string handle;
        if (SiteError error =
                askHandle(SftpType::Open, PacketWriter().text(path).u32(openToRead).u32(noAttributes), handle))
            return error;
        std::deque<Block> underWay;
        const SiteError error = readFile(handle, expected, sink, underWay);
        // Otherwise the channel would keep these replies in m_early, where nobody would fetch
        // them.
        for (const Block& block : underWay) m_channel.ignore(block.request);
        m_channel.ignore(m_channel.post(SftpType::Close, PacketWriter().text(handle)));
        return error;
    }

    SiteError upload(const std::string& path, bool, uint32_t mode, const ByteSource& source) override {
        std::string handle;
        PacketWriter fields;
        // A mode of 0 sends no attributes and leaves the choice to the server. The flag and the
        // value on the next line must go together.
        fields.text(path).u32(openToWrite | openCreating | openEmptying).u32(mode ? hasMode : noAttributes);
        if (mode) fields.u32(mode);
        if (SiteError error = askHandle(SftpType::Open, fields, handle)) return error;
        std::deque<uint32_t> underWay;
        SiteError error = writeFile(handle, source, underWay);
        // Closing may be what tells of a full disk.
        underWay.push_back(m_channel.post(SftpType::Close, PacketWriter().text(handle)));
        // This waits for the last writes and the closing. After an error it is skipped, so that
        // the first error is the one reported.
        if (!error) error = settle(underWay, 0);
        for (const uint32_t request : underWay) m_channel.ignore(request);
        // The file is open by now, so a refusal means that the transfer broke off. A refusal to
        // open it has returned above as it was.
        if (error.code == SiteError::Refused) error.code = SiteError::TransferBroken;
        return error;
    }

    SiteError removeFile(const std::string& path) override {
        return m_channel.run(SftpType::Remove, PacketWriter().text(path));
    }
    SiteError removeFolder(const std::string& path) override {
        return m_channel.run(SftpType::RemoveDir, PacketWriter().text(path));
    }
    SiteError makeFolder(const std::string& path) override {
        return m_channel.run(SftpType::MakeDir, PacketWriter().text(path).u32(noAttributes));
    }
    // Mailboxes for uploads deny it whatever the name, while others miss a file that is not there.
    bool mayRename(const std::string& folder) override {
        const std::string missing = RemoteChild(folder, "kavoro-.part");
        SftpReply reply;
        // The rename must stand first, as it fills the reply. If the connection fails, the answer
        // is yes without a look at the reply.
        return !rename(missing, missing, reply).concernsItem() || !reply.isDenied();
    }
    SiteError rename(const std::string& path, const std::string& target) override {
        SftpReply reply;
        return rename(path, target, reply);
    }
    SiteError changeMode(const std::string& path, uint32_t mode) override {
        // The mask drops the file's kind: 0100644 becomes 0644.
        return m_channel.run(SftpType::SetStat, PacketWriter().text(path).u32(hasMode).u32(mode & 07777));
    }
    SiteError changeTime(const std::string& path, FileTime time) override {
        // The protocol has 32 bits for seconds without a sign, so times before 1970 become 0 and
        // those too late the greatest number. Both the access and the change get this time.
        const auto seconds = static_cast<uint32_t>(std::clamp<int64_t>(ToTimespec(time).tv_sec, 0, UINT32_MAX));
        return m_channel.run(SftpType::SetStat, PacketWriter().text(path).u32(hasTimes).u32(seconds).u32(seconds));
    }
    SiteError changeOwner(const std::string& path, const RemoteItem& model) override {
        // The protocol takes owners by number only, so names alone do not help.
        if (!model.ids) return {SiteError::Refused};
        const auto [owner, group] = *model.ids;
        return m_channel.run(SftpType::SetStat, PacketWriter().text(path).u32(hasOwner).u32(owner).u32(group));
    }

private:
    struct Block {
        // The size asked for is kept to notice a reply that brings less.
        uint32_t request, size;
    };

    SiteError rename(const std::string& path, const std::string& target, SftpReply& reply) {
        // The extension replaces a target that exists, while the plain Rename of version 3 may
        // fail then. Its packet begins with its name, followed by the same two paths.
        const bool mayReplace = m_channel.offers(replacingRename);
        PacketWriter fields;
        if (mayReplace) fields.text(replacingRename);
        fields.text(path).text(target);
        return m_channel.ask(mayReplace ? SftpType::Extended : SftpType::Rename, fields, SftpType::Status, reply);
    }

    // Unlike look, this asks with Stat, which goes through links to what they lead to. After an
    // error item is unchanged.
    SiteError follow(const std::string& path, RemoteItem& item) {
        SftpReply reply;
        const SiteError error = m_channel.ask(SftpType::Stat, PacketWriter().text(path), SftpType::Attributes, reply);
        PacketReader fields(reply.body);
        if (!error) readAttributes(fields, item);
        return error;
    }

    SiteError askHandle(SftpType type, const PacketWriter& fields, std::string& handle) {
        SftpReply reply;
        const SiteError error = m_channel.ask(type, fields, SftpType::Handle, reply);
        // The handle is copied, as the reply it stands in ends with this method.
        if (!error) handle = PacketReader(reply.body).text();
        return error;
    }

    SiteError askName(SftpType type, const std::string& path, std::string& name) {
        SftpReply reply;
        if (SiteError error = m_channel.ask(type, PacketWriter().text(path), SftpType::Name, reply)) return error;
        PacketReader fields(reply.body);
        // The count is skipped and the first name taken; a reply without names gives an empty one.
        fields.u32();
        name = fields.text();
        return {};
    }

    SiteError readFolder(const std::string& handle, std::vector<RemoteItem>& items, std::string& text) {
        for (size_t received = 0; received <= LongestListing;) {
            SftpReply reply;
            const SiteError error =
                m_channel.ask(SftpType::ReadDir, PacketWriter().text(handle), SftpType::Name, reply);
            // The end of a folder comes as a status, which expect turns into an error. Here it
            // becomes success again.
            if (error) return error.concernsItem() && reply.isEnd() ? SiteError{} : error;
            PacketReader fields(reply.body);
            // A second reader looks at the count, so that readNames still finds it in fields.
            if (PacketReader(reply.body).u32() == 0) return {};  // some servers end so, and others never would
            readNames(fields, items, text);
            if (fields.isBroken()) return {SiteError::Aborted, "サーバーの応答が SFTP ではありません。"};
            received += reply.body.size();
            m_patience.user->status(FormatText(Str::ReceivingBytes, received));
            // This is tested after a whole reply, so the list may be somewhat longer than
            // MostListed.
            if (items.size() >= MostListed) return {SiteError::Cut};
        }
        return {SiteError::Aborted, "ファイルの一覧が長すぎます。"};
    }

    // One block ends where the file is expected to, so that the next one learns of the end without a further trip.
    SiteError readFile(const std::string& handle, int64_t expected, const ByteSink& sink, std::deque<Block>& underWay) {
        // An unknown size of -1 counts as 0; the file is then read until the server tells of its
        // end.
        const uint64_t end = static_cast<uint64_t>(std::max<int64_t>(expected, 0));
        uint64_t asked = 0, received = 0;
        uint32_t most = blockSize;
        for (SftpReply reply;;) {
            // New requests leave in batches, and beyond the expected end only as many as the file has proved to need.
            const bool hasRoom = underWay.size() <= mostUnderWay * 3 / 4;
            // Refilling starts at 48 blocks or fewer and goes up to 64. With an unknown size one
            // block is asked for; once its 32768 bytes are there, the limit is 65536 and two more
            // follow, at 32768 and 65536.
            while (hasRoom && underWay.size() < mostUnderWay &&
                   asked <= std::max(end, received > end ? 2 * received : 0)) {
                // A file of 70000 bytes is asked for as 32768, 32768 and 4464, then one full block
                // at 70000 that meets the end.
                const uint32_t size = asked < end ? static_cast<uint32_t>(std::min<uint64_t>(most, end - asked)) : most;
                underWay.push_back(
                    {m_channel.post(SftpType::Read, PacketWriter().text(handle).u64(asked).u32(size)), size});
                asked += size;
            }
            // The queue cannot be empty: once all is answered, asked equals received, and the loop
            // above has added a block.
            const Block block = underWay.front();
            underWay.pop_front();
            if (SiteError error = m_channel.await(block.request, reply)) return error;
            // This must come before expect, which would make a refusal of the end.
            if (reply.isEnd()) return {};
            if (SiteError error = reply.expect(SftpType::Data)) return error;
            const std::string_view bytes = PacketReader(reply.body).text();
            // Empty data would be asked for again without end, and more than was asked for would
            // overlap the next block.
            if (bytes.empty() || bytes.size() > block.size) return {SiteError::TransferBroken};
            if (!sink(bytes)) return {SiteError::Stopped};
            received += bytes.size();
            if (bytes.size() == block.size) continue;
            // The server gave less than was asked for, so all that is under way begins at the wrong place.
            for (const Block& wrong : std::exchange(underWay, {})) m_channel.ignore(wrong.request);
            asked = received;
            // After 16384 bytes for a block of 32768, reading goes on at 16384 in blocks of 16384.
            // The lower bound keeps a tiny reply from making all later blocks tiny.
            most = std::max<uint32_t>(static_cast<uint32_t>(bytes.size()), 512);
        }
    }

    SiteError writeFile(const std::string& handle, const ByteSource& source, std::deque<uint32_t>& underWay) {
        for (uint64_t place = 0;;) {
            // No value means that the source wants to stop, an empty one that all is read. post
            // copies the bytes, so they need to last only until the next call.
            const std::optional<std::string_view> bytes = source();
            if (!bytes) return {SiteError::Stopped};
            if (bytes->empty()) return {};
            // A piece of 100000 bytes becomes three writes of 32768 and one of 1696.
            for (size_t at = 0; at < bytes->size(); at += blockSize) {
                underWay.push_back(m_channel.post(
                    SftpType::Write, PacketWriter().text(handle).u64(place + at).text(bytes->substr(at, blockSize))));
            }
            place += bytes->size();
            // Up to 32 writes just stay in the queue. With more, the oldest are awaited, which
            // sends all that is queued and keeps memory bounded for a slow server.
            if (SiteError error = settle(underWay, mostUnderWay / 2)) return error;
        }
    }

    // Waits for the oldest requests until only `left` are under way.
    SiteError settle(std::deque<uint32_t>& underWay, size_t left) {
        // A request leaves the queue only after its success, so a failed one is still in front
        // when the caller ignores the rest.
        for (SftpReply reply; underWay.size() > left; underWay.pop_front()) {
            if (SiteError error = m_channel.await(underWay.front(), reply)) return error;
            if (SiteError error = reply.expect(SftpType::Status)) return error;
        }
        return {};
    }

    // Only referred to, so the caller of SftpOpenSession must keep it alive as long as the
    // session.
    const Patience& m_patience;
    SftpChannel m_channel;
    std::string m_home;
};

}  // namespace

// Results go out through the pointers, none of which may be null. Standard exceptions become an
// error here and do not reach the caller.
void SftpOpenSession(const SiteLogin* login, const Patience* patience, std::unique_ptr<SiteSession>* session,
                     SiteError* error) try {
    auto opened = std::make_unique<SftpSession>(*patience);
    *error = opened->open(*login);
    // After a failure the caller's session is not touched, and the half-opened one ends with this
    // function.
    if (!*error) *session = std::move(opened);
} catch (const std::exception& thrown) {
    *error = {SiteError::CannotConnect, thrown.what()};
}
